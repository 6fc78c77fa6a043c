import type { FileRow } from '../file/import-rows.ts';
import { codesAbove, groupsIn, headersIn, stemOf, written } from './account-rows.ts';

/** The accounts of another program's chart or trial balance, and the groups in which they stand. */
export interface AccountTree {
  rows: readonly FileRow[];
  hasCodes: boolean;
  /** Whether a row sums up others. */
  isHeader(row: FileRow): boolean;
  /** The rows above one, from the top. */
  lineage(row: FileRow): FileRow[];
  /** What the accounts beside a row have in common; empty when only the whole file. */
  groupOf(row: FileRow): string;
}

export function accountTree(rows: readonly FileRow[]): AccountTree {
  const byCode = new Map(rows.map((row) => [written(row).code, row]));
  byCode.delete('');
  const above = codesAbove([...byCode.keys()]);
  for (const [code, row] of byCode) if (row.text('parent')) above.set(code, row.text('parent'));
  const headers = headersIn(byCode, above);
  const withoutCodes = byCode.size ? new Map<FileRow, FileRow>() : groupsIn(rows);
  const totals = new Set(withoutCodes.values());
  const isHeader = (row: FileRow): boolean => headers.has(written(row).code) || totals.has(row);
  const headerOf = (row: FileRow): FileRow | undefined => withoutCodes.get(row) ?? byCode.get(above.get(written(row).code) ?? '');
  const beginnings = new Set(rows.filter((row) => !isHeader(row)).map((row) => written(row).code.slice(0, 2)));
  return {
    rows,
    hasCodes: byCode.size > 0,
    isHeader,
    lineage(row) {
      const line: FileRow[] = [];
      for (let at = headerOf(row); at && !line.includes(at); at = headerOf(at)) line.unshift(at);
      return line;
    },
    groupOf(row) {
      const { code } = written(row);
      const header = above.get(code) ?? '';
      if (stemOf(header).length > 1) return header;
      // "Revenue" is no group: returns stand beside the sales, not beside other income.
      const isDivided = [...beginnings].some((other) => other[0] === code[0] && other !== code.slice(0, 2));
      return isDivided ? code.slice(0, 2) : '';
    },
  };
}
