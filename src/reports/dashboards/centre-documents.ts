import { countedOn } from '../../ledger/balances/period-count.ts';
import { project } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Bill, Sale, Voucher } from '../../ledger/records.ts';
import { monthPeriod, type Period } from '../periods.ts';
import type { DashContext } from './dashboard-context.ts';

/** Invoices and bills as the dashboards count them: in a period, and for one cost centre. */

type Line = Pick<Sale['lines'][number] | Bill['lines'][number], 'cc' | 'proj'>;

/** The cost centre of a line: its own, else that of the document, else that of the project. */
const dxLineCC = (document: Readonly<Pick<Sale | Bill, 'cc' | 'proj'>>, line: Readonly<Line>): string =>
  line.cc || document.cc || project(line.proj || document.proj)?.cc || '';

/** What counts of a document. Balances, due dates and numbers are those of `whole`. */
export interface Counted<T extends Sale | Bill> {
  whole: T;
  lines: T['lines'];
  /** Before VAT. */
  net: number;
}

/** The documents with their lines of the chosen cost centre; those without any are left out. */
export function dxDocs<T extends Sale | Bill>(documents: readonly T[], { cc }: Pick<DashContext, 'cc'>): Counted<T>[] {
  return documents.flatMap((whole): Counted<T>[] => {
    const lines = (cc ? whole.lines.filter((line) => dxLineCC(whole, line) === cc) : whole.lines) as T['lines'];
    return lines.length || !cc ? [{ whole, lines, net: docTotals({ lines }).net }] : [];
  });
}

/** The amount of a receipt or payment. */
export const vAmt = ({ amount, alloc = [] }: Readonly<Pick<Voucher, 'amount' | 'alloc'>>): number =>
  amount || sum(alloc, ({ amt }) => amt);

export const isWithin =
  ({ from, to }: Period) =>
  ({ date }: { date: string }): boolean =>
    date >= from && date <= to;

/** The sum of what was posted in a period, in the one before, and in each month of the charts, less what was cancelled. */
export function overTime<T>(
  records: readonly T[],
  documentOf: (record: T) => { je?: string | undefined; date: string },
  amountOf: (record: T) => number,
  { from, to, pFrom, pTo, months }: DashContext,
): { now: number; prior: number; monthly: number[] } {
  const periods: Period[] = [{ from, to }, { from: pFrom, to: pTo }, ...months.map((month) => monthPeriod(month, to))];
  const amounts = records.flatMap((record) => {
    const amount = amountOf(record);
    return countedOn(documentOf(record)).map(({ date, count }) => ({ date, amount: count * amount }));
  });
  const [now = 0, prior = 0, ...monthly] = periods.map((period) => sum(amounts.filter(isWithin(period)), ({ amount }) => amount));
  return { now, prior, monthly };
}

/** The sum of amounts by key, the largest first. */
export function totalsBy<T>(
  records: readonly T[],
  keyOf: (record: T) => string,
  amountOf: (record: T) => number,
): { key: string; total: number }[] {
  const totals = new Map<string, number>();
  for (const record of records) totals.set(keyOf(record), (totals.get(keyOf(record)) ?? 0) + amountOf(record));
  return [...totals].map(([key, total]) => ({ key, total: r2(total) })).sort((a, b) => b.total - a.total);
}
