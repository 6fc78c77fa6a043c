import { S } from '../../../kernel/state.ts';
import { acc } from '../../../ledger/lookups.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import type { Account } from '../../../ledger/records.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';
import { accountSorts } from './account-sorts.ts';
import type { AccountTree } from './account-tree.ts';
import { ACCUMULATED, BESIDE, CALLED, isSimilar, MONEY, NO_PARTY, namesOf, PARTIES, plainName } from './account-words.ts';
import { offeredAccounts } from './recognised-accounts.ts';

/**
 * Proposes an account for rows that were not recognised. Whatever is proposed has the type that the row has: one whose type
 * doesn't follow from the file gets no proposal, and the user is asked what it is.
 */
export function accountProposals(
  tree: AccountTree,
  known: ReadonlyMap<FileRow, Readonly<Account> | undefined>,
): (row: FileRow) => string {
  const { lineage } = tree;
  // The account of a category of fixed assets is also known by the name of the category.
  const categories = new Map(S.assetCats.map((category) => [category.assetAcc, namesOf(category)]));
  const names = new Map(
    offeredAccounts().map((account) => [account, [...namesOf(account), ...(categories.get(account.code) ?? [])]]),
  );
  const parties = (['ar', 'ap'] as const).flatMap((role) =>
    S.accounts.flatMap((account) => (account.role === role ? { account, called: PARTIES[role] } : [])),
  );
  const nameOf = (row: FileRow): string => plainName(written(row).name);

  const sorts = accountSorts(tree, known);

  /** The header below which an account that the chart lacks would be opened. */
  function headerFor(row: FileRow): string {
    const sort = sorts.get(row);
    if (!sort || sort === 'fixed') return (sort && acc(S.assetCats[0]?.assetAcc)?.parent) ?? '';
    const [role, special, specialRole] = BESIDE[sort];
    const isSpecial = [row, ...lineage(row)].some((at) => special?.test(plainName(`${written(at).name} ${at.text('type')}`)));
    return S.accounts.find((account) => account.role === (isSpecial ? specialRole : role))?.parent ?? '';
  }

  /** The account with a similar name below the same header: the salaries of the office are none of a project. */
  function similarTo(row: FileRow): Readonly<Account> | undefined {
    const [plain, header] = [nameOf(row), headerFor(row)];
    if (!header || plain.length <= 3) return undefined;
    const [similar, another] = [...names].flatMap(([account, own]) =>
      account.parent === header && isSimilar(own, plain) ? account : [],
    );
    return another ? undefined : similar;
  }

  /** For each account, the only row that it is proposed for. Otherwise, two bank accounts would become one. */
  const closest = new Map<Readonly<Account> | undefined, FileRow>();
  const depreciation = new Map<FileRow, Readonly<Account>>();
  for (const [row, account] of known) if (account) closest.set(account, row);
  for (const [row, account] of known) {
    const similar = account ? undefined : similarTo(row);
    if (similar && !closest.has(similar)) closest.set(similar, row);
    // What vehicles and buildings lose goes on to be posted to one account.
    if (similar?.role === 'dep_exp') depreciation.set(row, similar);
  }
  /** The only bank of a file is the bank here, whatever its name, and the same with its cash box. */
  for (const [role, pattern] of MONEY) {
    const account = [...names.keys()].find((own) => own.role === role);
    const [only, another] = [...known.keys()].filter((row) => pattern.test(nameOf(row)) && sorts.get(row) === 'asset');
    if (account && only && !another && !known.get(only) && !closest.has(account)) closest.set(account, only);
  }
  const closestTo = new Map([...depreciation, ...[...closest].map(([account, row]) => [row, account] as const)]);

  return (row) => {
    const plain = nameOf(row);
    // Some programs have an account for each customer, below one that is called so.
    const above = lineage(row).map(nameOf);
    const party = parties.find(
      ({ account, called }) =>
        !NO_PARTY.test(plain) &&
        above.some(
          (header) => !/ و| and |&/.test(header) && (called.test(header) || isSimilar(names.get(account) ?? [], header)),
        ),
    );
    if (party) return party.account.code;
    const sort = sorts.get(row);
    if (!sort) return '';
    const accumulated = sort === 'fixed' && (balanceOf(row) < 0 || ACCUMULATED.test(plain)) && accumulatedHeader();
    if (accumulated) return accumulated;
    const called = CALLED.find(([, own, words]) => own === sort && words.every((pattern) => pattern.test(plain)));
    const used = called && [...names.keys()].find((account) => account.role === called[0]);
    if (used) return used.code;
    const similar = closestTo.get(row);
    if (similar) return similar.code;
    const header = headerFor(row);
    const isCash =
      sort === 'asset' &&
      [plain, plainName(row.text('type')), ...above].some((text) => MONEY.some(([, name]) => name.test(text)));
    return header && `+${header}${isCash ? '$' : ''}`;
  };
}
