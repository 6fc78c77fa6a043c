import { S, UI } from '../kernel/state.ts';
import { type BalanceMap, balMap, signed } from '../ledger/balances.ts';
import { addDays, daysBetween, fyStartFor, monthEnd, quarterOf, ymAdd, ymOf } from '../ledger/dates.ts';
import { docTotals } from '../ledger/lines.ts';
import { r2, sum } from '../ledger/money.ts';
import { CENT } from '../ledger/posting.ts';
import type { Bill, Sale } from '../ledger/records.ts';

/** What reports, dashboards and alerts share: periods, balances on a past date, ageing. Nothing here is stored. */

export type PeriodKey = 'mtd' | 'qtd' | 'ytd' | '12m' | 'custom';

export interface Period {
  from: string;
  to: string;
}

declare module '../kernel/state.ts' {
  interface UiState {
    /** The dashboard's period; the dates are those of `custom`. Every period ends on the anchor; empty: today. */
    dash: { per: PeriodKey; from: string; to: string; anchor: string };
  }
}

/** The dates of a named period that ends on the anchor. */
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

/** As many days as the period has, up to the day before it. */
export function priorPeriod({ from, to }: Period): Period {
  return { from: addDays(from, -daysBetween(from, to) - 1), to: addDays(from, -1) };
}

/** The months from one date's to the other's, oldest first. */
export function monthsBetween(from: string, to: string): string[] {
  const months: string[] = [];
  for (let month = ymOf(from); month <= ymOf(to); month = ymAdd(month, 1)) months.push(month);
  return months;
}

/** The last day of a month, or the given day when it comes earlier. */
export const mEnd = (month: string, to: string): string => (monthEnd(month) < to ? monthEnd(month) : to);

/** A month as a chart counts it: from its first day, the last one up to the end of the period. */
export const monthPeriod = (month: string, to: string): Period => ({ from: `${month}-01`, to: mEnd(month, to) });

/** The months that end with the one of a day. */
export const monthsUpTo = (to: string, count: number): string[] => monthsBetween(`${ymAdd(ymOf(to), 1 - count)}-01`, to);

/** The months of a chart over a period: six when it has fewer than three, at most the last `cap`. */
export function chMonths({ from, to }: Period, cap = 12): string[] {
  const months = monthsBetween(from, to);
  return (months.length < 3 ? monthsUpTo(to, 6) : months).slice(-cap);
}

/**
 * What lies on the cash and bank accounts at the end of a day, or in balances that have been made
 * already. An account that has been closed since counts too: the money was there.
 */
export function cashBal(to: string | BalanceMap): number {
  const map = typeof to === 'string' ? balMap({ to }) : to;
  return sum(S.accounts, ({ code, cash, postable }) => cash && postable && signed(code, map.get(code)));
}

/** What had been settled of every document by the end of a day, and when entries were reversed: one pass, read many times. */
export interface SettledAsOf {
  amounts: Map<string, number>;
  reversals: Map<string, string>;
}

export function settledAsOf(asOf: string): SettledAsOf {
  const amounts = new Map<string, number>();
  const add = (id: string, amount: number): unknown => amounts.set(id, (amounts.get(id) ?? 0) + amount);
  const reversals = new Map<string, string>();
  for (const one of S.entries) if (one.reversalOf) reversals.set(one.reversalOf, one.date);
  for (const one of S.vouchers) {
    if (one.date > asOf) continue;
    // A receipt that was cancelled later still stood on that day.
    const stood =
      one.status === 'posted' || (one.kind === 'rcpt' && one.status === 'cancelled' && (reversals.get(one.je) ?? '') > asOf);
    if (stood) for (const part of one.alloc ?? []) add(part.doc, part.amt);
  }
  for (const one of S.sales)
    if (one.kind === 'cn' && one.status === 'issued' && one.date <= asOf && one.orig) add(one.orig, docTotals(one).total);
  return { amounts, reversals };
}

/** What was open on an invoice at the end of a day. */
export const saleBalAsOf = (d: Sale, asOf: string, settled: SettledAsOf = settledAsOf(asOf)): number =>
  d.kind === 'inv' && d.status === 'issued' && d.date <= asOf ? r2(docTotals(d).total - (settled.amounts.get(d.id) ?? 0)) : 0;

/** What was open on a supplier bill at the end of a day. */
export const billBalAsOf = (d: Bill, asOf: string, settled: SettledAsOf = settledAsOf(asOf)): number =>
  d.status === 'draft' || d.date > asOf || (d.status === 'void' && (settled.reversals.get(d.je ?? '') ?? asOf) <= asOf)
    ? 0
    : r2(docTotals(d).total - (d.wht ?? 0) - (settled.amounts.get(d.id) ?? 0));

export type Bucket = 'cur' | 'b30' | 'b60' | 'b90' | 'b90p';

/** The buckets of an ageing by days past due, each with its name. */
export const AGE_B: readonly (readonly [key: Bucket, ar: string, en: string])[] = [
  ['cur', 'غير مستحق', 'Not due'],
  ['b30', '1-30 يوم', '1-30 days'],
  ['b60', '31-60 يوم', '31-60 days'],
  ['b90', '61-90 يوم', '61-90 days'],
  ['b90p', 'أكثر من 90', '90+ days'],
];

/** The colours of the buckets, in every ageing. */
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

/** What one party owes, or is owed, by age. */
export interface AgingRow extends Record<Bucket, number> {
  ct: string;
  total: number;
  docs: { doc: Sale | Bill; balance: number; bucket: Bucket }[];
}

/** The ageing of receivables or payables on a day, the largest total first. */
export function aging(kind: 'ar' | 'ap', asOf: string, settled: SettledAsOf = settledAsOf(asOf)): AgingRow[] {
  const rows = new Map<string, AgingRow>();
  const documents: readonly (readonly [Sale | Bill, number])[] =
    kind === 'ar'
      ? S.sales.map((d) => [d, saleBalAsOf(d, asOf, settled)])
      : S.bills.map((d) => [d, billBalAsOf(d, asOf, settled)]);
  for (const [doc, balance] of documents) {
    if (balance <= CENT) continue;
    let row = rows.get(doc.ct);
    if (!row) {
      row = { ct: doc.ct, cur: 0, b30: 0, b60: 0, b90: 0, b90p: 0, total: 0, docs: [] };
      rows.set(doc.ct, row);
    }
    const bucket = ageBucket(doc.due || doc.date, asOf);
    row[bucket] = r2(row[bucket] + balance);
    row.total = r2(row.total + balance);
    row.docs.push({ doc, balance, bucket });
  }
  return [...rows.values()].sort((a, b) => b.total - a.total);
}

/** The sum of one bucket, or of the totals, over an ageing. */
export const agingSum = (rows: readonly AgingRow[], key: Bucket | 'total'): number => sum(rows, (row) => row[key]);

Object.assign(UI, { dash: { per: 'ytd', from: '', to: '', anchor: '' } });
