import { S } from '../../../kernel/state.ts';
import { acc } from '../../../ledger/lookups.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import type { Account, AccountType } from '../../../ledger/records.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';
import type { AccountTree } from './account-tree.ts';
import {
  ACCUMULATED,
  BESIDE,
  CALLED,
  CASH,
  INDIRECT,
  isLongTerm,
  isSimilar,
  MONEY,
  NO_PARTY,
  namesOf,
  PARTIES,
  plainName,
  REDUCING,
  typeCalled,
} from './account-words.ts';
import { assetHeaders, offeredAccounts, typeNamed } from './recognised-accounts.ts';

/** Works something out once for each row: charts have thousands. */
function perRow<R>(from: (row: FileRow) => R): (row: FileRow) => R {
  const known = new Map<FileRow, R>();
  return (row) => {
    if (!known.has(row)) known.set(row, from(row));
    return known.get(row) as R;
  };
}

/**
 * Proposes an account for rows that were not recognised. Whatever is proposed has the type that the row has: one whose type
 * doesn't follow from the file gets no proposal, and the user is asked what it is.
 */
export function accountProposals(
  tree: AccountTree,
  known: ReadonlyMap<FileRow, Readonly<Account> | undefined>,
): (row: FileRow) => string {
  const { lineage, groupOf } = tree;
  const groups = assetHeaders();
  // The account of a category of fixed assets is also known by the name of the category.
  const categories = new Map(S.assetCats.map((category) => [category.assetAcc, namesOf(category)]));
  const names = new Map(
    offeredAccounts().map((account) => [account, [...namesOf(account), ...(categories.get(account.code) ?? [])]]),
  );
  const parties = (['ar', 'ap'] as const).flatMap((role) =>
    S.accounts.flatMap((account) => (account.role === role ? { account, called: PARTIES[role] } : [])),
  );
  const nameOf = perRow((row) => plainName(written(row).name));

  /** Where the recognised accounts of a group stand here, and their types by the first character of their codes. */
  const places = new Map<string, string>();
  const types = new Map<string, Set<AccountType>>();
  /** The types that names tell, in the same way. */
  const called = new Map<string, AccountType[]>();
  for (const [row, account] of known) {
    const first = written(row).code.slice(0, 1);
    const type = typeCalled(nameOf(row));
    if (type && first) called.set(first, [...(called.get(first) ?? []), type]);
    if (!account) continue;
    types.set(first, (types.get(first) ?? new Set()).add(account.type));
    const { parent } = account;
    if (parent && groupOf(row) && !groups.has(parent) && !places.has(groupOf(row))) places.set(groupOf(row), parent);
  }

  // Some files have all balances without their sign.
  const signs = new Set([...known.keys()].map((row) => Math.sign(balanceOf(row))));
  /** Whether accounts of a type usually have their balance on the side of the row's. */
  const isOnSide = (row: FileRow, type: AccountType): boolean =>
    !(signs.has(1) && signs.has(-1)) ||
    REDUCING.test(nameOf(row)) ||
    balanceOf(row) * (type === 'asset' || type === 'expense' ? 1 : -1) >= 0;

  /** The type that the file names, or else the only one of the recognised accounts whose codes begin alike. */
  const typeInFile = (row: FileRow): AccountType | undefined => {
    const [usual, other] = (tree.hasCodes && types.get(written(row).code.slice(0, 1))) || [];
    return typeNamed(row, tree) ?? (other ? undefined : usual);
  };

  /** Whether few of the accounts whose codes begin alike are of this type: an electricity deposit is no expense. */
  function isOdd(row: FileRow, type: AccountType): boolean {
    const names = called.get(written(row).code.slice(0, 1)) ?? [];
    return 4 * names.filter((name) => name === type).length < names.length;
  }

  /** The type in the file, or else that which the name of the account tells; none when its code and name disagree. */
  const likelyType = perRow((row): AccountType | undefined => {
    const [type, named] = [typeInFile(row), typeCalled(nameOf(row))];
    if (!type) return named && isOnSide(row, named) && !isOdd(row, named) ? named : undefined;
    return !named || named === type || typeNamed(row, tree) ? type : undefined;
  });

  /** What the file says of a row: its name and type, and those of the rows above it. */
  const wordsAbout = perRow((row): string =>
    [row, ...lineage(row)].map((at) => plainName(`${written(at).name} ${at.text('type')}`)).join(' '),
  );

  /** The header below which an account that the chart lacks would be opened. */
  function headerFor(row: FileRow, type: AccountType): string {
    const place = places.get(groupOf(row));
    if (place && acc(place)?.type === type) return place;
    const words = wordsAbout(row);
    if (type === 'asset' && isLongTerm(words)) return acc(S.assetCats[0]?.assetAcc)?.parent ?? '';
    const [role, special, specialRole] = BESIDE[type];
    const beside = special?.test(words) ? specialRole : role;
    return S.accounts.find((account) => account.role === beside)?.parent ?? '';
  }

  const directCosts = S.accounts.find(({ role }) => role === 'cogs')?.parent;
  const similarTo = perRow((row): Readonly<Account> | undefined => {
    const [plain, type] = [nameOf(row), likelyType(row)];
    if (!type || plain.length <= 3) return undefined;
    // The salaries of the office are none of a project.
    const isIndirect = INDIRECT.test(wordsAbout(row));
    const [similar, another] = [...names].flatMap(([account, own]) =>
      account.type === type && isSimilar(own, plain) && !(isIndirect && account.parent === directCosts) ? account : [],
    );
    return another ? undefined : similar;
  });

  /** For each account, the only row that it is proposed for. Otherwise, two bank accounts would become one. */
  const closest = new Map<Readonly<Account> | undefined, FileRow>();
  for (const [row, account] of known) if (account) closest.set(account, row);
  for (const [row, account] of known) {
    const similar = account ? undefined : similarTo(row);
    if (similar && !closest.has(similar)) closest.set(similar, row);
  }
  /** The only bank of a file is the bank here, whatever its name, and the same with its cash box. */
  for (const [role, pattern] of MONEY) {
    const account = [...names.keys()].find((own) => own.role === role);
    const [only, another] = [...known.keys()].filter((row) => pattern.test(nameOf(row)) && likelyType(row) === 'asset');
    if (account && only && !another && !known.get(only) && !closest.has(account)) closest.set(account, only);
  }
  const closestTo = new Map([...closest].map(([account, row]) => [row, account]));

  return (row) => {
    const [plain, inFile] = [nameOf(row), typeInFile(row)];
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
    const accumulated = ACCUMULATED.test(plain) && accumulatedHeader();
    if (accumulated) return accumulated;
    const called = CALLED.find(
      ([, own, words]) => (inFile ? inFile === own : isOnSide(row, own)) && words.every((pattern) => pattern.test(plain)),
    );
    const used = called && [...names.keys()].find((account) => account.role === called[0]);
    if (used) return used.code;
    const type = likelyType(row);
    if (!type) return '';
    const similar = closestTo.get(row);
    if (similar) return similar.code;
    const header = headerFor(row, type);
    const isCash = type === 'asset' && [plain, plainName(row.text('type')), ...above].some((text) => CASH.test(text));
    return header && `+${header}${isCash ? '$' : ''}`;
  };
}
