import { readOnce } from '../../kernel/read-once.ts';
import { type CompanyData, listOf, S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { entriesOn, firstDate } from '../balances/journal.ts';
import { ctyP } from '../countries.ts';
import { addDays, monLabel, monthEnd, NO_END, todayISO, ymAdd, ymIdx, ymOf } from '../dates.ts';
import { acc, byId, entry, openBooks, voucher } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { mayPayVat } from '../posting/entry-marks.ts';
import type { JournalEntry, VatCycleChange, VatSettlement } from '../records.ts';
import { tax } from '../taxes.ts';
import { periodFinder, settlementsInForce, type VatPeriod, vatReturn } from './vat.ts';
import { calendarPeriod, vatCycles } from './vat-cycles.ts';
import { hasMoney, type VatEntry, vatEntries } from './vat-entries.ts';
import {
  addTax,
  applyShares,
  isOpen,
  isTaken,
  opposite,
  owedFor,
  type Share,
  settledShares,
  sharesOf,
  type TaxPeriod,
} from './vat-shares.ts';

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

/**
 * Whether the company returns VAT. One that isn't registered has a standard rate of 0%, but so may one that only sells at 0%: its VAT
 * number or an earlier return tells, as a missed return costs a fine.
 */
export const filesVat = (): boolean => tax('S').rate > 0 || !!S.settings.company.vat || filedPeriods(S).length > 0;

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

/** Whether VAT payable that is taken over within a period is for the one before, whose return was not due yet. */
const isForFormer = (date: string, own: VatPeriod, former: VatPeriod): boolean =>
  date < own.to && vatReturnDue(former.to) >= date;

/** The first day of the books, or of the period before them for which VAT was taken over. */
function firstBooked(): string {
  const first = firstDate();
  const takenOver = entriesOn([openBooks.role('vat_pay')]).find(({ opening }) => opening);
  if (!takenOver) return first;
  const own = vatPeriodOn(takenOver.date);
  const former = vatPeriodOn(addDays(own.from, -1));
  return former.from < first && isForFormer(takenOver.date, own, former) ? former.from : first;
}

/** The periods of the books, the one in progress first. */
export function bookedPeriods(): VatPeriod[] {
  const today = todayISO();
  const earliest = firstBooked();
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

interface Payments {
  /** The periods of the books, and one for all days after today's. */
  periods: readonly Readonly<ReturnPeriod>[];
  /** For which of them an entry settles or pays VAT. */
  periodOf: ReadonlyMap<Readonly<JournalEntry>, Readonly<VatPeriod>>;
  /** The end of the last period that was settled or paid. */
  returnedTo: string;
}

/**
 * A return is open while its tax is on the tax accounts. It is settled once the page has done that, or once entries by hand have
 * taken all of its tax from there, or paid it.
 */
interface ReturnPeriod extends TaxPeriod {
  isSettled: boolean;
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

/** The period of an entry whose amount doesn't tell it. */
function likelyPeriod({ entry, out, inn, taken, paid }: VatEntry, begun: readonly TaxPeriod[]): TaxPeriod {
  const { date, opening, lines } = entry;
  const own = begun.at(-1) as TaxPeriod;
  const former = begun.at(-2) ?? own;
  const isLastDay = own.to === date;
  // What another program has owed at the end of a period is for that one, unless its tax is still on accounts of its own.
  if (opening) return (isLastDay ? out === inn : !isForFormer(date, own, former)) ? own : former;
  // Some settle a few days before the end, when nothing is left on the tax accounts from the period before.
  const isOwnTax = isLastDay || ((taken.out || taken.inn) && isTaken(former));
  if (isOwnTax && !hasMoney(lines)) return own;
  // A refund that is for several periods is not for one that owes.
  return begun.findLast((period) => paid < 0 && period !== own && owedFor(period) < 0) ?? former;
}

/** What entries have settled and paid of each period. */
const vatPayments = readOnce((): Payments => {
  const booked = bookedPeriods().reverse();
  const after = { from: addDays(booked.at(-1)?.to ?? '', 1), to: NO_END };
  const periods = [...booked, after].map((period) => ({ ...period, vat: 0, paid: 0, out: 0, inn: 0, isSettled: false }));
  const periodOn = periodFinder(periods);
  const taxPeriodOf = taxPeriods(periods);
  const shares = new Map<VatEntry, readonly Share[]>();
  const periodOf = new Map<Readonly<JournalEntry>, VatPeriod>();
  let returnedTo = '';

  function find(posted: VatEntry): readonly Share[] {
    const { entry, undoes } = posted;
    const settlement = entry.src?.t === 'vat' && byId(S.vatReturns, entry.src.id);
    if (settlement) return settledShares(periods, settlement.to);
    const end = entry.paysVat || linkedTo(entry)?.to;
    // One before the first entry is not among them.
    const begun = periods.slice(0, Math.max(0, periodOn(end || entry.date)) + 1);
    const named = end ? begun.at(-1) : undefined;
    const undone = undoes && shares.get(undoes);
    if (undone && (!named || named === undone.at(-1)?.period)) return opposite(undone);
    return sharesOf(posted, { periods: begun, isNamed: !!named }, named ?? likelyPeriod(posted, begun));
  }

  for (const posted of vatEntries()) {
    const { entry, purpose, out, inn, paid, undoes, isUndone } = posted;
    const own = (out || inn) && periods[taxPeriodOf(entry)];
    if (own) addTax(own, out, inn);
    if (!paid && purpose !== 'payment' && purpose !== 'transfer') continue;
    const found = find(posted);
    shares.set(posted, found);
    applyShares(found);
    const { period } = found.at(-1) ?? {};
    if (!period) continue;
    periodOf.set(entry, period);
    if (!undoes && !isUndone && period.to > returnedTo) returnedTo = period.to;
  }
  const settledTo = settlementsInForce().reduce((last, { to }) => (to > last ? to : last), '');
  for (const period of periods) {
    // With only reverse charge, nothing is left of both taxes together. Later payments may have left them where they are.
    const isReturned = isOpen(period.vat) || !isOpen(period.out) || period.to <= returnedTo;
    period.isSettled = period.to <= settledTo || (isReturned && isTaken(period));
  }
  return { periods, periodOf, returnedTo };
});

const endedBefore = (day: string): Readonly<ReturnPeriod>[] => vatPayments().periods.filter(({ to }) => to < day);

/**
 * What is owed for each period, by its first day; negative while a refund is outstanding. What was paid too much, and refunds,
 * lower what is owed for the periods before, then for those after.
 */
function setOff(periods: readonly Readonly<TaxPeriod>[]): Map<string, number> {
  const balances = periods.map((period) => ({ from: period.from, owed: owedFor(period) }));
  for (const [index, balance] of balances.entries()) {
    for (const other of [...balances.slice(0, index).reverse(), ...balances.slice(index + 1)]) {
      const part = Math.min(-balance.owed, other.owed);
      if (part <= 0) continue;
      balance.owed = r2(balance.owed + part);
      other.owed = r2(other.owed - part);
    }
  }
  return new Map(balances.map(({ from, owed }) => [from, owed]));
}

/** What is still owed for each period that ended before a day. */
export const vatOwed = (before = todayISO()): Map<string, number> => setOff(endedBefore(before));

/**
 * What can be paid or refunded now for each period that ended before a day. What is still to be settled changes nothing in that
 * for the others.
 */
export function vatOutstanding(before = todayISO()): Map<string, number> {
  const ended = endedBefore(before);
  return new Map([...setOff(ended), ...setOff(ended.filter(({ isSettled }) => isSettled))]);
}

/** What is still to be paid for a settlement: for its period, and for those before it that it includes. */
export function vatStillOwed(settlement: Readonly<VatSettlement>): number {
  const owed = vatOutstanding();
  return sum(vatPayments().periods, (period) => settlementWith(period)?.id === settlement.id && (owed.get(period.from) ?? 0));
}

/** An entry by hand on the accounts of VAT. */
export interface EntryByHand {
  entry: Readonly<JournalEntry>;
  /** By how much it lowers what is owed. */
  amount: number;
  /** The period that it pays; none when it records tax, which is in the return. */
  pays: VatPeriod | undefined;
}

/**
 * The entries by hand in a period, and those that pay it, so that somebody can say what they are for. Sales, moves to VAT payable
 * and payments of a settlement leave no doubt.
 */
export function vatByHand({ from, to }: VatPeriod): EntryByHand[] {
  const { periodOf } = vatPayments();
  const isSale = ({ entry, out, inn, paid }: VatEntry): boolean =>
    out > 0 && !inn && !paid && entry.lines.some((line) => line.cr > 0 && acc(line.acc)?.type === 'revenue');
  return vatEntries().flatMap((posted) => {
    const { entry, purpose, out, inn, paid } = posted;
    const pays = periodOf.get(entry);
    const isShown = pays?.from === from || (entry.date >= from && entry.date <= to);
    const isClear = purpose === 'transfer' || !mayPayVat(entry) || entry.reversedBy || linkedTo(entry) || isSale(posted);
    return isShown && !isClear ? { entry, amount: r2(pays ? paid : inn - out), pays } : [];
  });
}

/** The first days of the periods whose VAT an entry has moved to another account, such as one for VAT that is still to be paid. */
export function movedPeriods(): Set<string> {
  const { periodOf } = vatPayments();
  const moves = vatEntries().filter(
    ({ entry, paid, isUndone, undoes }) => paid && !isUndone && !undoes && !entry.opening && !hasMoney(entry.lines),
  );
  return new Set(moves.flatMap(({ entry }) => periodOf.get(entry)?.from ?? []));
}

/** A period for which something is still owed, to be refunded or to be settled. */
export interface OpenPeriod extends VatPeriod {
  owed: number;
  /** Whether the amount is on the account for VAT payable, or still on the tax accounts. */
  isSettled: boolean;
}

/** The periods that ended before a day and are still open, the first one first. */
export function openPeriods(before = todayISO()): OpenPeriod[] {
  const outstanding = vatOutstanding(before);
  return endedBefore(before).flatMap((period) => {
    const { from, to, isSettled } = period;
    const owed = outstanding.get(from) ?? 0;
    return isOpen(owed) || !isSettled ? { from, to, owed, isSettled } : [];
  });
}

/** The periods that ended before a day and have VAT to settle, the first one first. */
export const periodsDue = (before?: string): OpenPeriod[] => openPeriods(before).filter(({ isSettled }) => !isSettled);

/**
 * Whether a period has ended and nothing is left to settle or to pay for it. A return without VAT has to be filed as well: it is
 * when a later one was settled or paid.
 */
export function isVatPaid(period: VatPeriod): boolean {
  const { from, to } = period;
  if (to >= todayISO() || openPeriods().some((open) => open.from === from && (open.owed > 0 || !open.isSettled))) return false;
  return !!settlementWith(period) || to <= vatPayments().returnedTo;
}

interface LaterChange {
  /** What later entries have added to the net amount. */
  difference: number;
  /** The periods with which the difference is settled. */
  paidWith: VatPeriod[];
}

/** By how much a period's return has changed since it was settled, if at all. */
export function changeSince(
  { from, to, filed, je }: Readonly<VatSettlement>,
  now = vatReturn(from, to).net,
): LaterChange | undefined {
  if (filed === undefined || now === filed) return undefined;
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
  // Earlier releases have settled the VAT on bills of clearing agents without counting it in the return: that is no change.
  const difference = sum([...paid.values()]);
  return difference ? { difference, paidWith: [...paid].flatMap(([period, amount]) => (amount ? period : [])) } : undefined;
}
