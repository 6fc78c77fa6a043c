import { sum } from '../../../ledger/money.ts';
import type { Account } from '../../../ledger/records.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';
import type { AccountTree } from './account-tree.ts';
import { plainName, REDUCING, SORTS, type Sort, sortCalled, typeOf } from './account-words.ts';
import { sortHere, sortsLeft } from './recognised-accounts.ts';

/**
 * Tells what accounts are whose names say little. Charts have accounts of one sort side by side, in the order of the balance
 * sheet, so each row is judged by what it says itself and by the rows around it.
 */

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
const CREDIT: Shares = [0.03, 0.4, 1, 1, 1, 0.03];

/** What is left of a sort when the type of a row or a header names another, and when its name or what lies below does. */
const [TYPED, NAMED] = [0.001, 0.01];

/** From this share on, a sort is taken without a question. */
const SURE = 0.85;

/** For each row the sort that it has beyond doubt, if any. */
export function accountSorts(
  tree: AccountTree,
  known: ReadonlyMap<FileRow, Readonly<Account> | undefined>,
): ReadonlyMap<FileRow, Sort | undefined> {
  const codes = new Map([...known.keys()].map((row) => [row, written(row).code] as const));
  const rows = [...codes].sort(([, a], [, b]) => a.localeCompare(b)).map(([row]) => row);
  // Some files have all balances without their sign.
  const isSided = Math.abs(sum(rows, balanceOf)) * 10 < sum(rows, (row) => Math.abs(balanceOf(row)));
  const balances = new Map(rows.map((row) => [row, isSided ? balanceOf(row) : 0]));
  const isDebit = (row: FileRow): boolean => (balances.get(row) ?? 0) > 0;
  const named = rows.map((row): Sort | undefined => {
    const account = known.get(row);
    return account ? sortHere(account) : sortCalled(written(row).name);
  });

  // Whatever has accumulated depreciation is a fixed asset: its name has a word of the other one.
  const longWords = (row: FileRow): string[] => plainName(written(row).name).match(/[^ ]{3,}/g) ?? [];
  const depreciation = rows.filter((row, at) => named[at] === 'fixed' && balances.get(row) && !isDebit(row));
  const words = new Set(depreciation.flatMap(longWords));
  const depreciated = new Set(rows.filter((row) => isDebit(row) && longWords(row).some((word) => words.has(word))));

  /** What a row says itself. */
  const own = rows.map((row, at): Shares => {
    const [left, sort] = [sortsLeft(row, tree), named[at]];
    const isPlain = !balances.get(row) || REDUCING.test(plainName(written(row).name));
    const isAlone = (other: Sort): boolean =>
      depreciated.size > 0 && isDebit(row) && typeOf(other) === 'asset' && (other === 'fixed') !== depreciated.has(row);
    return together(
      isPlain ? EVEN : isDebit(row) ? DEBIT : CREDIT,
      SORTS.map((other) => (left.includes(other) ? 1 : TYPED)),
      SORTS.map((other) => (!sort || sort === other ? 1 : NAMED)),
      SORTS.map((other) => (isAlone(other) ? NAMED : 1)),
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
