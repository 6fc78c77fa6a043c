import { S } from '../../../kernel/state.ts';
import { acc, accountsFor } from '../../../ledger/lookups.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import type { Account } from '../../../ledger/records.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';
import { accountSorts } from './account-sorts.ts';
import type { AccountTree } from './account-tree.ts';
import { ACCUMULATED, BESIDE, decided, isSimilar, MONEY, namesOf, plainName, type Sort } from './account-words.ts';
import { fits, offeredAccounts } from './recognised-accounts.ts';

/** The header below which an account that the chart lacks would be opened. Some words in `texts` tell it from others of its sort. */
export function headerFor(sort: Sort, texts: readonly string[] = []): string {
  if (sort === 'fixed') return acc(S.assetCats[0]?.assetAcc)?.parent ?? '';
  const [, role = ''] =
    BESIDE.find(([own, , words]) => own === sort && (!words || texts.some((text) => words.test(plainName(text))))) ?? [];
  return accountsFor(role)[0]?.parent ?? '';
}

/**
 * Proposes an account for rows that were not recognised. Whatever is proposed has the type that the row has: one whose type
 * doesn't follow from the file gets no proposal, and the user is asked what it is.
 */
export function accountProposals(
  tree: AccountTree,
  known: ReadonlyMap<FileRow, Readonly<Account> | undefined>,
): ReadonlyMap<FileRow, string> {
  const sorts = accountSorts(tree, known);
  const offered = offeredAccounts();
  /** Each account is proposed for one row by its name. Otherwise, two bank accounts would become one. */
  const taken = new Set(known.values());

  /** The account that the system posts to for what is called so. */
  const systemAccount = (name: string): Readonly<Account> | undefined => accountsFor(decided(name)?.[2] ?? '')[0];

  /** The only bank of a file is the bank here, whatever its name, and the same with its cash box. */
  const moneyOf = (row: FileRow): string | undefined =>
    sorts.get(row) === 'asset' ? MONEY.find(([, words]) => words.test(plainName(written(row).name)))?.[0] : undefined;
  const money = [...known.keys()].map(moneyOf);

  /** The names of an account, and of the category of fixed assets that it is for. */
  const namesHere = (account: Readonly<Account>): string[] =>
    [account, ...S.assetCats.filter(({ assetAcc }) => assetAcc === account.code)].flatMap(namesOf);

  function proposalFor(row: FileRow): string {
    const { name } = written(row);
    const [plain, sort] = [plainName(name), sorts.get(row)];
    const headers = tree.lineage(row).map((header) => written(header).name);
    // Some programs have an account for each customer, below one that is called so.
    const party = headers.map(systemAccount).find((account) => ['ar', 'ap'].includes(account?.role ?? ''));
    if (party && !decided(name)) return party.code;
    const accumulated = (ACCUMULATED.test(plain) || (sort === 'fixed' && balanceOf(row) < 0)) && accumulatedHeader();
    if (accumulated) return accumulated;
    if (!sort) return '';
    const system = systemAccount(name);
    if (system && fits(system, [sort])) return system.code;
    const texts = [name, row.text('type'), ...headers];
    const header = headerFor(sort, texts);
    const role = moneyOf(row);
    const only = role && money.filter((other) => other === role).length === 1 && role;
    const similar = offered.find(
      (account) =>
        !taken.has(account) && (account.role === only || (account.parent === header && isSimilar(namesHere(account), plain))),
    );
    if (similar) {
      taken.add(similar);
      return similar.code;
    }
    const isCash = sort === 'asset' && texts.some((text) => MONEY.some(([, words]) => words.test(plainName(text))));
    return header && `+${header}${isCash ? '$' : ''}`;
  }

  return new Map([...known].map(([row, account]) => [row, account?.code ?? proposalFor(row)]));
}
