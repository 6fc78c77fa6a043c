import { type CompanyData, listOf, S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { type BalanceMap, bal, balMaps } from '../balances/balances.ts';
import { firstDate } from '../balances/journal.ts';
import { ctyP } from '../countries.ts';
import { addDays, monLabel, monthEnd, todayISO, ymAdd, ymIdx, ymOf } from '../dates.ts';
import { entry, role } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { paidOf } from '../posting/dues.ts';
import type { VatCycleChange, VatSettlement } from '../records.ts';
import { settlesVat, type VatBalances, type VatPeriod, vatIn, vatReturn, vatSettled } from './vat.ts';
import { calendarPeriod, vatCycles } from './vat-cycles.ts';

/** The periods of the VAT return, their settlements and the amounts still to be paid. */

/** The last day for the return of a period that ends on this day. */
export const vatReturnDue = (to: string, { vatDue } = ctyP()): string =>
  typeof vatDue === 'number' ? addDays(to, vatDue) : monthEnd(ymAdd(ymOf(to), 1));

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

/** The months of a period: "Mar 2026", or "Jan – Mar 2026". */
export function monthsOf({ from, to }: VatPeriod): string {
  const [first, last] = [ymOf(from), ymOf(to)];
  if (first === last) return monLabel(last, true);
  return `${monLabel(first, first.slice(0, 4) !== last.slice(0, 4))} – ${monLabel(last, true)}`;
}

/** The periods that were settled, or whose return the bookkeeping service has recorded. */
export const filedPeriods = (d: Readonly<CompanyData>): VatPeriod[] => [
  ...listOf<VatSettlement>(d, 'vatReturns').filter(({ status }) => status === 'posted'),
  ...listOf<VatPeriod & { kind: string }>(d, 'bkFilings').filter(({ kind }) => kind === 'vat'),
];

/** Returns a function that finds the period of a day. Filed periods keep their dates; the others end where these begin. */
function periodFinder(d: Readonly<CompanyData>): (day: string) => VatPeriod {
  const cycles = vatCycles(d);
  const filed = filedPeriods(d);
  return (day) => {
    const own = filed.find(({ from, to }) => from <= day && to >= day);
    if (own) return { from: own.from, to: own.to };
    const at = cycles.findLastIndex(({ from }) => from <= day);
    const { from: first, cycle } = cycles[at] as VatCycleChange;
    const period = calendarPeriod(day, cycle);
    if (first > period.from) period.from = first;
    const next = cycles[at + 1]?.from;
    if (next && next <= period.to) period.to = addDays(next, -1);
    for (const { from, to } of filed) {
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

/** A period with what its settlement would post: the whole balances, including those of earlier periods. */
export type DuePeriod = VatPeriod & VatBalances;

/** The periods that ended before a day and have VAT to settle, the first one first. */
export function periodsDue(before = todayISO()): DuePeriod[] {
  const open = bookedPeriods().filter((period) => period.to < before && !settlementWith(period));
  const balances = balMaps(open.map(({ to }) => ({ to })));
  const due = open.map((period, at) => ({ ...period, ...vatIn(balances[at] as BalanceMap) }));
  const settled = vatSettled();
  // Who settles or pays by hand often does so after the period. The balances include those of earlier periods.
  const last = due.findIndex(({ to, net }) => {
    const later = sum(settled, (one) => one.date > to && one.isRefund === net < 0 && one.net);
    return net !== 0 && later / net >= 1;
  });
  return due
    .slice(0, last < 0 ? undefined : last)
    .filter(({ out, inn }) => out || inn)
    .reverse();
}

interface LaterChange {
  /** The present net amount less the settled one. */
  difference: number;
  /** The periods with which the difference is settled. */
  paidWith: VatPeriod[];
}

/** By how much a period's return has changed since it was settled, if at all. */
export function changeSince(
  { from, to, filed, je }: Readonly<VatSettlement>,
  now = vatReturn(from, to).net,
): LaterChange | undefined {
  const difference = filed === undefined ? 0 : r2(now - filed);
  if (!difference) return undefined;
  const postedAt = (id: string): string => entry(id)?.at ?? '';
  const settlements = S.vatReturns.toSorted((a, b) => (a.to < b.to ? -1 : 1));
  const next = vatPeriodOn(addDays(settlements.at(-1)?.to ?? to, 1));
  const [output, input] = [role('vat_out'), role('vat_in')];
  const settledAt = postedAt(je);
  const paid = new Map<VatPeriod, number>();
  for (const posted of S.entries) {
    const { status, date, at, lines } = posted;
    if (status !== 'posted' || date < from || date > to || at <= settledAt || settlesVat(posted)) continue;
    // An entry is in the first settlement that was posted after it.
    const period = settlements.find((later) => later.to > to && postedAt(later.je) >= at) ?? next;
    const vat = sum(lines, ({ acc, dr, cr }) => (acc === output || acc === input ? cr - dr : 0));
    paid.set(period, r2((paid.get(period) ?? 0) + vat));
  }
  return { difference, paidWith: [...paid].flatMap(([period, amount]) => (amount ? period : [])) };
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
