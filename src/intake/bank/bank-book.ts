import { S } from '../../kernel/state.ts';
import { entry } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { JournalEntry, JournalLine } from '../../ledger/records.ts';
import { amountIn, amountKey, type BankLine, linesOf, takenAmounts } from './bank.rules.ts';
import { movedCards } from './moved-cards.ts';

/** Sorts by date. Records of one day keep their order. */
export const inDateOrder = (a: { date: string }, b: { date: string }): number => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0);

/** An amount that the books hold on a bank account: positive for money in. */
export interface BankBookItem {
  entry: Readonly<JournalEntry>;
  amt: number;
  /** The whole amount, when this is what lines have left of it. */
  of?: number;
  line?: Readonly<JournalLine>;
}

/** Everything posted on an account, one by one in the order of the journal. */
export function* itemsOn(account: string): Generator<BankBookItem> {
  for (const entry of S.entries) {
    if (entry.status !== 'posted') continue;
    for (const line of entry.lines) if (line.acc === account) yield { entry, amt: r2((line.dr || 0) - (line.cr || 0)), line };
  }
}

export const bookOn = (account: string): BankBookItem[] => [...itemsOn(account)];

/** A line that waits for the approval of its fee, as it will be then. Entries that were reversed meanwhile are refused. */
function onceApproved(line: Readonly<BankLine>): Readonly<BankLine>[] {
  const parts = (line.sug?.parts ?? []).filter(({ je }) => !entry(je)?.reversedBy);
  const [first] = parts;
  return line.status === 'pending' && first
    ? [{ ...line, status: 'done', how: { t: 'match', je: first.je, no: '', parts } }]
    : [];
}

/**
 * How much lines take of the amounts in the books, by `amountKey`. Card sales that wait for no line count as taken. Unless lines
 * are given, so does what lines will take when their fee is approved.
 */
export function bLinked(
  lines: readonly Readonly<BankLine>[] = [...S.bankLines, ...S.bankLines.flatMap(onceApproved)],
): Map<string, number> {
  const taken = new Map([...movedCards()].map((key) => [key, amountIn(key)]));
  for (const line of lines) for (const [key, amount] of takenAmounts(line)) taken.set(key, r2((taken.get(key) ?? 0) + amount));
  return taken;
}

/** Whether an entry and its reversal come to nothing: no line stands for one of them. */
export function isVoid(account: string, { entry, amt, of = amt }: BankBookItem, taken: ReadonlyMap<string, number>): boolean {
  const other = entry.reversedBy ?? entry.reversalOf;
  return !!other && !taken.has(amountKey(account, other, r2(-of))) && !taken.has(amountKey(account, entry.id, of));
}

/** What lines have left of an amount on an account, if anything. */
export function leftOf(account: string, item: BankBookItem, taken: ReadonlyMap<string, number>): BankBookItem | undefined {
  const { entry, amt, line } = item;
  const used = taken.get(amountKey(account, entry.id, amt));
  if (!used) return item;
  // Of equal amounts, such as salaries, lines take the first ones.
  const before = line ? linesOf(entry, account, amt).indexOf(line) : 0;
  const left = r2(amt * (before + 1) - used);
  if (left * amt <= 0) return undefined;
  return Math.abs(left) < Math.abs(amt) ? { ...item, amt: left, of: amt } : item;
}
