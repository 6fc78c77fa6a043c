import { S } from '../../kernel/state.ts';
import { todayISO } from '../../ledger/dates.ts';
import { entry } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { amountKey, type BankLine, type BankPart, entryOf, takenBy } from './bank.rules.ts';
import { type BankBookItem, bLinked, bookOn, isVoid, leftOf } from './bank-book.ts';
import { linesOf } from './bank-posting.ts';

/** Compares an account's balance in the books with the one on its statement. */

export interface BankReconciliation {
  asOf: string;
  /** The date of the first statement line that wasn't set aside. What is older counts as reconciled. */
  start: string;
  /** The balance on the statement; null when it states none. */
  stBal: number | null;
  /** The balance in the books. */
  book: number;
  /** Money in and money out that the books hold and the statement doesn't show yet. */
  deposits: BankBookItem[];
  cheques: BankBookItem[];
  /** Statement lines that the books don't hold yet. */
  unposted: Readonly<BankLine>[];
  /** What the statement should say. */
  adjusted: number;
  diff: number | null;
}

/** The last line with a balance, as the latest statement has them: where it lists value dates, another one may have the last date. */
export function lastBalance(lines: readonly Readonly<BankLine>[]): Readonly<BankLine> | undefined {
  const stated = new Set(lines.filter(({ bal }) => typeof bal === 'number'));
  const latest = [...stated].at(-1)?.st;
  return S.bankLines.findLast((line) => line.st === latest && stated.has(line));
}

/** The reconciliation at a date; without one, at the date of the last statement line. */
export function bRecData(account: string, date = ''): BankReconciliation {
  const counted = linesOf(account).filter((line) => line.status !== 'ignored');
  const lines = counted.filter((line) => !date || line.date <= date);
  const asOf = date || lines.at(-1)?.date || todayISO();
  const start = counted[0]?.date ?? asOf;
  const stBal = lastBalance(lines)?.bal ?? null;

  const isPosted = ({ je }: BankPart): boolean => (entry(je)?.date ?? '~') <= asOf;
  const unposted = lines.flatMap((line) => {
    const amt = r2(line.amt - sum(takenBy(line).filter(isPosted), (part) => part.amt));
    return amt ? { ...line, amt } : [];
  });
  // Statement lines after this date have not cleared anything yet.
  const cleared = bLinked(lines);
  // A transfer that was posted from the statement of another account counts as cleared, unless a line of this account stands
  // for it or could do so: that line decides.
  const transfers = new Set(S.bankLines.map(({ how, date }) => (how?.t === 'voucher' && date <= asOf ? how.je : undefined)));
  const taken = lines.length === counted.length ? cleared : bLinked(counted);
  const open = new Set(counted.filter((line) => !entryOf(line)).map((line) => r2(line.amt)));
  const hasLine = ({ entry, amt }: BankBookItem): boolean => open.has(amt) || taken.has(amountKey(account, entry.id, amt));
  const isCleared = (item: BankBookItem): boolean => transfers.has(item.entry.id) && !hasLine(item);

  // What is reversed later still waits at this date.
  const isUndone = (item: BankBookItem): boolean =>
    (entry(item.entry.reversedBy)?.date ?? '') <= asOf && isVoid(account, item, cleared);

  // The first balance may have the same day as the first line, also when it was typed as capital.
  const [first] = counted;
  const broughtForward = typeof first?.bal === 'number' ? r2(first.bal - first.amt) : 0;
  const isFirstBalance = ({ entry: { date, opening }, amt }: BankBookItem): boolean =>
    date === start && (!!opening || (amt === broughtForward && !open.has(amt)));

  const posted = bookOn(account).filter((item) => item.entry.date <= asOf);
  const book = sum(posted, (item) => item.amt);
  const waiting = posted
    .filter((item) => item.entry.date >= start && !isFirstBalance(item) && !isCleared(item) && !isUndone(item))
    .flatMap((item) => leftOf(account, item, cleared) ?? []);
  const adjusted = r2(book - sum(waiting, (item) => item.amt) + sum(unposted, (line) => line.amt));
  return {
    asOf,
    start,
    stBal,
    book,
    deposits: waiting.filter((item) => item.amt > 0),
    cheques: waiting.filter((item) => item.amt < 0),
    unposted,
    adjusted,
    diff: stBal === null ? null : r2(adjusted - stBal),
  };
}
