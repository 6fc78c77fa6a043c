import type { Employee } from '../../ledger/records.ts';
import { textOf } from '../../output/import/file/column-contents.ts';
import { columnsIn, type Sought, titleOf, wordsOf } from '../../output/import/file/import-columns.ts';
import { codeAndName } from '../../output/import/file/written-values.rules.ts';
import type { CellContent } from '../../output/workbooks/file-sheet.ts';

/** Finds the employees whom clock devices name by number or name. */

/** Devices pad numbers with zeros, and some write an apostrophe before them, so that spreadsheets keep these. */
const unpadded = (code: string): string =>
  code
    .trim()
    .toLowerCase()
    .replace(/^'?0*(?=\d)/, '');

export interface EmployeeFinder {
  byCode: (text: string) => string | undefined;
  /** Several employees with the same name are only found by their numbers. */
  byName: (text: string) => string | undefined;
  /** By a text that is known to name an employee: "101", "101 - Sara". */
  named: (text: string) => string | undefined;
  /** The employee of whom a heading speaks: "Employee no.: 101", in one cell or two. Empty for one who isn't known. */
  inHeading: (row: readonly CellContent[]) => string | undefined;
}

/** What stands before the number or name of an employee, beside the titles of their column. */
const LABEL = /^(?:(?:employee|emp|user|staff|person) ?)?(?:name|id)$|^employee$|^(?:اسم )?موظف$|^اسم$/;

export function employeeFinder(employees: readonly Employee[], sought: Sought): EmployeeFinder {
  const codes = new Map(employees.map(({ code, id }) => [unpadded(code), id]));
  for (const { code, id } of employees) codes.set(code.trim().toLowerCase(), id);
  const names = new Map<string, string | undefined>();
  for (const { ar, en, id } of employees)
    for (const name of new Set([ar, en].map(wordsOf))) names.set(name, names.has(name) ? undefined : id);

  const byCode = (text: string): string | undefined => codes.get(text.trim().toLowerCase()) ?? codes.get(unpadded(text));
  const byName = (text: string): string | undefined => (text.trim() ? names.get(wordsOf(text)) : undefined);
  const named = (text: string): string | undefined => byCode(text) ?? byName(text) ?? byCode(codeAndName(text)?.code ?? '');
  const isLabel = (text = ''): boolean =>
    LABEL.test(wordsOf(text)) || columnsIn([titleOf(text, sought.nouns)], sought)['code'] !== undefined;
  return {
    byCode,
    byName,
    named,
    inHeading(row) {
      const parts = row
        .flatMap((cell) =>
          textOf(cell)
            .split(':')
            .map((part) => part.trim()),
        )
        .filter(Boolean);
      const found = parts.flatMap((part, at) => (isLabel(parts[at - 1]) ? (named(part) ?? '') : (byName(part) ?? [])));
      return found.find(Boolean) ?? found[0];
    },
  };
}
