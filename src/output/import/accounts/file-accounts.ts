import { acc } from '../../../ledger/lookups.ts';
import type { FileRow } from '../file/import-rows.ts';
import type { PendingImport } from '../kinds/import-kind.ts';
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
  { choices, confirmed }: Pick<PendingImport, 'choices' | 'confirmed'>,
): FileChart {
  const tree = accountTree(rows);
  const known = recognisedAccounts(tree);
  const proposals = accountProposals(tree, known);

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
    rows.some((row) => written(row).code) &&
    !agreeing.includes(false) &&
    (agreeing.includes(true) || rows.some((row) => row.has('parent')));

  return {
    isOwn,
    find(row) {
      const isHeader = tree.isHeader(row);
      const proposal = proposals.get(row) ?? '';
      const choice = (isHeader ? choices[row.i] : answered(row)) ?? (confirmed ? proposal : '');
      const isKnown = !choices[row.i] && !!known.get(row);
      return { choice, proposal, isHeader, isKnown, key: keyOf(row), name: written(row).name };
    },
  };
}
