import { S } from '../../kernel/state.ts';
import { r2 } from '../../ledger/money.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { amountKey, type BankLine, entryOf } from './bank.rules.ts';
import { movedCards } from './moved-cards.ts';

/** Sorts by date. Records of one day keep their order. */
export const inDateOrder = (a: { date: string }, b: { date: string }): number => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0);

/** An amount that the books hold on a bank account: positive for money in. */
export interface BankBookItem {
  entry: Readonly<JournalEntry>;
  amt: number;
}

/** Everything posted on an account, one by one in the order of the journal. */
export function* itemsOn(account: string): Generator<BankBookItem> {
  for (const entry of S.entries) {
    if (entry.status !== 'posted') continue;
    for (const { acc, dr, cr } of entry.lines) if (acc === account) yield { entry, amt: r2((dr || 0) - (cr || 0)) };
  }
}

export const bookOn = (account: string): BankBookItem[] => [...itemsOn(account)];

/** The amounts of entries that stand for statement lines or wait for none, by `amountKey`. */
export function bLinked(lines: readonly Readonly<BankLine>[] = S.bankLines): Set<string> {
  const linked = new Set(movedCards());
  for (const line of lines) {
    const entry = entryOf(line);
    if (entry) linked.add(amountKey(line.acc, entry, line.amt));
  }
  return linked;
}
