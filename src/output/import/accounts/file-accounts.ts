import { S } from '../../../kernel/state.ts';
import { joined } from '../../../ledger/books.ts';
import { acc } from '../../../ledger/lookups.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import type { Account, AccountType } from '../../../ledger/records.ts';
import { wordsOf } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import type { ImportChoices } from '../kinds/import-kind.ts';
import { codesAbove, groupsIn, headersIn, stemOf, typeIn, written } from './account-rows.ts';
import {
  ACCUMULATED,
  BESIDE,
  CALLED,
  CASH,
  inOrder,
  isSimilar,
  LONG_TERM,
  namesOf,
  plainName,
  typesNamed,
} from './account-words.ts';

/**
 * Tells which account of the chart each row of another program's chart or trial balance is. A row is recognised by its
 * name and type. All others are asked about once: the account keeps the answer, and later files use it.
 */

declare module '../../../ledger/records.ts' {
  interface Account {
    /** Code and name of this account in the program that the company used before, as its files write them. */
    former?: string[];
  }
}

/** How a row is remembered. */
const keyOf = (row: FileRow): string => {
  const { code, name } = written(row);
  return joined(code, wordsOf(name));
};

/** What a row of the file is in the chart here. */
export interface FileAccount {
  /** The account, or the header of a new one; empty until somebody has answered. */
  choice: string;
  /** What the preview proposes until somebody has answered. */
  proposal: string;
  /** Sums up the rows below it. */
  isHeader: boolean;
  /** Was recognised, or answered with an earlier file. */
  isKnown: boolean;
  /** Its code and name, for later files. */
  key: string;
  name: string;
}

/**
 * Headers that a balance can be brought for: their accounts are opened with the register of fixed assets, and hold what the
 * file has in a single account.
 */
export function assetHeaders(): Set<string> {
  const codes = [...S.assetCats.flatMap(({ assetAcc, accAcc }) => [assetAcc, accAcc]), accumulatedHeader()];
  return new Set(codes.flatMap((code) => (code && acc(code)?.postable === false ? code : [])));
}

interface FileChart {
  /** Whether the codes of the file are those of the chart here, as in the template. */
  isOwn: boolean;
  find(row: FileRow): FileAccount;
}

