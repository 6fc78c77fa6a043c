import { addSum, type Books, joined, type Sums } from '../../ledger/books.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { isTrialBalance } from '../../ledger/posting/imported-balances.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Bill, JournalLine, Sale, StockDoc } from '../../ledger/records.ts';

/**
 * Details that come after the trial balance of an earlier system divide what it has on an account, instead of adding to it.
 * Page and server read from the same sums what is left there. Debits are positive.
 */

addSum('trial balances', {
  *entries(entry) {
    if (!isTrialBalance(entry)) return;
    yield ['', 1];
    for (const { acc, dr, cr } of entry.lines) yield [acc, dr - cr];
  },
});

/** Marks what awaits its approval. */
const waiting = (account: string): string => joined('waiting', account);

/** Documents don't name the account of customers or suppliers, only its role. */
function* ofParty({ divides, status, pending, lines }: Sale | Bill, role: string, sign: 1 | -1) {
  const isDraft = status === 'draft';
  if (!divides || status === 'void' || (isDraft && !pending)) return;
  yield [isDraft ? waiting(role) : role, sign * docTotals({ lines }).total] as const;
}

/** What lines without a name take from accounts on which others name a customer or supplier. */
function takenBy(lines: readonly JournalLine[]): (readonly [account: string, amount: number])[] {
  const accounts = new Set(lines.flatMap(({ acc, ct }) => (ct ? acc : [])));
  return lines.flatMap(({ acc, ct, dr, cr }) => (!ct && accounts.has(acc) ? [[acc, cr - dr] as const] : []));
}

const [DOCUMENTS, ENTRIES] = ['divided by documents', 'divided by entries'] as const;

addSum(DOCUMENTS, {
  sales: (sale) => ofParty(sale, 'ar', 1),
  bills: (bill) => ofParty(bill, 'ap', -1),
  stockDocs: ({ opening, status, adjAcc = '', lines }) =>
    opening && status !== 'cancelled' ? [[adjAcc, sum(lines, ({ value }) => value)]] : [],
  requests({ status, payload }) {
    const { opening, adjAcc = '', lines = [] } = (payload ?? {}) as Partial<StockDoc>;
    return opening && status === 'pending' ? [[waiting(adjAcc), sum(lines, ({ qty, cost = 0 }) => r2(qty * cost))]] : [];
  },
  // Credit notes give back what their invoices have taken.
  entries: ({ src, lines }) => (src?.t === 'sale' ? takenBy(lines).filter(([, amount]) => amount < 0) : []),
});

/** Payments in advance. They lower what is taken by invoices, so that each of the two is judged by itself. */
addSum(ENTRIES, {
  entries({ src, status, pending, reversedBy, lines }) {
    if ((src?.t ?? 'manual') !== 'manual' || reversedBy || (status === 'draft' && !pending)) return [];
    return takenBy(lines).map(([account, amount]) => [status === 'draft' ? waiting(account) : account, amount]);
  },
});

const taken = (name: string, account: string, books: Books, sums: Sums, mark = (place: string): string => place): number =>
  sum([account, ...['ar', 'ap'].filter((role) => books.role(role) === account)], (place) => sums.sum(name, mark(place)));

/** What awaits its approval will take from trial balances on an account. */
const awaited = (account: string, books: Books): number =>
  sum([DOCUMENTS, ENTRIES], (name) => taken(name, account, books, books, waiting));

/** What trial balances have on an account beside all details that have come. */
export const leftOfTrialBalances = (account: string, books: Books, documents: Sums = books, entries: Sums = books): number =>
  r2(
    books.sum('trial balances', account) -
      taken(DOCUMENTS, account, books, documents) -
      taken(ENTRIES, account, books, entries) -
      awaited(account, books),
  );

/** Whether more than half of an amount is left to be divided. */
export const isMostlyLeft = (amount: number, left: number): boolean => Math.abs(left - amount) < Math.abs(left) - halfUnit();

/**
 * Whether the documents or entries that were posted since `before` divide what was left on an account, whatever becomes of those
 * that still await their approval.
 */
export function divideRest(list: string, account: string, books: Books, before: Sums): boolean {
  const [name, documents] = list === 'entries' ? [ENTRIES, books] : [DOCUMENTS, before];
  const amount = r2(taken(name, account, books, books) - taken(name, account, books, before));
  const left = leftOfTrialBalances(account, books, documents, before);
  const posted = r2(left + awaited(account, books));
  return isMostlyLeft(amount, left) && isMostlyLeft(amount, posted);
}
