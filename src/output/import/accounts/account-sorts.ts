import { sum } from '../../../ledger/money.ts';
import type { Account } from '../../../ledger/records.ts';
import { categoryOf } from '../../../shell/accounts/account-categories.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';
import type { AccountTree } from './account-tree.ts';
import { plainName, REDUCING, SORTS, type Sort, sortCalled, sortsNamed } from './account-words.ts';

/**
 * Tells what accounts are whose names say little. Charts have accounts of one sort side by side, in the order of the balance
 * sheet, so each row is judged by what it says itself and by the rows around it.
 */

/** The sort of an account of the chart here. */
const sortHere = (account: Readonly<Account>): Sort => (categoryOf(account) === 'fix' ? 'fixed' : account.type);

/**
 * The sorts that the type of a row leaves open, or else the nearest header that names any. Within the balance sheet, one of
 * expenses says something else: prepaid expenses, or equipment at cost.
 */
export function sortsLeft(row: FileRow, headers: readonly FileRow[]): readonly Sort[] {
  const own = sortsNamed(row.text('type'));
  const named = headers.map((header) => sortsNamed(`${header.text('type')} ${written(header).name}`));
  const [top, ...others] = named.filter(({ length }) => length);
  const isIncome = ([sort]: readonly Sort[] = []): boolean => sort === 'revenue' || sort === 'expense';
  return own.length ? own : (others.findLast((sorts) => isIncome(sorts) === isIncome(top)) ?? top ?? SORTS);
}

/**
 * Whether an account here can be what a file has among these sorts. The system's own assets and liabilities can stand on
 * either side of the balance sheet: some programs have input VAT below output VAT.
 */
export function fits(account: Readonly<Account>, sorts: readonly (Sort | undefined)[]): boolean {
  const own = sortHere(account);
  const isEither = (sort: Sort | undefined): boolean => sort === 'asset' || sort === 'liability';
  return sorts.includes(own) || (!!account.role && isEither(own) && sorts.some(isEither));
}

/** How likely each of `SORTS` is. */
type Shares = readonly number[];

/** What judgements say together. */
function together(...judgements: readonly Shares[]): Shares {
  const shares = SORTS.map((_, s) => judgements.reduce((product, judgement) => product * (judgement[s] ?? 0), 1));
  const total = shares.reduce((left, share) => left + share, 0);
  return shares.map((share) => share / total);
}

const EVEN: Shares = SORTS.map(() => 1);
/** How well a debit and a credit balance fit. Fixed assets have their depreciation as credits beside them. */
const DEBIT: Shares = [1, 1, 0.05, 0.1, 0.1, 1];
const CREDIT: Shares = [0.01, 0.4, 1, 1, 1, 0.01];

/** What counts against a sort: another one in the type of the row or in a header, in the name, and in what lies below it. */
const [TYPED, NAMED, PAIRED] = [0.001, 0.01, 0.1];

/** From this share on, a sort is taken without a question. */
const SURE = 0.85;

/** For each row the sort that it has beyond doubt, if any. */
export function accountSorts(
  tree: AccountTree,
  known: ReadonlyMap<FileRow, Readonly<Account> | undefined>,
): ReadonlyMap<FileRow, Sort | undefined> {
  const codes = new Map([...tree.keys()].map((row) => [row, written(row).code] as const));
  const rows = [...codes].sort(([, a], [, b]) => a.localeCompare(b)).map(([row]) => row);
  // Some files have all balances without their sign.
  const isSided = Math.abs(sum(rows, balanceOf)) * 10 < sum(rows, (row) => Math.abs(balanceOf(row)));
  const sideOf = (row: FileRow): number => (isSided ? Math.sign(balanceOf(row)) : 0);
  const named = rows.map((row): Sort | undefined => {
    const account = known.get(row);
    return account ? sortHere(account) : sortCalled(written(row).name);
  });

  // Whatever has accumulated depreciation is a fixed asset: a credit with a word of its name, often right below it.
  const longWords = (row: FileRow): string[] => plainName(written(row).name).match(/[^ ]{3,}/g) ?? [];
  const creditWords = (row: FileRow | undefined): string[] => (row && sideOf(row) < 0 ? longWords(row) : []);
  const words = new Set(rows.flatMap((row, at) => (named[at] === 'fixed' ? creditWords(row) : [])));
  const hasCredit = (row: FileRow, at: number): boolean =>
    longWords(row).some((word) => words.has(word) || creditWords(rows[at + 1]).includes(word));
  const depreciated = new Set(rows.filter((row, at) => sideOf(row) > 0 && hasCredit(row, at)));

  /** What a row says itself. */
  const own = rows.map((row, at): Shares => {
    const [left, sort] = [sortsLeft(row, tree.get(row) ?? []), named[at]];
    const side = REDUCING.test(plainName(written(row).name)) ? 0 : sideOf(row);
    const isAlone = (other: Sort): boolean =>
      depreciated.size > 0 && side > 0 && other === (depreciated.has(row) ? 'asset' : 'fixed');
    return together(
      side ? (side > 0 ? DEBIT : CREDIT) : EVEN,
      SORTS.map((other) => (left.includes(other) ? 1 : TYPED)),
      SORTS.map((other) => (!sort || sort === other ? 1 : NAMED)),
      SORTS.map((other) => (isAlone(other) ? PAIRED : 1)),
    );
  });

  // In a list by name, accounts that stand side by side have nothing in common.
  const pairs = named.flatMap((sort, at) => (sort && named[at + 1] ? [sort === named[at + 1]] : []));
  const alike = Math.min(0.97, Math.max(0, (pairs.filter(Boolean).length + 1) / (pairs.length + 2) - 0.3) / 0.7);

  /** What the rows above each row say about it, or those below it: that it is of their sort, or else of the next one. */
  function around(step: 1 | -1): Shares[] {
    const found: Shares[] = [];
    let last = together(EVEN);
    const group = (at: number): string | undefined => rows[at] && codes.get(rows[at])?.[0];
    for (let at = step > 0 ? 0 : rows.length - 1; rows[at]; at += step) {
      const same = group(at - step) === group(at) ? alike : 0.2;
      const shares = last.map((share, s) => same * share + (1 - same) * (0.3 * (last[s - step] ?? 0) + 0.7 / SORTS.length));
      found[at] = shares;
      last = together(shares, own[at] ?? EVEN);
    }
    return found;
  }
  const [above, below] = [around(1), around(-1)];
  return new Map(
    rows.map((row, at) => {
      const shares = together(own[at] ?? EVEN, above[at] ?? EVEN, below[at] ?? EVEN);
      return [row, SORTS.find((_, s) => (shares[s] ?? 0) >= SURE)];
    }),
  );
}
