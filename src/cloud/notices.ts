import { closeModal, closeNotice, type ModalOptions, openNotice } from '../shell/dialog.ts';
import { CLOUD } from './state.ts';

/** What the system does beside the user's own work: notices come one after the other, and an open dialog isn't disturbed. */

const waiting: ModalOptions[] = [];

/** Opens a notice above whatever is open, or after the notice that is open now. */
export function announce(notice: ModalOptions): void {
  if (document.getElementById('notice')) waiting.push(notice);
  else openNotice(notice);
}

export const dialogOpen = (): boolean => !!document.getElementById('ov');

const deferred = new Set<() => unknown>();

/** Runs when no dialog is open: now, or after the open one has closed. The same function runs once. */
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
    // Another dialog may take the place of the closed one.
    setTimeout(() => {
      if (dialogOpen()) return;
      const runs = CLOUD.kind ? [...deferred] : [];
      deferred.clear();
      for (const run of runs) run();
    }, 50);
  });
}
