import { atomic } from '../kernel/atomic.ts';
import { GATE, UI } from '../kernel/state.ts';
import { errMsg, TErr } from '../kernel/texts.ts';
import { save } from '../tenancy/stores.ts';
import { closeModal } from './dialog.ts';
import { refresh } from './frame.ts';
import { clearError, merr, toast } from './messages.ts';

/** Why a device did not take what was to be stored on it. */
export const STORAGE_FULL = new TErr(
  'تعذر الحفظ على هذا الجهاز. أفرغ مساحة أو اسمح للمتصفح بحفظ البيانات، ثم حاول مرة أخرى',
  'Could not save on this device. Free some space or let the browser store data, then try again',
);

/** Saves; when that fails the user is told. */
export function saved(): boolean {
  if (save()) return true;
  toast(errMsg(STORAGE_FULL), true);
  return false;
}

/** Marks the required fields that are empty, of the uppermost dialog or the screen, and puts the cursor into the first. */
function markEmpty(): void {
  const form = [...document.querySelectorAll('#view, .mb')].at(-1);
  const required = [...(form?.querySelectorAll<HTMLInputElement>('.fld:has(i) :is(input, select, textarea)') ?? [])];
  for (const control of required) control.setAttribute('aria-invalid', String(!control.value.trim()));
  // On a screen the reason would scroll away; in a dialog it stands above what scrolls.
  required.find((control) => !control.value.trim())?.focus({ preventScroll: form?.id === 'view' });
}

/**
 * Runs what the user asked for: all of it or nothing. When it went through the books are saved and
 * the success text shows; else the reason shows where the user is looking. Gives the operation's
 * result, so one that has nothing to return returns true.
 */
export function guard<R>(run: () => R, done?: string): R | undefined {
  GATE.msg = '';
  clearError();
  try {
    const result = atomic(run);
    UI.fresh = true;
    const text = GATE.msg || done;
    if (saved() && text) toast(text);
    return result;
  } catch (error) {
    if (!(error instanceof TErr)) console.error(error);
    merr(error);
    markEmpty();
    return undefined;
  } finally {
    GATE.msg = '';
  }
}

const waiting = new WeakSet<HTMLElement>();

/**
 * Runs what has to wait for something, a digest or the server, and shows a refusal where the user is
 * looking. Until it is over, the same button or form does nothing.
 */
export async function attempt(from: HTMLElement, run: () => Promise<unknown>): Promise<void> {
  if (waiting.has(from)) return;
  waiting.add(from);
  clearError();
  try {
    await run();
  } catch (error) {
    if (!(error instanceof TErr)) console.error(error);
    merr(error);
  } finally {
    waiting.delete(from);
  }
}

/** The common end of a dialog: when what it asked for is done, it closes and the screen is drawn again. */
export function finish(run: () => unknown, done?: string): boolean {
  const ended = guard(() => {
    run();
    return true;
  }, done);
  if (!ended) return false;
  closeModal();
  refresh();
  return true;
}
