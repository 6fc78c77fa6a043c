import { S } from '../../kernel/state.ts';
import { type BalanceMap, bal, balMap, balMaps, signed } from '../balances/balances.ts';
import { firstDate } from '../balances/journal.ts';
import { ctyP } from '../countries.ts';
import { addDays, monthEnd, monthsBetween, quarterOf, todayISO, ymAdd, ymOf } from '../dates.ts';
import { openBooks, role } from '../lookups.ts';
import { r2 } from '../money.ts';
import { paidOf } from '../posting/dues.ts';
import type { VatSettlement } from '../records.ts';
import { vatReturn } from './vat.ts';

/** The quarters of the VAT return, their settlements and the amounts still to be paid. */

export interface Quarter {
  /** Its first day. */
  id: string;
  to: string;
}

/** The quarter that begins with the month. */
export const quarterFrom = (month: string): Quarter => ({ id: `${month}-01`, to: monthEnd(ymAdd(month, 2)) });

/** The last day for the return of a period that ends on this day. */
export const vatReturnDue = (to: string, { vatDue } = ctyP()): string =>
  typeof vatDue === 'number' ? addDays(to, vatDue) : monthEnd(ymAdd(ymOf(to), 1));

/** The calendar quarters of the books, the one in progress first. */
export function quarters(): Quarter[] {
  const today = todayISO();
  const earliest = firstDate();
  const months = monthsBetween(quarterOf(ymOf(earliest < today ? earliest : today)), today);
  return months
    .filter((_, n) => n % 3 === 0)
    .map(quarterFrom)
    .reverse();
}

export const vatSettlementOf = (quarter: Quarter): VatSettlement | undefined =>
  S.vatReturns.find(
    (settlement) => settlement.status === 'posted' && settlement.from === quarter.id && settlement.to === quarter.to,
  );

/** The settlement that includes the VAT of a quarter: its own, or the first later one. */
export const settlementWith = ({ to }: Quarter): VatSettlement | undefined =>
  S.vatReturns
    .filter((settlement) => settlement.status === 'posted' && settlement.to >= to)
    .reduce<VatSettlement | undefined>((first, next) => (first && first.to <= next.to ? first : next), undefined);

/** The quarters that ended before a day and have VAT to settle, the first one first. */
export function quartersDue(before = todayISO()): Quarter[] {
  const open = quarters().filter((quarter) => quarter.to < before && !settlementWith(quarter));
  const balances = balMaps(open.map(({ to }) => ({ to })));
  const accounts = ['vat_out', 'vat_in'].map((name) => openBooks.role(name) ?? '');
  const hasVat = (balance: BalanceMap | undefined): boolean => accounts.some((code) => signed(code, balance?.get(code)));
  return open.filter((_, at) => hasVat(balances[at])).reverse();
}

export interface LaterChange {
  /** The present net amount less the settled one. */
  difference: number;
  /** The quarter with which the difference is settled. */
  paidWith: Quarter;
}

/** By how much a quarter's return has changed since it was settled, if at all. */
export function changeSince(
  { from, to, filed }: Readonly<VatSettlement>,
  now = vatReturn(from, to).net,
): LaterChange | undefined {
  const difference = filed === undefined ? 0 : r2(now - filed);
  if (!difference) return undefined;
  const last =
    S.vatReturns
      .map((settlement) => settlement.to)
      .sort()
      .at(-1) ?? to;
  const balances = balMap({ to: last });
  const isOpen = ['vat_out', 'vat_in'].some((name) => signed(role(name), balances.get(role(name))));
  return { difference, paidWith: quarterFrom(ymAdd(ymOf(isOpen ? last : to), 1)) };
}

/** The amount paid for a settlement. */
export const vatPaid = (settlement: Readonly<VatSettlement>): number => paidOf('vatFor', settlement.id);

/**
 * The unpaid amount of each settlement, by its id. The balance of VAT payable belongs to the latest settlements, so refunds
 * and payments that aren't linked to a settlement count for the oldest ones.
 */
export function vatOwed(payable: number = bal(role('vat_pay'))): Map<string, number> {
  const owed = new Map<string, number>();
  let left = payable;
  for (const settlement of S.vatReturns.toSorted((a, b) => (a.to < b.to ? 1 : -1))) {
    const amount = Math.max(0, r2(Math.min(settlement.net - vatPaid(settlement), left)));
    owed.set(settlement.id, amount);
    left -= amount;
  }
  return owed;
}
