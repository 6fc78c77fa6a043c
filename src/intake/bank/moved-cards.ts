import { S } from '../../kernel/state.ts';
import { joined } from '../../ledger/books.ts';
import { groupedBy } from '../../ledger/groups.ts';
import type { Voucher } from '../../ledger/records.ts';
import { amountKey } from './bank.rules.ts';
import { movedBy } from './card-sales.rules.ts';

const byMethod = groupedBy(({ pos, method }: Readonly<Voucher>) => (pos === 'card' ? [method, ''] : []));

/** What the till has entered as paid by card on an account, or on all of them, with what was cancelled later. */
export const enteredCards = (account = ''): readonly Readonly<Voucher>[] => byMethod(S.vouchers, account);

const receiptsByMethod = groupedBy(({ kind, pos, method }: Readonly<Voucher>) => (kind === 'rcpt' && !pos ? [method] : []));

/** What was received on an account outside the till, with what was cancelled later. */
export const receiptsOn = (account = ''): readonly Readonly<Voucher>[] => receiptsByMethod(S.vouchers, account);

export const cardReceipts = (account?: string): readonly Readonly<Voucher>[] =>
  enteredCards(account).filter(({ status }) => status === 'posted');

/** Card sales that have left their bank account, and the entries that moved them, by `amountKey`: the bank has no line for them. */
export function* movedCards(): Generator<string> {
  const moves = new Map<string, string>();
  for (const entry of S.entries) {
    const moved = movedBy(entry);
    if (!moved) continue;
    moves.set(joined(moved.day, moved.account), entry.at);
    yield amountKey(moved.account, entry.id, -(entry.lines[1]?.cr ?? 0));
  }
  if (!moves.size) return;
  // Another till may have gone on selling on the bank account for a moment.
  for (const { date, method, created, je, amount } of cardReceipts())
    if (created <= (moves.get(joined(date, method)) ?? '')) yield amountKey(method, je, amount);
}

/** The card sales on a bank account from which some were moved. The bank has paid the earlier ones in larger amounts. */
export const cardsPaidTogether = (account: string): string[] =>
  S.entries.some((entry) => movedBy(entry)?.account === account)
    ? cardReceipts(account).map(({ je, amount }) => amountKey(account, je, amount))
    : [];
