import { type Html, html } from '../../kernel/html.ts';
import type { TenantRecord } from '../../kernel/state.ts';
import { L, type Named, nm } from '../../kernel/texts.ts';
import { dateRange, pill } from '../../shell/cells.ts';
import type { Option } from '../../shell/fields.ts';
import type { TableColumn } from '../../shell/tables/tables.ts';
import { tenantRec } from '../../tenancy/stores.ts';
import { subscribers } from '../subscribers.ts';
import type { SubscriptionInvoice } from './billing.rules.ts';
import { bState, type InvoiceState } from './billing.ts';

/** What the billing screens share. */

/** The states of an invoice; each is also the class of its badge. */
const BST: Record<InvoiceState, Named> = {
  paid: { ar: 'مدفوعة', en: 'Paid' },
  partial: { ar: 'مدفوعة جزئياً', en: 'Partly paid' },
  open: { ar: 'مستحقة', en: 'Open' },
  overdue: { ar: 'متأخرة', en: 'Overdue' },
  void: { ar: 'ملغاة', en: 'Void' },
};

export function bPill(invoice: SubscriptionInvoice, paid?: Map<string, number>): Html {
  const state = bState(invoice, undefined, paid);
  return pill(state, nm(BST[state]));
}

/** The label of a choice; the code itself when it is unknown. */
export const labelOf = (choices: Record<string, Named>, key: string): string =>
  Object.hasOwn(choices, key) ? nm(choices[key]) : key;

export const optionsOf = (choices: Record<string, Named>): Option[] =>
  Object.entries(choices).map(([key, label]) => [key, nm(label)]);

/** The next step where nothing has been billed yet: the subscribers, with the card of each, or the first of them. */
export const firstBill = (): Html =>
  subscribers().length
    ? html`<button class="btn" data-a="ptab" data-v="subs">${L('اختر المشترك', 'Choose the subscriber')}</button>`
    : html`<button class="btn primary" data-a="ptnew">${L('أضف أول مشترك', 'Add the first subscriber')}</button>`;

export const period = ({ from, to }: { from: string; to: string }): Html => dateRange(from, to);

/** The subscriber of an invoice or a receipt; it may have been deleted since. */
export const subscriberOf = ({ tid }: { tid: string }): TenantRecord | undefined => tenantRec(tid);

export const subscriberName = (record: { tid: string }): string =>
  nm(subscriberOf(record)) || L('مشترك محذوف', 'Deleted subscriber');

export const subscriberColumn = <T extends { tid: string }>(): TableColumn<T> => ({
  h: L('المشترك', 'Subscriber'),
  f: (row) => html`
    ${subscriberName(row)}
    <span class="s"><span class="num">${subscriberOf(row)?.code}</span></span>
  `,
});
