import { html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { cancelDate } from '../ledger/posting/posting.ts';
import { askWith } from '../shell/dialog.ts';
import { fld, inp, v } from '../shell/fields.ts';

/** The date on which a document is cancelled. Who enters it again cancels it on its own date, or both count until today. */

const FIELD = 'cancel_date';

/** Asks for the date and a confirmation. */
export const askCancelDate = (document: Readonly<{ id: string; date: string }>, question: string, action: string): void =>
  askWith(html`
    ${fld(L('تاريخ القيد العكسي', 'Reversal date'), inp(FIELD, cancelDate(document), { type: 'date' }))}
    <span>${question}</span>
    <button class="btn sm danger" data-a="${action}" data-id="${document.id}">${L('نعم', 'Yes')}</button>
  `);

export const chosenCancelDate = (): string | undefined => v(FIELD) || undefined;
