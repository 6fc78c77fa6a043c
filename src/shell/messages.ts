import { type Html, html } from '../kernel/html.ts';
import { elementOf, setHtml } from '../kernel/morph.ts';
import { errMsg, TErr } from '../kernel/texts.ts';

let timer: ReturnType<typeof setTimeout> | undefined;
let pause: ReturnType<typeof setTimeout> | undefined;

export const endToast = (): void => document.getElementById('toast')?.remove();

/** How long a text is shown at most, and how long each of its letters takes to read, in ms. */
const LONGEST = 15_000;
const PER_LETTER = 60;

/** Shows a message in place of the one before. It stays until it can have been read, and longest with a button. */
export function toast(text: string, bad = false, button?: Html): void {
  clearTimeout(timer);
  clearTimeout(pause);
  endToast();
  document.getElementById('heard')?.remove();
  // Screen readers announce an alert when it appears, and other messages only within the live region.
  (bad ? document.body : document.getElementById('says'))?.append(
    elementOf(html`<div class="toast${bad && ' bad'}" id="toast"${bad && html` role="alert"`}>${text}${button}</div>`),
  );
  const message = document.getElementById('toast');
  // Once its button has been pressed, it would cover what that has opened.
  message?.querySelector('button')?.addEventListener('click', () => setTimeout(() => message.remove()));

  const reading = Math.max(bad ? 6000 : 3200, text.length * PER_LETTER);
  timer = setTimeout(() => message?.remove(), button ? LONGEST : Math.min(reading, LONGEST));
}

/** Adds a sentence to the message that is shown. */
export function addToToast(sentence: string): void {
  const message = document.getElementById('toast');
  message?.firstChild?.after(`. ${sentence}`);
  clearTimeout(timer);
  timer = setTimeout(() => message?.remove(), LONGEST);
}

/** Announces a change to screen readers, once typing has paused. */
export function say(text: string): void {
  clearTimeout(pause);
  pause = setTimeout(() => {
    document.getElementById('heard')?.remove();
    const heard = elementOf(html`<span class="heard" id="heard">${text}</span>`);
    document.getElementById('says')?.append(heard);
    setTimeout(() => heard.remove(), 3200);
  }, 600);
}

/** Shows an unexpected error as a red message. */
export function tell(error: unknown): void {
  if (!(error instanceof TErr)) console.error(error);
  toast(errMsg(error), true);
}

/** The place for errors in a dialog or card. */
export const errorBox = html`<div class="err" role="alert" hidden></div>`;

/** Shows an error in the topmost dialog or card, or else as a red message. Takes the place of an earlier message. */
export function merr(error: unknown): void {
  const box = [...document.querySelectorAll<HTMLElement>('.err[role="alert"]')].at(-1);
  if (!box) {
    toast(errMsg(error), true);
    return;
  }
  endToast();
  box.hidden = false;
  setHtml(box, html`${errMsg(error)}`);
  box.scrollIntoView({ block: 'nearest' });
}

/** Hides the error of the last try. */
export function clearError(): void {
  const box = [...document.querySelectorAll<HTMLElement>('.err[role="alert"]')].at(-1);
  if (box) box.hidden = true;
}

/** Marks a button as busy until the promise settles. */
export function showWaiting(button: HTMLElement, work: Promise<unknown>): void {
  button.ariaBusy = 'true';
  // `morph` keeps the attribute when the page is drawn again.
  button.dataset['keep'] = 'aria-busy';
  work.finally(() => button.removeAttribute('aria-busy'));
}