/** Reads the rows of a chart or trial balance. */
export function fileChart(
  rows: readonly FileRow[],
  { choices, confirmed }: Pick<ImportChoices, 'choices' | 'confirmed'>,
): FileChart {
  const byCode = new Map(rows.map((row) => [written(row).code, row]));
  byCode.delete('');
  const above = codesAbove([...byCode.keys()]);
  for (const [code, row] of byCode) if (row.text('parent')) above.set(code, row.text('parent'));
  const headers = headersIn(byCode, above);
  const withoutCodes = byCode.size ? new Map<FileRow, FileRow>() : groupsIn(rows);
  const totals = new Set(withoutCodes.values());
  const isAbove = (row: FileRow): boolean => headers.has(written(row).code) || totals.has(row);
  const headerOf = (row: FileRow): FileRow | undefined => withoutCodes.get(row) ?? byCode.get(above.get(written(row).code) ?? '');
  const groups = assetHeaders();
  const isOffered = (account: Readonly<Account> | undefined): account is Readonly<Account> =>
    !!account?.active && (account.postable || groups.has(account.code));

  const names = new Map(S.accounts.map((account) => [account, namesOf(account)]));
  const isCalled = (account: Readonly<Account>, name: string): boolean => isSimilar(names.get(account) ?? [], name);
  const named = new Map<string, Readonly<Account>[]>();
  for (const account of S.accounts.filter(isOffered))
    for (const name of new Set(names.get(account)?.map(inOrder))) named.set(name, [...(named.get(name) ?? []), account]);
  const parties = S.accounts.filter(({ role }) => role === 'ar' || role === 'ap');
  const answers = new Map(S.accounts.flatMap((account) => (account.former ?? []).map((key) => [key, account] as const)));

  /** The rows above one, from the top. */
  function lineage(row: FileRow): FileRow[] {
    const line: FileRow[] = [];
    for (let at = headerOf(row); at && !line.includes(at); at = headerOf(at)) line.unshift(at);
    return line;
  }

  /** The type that the row or a row above it names, or that of its parent here. "Liabilities and equity" names none. */
  function typeOf(row: FileRow): AccountType | undefined {
    const [named] = lineage(row).flatMap((header) => {
      const [type, other] = typesNamed(written(header).name);
      return typeIn(header) ?? (other && type !== 'expense' ? [] : (type ?? []));
    });
    return typeIn(row) ?? named ?? acc(row.text('parent'))?.type;
  }

  function recognised(row: FileRow): Readonly<Account> | undefined {
    const { code, name } = written(row);
    const answer = answers.get(keyOf(row));
    if (isOffered(answer)) return answer;
    const same = acc(code);
    // A file with codes alone speaks of the chart here.
    if (!name) return isOffered(same) ? same : undefined;
    const [type, plain] = [typeOf(row), plainName(name)];
    const fits = (account: Readonly<Account>): boolean => !type || account.type === type;
    if (isOffered(same) && fits(same) && isCalled(same, plain)) return same;
    const [found, another] = (named.get(inOrder(plain)) ?? []).filter(fits);
    return another ? undefined : found;
  }

  const leaves = rows.filter((row) => !isAbove(row));
  const known = new Map(leaves.map((row) => [row, recognised(row)]));
  const beginnings = new Set(leaves.map((row) => written(row).code.slice(0, 2)));
  const groupOf = (row: FileRow): string => {
    const { code } = written(row);
    const header = above.get(code) ?? '';
    if (stemOf(header).length > 1) return header;
    // "Revenue" is no group: returns stand beside the sales, not beside other income.
    const isDivided = [...beginnings].some((other) => other[0] === code[0] && other !== code.slice(0, 2));
    return isDivided ? code.slice(0, 2) : '';
  };
  /** Where the recognised accounts of a group stand here, and their types by the first character of their codes. */
  const places = new Map<string, string>();
  const types = new Map<string, Set<AccountType>>();
  for (const [row, account] of known) {
    if (!account) continue;
    const first = written(row).code.slice(0, 1);
    types.set(first, (types.get(first) ?? new Set()).add(account.type));
    const { parent } = account;
    if (parent && groupOf(row) && !groups.has(parent) && !places.has(groupOf(row))) places.set(groupOf(row), parent);
  }

  /** Its type, or else that of the recognised accounts whose codes begin alike: "Overheads" names none. */
  function likelyType(row: FileRow): AccountType | undefined {
    const [usual, other] = types.get(written(row).code.slice(0, 1)) ?? [];
    return typeOf(row) ?? (other ? undefined : usual);
  }

  /** The header below which an account that the chart lacks would be opened. */
  function headerFor(row: FileRow): string {
    const [place, type] = [places.get(groupOf(row)), likelyType(row)];
    if (place && (!type || acc(place)?.type === type)) return place;
    if (!type) return '';
    const words = [row, ...lineage(row)].map((at) => plainName(`${written(at).name} ${at.text('type')}`)).join(' ');
    if (type === 'asset' && LONG_TERM.test(words)) return acc(S.assetCats[0]?.assetAcc)?.parent ?? '';
    const [role, special, specialRole] = BESIDE[type];
    const beside = special?.test(words) ? specialRole : role;
    return S.accounts.find((account) => account.role === beside)?.parent ?? '';
  }

  function similarTo(row: FileRow): Readonly<Account> | undefined {
    const [plain, type] = [plainName(written(row).name), likelyType(row)];
    const [similar, another] = S.accounts.filter(
      (account) => isOffered(account) && (!type || account.type === type) && plain.length > 3 && isCalled(account, plain),
    );
    return another ? undefined : similar;
  }

  /** For each account, the only row that it is proposed for. Otherwise, two bank accounts would become one. */
  const closest = new Map<Readonly<Account> | undefined, FileRow>();
  for (const [row, account] of known) if (account) closest.set(account, row);
  for (const [row, account] of known) {
    const similar = account ? undefined : similarTo(row);
    if (similar && !closest.has(similar)) closest.set(similar, row);
  }

  function propose(row: FileRow): string {
    const { name } = written(row);
    const [plain, type] = [plainName(name), likelyType(row)];
    // Some programs have an account for each customer, below one that is called so.
    const above = lineage(row).map((header) => plainName(written(header).name));
    const party = parties.find((account) => above.some((header) => !/ و/.test(header) && isCalled(account, header)));
    if (party) return party.code;
    const accumulated = ACCUMULATED.test(plain) && accumulatedHeader();
    if (accumulated) return accumulated;
    const called = CALLED.find(([, own, names]) => (!type || type === own) && names.every((words) => words.test(plain)));
    const used = called && S.accounts.find((account) => account.role === called[0] && isOffered(account));
    if (used) return used.code;
    const similar = similarTo(row);
    if (similar && closest.get(similar) === row) return similar.code;
    const header = headerFor(row);
    const isCash =
      acc(header)?.type === 'asset' && [plain, plainName(row.text('type')), ...above].some((text) => CASH.test(text));
    return header && `+${header}${isCash ? '$' : ''}`;
  }

  /** What somebody has answered for the row, or for a whole group above it. */
  function answered(row: FileRow): string | undefined {
    const own = choices[row.i] ?? known.get(row)?.code;
    if (own) return own;
    const group = lineage(row).findLast((header) => choices[header.i]);
    return group && choices[group.i];
  }

  const means = (row: FileRow): boolean | undefined => {
    const [{ code, name }, same] = [written(row), acc(written(row).code)];
    const elsewhere = known.get(row);
    if (elsewhere && elsewhere.code !== code) return false;
    return same && name ? isCalled(same, plainName(name)) : undefined;
  };
  const agreeing = rows.map(means);
  const isOwn =
    byCode.size > 0 &&
    !agreeing.includes(false) &&
    (agreeing.includes(true) || rows.some((row) => row.has('type') || row.has('parent')));

  return {
    isOwn,
    find(row) {
      const isHeader = isAbove(row);
      const proposal = isHeader ? '' : propose(row);
      const choice = (isHeader ? choices[row.i] : answered(row)) ?? (confirmed ? proposal : '');
      const isKnown = !choices[row.i] && !!known.get(row);
      return { choice, proposal, isHeader, isKnown, key: keyOf(row), name: written(row).name };
    },
  };
}

/** The account with this name, here or in a file that was imported before. */
export function accountCalled(name: string, type: AccountType): Readonly<Account> | undefined {
  const [plain, key] = [plainName(name), joined('', wordsOf(name))];
  const isCalled = (account: Readonly<Account>): boolean =>
    namesOf(account).includes(plain) || !!account.former?.some((former) => former.endsWith(key));
  // A header only carries something when it is that of a category of assets.
  const isUsable = ({ code, postable }: Readonly<Account>): boolean =>
    postable || S.assetCats.some(({ assetAcc }) => assetAcc === code);
  return S.accounts.find(
    (account) =>
      account.active && account.type === type && !account.role && !account.fa && isUsable(account) && isCalled(account),
  );
}

/** The account of fixed assets for a category: "Vehicles" may be "Vehicles and transport" in the chart. */
export function assetAccountCalled(category: string): Readonly<Account> | undefined {
  const [name, header] = [plainName(category), acc(S.assetCats[0]?.assetAcc)?.parent];
  const [similar, another] = S.accounts.filter(
    (account) => account.parent === header && account.postable && account.active && isSimilar(namesOf(account), name),
  );
  return accountCalled(category, 'asset') ?? (another ? undefined : similar);
}
