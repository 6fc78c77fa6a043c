import { joined, parted } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import { voucher } from '../../ledger/lookups.ts';
import { fmt, r2 } from '../../ledger/money.ts';
import type { BankPart } from './bank.rules.ts';
import type { BankBookItem } from './bank-book.ts';
import { fromNarrative } from './bank-patterns.ts';
import type { Context } from './bank-sources.ts';
import { isCashDeposit } from './cash-deposits.ts';
import { DAYS, UNSURE } from './entry-matches.ts';
import { addTo, namedIn, type ReadLine } from './line-names.ts';

/**
 * Finds lines that stand for several entries, such as the card payments of a day, and entries for which the bank shows several
 * lines, such as salaries. Among many amounts, some come to anything by chance: only those in a row count.
 */

/** How many days before a line its entries begin. */
const BEFORE = 4;
/** The most that banks keep of card payments. */
const MOST_KEPT = 0.04;
/** Of more entries than these, only whole days count. */
const FEW = 30;
/** The most lines for one entry. */
const MOST_LINES = 100;

/** What no line stands for yet, by account, direction, party (or any) and day. */
class Waiting {
  readonly #items = new Map<string, BankBookItem[]>();
  readonly #used = new Set<BankBookItem>();

  add(account: string, item: BankBookItem): void {
    const { date, lines } = item.entry;
    for (const party of new Set(['', ...lines.map(({ ct }) => ct)]))
      addTo(this.#items, joined(account, String(item.amt > 0), party, date), item);
  }

  on(account: string, received: boolean, party: string, date: string): BankBookItem[] {
    return (this.#items.get(joined(account, String(received), party, date)) ?? []).filter((item) => !this.#used.has(item));
  }

  use(items: readonly BankBookItem[]): void {
    for (const item of items) this.#used.add(item);
  }
}

function* waitingIn({ books, found }: Context): Generator<void, Waiting> {
  const matched = new Set([...found.values()].map(({ je }) => je));
  const waiting = new Waiting();
  for (const [account, byAmount] of books)
    for (const item of [...byAmount.values()].flat()) {
      yield;
      const { id, src } = item.entry;
      // The bank pays card sales of the till in its own way.
      const isSale = src?.t === 'voucher' && voucher(src.id)?.pos;
      if (!matched.has(id) && !isSale) waiting.add(account, item);
    }
  return waiting;
}

interface Row {
  items: readonly BankBookItem[];
  /** What the bank has kept. */
  fee: number;
  /** Whether these are all entries of their days. */
  isWhole: boolean;
}

/** The entries in a row that come to an amount: best without a fee, then those of whole days. */
function rowFor(money: number, days: readonly (readonly BankBookItem[])[], mostKept: number): Row | undefined {
  const items = days.flat();
  const starts = new Set([0]);
  for (const day of days) starts.add(Math.max(...starts) + day.length);
  let best: Row | undefined;
  const rank = ({ fee, isWhole }: Row): number => (fee ? 2 : 0) + (isWhole ? 0 : 1);
  for (const from of items.length > FEW ? starts : items.keys()) {
    let total = 0;
    for (let end = from + 1; end <= items.length && total < money; end++) {
      total = r2(total + Math.abs(items[end - 1]?.amt ?? 0));
      const row = { items: items.slice(from, end), fee: r2(total - money), isWhole: starts.has(from) && starts.has(end) };
      const fits = row.fee ? row.fee > 0 && row.fee <= total * mostKept : row.items.length > 1;
      if (fits && (row.isWhole || items.length <= FEW) && (!best || rank(row) < rank(best))) best = row;
    }
  }
  return best;
}

const partOf = ({ entry, amt, of }: BankBookItem): BankPart => ({ je: entry.id, amt, ...(of && { of }) });

/** Lines for several entries. */
function* findRows(lines: readonly ReadLine[], { found, sideOf }: Context, waiting: Waiting): Generator<void, void> {
  for (const read of lines) {
    yield;
    const { line, text } = read;
    if (found.has(line.id)) continue;
    const { parties, documents, isAwaited } = namedIn(read, sideOf(line.amt));
    if (documents.size) continue;
    const [party = ''] = parties;
    const mayKeep = line.amt > 0 && !party && !isAwaited && !isCashDeposit(line.amt, text);
    const days = Array.from({ length: BEFORE + 1 }, (_, day) => addDays(line.date, day - BEFORE));
    const entered = days.map((day) => waiting.on(line.acc, line.amt > 0, party, day));
    const row = rowFor(Math.abs(line.amt), entered, mayKeep ? MOST_KEPT : 0);
    if (!row) continue;
    const { items, fee, isWhole } = row;
    waiting.use(items);
    const numbers = items.map(({ entry }) => entry.no).join(' · ');
    found.set(line.id, {
      kind: 'match',
      je: items[0]?.entry.id ?? '',
      parts: items.map(partOf),
      src: 'book',
      conf: isWhole && !fee ? 0.9 : UNSURE,
      why: `${fee ? `قيود موجودة، خصم البنك منها رسوماً ${fmt(fee)}` : 'قيود موجودة مجموعها هذا المبلغ'}: ${numbers}`,
      whyEn: `${fee ? `Existing entries, less a fee of ${fmt(fee)}` : 'Existing entries that come to this amount'}: ${numbers}`,
    });
  }
}

/** Payments that the bank shows one by one and the books have as one. */
function* findShared(lines: readonly ReadLine[], { found, sideOf }: Context, waiting: Waiting): Generator<void, void> {
  const days = new Map<string, ReadLine['line'][]>();
  for (const read of lines) {
    yield;
    const { line, text } = read;
    if (line.amt > 0 || found.has(line.id) || fromNarrative(text, -line.amt)?.kind === 'bank_fee') continue;
    const { parties, documents } = namedIn(read, sideOf(line.amt));
    if (!parties.size && !documents.size) addTo(days, joined(line.acc, line.date), line);
  }
  for (const [key, paid] of days) {
    const [account = '', date = ''] = parted(key);
    const near = Array.from({ length: 2 * DAYS + 1 }, (_, day) => addDays(date, day - DAYS));
    const entered = new Map(near.flatMap((day) => waiting.on(account, false, '', day)).map((item) => [item.amt, item]));
    const most = Math.min(...entered.keys());
    for (let from = 0; from < paid.length && entered.size; from++) {
      yield;
      let total = paid[from]?.amt ?? 0;
      for (let end = from + 2; end <= Math.min(paid.length, from + MOST_LINES) && total > most; end++) {
        total = r2(total + (paid[end - 1]?.amt ?? 0));
        const item = entered.get(total);
        if (!item) continue;
        const { entry, amt, of = amt } = item;
        for (const line of paid.slice(from, end))
          found.set(line.id, {
            kind: 'match',
            je: entry.id,
            parts: [{ je: entry.id, amt: line.amt, of }],
            src: 'book',
            conf: UNSURE,
            why: `جزء من قيد موجود: ${entry.no} · ${entry.date}`,
            whyEn: `A part of an existing entry: ${entry.no} · ${entry.date}`,
          });
        waiting.use([item]);
        entered.delete(total);
        from = end - 1;
        break;
      }
    }
  }
}

export function* findSums(lines: readonly ReadLine[], context: Context): Generator<void, void> {
  const waiting = yield* waitingIn(context);
  yield* findRows(lines, context, waiting);
  yield* findShared(lines, context, waiting);
}
