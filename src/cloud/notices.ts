import { closeModal, closeNotice, type ModalOptions, openNotice } from '../shell/dialog.ts';
import { CLOUD } from './state.ts';

/** Shows notices one after the other, and postpones background work while a dialog is open. */

const waiting: ModalOptions[] = [];

/** Opens a notice above an open dialog. If another notice is open, it waits for that one to close. */
export function announce(notice: ModalOptions): void {
  if (document.getElementById('notice')) waiting.push(notice);
  else openNotice(notice);
}

export const dialogOpen = (): boolean => !!document.getElementById('ov');

const deferred = new Set<() => unknown>();

/**
 * Calls `run` when no dialog is open: now, or after the open one is closed. A function that is already waiting isn't
 * added again.
 */
export function whenFree(run: () => unknown): void {
  if (dialogOpen()) deferred.add(run);
  else run();
}

export function install(): void {
  closeNotice.wrap('cloud', (earlier) => () => {
    earlier();
    const next = waiting.shift();
    if (next) openNotice(next);
  });
  closeModal.wrap('notices', (earlier) => () => {
    earlier();
    if (!deferred.size) return;
    // Another dialog may open right after this one is closed.
    setTimeout(() => {
      if (dialogOpen()) return;
      const runs = CLOUD.kind ? [...deferred] : [];
      deferred.clear();
      for (const run of runs) run();
    }, 50);
  });
}
