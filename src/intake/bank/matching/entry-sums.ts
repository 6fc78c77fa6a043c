import { joined } from '../../../ledger/books.ts';
import { addDays } from '../../../ledger/dates.ts';
import { voucher } from '../../../ledger/lookups.ts';
import { fmt, r2, smallestUnit, sum } from '../../../ledger/money.ts';
import type { BankPart } from '../bank.rules.ts';
import type { BankBookItem } from '../bank-book.ts';
import { isCardPayment } from '../card-sales.ts';
import { type HighestFee, highestCardFee, noFee } from './bank-fees.ts';
import { isCashDeposit } from './cash-deposits.ts';
import { chequeOf, type EntryMatches, entriesIn, UNSURE } from './entry-matches.ts';
import { addTo, namedIn, type ReadLine, type Side } from './line-names.ts';

/**
 * Finds lines that stand for several entries, such as the card payments of a day. Among many amounts, some come to anything by
 * chance: only those in a row count.
 */

/** What lines are compared with, and the entries that were found for them so far. */
export interface Compared extends EntryMatches {
  sideOf: (amount: number) => Side;
  /** What the books hold on each account and no line stands for yet, by amount. */
  books: Map<string, Map<number, BankBookItem[]>>;
}

/** How many days before a line its entries begin. */
const BEFORE = 4;
/** Among more entries than these, some in a row come to any amount: only whole days count. */
export const FEW = 30;

/** Amounts of fewer units than these, whatever the unit, are too round to tell payments apart. */
const ROUND = 500;

/** Entries with their total. */
interface Group {
  items: readonly BankBookItem[];
  total: number;
}

export const groupOf = (items: readonly BankBookItem[]): Group => ({ items, total: sum(items, ({ amt }) => Math.abs(amt)) });
const NONE = groupOf([]);

/** Whether an entry is a cheque that the company has written: the bank shows each on a line of its own. */
export const isWrittenCheque = ({ amt, entry }: BankBookItem): boolean => amt < 0 && !!chequeOf(entry);

/** Money in, money out without written cheques, or these. */
export type Direction = boolean | 'cheques';

/** What no line stands for yet, by account, direction and party (or any), then by day. */
export class Waiting {
  readonly #days = new Map<string, Map<string, Group>>();
  readonly #around = new Map<string, readonly Group[]>();

  static *in({ books, found }: Compared, from: string, to: string): Generator<void, Waiting> {
    const matched = entriesIn(found);
    const waiting = new Waiting();
    for (const [account, byAmount] of books) {
      const byKey = new Map<string, Map<string, BankBookItem[]>>();
      for (const items of byAmount.values()) {
        yield;
        for (const item of items) {
          const { id, date, src } = item.entry;
          // The bank pays card sales of the till in its own way.
          const isSale = src?.t === 'voucher' && voucher(src.id)?.pos;
          if (date < from || date > to || matched.has(id) || isSale) continue;
          for (const key of Waiting.#keysOf(account, item)) {
            const days = byKey.get(key) ?? new Map<string, BankBookItem[]>();
            addTo(days, date, item);
            byKey.set(key, days);
          }
        }
      }
      for (const [key, days] of byKey) waiting.#days.set(key, new Map([...days].map(([date, items]) => [date, groupOf(items)])));
    }
    return waiting;
  }

  static #keysOf(account: string, item: BankBookItem): string[] {
    const parties = new Set(['', ...item.entry.lines.map(({ ct }) => ct)]);
    const direction: Direction = isWrittenCheque(item) ? 'cheques' : item.amt > 0;
    return [...parties].map((party) => joined(account, String(direction), party));
  }

  /** What is on the days from so many before a date to so many after it. */
  around(account: string, direction: Direction, party: string, date: string, before: number, after: number): readonly Group[] {
    const own = joined(account, String(direction), party);
    const days = this.#days.get(own);
    if (!days) return [];
    const key = joined(own, date, String(before), String(after));
    const dayOf = (_: unknown, day: number): Group => days.get(addDays(date, day - before)) ?? NONE;
    const groups = this.#around.get(key) ?? Array.from({ length: before + 1 + after }, dayOf);
    this.#around.set(key, groups);
    return groups;
  }

  use(account: string, used: readonly BankBookItem[]): void {
    for (const item of used)
      for (const key of Waiting.#keysOf(account, item)) {
        const day = this.#days.get(key)?.get(item.entry.date);
        if (day) Object.assign(day, groupOf(day.items.filter((other) => other !== item)));
      }
  }
}

