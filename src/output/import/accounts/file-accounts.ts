import { S } from '../../../kernel/state.ts';
import { acc, accountsFor } from '../../../ledger/lookups.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import type { Account } from '../../../ledger/records.ts';
import type { FileRow } from '../file/import-rows.ts';
import type { PendingImport } from '../kinds/import-kind.ts';
import { balanceOf, written } from './account-rows.ts';
import { accountSorts, fits } from './account-sorts.ts';
import { type AccountTree, accountTree } from './account-tree.ts';
import {
  ACCRUED,
  ACCUMULATED,
  BESIDE,
  decided,
  isSimilar,
  moneyIn,
  namesOf,
  nearness,
  OF_STAFF,
  plainName,
  type Sort,
  thingIn,
  UNLISTED,
  withMeaning,
} from './account-words.ts';
import { keyOf, offeredAccounts, recognisedAccounts } from './recognised-accounts.ts';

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
  /** Whether the user has to say what it is, instead of taking the proposal. */
  isUnclear: boolean;
  /** Sums up the rows below it. */
  isHeader: boolean;
  /** Was recognised, or answered with an earlier file. */
  isKnown: boolean;
  /** Its code and name, for later files. */
  key: string;
  name: string;
}

/** The header below which an account that the chart lacks is opened. Some words in `texts` tell it from others of its sort. */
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
function proposedAccounts(
  tree: AccountTree,
  known: ReadonlyMap<FileRow, Readonly<Account> | undefined>,
): ReadonlyMap<FileRow, string> {
  const sorts = accountSorts(tree, known);
  /** The names of each account, and of the category of fixed assets that it is for. */
  const names = offeredAccounts().map((account) => {
    const categories = S.assetCats.filter(({ assetAcc }) => assetAcc === account.code);
    return { account, own: [account, ...categories].flatMap(namesOf).map(withMeaning) };
  });
  /** Each account is proposed for one row by its name. Otherwise, two bank accounts would become one. */
  const taken = new Set(known.values());
  const money = [...sorts].map(([row, sort]) => sort === 'asset' && moneyIn(written(row).name));

  function proposalFor(row: FileRow, above: readonly FileRow[]): string {
    const { name } = written(row);
    const [plain, sort] = [plainName(name), sorts.get(row)];
    const headers = above.map((header) => written(header).name);
    const called = decided(name);
    // Some programs have an account for each customer, below one that is called so. The name of a customer may say "merchandise".
    const party = headers.map((header) => decided(header)?.[2]).find((role) => role === 'ar' || role === 'ap');
    if (party && (!called || called[2] === 'inventory')) return accountsFor(party)[0]?.code ?? '';
    const accumulated = (ACCUMULATED.test(plain) || (sort === 'fixed' && balanceOf(row) < 0)) && accumulatedHeader();
    if (accumulated) return accumulated;
    if (!sort) return '';
    // VAT stands on either side. Of suppliers, an asset is something else than what they are owed.
    const systemRole = called?.[2] ?? '';
    const [system] = accountsFor(systemRole);
    if (system && (called?.[0] === sort || (systemRole.startsWith('vat') && fits(system, [sort])))) return system.code;
    const texts = [name, row.text('type'), ...headers];
    const header = headerFor(sort, texts);
    // The only bank of a file is the bank here, whatever its name, and the same with its cash box.
    const role = sort === 'asset' && moneyIn(name);
    const isOnly = !!role && money.indexOf(role) === money.lastIndexOf(role);
    const isResult = sort === 'revenue' || sort === 'expense';
    const meaning = withMeaning(plain);
    const near = names
      .filter(({ account }) => account.parent === header)
      .map(({ account, own }) => ({ account, rank: nearness(own, meaning, isResult) }));
    const rank = Math.max(1, ...near.map((other) => other.rank));
    // "Revenue" is none of several accounts that have this word.
    const [alike, another] = near.filter((other) => other.rank === rank);
    // Telephone and electricity are one account here, unlike two shops with a rent each.
    const mayShare = isResult && rank > 2;
    const similar = names.find(
      ({ account }) =>
        (isOnly && account.role === role && !taken.has(account)) ||
        (!another && account === alike?.account && (mayShare || !taken.has(account))),
    )?.account;
    if (similar) taken.add(similar);
    return similar?.code ?? (header && `+${header}${sort === 'asset' && texts.some(moneyIn) ? '$' : ''}`);
  }

  return new Map([...tree].map(([row, headers]) => [row, known.get(row)?.code ?? proposalFor(row, headers)]));
}

interface FileChart {
  /** Whether the codes of the file are those of the chart here, as in the template. */
  isOwn: boolean;
  find(row: FileRow): FileAccount;
}

/** Reads the rows of a chart or trial balance. */
export function fileChart(
  rows: readonly FileRow[],
  { choices, confirmed }: Pick<PendingImport, 'choices' | 'confirmed'>,
): FileChart {
  const tree = accountTree(rows);
  const known = recognisedAccounts(tree);
  const proposals = proposedAccounts(tree, known);

  const answerFor = (row: FileRow): string | undefined => choices[row.i] ?? known.get(row)?.code;
  const [inventory] = accountsFor('inventory');
  // Some programs have an account for the goods of each warehouse. All of them are one account here.
  const places = new Set(
    rows.filter((row) => inventory && answerFor(row) === inventory.code).map((row) => thingIn(written(row).name)),
  );
  function proposed(row: FileRow): string {
    const proposal = proposals.get(row) ?? '';
    const isOpen = tree.has(row) && ['', `+${headerFor('asset')}`].includes(proposal);
    return (isOpen && places.has(thingIn(written(row).name)) && inventory?.code) || proposal;
  }

  /**
   * A row that is only proposed as a new current asset or debt may as well be another account of customers, suppliers or goods,
   * unless its name or a header says otherwise.
   */
  function isUnclear(row: FileRow, proposal: string): boolean {
    if (!proposal) return true;
    const isDebt = proposal === `+${headerFor('liability')}`;
    if (!isDebt && proposal !== `+${headerFor('asset')}`) return false;
    const names = [row, ...(tree.get(row) ?? [])].map((one) => plainName(written(one).name));
    const [name = ''] = names;
    const isAccrued = isDebt && balanceOf(row) <= 0 && ACCRUED.test(name);
    return !isAccrued && !UNLISTED.test(name) && !names.some((one) => OF_STAFF.test(one));
  }

  /** Whether a row can be the account here that has its code. */
  function agrees(row: FileRow): boolean {
    const { code, name } = written(row);
    const [here, account] = [acc(code), known.get(row)];
    return account ? account === here : !here || !name || isSimilar(namesOf(here), plainName(name));
  }

  return {
    isOwn: rows.every(agrees) && rows.some((row) => acc(written(row).code) || (written(row).code && row.has('parent'))),
    find(row) {
      const isHeader = !tree.has(row);
      const proposal = proposed(row);
      const unclear = isUnclear(row, proposal);
      // Somebody may have answered for a whole group.
      const group = tree.get(row)?.findLast((header) => choices[header.i]);
      const own = answerFor(row);
      const choice = own || (group && choices[group.i]) || (confirmed && !unclear ? proposal : '');
      const isKnown = !choices[row.i] && !!known.get(row);
      return { choice, proposal, isUnclear: unclear, isHeader, isKnown, key: keyOf(row), name: written(row).name };
    },
  };
}
