import { S } from '../../../kernel/state.ts';
import { joined } from '../../../ledger/books.ts';
import { acc } from '../../../ledger/lookups.ts';
import type { Account, AccountType } from '../../../ledger/records.ts';
import { wordsOf } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import type { ImportChoices } from '../kinds/import-kind.ts';
import { written } from './account-rows.ts';
import { accountTree } from './account-tree.ts';
import { isSimilar, namesOf, plainName } from './account-words.ts';
import { accountProposals } from './proposed-accounts.ts';
import { keyOf, recognisedAccounts } from './recognised-accounts.ts';

/**
 * Tells which account of the chart each row of another program's chart or trial balance is. What is recognised is taken. All
 * others are asked about once, with a proposal where there is one: the account keeps the answer, and later files use it.
 */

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
  const tree = accountTree(rows);
  const known = recognisedAccounts(tree);
  const proposalFor = accountProposals(tree, known);

  /** What somebody has answered for the row, or for a whole group above it. */
  function answered(row: FileRow): string | undefined {
    const own = choices[row.i] ?? known.get(row)?.code;
    if (own) return own;
    const group = tree.lineage(row).findLast((header) => choices[header.i]);
    return group && choices[group.i];
  }

  const means = (row: FileRow): boolean | undefined => {
    const [{ code, name }, same] = [written(row), acc(written(row).code)];
    const elsewhere = known.get(row);
    if (elsewhere && elsewhere.code !== code) return false;
    return same && name ? isSimilar(namesOf(same), plainName(name)) : undefined;
  };
  const agreeing = rows.map(means);
  const isOwn =
    tree.hasCodes &&
    !agreeing.includes(false) &&
    (agreeing.includes(true) || rows.some((row) => row.has('type') || row.has('parent')));

  return {
    isOwn,
    find(row) {
      const isHeader = tree.isHeader(row);
      const proposal = isHeader ? '' : proposalFor(row);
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

/** The accounts that hold fixed assets and can be posted to: those that a chart has brought, and those of some categories. */
export function assetAccounts(): Readonly<Account>[] {
  const header = acc(S.assetCats[0]?.assetAcc)?.parent;
  return S.accounts.filter(({ parent, postable, active }) => parent === header && postable && active);
}

/** The account of fixed assets for a category: "Vehicles" may be "Vehicles and transport" in the chart. */
export function assetAccountCalled(category: string): Readonly<Account> | undefined {
  const name = plainName(category);
  const [similar, another] = assetAccounts().filter((account) => isSimilar(namesOf(account), name));
  return accountCalled(category, 'asset') ?? (another ? undefined : similar);
}
