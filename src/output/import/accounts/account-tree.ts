import { r2, sum } from '../../../ledger/money.ts';
import type { FileRow } from '../file/import-rows.ts';
import { balanceOf, written } from './account-rows.ts';

/** The accounts of another program's chart or trial balance, and the groups in which they stand. */
export interface AccountTree {
  rows: readonly FileRow[];
  hasCodes: boolean;
  /** Whether a row sums up others. */
  isHeader(row: FileRow): boolean;
  /** The headers above a row, from the top. */
  lineage(row: FileRow): FileRow[];
}

/** What a padded code says: 11 for 110000, and 1-1 for 1-1000. */
const stemOf = (code: string): string => code.replace(/[-./0]+$/, '');

/** The nearest code above each code of the file: 11 above 1101, and 110000 above 110100 when the file pads its codes. */
function codesAbove(codes: readonly string[]): Map<string, string> {
  const isPadded = new Set(codes.map(({ length }) => length)).size === 1;
  // Between 5090 and 5110, 5100 is the next account and no header.
  const steps = codes.map((code) => Number(code.replace(/\D/g, '')));
  const isNext = (at: number): boolean => 2 * (steps[at] ?? 0) === (steps[at - 1] ?? Number.NaN) + (steps[at + 1] ?? 0);
  const stems = new Map(codes.flatMap((code, at) => (isPadded && isNext(at) ? [] : [[isPadded ? stemOf(code) : code, code]])));
  return new Map(
    codes.flatMap((code) => {
      const own = isPadded ? stemOf(code) : code;
      const lengths = Array.from(own, (_, at) => own.length - 1 - at);
      const header = lengths.map((length) => stems.get(own.slice(0, length))).find(Boolean);
      return header ? [[code, header]] : [];
    }),
  );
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
  const byCode = new Map(rows.map((row) => [written(row).code, row]));
  byCode.delete('');
  const groups = groupsIn(rows);
  const headers = new Set(groups.values());
  // Without totals, codes tell what stands below what.
  const above = headers.size ? new Map<string, string>() : codesAbove([...byCode.keys()]);
  for (const [code, row] of byCode) if (row.text('parent')) above.set(code, row.text('parent'));

  /** The rows above one, from the top. */
  function lineOf(row: FileRow): FileRow[] {
    const line: FileRow[] = [];
    const next = (of: FileRow): FileRow | undefined => groups.get(of) ?? byCode.get(above.get(written(of).code) ?? '');
    for (let at = next(row); at && !line.includes(at); at = next(at)) line.unshift(at);
    return line;
  }

  // By its code, a header has no balance, or that of the accounts below it: in a plain list, 1000 may be the petty cash and 1010
  // a bank.
  const below = new Map<string, number>();
  const depths = new Map([...byCode.values()].map((row) => [row, lineOf(row).length]));
  for (const [row] of [...depths].sort(([, a], [, b]) => b - a)) {
    const { code } = written(row);
    const [own, accounts] = [balanceOf(row), below.get(code)];
    if (accounts !== undefined && (!own || r2(own) === accounts)) headers.add(row);
    const header = above.get(code) ?? '';
    below.set(header, r2((below.get(header) ?? 0) + (headers.has(row) ? 0 : own) + (accounts ?? 0)));
  }
  return {
    rows,
    hasCodes: byCode.size > 0,
    isHeader: (row) => headers.has(row),
    lineage: (row) => lineOf(row).filter((at) => headers.has(at)),
  };
}
