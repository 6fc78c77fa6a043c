import { sum } from '../../../ledger/money.ts';
import type { Account, AccountType } from '../../../ledger/records.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';
import type { AccountTree } from './account-tree.ts';
import { isCurrent, isLongTerm, plainName, REDUCING, type Sort, sortCalled } from './account-words.ts';
import { isFixed, typeNamed } from './recognised-accounts.ts';

/**
 * Tells what accounts are whose names say little. Charts have accounts of one sort side by side, in the order of the balance
 * sheet, so each row is judged by what it says itself and by the rows around it.
 */

const SORTS: readonly Sort[] = ['asset', 'fixed', 'liability', 'equity', 'revenue', 'expense'];

const typeOf = (sort: Sort): AccountType => (sort === 'fixed' ? 'asset' : sort);

/** The sort of an account of the chart here. */
export const sortHere = (account: Readonly<Account>): Sort => (isFixed(account) ? 'fixed' : account.type);

/** How likely each of `SORTS` is. */
type Shares = readonly number[];

const EVEN: Shares = SORTS.map(() => 1 / SORTS.length);

/** What two judgements say together. */
function together(one: Shares, other: Shares = EVEN): Shares {
  const both = one.map((share, s) => share * (other[s] ?? 0));
  const all = both.reduce((total, share) => total + share, 0);
  return both.map((share) => share / all);
}

/** How well a debit and a credit balance fit. Fixed assets have their depreciation as credits beside them. */
const DEBIT: Shares = [1, 1, 0.05, 0.1, 0.1, 1];
const CREDIT: Shares = [0.03, 0.4, 1, 1, 1, 0.03];

/** What counts against a sort: another one in the type of the row or in a header, in the name, and in what lies below it. */
const [TYPED, NAMED, PAIRED] = [0.001, 0.01, 0.1];

/** From this share on, a sort is taken without a question. */
const SURE = 0.85;

/** For each row the sort that it has beyond doubt, if any. */
export function accountSorts(
  tree: AccountTree,
  known: ReadonlyMap<FileRow, Readonly<Account> | undefined>,
): ReadonlyMap<FileRow, Sort | undefined> {
  const codeOf = (row: FileRow | undefined): string => (row ? written(row).code : '');
  const rows = tree.rows.filter((row) => !tree.isHeader(row));
  if (tree.hasCodes) rows.sort((a, b) => (codeOf(a) < codeOf(b) ? -1 : 1));
  // Some files have all balances without their sign.
  const isSided = Math.abs(sum(rows, balanceOf)) * 10 < sum(rows, (row) => Math.abs(balanceOf(row)));
  const balances = rows.map((row) => (isSided ? balanceOf(row) : 0));
  const named = rows.map((row): Sort | undefined => {
    const account = known.get(row);
    return account ? sortHere(account) : sortCalled(written(row).name);
  });

  // Whatever has accumulated depreciation is a fixed asset: a credit with the same name, often right below it.
  const words = rows.map((row) =>
    plainName(written(row).name)
      .split(' ')
      .filter((word) => word.length > 2),
  );
  const creditWords = (at: number): string[] => ((balances[at] ?? 0) < 0 && words[at]) || [];
  const depreciated = new Set(words.flatMap((_, at) => (named[at] === 'fixed' ? creditWords(at) : [])));
  const isDepreciated = words.map((own, at) => own.some((word) => depreciated.has(word) || creditWords(at + 1).includes(word)));
  const hasPairs = isDepreciated.some((is, at) => is && (balances[at] ?? 0) > 0);

  /** What a row says itself. */
  const own = rows.map((row, at): Shares => {
    const [balance = 0, type] = [balances[at], typeNamed(row, tree)];
    const above = plainName([row.text('type'), ...tree.lineage(row).map((header) => written(header).name)].join(' '));
    const isTyped = (sort: Sort): boolean =>
      (!type || typeOf(sort) === type) && !(sort === 'asset' ? isLongTerm(above) : sort === 'fixed' && isCurrent(above));
    const isPaired = (sort: Sort): boolean =>
      !hasPairs || balance <= 0 || typeOf(sort) !== 'asset' || (sort === 'fixed') === isDepreciated[at];
    const sides = !balance || REDUCING.test(plainName(written(row).name)) ? EVEN : balance > 0 ? DEBIT : CREDIT;
    return SORTS.map(
      (sort, s) =>
        (sides[s] ?? 0) *
        (isTyped(sort) ? 1 : TYPED) *
        (!named[at] || named[at] === sort ? 1 : known.get(row) ? TYPED : NAMED) *
        (isPaired(sort) ? 1 : PAIRED),
    );
  });

  // In a list by name, accounts that stand side by side have nothing in common.
  const pairs = named.flatMap((sort, at) => (sort && named[at + 1] ? [sort === named[at + 1]] : []));
  const alike = Math.min(0.97, Math.max(0, (pairs.filter(Boolean).length + 1) / (pairs.length + 2) - 0.3) / 0.7);

  /** What the rows above each row say about it, or those below it: that it is of their sort, or else of the next one. */
  function around(step: 1 | -1): Shares[] {
    const found: Shares[] = [];
    let last = EVEN;
    for (let at = step > 0 ? 0 : rows.length - 1; rows[at]; at += step) {
      const same = codeOf(rows[at - step])[0] === codeOf(rows[at])[0] ? alike : 0.2;
      const shares = last.map((share, s) => same * share + (1 - same) * (0.3 * (last[s - step] ?? 0) + 0.7 / SORTS.length));
      found[at] = shares;
      last = together(shares, own[at]);
    }
    return found;
  }
  const [above, below] = [around(1), around(-1)];
  return new Map(
    rows.map((row, at) => {
      const shares = together(together(own[at] ?? EVEN, above[at]), below[at]);
      return [row, SORTS.find((_, s) => (shares[s] ?? 0) >= SURE)];
    }),
  );
}
