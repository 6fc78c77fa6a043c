import type { FileRow } from '../file/import-rows.ts';
import { codesAbove, groupsIn, headersIn, written } from './account-rows.ts';

/** The accounts of another program's chart or trial balance, and the groups in which they stand. */
export interface AccountTree {
  rows: readonly FileRow[];
  hasCodes: boolean;
  /** Whether a row sums up others. */
  isHeader(row: FileRow): boolean;
  /** The rows above one, from the top. */
  lineage(row: FileRow): FileRow[];
}

export function accountTree(rows: readonly FileRow[]): AccountTree {
  const byCode = new Map(rows.map((row) => [written(row).code, row]));
  byCode.delete('');
  const above = codesAbove([...byCode.keys()]);
  for (const [code, row] of byCode) if (row.text('parent')) above.set(code, row.text('parent'));
  const headers = headersIn(byCode, above);
  const groups = groupsIn(rows);
  const totals = new Set(groups.values());
  const isHeader = (row: FileRow): boolean => headers.has(written(row).code) || totals.has(row);
  const headerOf = (row: FileRow): FileRow | undefined => groups.get(row) ?? byCode.get(above.get(written(row).code) ?? '');
  return {
    rows,
    hasCodes: byCode.size > 0,
    isHeader,
    lineage(row) {
      const line: FileRow[] = [];
      for (let at = headerOf(row); at && !line.includes(at); at = headerOf(at)) line.unshift(at);
      return line;
    },
  };
}
