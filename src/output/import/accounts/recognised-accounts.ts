import { S } from '../../../kernel/state.ts';
import { joined } from '../../../ledger/books.ts';
import { acc } from '../../../ledger/lookups.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import type { Account, AccountType } from '../../../ledger/records.ts';
import { lineage } from '../../../shell/accounts/account-categories.ts';
import { wordsOf } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import { typeIn, written } from './account-rows.ts';
import type { AccountTree } from './account-tree.ts';
import { inOrder, isSimilar, namesOf, plainName, typesNamed } from './account-words.ts';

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

/** Whether an account is one of fixed assets or their depreciation. */
export function isFixed(account: Readonly<Account>): boolean {
  const header = acc(S.assetCats[0]?.assetAcc)?.parent;
  return lineage(account).some(({ code }) => code === header);
}

/** The accounts of the chart here that a row can be. */
export function offeredAccounts(): Readonly<Account>[] {
  const groups = assetHeaders();
  return S.accounts.filter(({ active, postable, code }) => active && (postable || groups.has(code)));
}

/** The type that the row or a row above it names, or that of its parent here. "Liabilities and equity" names none. */
export function typeNamed(row: FileRow, tree: AccountTree): AccountType | undefined {
  const [named] = tree.lineage(row).flatMap((header) => {
    const [type, other] = typesNamed(written(header).name);
    return typeIn(header) ?? (other && type !== 'expense' ? [] : (type ?? []));
  });
  return typeIn(row) ?? named ?? acc(row.text('parent'))?.type;
}

/** Assets and liabilities can stand on either side of the balance sheet: some programs have input VAT below output VAT. */
const EITHER_SIDE = new Set<AccountType | undefined>(['asset', 'liability']);

/** The account that each row is beyond doubt; none for headers. */
export function recognisedAccounts(tree: AccountTree): Map<FileRow, Readonly<Account> | undefined> {
  const offered = new Set(offeredAccounts());
  const named = new Map<string, Readonly<Account>[]>();
  for (const account of offered)
    for (const name of new Set(namesOf(account).map(inOrder))) named.set(name, [...(named.get(name) ?? []), account]);
  const answers = new Map([...offered].flatMap((account) => (account.former ?? []).map((key) => [key, account] as const)));

  function recognised(row: FileRow): Readonly<Account> | undefined {
    const { code, name } = written(row);
    const answer = answers.get(keyOf(row));
    if (answer) return answer;
    const here = acc(code);
    const same = here && offered.has(here) ? here : undefined;
    // A file with codes alone speaks of the chart here.
    if (!name) return same;
    const [type, plain] = [typeNamed(row, tree), plainName(name)];
    const fits = (account: Readonly<Account>): boolean =>
      !type || account.type === type || (!!account.role && EITHER_SIDE.has(type) && EITHER_SIDE.has(account.type));
    if (same && fits(same) && isSimilar(namesOf(same), plain)) return same;
    const called = (named.get(inOrder(plain)) ?? []).filter(fits);
    // A balance that came for a header of fixed assets stands below it, under the same name.
    const [found, another] = called.filter(({ parent }) => !called.some(({ code }) => code === parent));
    return another ? undefined : found;
  }

  return new Map(tree.rows.filter((row) => !tree.isHeader(row)).map((row) => [row, recognised(row)]));
}
