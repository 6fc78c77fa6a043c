import { type Html, html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { halfUnit } from '../ledger/money.ts';
import { afterAccount, M } from '../shell/cells.ts';
import { ico } from '../shell/icons.ts';

/** What the lists of documents have in common. */

/** Documents newest first; of one day the drafts, then the highest numbers. */
export function newestFirst<T extends { date: string; no: string }>(documents: readonly T[]): T[] {
  const descending = (a: string, b: string): number => (a < b ? 1 : a > b ? -1 : 0);
  // A draft has no number yet. Prefixes can be in any script.
  const numberOf = (document: T): string => document.no || '\uffff';
  return documents.toSorted((a, b) => descending(a.date, b.date) || descending(numberOf(a), numberOf(b)));
}

/** Whether a state passes the filter of a list; "open" takes everything that waits for money. */
export const inState = (state: string, filter: string): boolean =>
  filter === 'all' || state === filter || (filter === 'open' && ['partial', 'overdue', 'covered'].includes(state));

/** The filters of documents that are paid. */
export const paymentFilters = (): [string, string][] => [
  ['all', L('الكل', 'All')],
  ['draft', L('مسودات', 'Drafts')],
  ['open', L('غير مسددة', 'Unpaid')],
  ['overdue', L('متأخرة', 'Overdue')],
  ['paid', L('مسددة', 'Paid')],
];

/** What is left to pay of a document, with the amount on account that lowers it. */
export const owedCell = ({ balance, owed }: { balance: number; owed: number }): Html => html`
  ${M(owed)}
  ${balance - owed > halfUnit() && html`<span class="s">${afterAccount(balance - owed)}</span>`}
`;

/** The main button of a list: it opens a new document, of the kind when one is given. */
export const newButton = (action: string, label: string, kind?: string): Html => html`
  <button class="btn primary" data-a="${action}"${kind && html` data-k="${kind}"`}>
    ${ico('plus', 16)}
    <span class="lbl">${label}</span>
  </button>
`;
