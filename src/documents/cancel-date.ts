import { html } from '../kernel/html.ts';
import { L, ltr } from '../kernel/texts.ts';
import { todayISO } from '../ledger/dates.ts';
import { cancelDate } from '../ledger/posting/posting.ts';
import { askWith } from '../shell/dialog.ts';
import { fld, inp, v } from '../shell/fields.ts';

/** The date on which a document is cancelled. */

const FIELD = 'cancel_date';

/** What somebody has to know who takes a record back to enter it again. `first` is its own day, or the first open one. */
export const againHint = (first: string): string =>
  L(
    `إن كنت ستدخله من جديد فاختر ${ltr(first)}. مع أي تاريخ بعده يُحتسب مرتين حتى القيد العكسي.`,
    `If you are going to enter it again, choose ${first}: otherwise it counts twice until the reversal.`,
  );

/** Asks for the date and a confirmation. `effect` is a sentence about what will happen. */
export function askCancelDate(
  document: Readonly<{ id: string; date: string; opening?: boolean }>,
  effect: string,
  action: string,
  proposed: string = cancelDate(document),
): void {
  const [min, max] = [cancelDate(document, document.date), cancelDate(document, todayISO())];
  askWith(html`
    ${fld(L('تاريخ القيد العكسي', 'Reversal date'), inp(FIELD, proposed, { type: 'date', min, max }))}
    <span>${effect} ${min < proposed && againHint(min)} ${L('متابعة؟', 'Continue?')}</span>
    <button class="btn sm danger" data-a="${action}" data-id="${document.id}">${L('نعم', 'Yes')}</button>
  `);
}

export const chosenCancelDate = (): string | undefined => v(FIELD) || undefined;
