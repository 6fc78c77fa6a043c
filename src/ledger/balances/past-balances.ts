import { onKeep } from '../../kernel/atomic.ts';
import { isDrawing, readOnce } from '../../kernel/read-once.ts';
import { type CompanyData, S } from '../../kernel/state.ts';
import { entry } from '../lookups.ts';
import { halfUnit, r2 } from '../money.ts';
import { docTotals } from '../posting/lines.ts';
import { isInForce } from '../posting/on-account.ts';
import type { Bill, Sale } from '../records.ts';
import { lastDate } from './journal.ts';

/** The open balances of invoices and bills, now or at the end of a past day. */

/** Later than every date in the books. */
export const AFTER_ALL = '~';

/** The day on which an entry was reversed, if it was. */
export const reversedOn = (id: string | undefined): string | undefined => entry(entry(id)?.reversedBy)?.date;

/** The last day on which anything happened in the books. */
const lastDay = readOnce((): string => {
  let last = lastDate();
  for (const { date, until = '' } of S.offsets) for (const day of [date, until]) if (day > last) last = day;
  return last;
});

/**
 * Like `readOnce`, for what the books say at the end of a day; without one, for all of them. The screens that ask for today
 * and those that ask for everything share one result, unless something has a later date.
 */
export function readAsOf<R>(from: (asOf: string) => R): (asOf?: string) => R {
  const read = readOnce(from);
  return (asOf = AFTER_ALL) => read(isDrawing && asOf >= lastDay() ? AFTER_ALL : asOf);
}

/** What was settled up to a date, by document id. */
export type SettledAsOf = ReadonlyMap<string, number>;

export function settledBy({ vouchers, offsets, sales }: Pick<CompanyData, 'vouchers' | 'offsets' | 'sales'>, asOf: string) {
  const amounts = new Map<string, number>();
  const add = (id: string, amount: number): unknown => amounts.set(id, (amounts.get(id) ?? 0) + amount);
  for (const { date, status, je, alloc = [] } of vouchers) {
    // A voucher cancelled after this date still counted on it.
    const counts = status === 'posted' || (status === 'cancelled' && (reversedOn(je) ?? '') > asOf);
    if (date <= asOf && counts) for (const part of alloc) add(part.doc, part.amt);
  }
  for (const offset of offsets) if (isInForce(offset, asOf)) add(offset.doc, offset.amt);
  for (const sale of sales)
    if (sale.kind === 'cn' && sale.status === 'issued' && sale.date <= asOf && sale.orig) add(sale.orig, docTotals(sale).total);
  return amounts;
}

/** The same for all documents, read once. */
export const settledAsOf = readAsOf((asOf): SettledAsOf => settledBy(S, asOf));

/** The open balance of an invoice at the end of a date. Pass its total if it is known. */
export const saleBalAsOf = (
  sale: Readonly<Sale>,
  asOf: string,
  settled: SettledAsOf = settledAsOf(asOf),
  total?: number,
): number =>
  sale.kind === 'inv' && sale.status === 'issued' && sale.date <= asOf
    ? r2((total ?? docTotals(sale).total) - (settled.get(sale.id) ?? 0))
    : 0;

/** The open balance of a supplier bill at the end of a date. Pass its total if it is known. */
export const billBalAsOf = (
  bill: Readonly<Bill>,
  asOf: string,
  settled: SettledAsOf = settledAsOf(asOf),
  total?: number,
): number =>
  bill.status === 'draft' || bill.date > asOf || (bill.status === 'void' && (reversedOn(bill.je) ?? asOf) <= asOf)
    ? 0
    : r2((total ?? docTotals(bill).total) - (bill.wht ?? 0) - (settled.get(bill.id) ?? 0));

/** A document that is not paid in full, with its balance. */
export type Open<T extends Sale | Bill> = readonly [document: Readonly<T>, balance: number];

const isOpen = ([, balance]: Open<Sale | Bill>): boolean => balance > halfUnit();

/** The totals of documents that haven't changed since an earlier drawing, and what else they depend on. */
let known = { rates: '', totals: new WeakMap<object, number>() };

onKeep((target) => known.totals.delete(target));

function totalsOf(documents: readonly Readonly<Sale | Bill>[]): number[] {
  if (!isDrawing) return documents.map((document) => docTotals(document).total);
  const { currency, taxes } = S.settings;
  const rates = [currency, ...taxes.map(({ rate }) => rate)].join();
  if (rates !== known.rates) known = { rates, totals: new WeakMap() };
  const { totals } = known;
  return documents.map((document) => {
    const total = totals.get(document) ?? docTotals(document).total;
    totals.set(document, total);
    return total;
  });
}

const saleTotals = readOnce(() => totalsOf(S.sales));
const billTotals = readOnce(() => totalsOf(S.bills));

/** The invoices that are open, now or at the end of a date. */
export const openInvoices = readAsOf((asOf): readonly Open<Sale>[] => {
  const [settled, totals] = [settledAsOf(asOf), saleTotals()];
  return S.sales.map((sale, i): Open<Sale> => [sale, saleBalAsOf(sale, asOf, settled, totals[i])]).filter(isOpen);
});

/** The bills that are open, now or at the end of a date. */
export const openBills = readAsOf((asOf): readonly Open<Bill>[] => {
  const [settled, totals] = [settledAsOf(asOf), billTotals()];
  return S.bills.map((bill, i): Open<Bill> => [bill, billBalAsOf(bill, asOf, settled, totals[i])]).filter(isOpen);
});
