import { html } from '../kernel/html.ts';
import { elementOf, setHtml } from '../kernel/morph.ts';
import { errMsg, TErr } from '../kernel/texts.ts';

let timer: ReturnType<typeof setTimeout> | undefined;

/** Shows a short message; never more than one, each for its full time. */
export function toast(text: string, bad = false): void {
  clearTimeout(timer);
  document.getElementById('toast')?.remove();
  document.getElementById('heard')?.remove();
  // Screen readers read out an alert as soon as it is there, anything else only where it comes into a place they know.
  (bad ? document.body : document.getElementById('says'))?.append(
    elementOf(html`<div class="toast${bad && ' bad'}" id="toast"${bad && html` role="alert"`}>${text}</div>`),
  );
  timer = setTimeout(() => document.getElementById('toast')?.remove(), bad ? 6000 : 3200);
}

let pause: ReturnType<typeof setTimeout> | undefined;

/** Tells those who do not see the page what has changed on it, once it has come to rest. */
export function say(text: string): void {
  clearTimeout(pause);
  pause = setTimeout(() => {
    document.getElementById('heard')?.remove();
    const heard = elementOf(html`<span class="heard" id="heard">${text}</span>`);
    document.getElementById('says')?.append(heard);
    setTimeout(() => heard.remove(), 3200);
  }, 600);
}

/** Shows as a red message what went wrong on the way. */
export function tell(error: unknown): void {
  if (!(error instanceof TErr)) console.error(error);
  toast(errMsg(error), true);
}

/** Where a dialog or a card shows what went wrong in it. */
export const errorBox = html`<div class="err" role="alert" hidden></div>`;

/** Shows an error where the user is looking: in the error box of the uppermost dialog or card, else as a red message. */
export function merr(error: unknown): void {
  const box = [...document.querySelectorAll<HTMLElement>('.err[role="alert"]')].at(-1);
  if (!box) {
    toast(errMsg(error), true);
    return;
  }
  box.hidden = false;
  setHtml(box, html`${errMsg(error)}`);
  box.scrollIntoView({ block: 'nearest' });
}

/** Takes the error away that an earlier try has left. */
export function clearError(): void {
  const box = [...document.querySelectorAll<HTMLElement>('.err[role="alert"]')].at(-1);
  if (box) box.hidden = true;
}

/** Marks a button as busy until the promise settles. */
export function showWaiting(button: HTMLElement, work: Promise<unknown>): void {
  button.ariaBusy = 'true';
  // Redrawing the page leaves the mark.
  button.dataset['keep'] = 'aria-busy';
  work.finally(() => button.removeAttribute('aria-busy'));
}
