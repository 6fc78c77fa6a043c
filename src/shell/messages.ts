import { html } from '../kernel/html.ts';
import { elementOf, setHtml } from '../kernel/morph.ts';
import { errMsg, TErr } from '../kernel/texts.ts';

let timer: ReturnType<typeof setTimeout> | undefined;

/** Shows a short message; never more than one, each for its full time. */
export function toast(text: string, bad = false): void {
  clearTimeout(timer);
  document.getElementById('toast')?.remove();
  document.body.append(
    elementOf(html`<div class="toast${bad && ' bad'}" id="toast" role="${bad ? 'alert' : 'status'}">${text}</div>`),
  );
  timer = setTimeout(() => document.getElementById('toast')?.remove(), bad ? 6000 : 3200);
}

/** Shows as a red message what went wrong on the way. */
export function tell(error: unknown): void {
  if (!(error instanceof TErr)) console.error(error);
  toast(errMsg(error), true);
}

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
