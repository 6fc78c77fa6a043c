import { html } from '../kernel/html.ts';
import { L, ltr } from '../kernel/texts.ts';
import { todayISO } from '../ledger/dates.ts';
import { cancelDate } from '../ledger/posting/posting.ts';
import { askWith } from '../shell/dialog.ts';
import { fld, inp, v } from '../shell/fields.ts';

/** The date on which a document is cancelled. */

const FIELD = 'cancel_date';

/** Asks for the date and a confirmation. `effect` is a sentence about what will happen. */
export function askCancelDate(
  document: Readonly<{ id: string; date: string; opening?: boolean }>,
  effect: string,
  action: string,
  proposed: string = cancelDate(document),
): void {
  const [min, max] = [cancelDate(document, document.date), cancelDate(document, todayISO())];
  const again = L(
    `إن كنت ستدخل المستند من جديد فاختر ${ltr(min)}. مع أي تاريخ بعده يُحتسب مرتين حتى القيد العكسي.`,
    `If you are going to enter it again, choose ${min}: otherwise it counts twice until the reversal.`,
  );
  askWith(html`
    ${fld(L('تاريخ القيد العكسي', 'Reversal date'), inp(FIELD, proposed, { type: 'date', min, max }))}
    <span>${effect} ${min < proposed && again} ${L('متابعة؟', 'Continue?')}</span>
    <button class="btn sm danger" data-a="${action}" data-id="${document.id}">${L('نعم', 'Yes')}</button>
  `);
}

export const chosenCancelDate = (): string | undefined => v(FIELD) || undefined;
