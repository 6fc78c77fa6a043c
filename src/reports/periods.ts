import { S, UI } from '../kernel/state.ts';
import { type BalanceMap, balMap, signed } from '../ledger/balances/balances.ts';
import { customerAccounts, dueOf, type PartyAccount, supplierAccounts } from '../ledger/balances/party-accounts.ts';
import {
  addDays,
  addMonths,
  daysBetween,
  fyStartFor,
  monthEnd,
  monthsBetween,
  quarterOf,
  todayISO,
  ymAdd,
  ymOf,
} from '../ledger/dates.ts';
import { r2, sum } from '../ledger/money.ts';
import type { Bill, Sale } from '../ledger/records.ts';

/** Periods, balances on past dates and aging, shared by reports, dashboards and alerts. Nothing is stored. */

export type PeriodKey = 'mtd' | 'qtd' | 'ytd' | '12m' | 'custom';

export interface Period {
  from: string;
  to: string;
}

declare module '../kernel/state.ts' {
  interface UiState {
    /**
     * The dashboards' period, tab, cost centre and split of the expenses. `from` and `to` belong to `custom`; other
     * periods end on `anchor`, or today when it is empty.
     */
    dash: { per: PeriodKey; from: string; to: string; anchor: string; tab?: string; cc?: string; eby?: string };
  }
}

/** The dates of a named period that ends on the anchor date. */
export function periodRange(per: string, anchor: string): Period {
  const month = ymOf(anchor);
  switch (per) {
    case 'mtd':
      return { from: `${month}-01`, to: anchor };
    case 'qtd':
      return { from: `${quarterOf(month)}-01`, to: anchor };
    case '12m':
      return { from: `${ymAdd(month, -11)}-01`, to: anchor };
    case 'custom':
      return { from: UI.dash.from || fyStartFor(anchor), to: UI.dash.to || anchor };
    default:
      return { from: fyStartFor(anchor), to: anchor };
  }
}

/** The dates that a screen keeps under its own prefix; by default the fiscal year to date. */
export function chosenPeriod(prefix: string): Period {
  const to = UI.f[`${prefix}to`] || todayISO();
  return { from: UI.f[`${prefix}from`] || fyStartFor(to), to };
}

/**
 * The period of equal length that ends the day before. Before whole months it has as many whole months, whatever their days, and
 * before a full year it is a full year.
 */
export function priorPeriod({ from, to }: Period): Period {
  const months = monthsBetween(from, to).length;
  const isWhole = from === `${ymOf(from)}-01` && to === monthEnd(ymOf(to));
  const isYear = to === addDays(addMonths(from, 12), -1);
  const start = isWhole ? addMonths(from, -months) : isYear ? addMonths(from, -12) : addDays(from, -daysBetween(from, to) - 1);
  return { from: start, to: addDays(from, -1) };
}

/** The last day of a month, or `to` when that comes earlier. */
export const mEnd = (month: string, to: string): string => (monthEnd(month) < to ? monthEnd(month) : to);

/** A month of a chart: it starts on the first, and ends on `to` when that falls within the month. */
export const monthPeriod = (month: string, to: string): Period => ({ from: `${month}-01`, to: mEnd(month, to) });

/** The last `count` months up to the month of a date. */
export const monthsUpTo = (to: string, count: number): string[] => monthsBetween(`${ymAdd(ymOf(to), 1 - count)}-01`, to);

/** The months that a chart of a period shows: at least six for short periods, at most the last `cap`. */
export function chMonths({ from, to }: Period, cap = 12): string[] {
  const months = monthsBetween(from, to);
  return (months.length < 3 ? monthsUpTo(to, 6) : months).slice(-cap);
}

/**
 * The balance of all cash and bank accounts at the end of a date, or from balances already computed. Includes
 * accounts deactivated since.
 */
export function cashBal(to: string | BalanceMap): number {
  const map = typeof to === 'string' ? balMap({ to }) : to;
  return sum(S.accounts, ({ code, cash, postable }) => cash && postable && signed(code, map.get(code)));
}

export type Bucket = 'cur' | 'b30' | 'b60' | 'b90' | 'b90p';

/** The aging buckets by days past due. */
export const AGE_B: readonly (readonly [key: Bucket, ar: string, en: string])[] = [
  ['cur', 'غير مستحق', 'Not due'],
  ['b30', '1-30 يوم', '1-30 days'],
  ['b60', '31-60 يوم', '31-60 days'],
  ['b90', '61-90 يوم', '61-90 days'],
  ['b90p', 'أكثر من 90', '90+ days'],
];

/** The colours of the buckets in every aging chart. */
export const AGE_COL: Record<Bucket, string> = {
  cur: 'var(--pos)',
  b30: 'var(--c3)',
  b60: 'var(--c4)',
  b90: 'var(--exp)',
  b90p: 'var(--neg)',
};

export function ageBucket(due: string, asOf: string): Bucket {
  const days = daysBetween(due, asOf);
  return days <= 0 ? 'cur' : days <= 30 ? 'b30' : days <= 60 ? 'b60' : days <= 90 ? 'b90' : 'b90p';
}

/** What one customer owes, or one supplier is owed, by bucket. The total is the balance in the books. */
export interface AgingRow extends Record<Bucket, number> {
  ct: string;
  /** What is owed without a document; negative when more is on account than the documents take. */
  other: number;
  total: number;
  /** The amount on account that has lowered the buckets, those of the documents due first. */
  used: number;
  docs: { doc: Readonly<Sale | Bill>; balance: number; bucket: Bucket }[];
}

function agingRow(ct: string, { balance: total, documents }: PartyAccount, asOf: string): AgingRow {
  const row: AgingRow = { ct, cur: 0, b30: 0, b60: 0, b90: 0, b90p: 0, other: 0, total, used: 0, docs: [] };
  for (const { document: doc, balance, owed } of documents) {
    if (owed !== balance) row.used = r2(row.used + balance - owed);
    if (!owed) continue;
    const bucket = ageBucket(dueOf(doc), asOf);
    row[bucket] = r2(row[bucket] + owed);
    row.docs.push({ doc, balance: owed, bucket });
  }
  row.other = r2(total - row.cur - row.b30 - row.b60 - row.b90 - row.b90p);
  return row;
}

/** Receivables or payables aging on a date, largest total first, and last who is in credit. */
export function aging(kind: 'ar' | 'ap', asOf: string): AgingRow[] {
  const accounts: ReadonlyMap<string, PartyAccount> = kind === 'ar' ? customerAccounts(asOf) : supplierAccounts(asOf);
  return [...accounts]
    .map(([ct, account]) => agingRow(ct, account, asOf))
    .filter(({ total, docs }) => total || docs.length)
    .sort((a, b) => b.total - a.total);
}

/** The rows of those who owe something on documents, for charts. */
export const owing = (rows: readonly AgingRow[]): AgingRow[] => rows.filter(({ docs }) => docs.length);

/** What is past due. */
export const overdueIn = (rows: readonly AgingRow[]): number => sum(rows, ({ b30, b60, b90, b90p }) => b30 + b60 + b90 + b90p);

/** The sum of one bucket, or of the totals, over all rows. */
export const agingSum = (rows: readonly AgingRow[], key: Bucket | 'total' | 'other'): number => sum(rows, (row) => row[key]);

Object.assign(UI, { dash: { per: 'ytd', from: '', to: '', anchor: '' } });
