import { html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { type Field, giveUp, unsavedInForms } from '../kernel/typed.ts';
import { closeButton, closeNotice, openNotice } from './dialog.ts';

/** The question before input in a form is lost: on another screen, another tab, or for another choice above the form. */

/** Actions that leave the open books or the console. Tabs and other screens ask by themselves. */
export const LEAVING = ['logout', 'cogo', 'supexit'];

/** What the user was about to do. */
let next: () => void = () => {};

const captionOf = (field: Field): string =>
  field.ariaLabel || field.closest('label')?.querySelector('span')?.textContent?.replace('*', '').trim() || '';

/**
 * Asks whether to leave unsaved input, if there is any, and does so after a yes. Tells whether it has asked: the caller
 * then leaves everything as it is.
 */
export function asksToLeave(then: () => void): boolean {
  const captions = [...new Set(unsavedInForms().map(captionOf))].filter(Boolean);
  if (!unsavedInForms().length) return false;
  next = then;
  const more = captions.length > 5 ? L(' وغيرها', ' and more') : '';
  openNotice({
    title: L('ما أدخلته لم يُحفظ', 'Your input is not saved'),
    body: html`<p>${captions.slice(0, 5).join(L('، ', ', '))}${more}</p>`,
    foot: html`
      <button class="btn danger" data-a="leaveunsaved">${L('المتابعة دون حفظ', 'Continue without saving')}</button>
      ${closeButton(L('متابعة التعديل', 'Keep editing'))}
    `,
  });
  return true;
}

/** Gives the input up and goes on. */
export function leaveUnsaved(): void {
  giveUp();
  closeNotice();
  next();
}

/** For a list that chooses what the form below it is for: asks first, and shows the present choice until then. */
export function choose(list: Field, present: string, show: (value: string) => void): void {
  const { value } = list;
  if (value === present) return;
  if (asksToLeave(() => show(value))) list.value = present;
  else show(value);
}
