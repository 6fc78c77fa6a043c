import { type CompanyData, listOf, S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { type BalanceMap, bal, balMap, balMaps, signed } from '../balances/balances.ts';
import { firstDate } from '../balances/journal.ts';
import { ctyP, vatCycle } from '../countries.ts';
import { addDays, monLabel, monthEnd, todayISO, ymAdd, ymIdx, ymOf } from '../dates.ts';
import { openBooks, role } from '../lookups.ts';
import { r2 } from '../money.ts';
import { paidOf } from '../posting/dues.ts';
import type { VatCycle, VatSettlement } from '../records.ts';
import { type VatPeriod, vatReturn } from './vat.ts';

/** The periods of the VAT return, their settlements and the amounts still to be paid. */

/** The last day for the return of a period that ends on this day. */
export const vatReturnDue = (to: string, { vatDue } = ctyP()): string =>
  typeof vatDue === 'number' ? addDays(to, vatDue) : monthEnd(ymAdd(ymOf(to), 1));

/** The first month with which a quarter ends. */
export const QUARTER_END: Readonly<Record<VatCycle, number>> = { q: 3, q1: 1, q2: 2, m: 0 };

/** The last month of the period that holds a month. */
const lastMonth = (month: string, cycle: VatCycle): string =>
  cycle === 'm' ? month : ymAdd(month, (QUARTER_END[cycle] - Number(month.slice(5)) + 12) % 3);

/** Nobody returns VAT for earlier days: the year is a typo. */
const EARLIEST = '1900-01-01';

/** How many months a period has. */
export const monthsIn = ({ from, to }: VatPeriod): number => ymIdx(to) - ymIdx(from) + 1;

/** A period within a sentence. */
export function periodName(period: VatPeriod): string {
  const { to } = period;
  const months = monthsIn(period);
  if (months === 1) return L(`شهر ${monLabel(to, true)}`, monLabel(to, true));
  return months === 3
    ? L(`الربع المنتهي في ${ltr(to)}`, `quarter ending ${to}`)
    : L(`الفترة المنتهية في ${ltr(to)}`, `the period ending ${to}`);
}

/** Returns a function that finds the period of a day. Settled periods keep their dates; the others end where these begin. */
function periodFinder(d: Readonly<CompanyData>): (day: string) => VatPeriod {
  const cycle = vatCycle(d);
  const settled = listOf<VatSettlement>(d, 'vatReturns').filter(({ status }) => status === 'posted');
  return (day) => {
    const own = settled.find(({ from, to }) => from <= day && to >= day);
    if (own) return { from: own.from, to: own.to };
    const month = lastMonth(ymOf(day), cycle);
    const period = { from: `${ymAdd(month, cycle === 'm' ? 0 : -2)}-01`, to: monthEnd(month) };
    for (const { from, to } of settled) {
      if (to < day && to >= period.from) period.from = addDays(to, 1);
      if (from > day && from <= period.to) period.to = addDays(from, -1);
    }
    return period;
  };
}

/** The company's periods from the one that holds the first day to the one that holds the last. */
export function vatPeriods(first: string, last: string, d: Readonly<CompanyData> = S): VatPeriod[] {
  const periodOn = periodFinder(d);
  const periods: VatPeriod[] = [];
  let day = first < EARLIEST ? EARLIEST : first;
  while (day <= last) {
    const period = periodOn(day);
    periods.push(period);
    day = addDays(period.to, 1);
  }
  return periods;
}

/** The period that holds a day. */
export const vatPeriodOn = (day: string): VatPeriod => periodFinder(S)(day);

/** The periods of the books, the one in progress first. */
export function bookedPeriods(): VatPeriod[] {
  const today = todayISO();
  const earliest = firstDate();
  return vatPeriods(earliest < today ? earliest : today, today).reverse();
}

export const vatSettlementOf = (period: VatPeriod): VatSettlement | undefined =>
  S.vatReturns.find(
    (settlement) => settlement.status === 'posted' && settlement.from === period.from && settlement.to === period.to,
  );

/** The settlement that includes the VAT of a period: its own, or the first later one. */
export const settlementWith = ({ to }: VatPeriod): VatSettlement | undefined =>
  S.vatReturns
    .filter((settlement) => settlement.status === 'posted' && settlement.to >= to)
    .reduce<VatSettlement | undefined>((first, next) => (first && first.to <= next.to ? first : next), undefined);

/** The periods that ended before a day and have VAT to settle, the first one first. */
export function periodsDue(before = todayISO()): VatPeriod[] {
  const open = bookedPeriods().filter((period) => period.to < before && !settlementWith(period));
  const balances = balMaps(open.map(({ to }) => ({ to })));
  const accounts = ['vat_out', 'vat_in'].map((name) => openBooks.role(name) ?? '');
  const hasVat = (balance: BalanceMap | undefined): boolean => accounts.some((code) => signed(code, balance?.get(code)));
  return open.filter((_, at) => hasVat(balances[at])).reverse();
}

interface LaterChange {
  /** The present net amount less the settled one. */
  difference: number;
  /** The period with which the difference is settled. */
  paidWith: VatPeriod;
}

/** By how much a period's return has changed since it was settled, if at all. */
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
  return { difference, paidWith: vatPeriodOn(addDays(isOpen ? last : to, 1)) };
}

/** The amount paid for a settlement. */
export const vatPaid = (settlement: Readonly<VatSettlement>): number => paidOf('vatFor', settlement.id);

/**
 * The unpaid amount of each settlement, by its id; negative while a refund is outstanding. The balance of VAT payable belongs
 * to the latest settlements, so refunds and payments that aren't linked to a settlement count for the oldest ones.
 */
export function vatOwed(payable: number = bal(role('vat_pay'))): Map<string, number> {
  const owed = new Map<string, number>();
  let left = payable;
  for (const settlement of S.vatReturns.toSorted((a, b) => (a.to < b.to ? 1 : -1))) {
    const { net } = settlement;
    const amount = net < 0 ? Math.min(0, Math.max(net, left)) : Math.max(0, Math.min(net - vatPaid(settlement), left));
    owed.set(settlement.id, r2(amount));
    left -= amount;
  }
  return owed;
}
