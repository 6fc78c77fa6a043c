import { S } from '../../../kernel/state.ts';
import { joined } from '../../../ledger/books.ts';
import { acc } from '../../../ledger/lookups.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import { isTrialBalance } from '../../../ledger/posting/imported-balances.ts';
import type { Account } from '../../../ledger/records.ts';
import { wordsOf } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';
import { fits, sortsLeft } from './account-sorts.ts';
import type { AccountTree } from './account-tree.ts';
import { EITHER_SIDE, inOrder, isSimilar, namesOf, plainName, REDUCING } from './account-words.ts';

/** Recognises the rows of another program's chart that are an account here beyond doubt: by an earlier answer, or by name. */

declare module '../../../ledger/records.ts' {
  interface Account {
    /** Code and name of this account in the program that the company used before, as its files write them. */
    former?: string[];
  }
}

/** How a row is remembered. */
export const keyOf = (row: FileRow): string => {
  const { code, name } = written(row);
  return joined(code, wordsOf(name));
};

/**
 * Headers that a balance can be brought for: their accounts are opened with the register of fixed assets, and hold what the
 * file has in a single account.
 */
export function assetHeaders(): Set<string> {
  const codes = [...S.assetCats.flatMap(({ assetAcc, accAcc }) => [assetAcc, accAcc]), accumulatedHeader()];
  return new Set(codes.flatMap((code) => (code && acc(code)?.postable === false ? code : [])));
}

/** The accounts of the chart here that a row can be. */
export function offeredAccounts(): Readonly<Account>[] {
  const groups = assetHeaders();
  return S.accounts.filter(({ active, postable, code }) => active && (postable || groups.has(code)));
}

/** The account that each row is beyond doubt; none for headers. */
export function recognisedAccounts(tree: AccountTree): Map<FileRow, Readonly<Account> | undefined> {
  const offered = new Set(offeredAccounts());
  const named = new Map<string, Readonly<Account>[]>();
  for (const account of offered)
    for (const name of new Set(namesOf(account).map(inOrder))) named.set(name, [...(named.get(name) ?? []), account]);
  const earlier = S.entries.filter(isTrialBalance).flatMap(({ lines }) => lines);
  const credited = new Set(earlier.flatMap(({ acc, cr }) => (cr ? acc : [])));
  const answers = new Map([...offered].flatMap((account) => (account.former ?? []).map((key) => [key, account] as const)));

  function recognised(row: FileRow, headers: readonly FileRow[]): Readonly<Account> | undefined {
    const { code, name } = written(row);
    const answer = answers.get(keyOf(row));
    if (answer) return answer;
    const [here, sorts, plain] = [acc(code), sortsLeft(row, headers), plainName(name)];
    // A file with codes alone speaks of the chart here.
    if (here && offered.has(here) && (!name || (fits(here, sorts) && isSimilar(namesOf(here), plain)))) return here;
    // "Subcontractors" with a credit balance are owed money, unless the file or an earlier one has them among its expenses.
    const isOwed = sorts.length > 1 && balanceOf(row) < 0 && ![REDUCING, EITHER_SIDE].some((words) => words.test(plain));
    const called = (named.get(inOrder(plain)) ?? []).filter(
      (account) => fits(account, sorts) && !(isOwed && account.type === 'expense' && !credited.has(account.code)),
    );
    // A balance that came for a header of fixed assets stands below it, under the same name.
    const [found, another] = called.filter(({ parent }) => !called.some(({ code }) => code === parent));
    return another ? undefined : found;
  }

  return new Map([...tree].map(([row, headers]) => [row, recognised(row, headers)]));
}
