import { r2, sum } from '../../../ledger/money.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';

/** The accounts of another program's chart or trial balance, each with the headers above it, from the top. */
export type AccountTree = ReadonlyMap<FileRow, readonly FileRow[]>;

/** The nearest code above one in a file: 11 above 1101, and 110000 above 110100 when the file pads its codes. */
function codeAbove(codes: readonly string[]): (code: string) => string | undefined {
  // Between 5090 and 5110, 5100 is the next account and no header.
  const steps = codes.map((code, at) => Number(code.replace(/\D/g, '')) - Number(codes[at - 1]?.replace(/\D/g, '')));
  const padded = codes.filter((_, at) => steps[at] !== steps[at + 1]);
  const stems = new Map(padded.map((code) => [code.replace(/[-./0]+$/, ''), code]));
  for (const code of codes) stems.set(code, code);
  return (code) => Array.from(code, (_, at) => stems.get(code.slice(0, -1 - at))).find((above) => above && above !== code);
}

/** Pairs of accounts are only tried in files of a few hundred rows: each pair takes as long as reading all groups. */
const MOST_PAIRED = 5000;

/**
 * The group of each row, for files whose groups stand above their accounts with the total of them. Debits and
 * credits tell whether the groups were found: without them, they are equal. When they are equal with them as well, either all
 * accounts are in a group or none.
 */
function groupsIn(rows: readonly FileRow[]): ReadonlyMap<FileRow, FileRow> {
  const amounts = new Map(rows.map((row) => [row, Math.round(1000 * balanceOf(row))]));
  const amountOf = (row: FileRow | undefined): number => (row && amounts.get(row)) ?? 0;
  const isBalanced = !sum(rows, amountOf);
  // Two accounts may happen to have the same balance, like the capital of two partners. One above the other, they look like a
  // group with a single account: first all of them are taken for groups, then all but one or two, and at last none.
  const twins = rows.filter((row, at) => amountOf(row) && amountOf(row) === amountOf(rows[at + 1]));
  const few =
    twins.length * rows.length > MOST_PAIRED ? [] : twins.flatMap((one, at) => twins.slice(at).map((other) => [one, other]));
  for (const accounts of [[], ...few, twins].map((apart) => new Set(apart))) {
    const groups = new Map<FileRow, FileRow>();
    /** The accounts and groups after a row that are in no group yet, from the last one, and the total up to each. */
    const [single, totals]: [FileRow[], number[]] = [[], [0]];
    for (const row of rows.toReversed()) {
      const [amount, total = 0] = [amountOf(row), totals.at(-1)];
      // With the accounts at its end that cancel each other out: an asset and all of its depreciation.
      const beginning = amount ? totals.indexOf(total - amount) : -1;
      if (beginning >= 0 && beginning <= single.length - (accounts.has(row) ? 2 : 1)) {
        for (const other of single.splice(beginning)) groups.set(other, row);
        totals.length = beginning + 1;
      }
      single.push(row);
      totals.push((totals.at(-1) ?? 0) + amount);
    }
    const headers = new Set(groups.values());
    const isComplete = headers.size < groups.size && single.every((row) => !amountOf(row) || headers.has(row));
    if (!sum(single, amountOf) && (!isBalanced || isComplete)) return groups;
  }
  return new Map();
}

export function accountTree(rows: readonly FileRow[]): AccountTree {
  const byCode = new Map(rows.flatMap((row) => (written(row).code ? [[written(row).code, row]] : [])));
  const groups = groupsIn(rows);
  // Without totals, codes tell what stands below what.
  const codeOf = codeAbove(groups.size ? [] : [...byCode.keys()]);
  const above = (row: FileRow): FileRow | undefined =>
    groups.get(row) ?? byCode.get(row.text('parent') || (codeOf(written(row).code) ?? ''));
  const top: FileRow[] = [];
  const below = new Map<FileRow | undefined, FileRow[]>(rows.map((row) => [row, []]));
  for (const row of rows) (below.get(above(row)) ?? top).push(row);

  const headers = new Set<FileRow>();
  const lines = new Map<FileRow, readonly FileRow[]>();
  /**
   * The total of a row and those below it. A header has no balance of its own, or that of the accounts below it: in a plain
   * list, 1000 may be the petty cash and 1010 a bank.
   */
  function totalOf(row: FileRow, line: readonly FileRow[] = []): number {
    lines.set(row, line);
    const [own, accounts = []] = [balanceOf(row), below.get(row)];
    const total = sum(accounts, (account) => totalOf(account, [...line, row]));
    if (!accounts.length || (own && r2(own) !== total)) return own + total;
    headers.add(row);
    return total;
  }
  for (const row of top) totalOf(row);
  const isHeader = (row: FileRow): boolean => headers.has(row);
  return new Map(rows.flatMap((row) => (isHeader(row) ? [] : [[row, lines.get(row)?.filter(isHeader) ?? []]])));
}