interface Row {
  items: readonly BankBookItem[];
  /** What the bank has kept. */
  fee: number;
}

/** The groups in a row that come to an amount, best without a fee. */
export function rowOf(money: number, groups: readonly Group[], highestFee: HighestFee): Row | undefined {
  let best: Row | undefined;
  for (const from of groups.keys()) {
    let total = 0;
    for (let end = from + 1; end <= groups.length && total < money; end++) {
      total = r2(total + (groups[end - 1]?.total ?? 0));
      const fee = r2(total - money);
      if (fee < 0 || fee > highestFee(total) || (best && fee >= best.fee)) continue;
      const items = groups.slice(from, end).flatMap((group) => group.items);
      if (fee || items.length > 1) best = { items, fee };
    }
  }
  return best;
}

/**
 * Whether amounts may come to their total by chance, as round amounts do: 500 and 300 have a unit of 100 in common, of which
 * 800 has only eight.
 */
export function areRound(amounts: readonly number[]): boolean {
  const unitsIn = (amount: number): number => Math.round(Math.abs(amount) / smallestUnit());
  const whole = sum(amounts, unitsIn);
  let unit = whole;
  for (const amount of amounts) for (let rest = unitsIn(amount); rest; ) [unit, rest] = [rest, unit % rest];
  return whole / unit < ROUND;
}

export const partOf = ({ entry, amt, of }: BankBookItem): BankPart => ({ je: entry.id, amt, ...(of && { of }) });

/** Lines for several entries. */
function* findRows(lines: readonly ReadLine[], { found, sideOf }: Compared, waiting: Waiting): Generator<void, void> {
  for (const read of lines) {
    yield;
    const { line, text } = read;
    const { acc, amt, date } = line;
    if (found.has(line.id) || !waiting.around(acc, amt > 0, '', date, BEFORE, 0).some(({ total }) => total)) continue;
    const { parties, documents, isAwaited } = namedIn(read, sideOf(amt));
    if (documents.size) continue;
    const [party = ''] = parties;
    const mayKeep = amt > 0 && !party && !isAwaited && !isCashDeposit(amt, text);
    const days = waiting.around(acc, amt > 0, party, date, BEFORE, 0);
    const isFew = sum(days, ({ items }) => items.length) <= FEW;
    const single = isFew ? days.flatMap(({ items }) => items.map((item) => groupOf([item]))) : [];
    const rowIn = (groups: readonly Group[], highestFee = noFee): Row | undefined => rowOf(Math.abs(amt), groups, highestFee);
    // Many entries come to an amount when any fee will do. Unless the text is about cards, only all those of one day count.
    const rowLessFee = (): Row | undefined =>
      isCardPayment(line, text)
        ? (rowIn(days, highestCardFee) ?? rowIn(single, highestCardFee))
        : days.map((day) => rowIn([day], highestCardFee)).find((row) => row && row.items.length > 1);
    const wholeDays = rowIn(days);
    const row = wholeDays ?? rowIn(single) ?? (mayKeep ? rowLessFee() : undefined);
    if (!row) continue;
    const { items, fee } = row;
    const isSure = wholeDays && !isAwaited && (party || !areRound(items.map((item) => item.amt)));
    waiting.use(acc, items);
    found.set(line.id, {
      kind: 'match',
      je: items[0]?.entry.id ?? '',
      parts: items.map(partOf),
      src: 'book',
      conf: isSure ? 0.9 : UNSURE,
      why: fee ? `قيود موجودة، خصم البنك منها رسوماً ${fmt(fee)}` : 'قيود موجودة مجموعها هذا المبلغ',
      whyEn: fee ? `Existing entries, less a fee of ${fmt(fee)}` : 'Existing entries that come to this amount',
    });
  }
}

/** Gives what is left, from `days` before the first line to `days` after the last one. */
export function* findSums(lines: readonly ReadLine[], context: Compared, days: number): Generator<void, Waiting> {
  const dates = lines.map(({ line }) => line.date).sort();
  const waiting = yield* Waiting.in(context, addDays(dates[0] ?? '', -days), addDays(dates.at(-1) ?? '', days));
  yield* findRows(lines, context, waiting);
  return waiting;
}
