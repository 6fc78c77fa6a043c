import { readOnce } from '../../kernel/read-once.ts';
import { type CompanyData, listOf, S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { balMap } from '../balances/balances.ts';
import { firstDate } from '../balances/journal.ts';
import { ctyP } from '../countries.ts';
import { addDays, monLabel, monthEnd, NO_END, todayISO, ymAdd, ymIdx, ymOf } from '../dates.ts';
import { acc, byId, entry, openBooks, voucher } from '../lookups.ts';
import { halfUnit, r2, sum } from '../money.ts';
import { mayPayVat } from '../posting/entry-marks.ts';
import type { JournalEntry, VatCycleChange, VatSettlement } from '../records.ts';
import { periodFinder, settlementsInForce, type VatPeriod, vatIn, vatReturn } from './vat.ts';
import { calendarPeriod, vatCycles } from './vat-cycles.ts';
import { type VatEntry, vatEntries } from './vat-entries.ts';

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
function ownPeriods(d: Readonly<CompanyData>): (day: string) => VatPeriod {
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
  const periodOn = ownPeriods(d);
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
export const vatPeriodOn = (day: string): VatPeriod => ownPeriods(S)(day);

/** The periods of the books, the one in progress first. */
export function bookedPeriods(): VatPeriod[] {
  const today = todayISO();
  const earliest = firstDate();
  return vatPeriods(earliest < today ? earliest : today, today).reverse();
}

/** The settlement of a period by itself. */
export const vatSettlementOf = (period: VatPeriod): VatSettlement | undefined =>
  settlementsInForce().find(({ from, to }) => from === period.from && to === period.to);

/** The settlement that includes the VAT of a period: its own, or the first later one. */
export const settlementWith = (period: VatPeriod): VatSettlement | undefined =>
  settlementsInForce()
    .filter(({ to }) => to >= period.to)
    .reduce<VatSettlement | undefined>((first, next) => (first && first.to <= next.to ? first : next), undefined);

/** A period with its VAT and with what was paid for it. */
interface PaidPeriod extends VatPeriod {
  vat: number;
  paid: number;
}

interface Payments {
  /** The periods of the books, and one for all days after today's. */
  periods: readonly Readonly<PaidPeriod>[];
  /** For which of them an entry pays. */
  periodOf: ReadonlyMap<Readonly<JournalEntry>, Readonly<PaidPeriod>>;
}

/** Finds the period with which tax is due. What is posted after the settlement of its period is due with the next one. */
function taxPeriods(periods: readonly VatPeriod[]): (entry: Readonly<JournalEntry>) => number {
  const periodOn = periodFinder(periods);
  // Of a settlement that was taken back and posted again, the last one counts.
  const settledAt = new Map(S.vatReturns.map(({ to, je }) => [to, entry(je)?.at ?? NO_END]));
  const settlements = [...settledAt].sort(([a], [b]) => (a > b ? -1 : 1));
  const closedAt = periods.map(({ to }) => settlements.findLast(([end]) => end >= to)?.[1] ?? NO_END);
  return ({ date, at }) => {
    const index = periodOn(date);
    if (at <= (closedAt[index] ?? NO_END)) return index;
    const [last = ''] = settlements.find(([, settled]) => settled < at) ?? [];
    return last < date ? index : Math.max(index, periodOn(addDays(last, 1)));
  };
}

/** The settlement that a payment names. */
const linkedTo = ({ src }: Readonly<JournalEntry>): VatSettlement | undefined =>
  src?.t === 'voucher' ? byId(S.vatReturns, voucher(src.id)?.vatFor) : undefined;

/**
 * Which period each payment is for: the one that it names, else the last that owes exactly this amount, by itself or with all
 * before it, else the last that had ended.
 */
const vatPayments = readOnce((): Payments => {
  const booked = bookedPeriods().reverse();
  const after = { from: addDays(booked.at(-1)?.to ?? '', 1), to: NO_END };
  const periods = [...booked, after].map((period): PaidPeriod => ({ ...period, vat: 0, paid: 0 }));
  const periodOn = periodFinder(periods);
  const taxPeriodOf = taxPeriods(periods);
  const periodOf = new Map<Readonly<JournalEntry>, PaidPeriod>();
  const owed = ({ vat, paid }: PaidPeriod): number => r2(vat - paid);

  function paidPeriod({ entry, out, inn, paid, undoes }: VatEntry): PaidPeriod | undefined {
    const named = entry.paysVat || linkedTo(entry)?.to;
    // One before the first entry is not among them.
    if (named) return periods[Math.max(0, periodOn(named))];
    const undone = undoes && periodOf.get(undoes.entry);
    if (undone) return undone;
    const present = periodOn(entry.date);
    // What another program has owed at the end of a period is for that one, unless its tax is still on accounts of its own.
    if (entry.opening && out === inn && periods[present]?.to === entry.date) return periods[present];
    const begun = periods.slice(0, present + 1);
    let total = sum(begun, owed);
    const exact = begun.findLast((period) => {
      const own = owed(period);
      const isExact = own !== 0 && (own === paid || r2(total) === paid);
      total -= own;
      return isExact;
    });
    // A refund that is for several periods is not for one that owes.
    const refunded = periods.findLast((period, index) => paid < 0 && index < present && owed(period) < 0);
    return exact ?? refunded ?? periods[Math.max(0, present - 1)];
  }

  /** What is more than the period owes, or has to get back, is for those before it. A later invoice changes nothing in that. */
  function pay(period: PaidPeriod, paid: number): void {
    const sign = Math.sign(paid);
    let left = paid * sign;
    for (const earlier of periods.slice(0, periods.indexOf(period)).reverse()) {
      const part = Math.min(left - owed(period) * sign, owed(earlier) * sign);
      if (part <= 0) continue;
      earlier.paid += part * sign;
      left -= part;
    }
    period.paid += left * sign;
  }

  for (const posted of vatEntries()) {
    const { entry, out, inn, paid, isUndone, undoes } = posted;
    if (out !== inn) {
      const period = periods[taxPeriodOf(entry)];
      if (period) period.vat += out - inn;
    }
    const period = paid ? paidPeriod(posted) : undefined;
    if (!period) continue;
    periodOf.set(entry, period);
    if (isUndone || undoes) period.paid += paid;
    else pay(period, paid);
  }
  return { periods, periodOf };
});

interface Balanced extends Readonly<PaidPeriod> {
  /** What is still owed; negative while a refund is outstanding. */
  owed: number;
  /** The periods that have lowered it, or that it has lowered. */
  setOff: Balanced[];
}

/**
 * The periods that ended before a day, with what is owed for them. What was paid too much, and refunds, lower what is owed for
 * the periods before, then for those after.
 */
function balancedPeriods(before: string): Balanced[] {
  const ended = vatPayments()
    .periods.filter(({ to }) => to < before)
    .map((period): Balanced => ({ ...period, owed: r2(period.vat - period.paid), setOff: [] }));
  for (const [index, period] of ended.entries()) {
    for (const other of [...ended.slice(0, index).reverse(), ...ended.slice(index + 1)]) {
      const part = Math.min(-period.owed, other.owed);
      if (part <= 0) continue;
      period.owed = r2(period.owed + part);
      other.owed = r2(other.owed - part);
      period.setOff.push(other);
      other.setOff.push(period);
    }
  }
  return ended;
}

/** What is still owed for each period that ended before a day, by its first day; negative while a refund is outstanding. */
export const vatOwed = (before = todayISO()): Map<string, number> =>
  new Map(balancedPeriods(before).map(({ from, owed }) => [from, owed]));

/** What is still owed on a settlement: for its period, and for those before it that it includes. */
export function owedOn(settlement: Readonly<VatSettlement>): number {
  const owed = vatOwed();
  return sum(vatPayments().periods, (period) => settlementWith(period)?.id === settlement.id && (owed.get(period.from) ?? 0));
}

/** An entry by hand that lowers what is on the accounts of VAT, or that only moves money there. */
export interface EntryByHand {
  entry: Readonly<JournalEntry>;
  amount: number;
  /** The period that it pays; none when it records tax, which is in the return. */
  pays: VatPeriod | undefined;
}

/** The entries by hand in a period, and those that pay it, but for payments of a settlement. */
export function vatByHand({ from, to }: VatPeriod): EntryByHand[] {
  const { periodOf } = vatPayments();
  const taxes = ['vat_out', 'vat_in', 'vat_pay'].map(openBooks.role);
  // Tax that came with a sale, or back from the tax authority.
  const isMoneyOnly = ({ lines }: Readonly<JournalEntry>): boolean =>
    lines.every(({ acc: code }) => taxes.includes(code) || acc(code)?.cash);
  return vatEntries().flatMap(({ entry, purpose, out, inn, paid }) => {
    const pays = periodOf.get(entry);
    const amount = r2(pays ? paid : inn - out);
    const isShown = pays?.from === from || (entry.date >= from && entry.date <= to);
    const isOpen = purpose !== 'transfer' && mayPayVat(entry) && !entry.reversedBy && !linkedTo(entry);
    return isShown && isOpen && (pays || amount > 0 || isMoneyOnly(entry)) ? { entry, amount, pays } : [];
  });
}

/** The first days of the periods whose VAT an entry has moved to another account, such as one for VAT that is still to be paid. */
export function movedPeriods(): Set<string> {
  const { periodOf } = vatPayments();
  const moves = vatEntries().filter(
    ({ entry, isUndone, undoes }) => !isUndone && !undoes && !entry.opening && !entry.lines.some((line) => acc(line.acc)?.cash),
  );
  return new Set(moves.flatMap(({ entry }) => periodOf.get(entry)?.from ?? []));
}

const isOpen = (amount: number): boolean => Math.abs(amount) > halfUnit();

/** A period for which something is still owed, to be refunded or to be settled. */
export interface OpenPeriod extends VatPeriod {
  owed: number;
  /** Whether the amount is on the account for VAT payable, or still on the tax accounts. */
  isSettled: boolean;
}

/** The periods that ended before a day and are still open, the first one first. */
export function openPeriods(before = todayISO()): OpenPeriod[] {
  const ended = balancedPeriods(before);
  const present = sum(vatPayments().periods, ({ to, vat }) => to >= before && vat);
  // What is on the account for VAT payable is that of the first periods.
  let left = r2(vatIn(balMap()).net - present);
  const unsettled = new Set<Balanced>();
  for (const period of ended.toReversed()) {
    const { owed } = period;
    const part = owed < 0 ? Math.min(0, Math.max(owed, left)) : Math.max(0, Math.min(owed, left));
    left = r2(left - part);
    if (isOpen(part)) unsettled.add(period);
  }
  return ended.flatMap((period) => {
    const { from, to, vat, paid, owed, setOff } = period;
    // What was paid too much by hand leaves nothing to settle.
    const isPaid = paid > 0 && vat >= 0 && r2(vat - paid) <= 0;
    // A refund is settled together with the period that uses it.
    const isOnAccount = !unsettled.has(period) && (isOpen(owed) || !setOff.some((other) => unsettled.has(other)));
    const isSettled = isPaid || isOnAccount || !!settlementWith(period);
    return isOpen(owed) || !isSettled ? { from, to, owed, isSettled } : [];
  });
}

/** The periods that ended before a day and have VAT to settle, the first one first. */
export const periodsDue = (before?: string): OpenPeriod[] => openPeriods(before).filter(({ isSettled }) => !isSettled);

/**
 * Whether a period has ended and nothing is left to settle or to pay for it. A return without VAT has to be filed as well: it is
 * when a later one was settled or paid.
 */
export function isVatPaid({ from, to }: VatPeriod): boolean {
  if (to >= todayISO() || openPeriods().some((open) => open.from === from && (open.owed > 0 || !open.isSettled))) return false;
  const isReturned = (other: PaidPeriod): boolean =>
    (other.to >= to && isOpen(other.paid)) || (other.from === from && isOpen(other.vat));
  return !!settlementWith({ from, to }) || vatPayments().periods.some(isReturned);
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
  const settledAt = postedAt(je);
  const paid = new Map<VatPeriod, number>();
  for (const { entry, out, inn } of vatEntries()) {
    const { date, at } = entry;
    if (date < from || date > to || at <= settledAt) continue;
    // An entry is in the first settlement that was posted after it.
    const period = settlements.find((later) => later.to > to && postedAt(later.je) >= at) ?? next;
    paid.set(period, r2((paid.get(period) ?? 0) + out - inn));
  }
  return { difference, paidWith: [...paid].flatMap(([period, amount]) => (amount ? period : [])) };
}
