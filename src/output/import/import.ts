import { S } from '../../kernel/state.ts';
import { errMsg, fail, L, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { r2, sum } from '../../ledger/money.ts';
import { can, withoutRight } from '../../tenancy/rights.ts';
import type { FileSheet } from '../workbooks/file-sheet.ts';
import { balanceOf } from './accounts/account-rows.ts';
import { groupTotals, withGroupNames } from './file/grouped-rows.ts';
import { headingDay } from './file/heading-day.ts';
import type { ColumnMap } from './file/import-columns.ts';
import { type FileRow, type TableRow, tableRows } from './file/import-rows.ts';
import { impMap, missing, type TableHead, withFound } from './file/table-head.ts';
import { type FileStyle, writtenStyle } from './file/written-style.ts';
import { bNorm } from './file/written-values.rules.ts';
import { assetsImport } from './kinds/import-assets.ts';
import { balancesImport } from './kinds/import-balances.ts';
import { chartImport } from './kinds/import-chart.ts';
import { customersImport, suppliersImport } from './kinds/import-contacts.ts';
import { invoicesImport } from './kinds/import-invoices.ts';
import { itemsImport } from './kinds/import-items.ts';
import type { ImportedRow, ImportTemplate, PendingImport } from './kinds/import-kind.ts';
import { ordersImport } from './kinds/import-orders.ts';
import { markBrought, openingDay } from './kinds/opening-details.ts';

/**
 * Checks the rows of a file and imports the valid ones. The way from the file to the posted entry:
 *
 * 1. `workbooks/table-file.ts` reads the file into sheets. `pendingImport` takes the sheet that fits the kind of import.
 * 2. `file/` finds its titles and columns, the day in its headings, how it writes dates and figures, and the rows with records.
 * 3. The kind (`kinds/`) checks each row. `accounts/` tells which account a row of another program is: recognised, proposed,
 *    or neither.
 * 4. `import-screen.ts` shows the rows, `import-questions.ts` asks what isn't known, and `import-result.ts` shows what the
 *    books will say. Each answer goes into the `PendingImport`, and all rows are checked again.
 * 5. `impRun` has the kind post the valid rows. `kinds/opening-details.ts` sees to it that each balance counts once.
 */

/** The kinds of import, in the order shown. */
export const IMP: Record<string, ImportTemplate> = {
  coa: chartImport,
  customers: customersImport,
  suppliers: suppliersImport,
  items: itemsImport,
  openinv: invoicesImport,
  assets: assetsImport,
  ob: balancesImport,
  orders: ordersImport,
};

export const templateOf = (kind: string): ImportTemplate =>
  (Object.hasOwn(IMP, kind) && IMP[kind]) || fail('نوع الاستيراد غير معروف', 'Unknown kind of import');

/** How clearly a text speaks of the records of a kind: 1, or -1 when it speaks of others only. */
function naming(text: string, kind: string): number {
  const words = bNorm(text);
  const names = ({ nouns = [] }: ImportTemplate): boolean =>
    nouns.some((noun) => (/[a-z]/.test(noun) ? new RegExp(`\\b${noun}s?\\b`).test(words) : words.includes(bNorm(noun))));
  if (names(templateOf(kind))) return 1;
  return Object.values(IMP).some(names) ? -1 : 0;
}

/** What stands around the rows of a table, from the closest: the name of the sheet, its headings and titles. */
const aboutOf = ({ name, rows }: FileSheet, { hdr, titles }: TableHead): string[] => [
  name,
  rows
    .slice(0, Math.max(0, hdr))
    .flat()
    .map((cell) => (cell instanceof Date ? cell.toISOString().slice(0, 10) : cell))
    .join(' '),
  titles.join(' '),
];

/** Sorts the sheets by how well they fit: the columns that the import needs, their names, the number of columns, rows. */
function fitOf(sheet: FileSheet, kind: string): number[] {
  const head = impMap(sheet.rows, templateOf(kind));
  const named = aboutOf(sheet, head).map((text) => naming(text, kind));
  return [-head.miss.length, named.find(Boolean) ?? 0, Object.keys(head.map).length, sheet.rows.length];
}

function bestSheet(sheets: readonly FileSheet[], kind: string): number {
  const fits = sheets.map((sheet) => fitOf(sheet, kind));
  const isBetter = (fit: readonly number[], than: readonly number[]): boolean => {
    const at = fit.findIndex((value, i) => value !== than[i]);
    return at >= 0 && (fit[at] as number) > (than[at] as number);
  };
  return fits.reduce((best, fit, at) => (isBetter(fit, fits[best] ?? []) ? at : best), 0);
}

/** Lists that are easily mixed up, because a name is enough for a customer. */
const LISTS = ['customers', 'suppliers', 'items'];

/** The kind that a list was probably meant for: the one that its words name, or that reads clearly more of its columns. */
export function likelierKind({ k, sheets, sheet, map }: PendingImport): ImportTemplate | undefined {
  const table = sheets[sheet];
  if (!table || !LISTS.includes(k)) return undefined;
  const [, own = 0] = fitOf(table, k);
  const kind = LISTS.find((other) => {
    const [, named = 0, columns = 0] = fitOf(table, other);
    return (named > 0 && own < 0) || (named >= own && columns >= Object.keys(map).length + 2);
  });
  return kind === undefined ? undefined : templateOf(kind);
}

/** A title such as "Price incl. VAT", but not "Price without VAT". */
const includesVat = (title = ''): boolean =>
  /شامل|incl|gross|vat\b|tax|ضريب/i.test(title) && !/غير|قبل|بدون|دون|excl|before|without|\bnet\b|\bex\b/i.test(title);

/** Printed reports have empty columns between those of their table. */
function withoutGaps({ name, rows }: FileSheet): FileSheet {
  const filled = new Set<number>();
  for (const row of rows) for (const [at, cell] of row.entries()) if (cell !== '') filled.add(at);
  const hasGaps = filled.size <= Math.max(...filled);
  return { name, rows: hasGaps ? rows.map((row) => row.filter((_, at) => filled.has(at))) : rows };
}

/** A file of which one sheet will be read: the chosen one, or the one whose columns fit best. */
export function pendingImport(k: string, name: string, file: readonly FileSheet[], chosen?: number, date = ''): PendingImport {
  const sheets = file.map(withoutGaps);
  const sheet = chosen ?? bestSheet(sheets, k);
  const table = sheets[sheet] ?? { name: '', rows: [] };
  const head = impMap(table.rows, templateOf(k));
  const about = aboutOf(table, head);
  const [title = '', headings = '', titles = ''] = about;
  const pending = {
    ...head,
    k,
    name,
    sheets,
    sheet,
    rows: table.rows,
    about: [...about, name],
    date: headingDay([headings, titles, title]) || date || openingDay() || '',
    acc: '',
    issue: true,
    single: false,
    choices: {},
    statuses: {},
    written: {},
    confirmed: false,
    absent: [],
    gross: includesVat(head.titles[head.map['price'] ?? -1]),
  };
  return withColumns(pending, head.map);
}

/** Reads these columns of the file. */
function withColumns(pending: PendingImport, columns: ColumnMap): PendingImport {
  const { k, sheets, sheet, hdr } = pending;
  const table = { rows: sheets[sheet]?.rows ?? [], hdr, map: columns };
  const { group } = templateOf(k);
  const { rows, map } = group ? withGroupNames(table, group) : table;
  return { ...pending, rows, map, miss: missing({ ...pending, map }, templateOf(k)) };
}

/** Reads another column of the file, by its position, for a column of the import; none when the text is empty. */
export function withColumn(pending: PendingImport, key: string, position: string): PendingImport {
  const { [key]: _, ...others } = pending.map;
  const free = Object.entries(others).filter(([, at]) => String(at) !== position);
  const map = Object.fromEntries([...free, ...(position ? [[key, Number(position)] as const] : [])]);
  const lacking = [...pending.lacking.filter((other) => other !== key), ...(position ? [] : [key])];
  const gross = key === 'price' ? includesVat(pending.titles[Number(position)]) : pending.gross;
  const head = { ...pending, map, lacking, gross };
  return withColumns(head, withFound(pending.contents, head, templateOf(pending.k), true));
}

/** Whether the import needs the day of the balances, and no column has it. */
export function needsDay({ k, map }: PendingImport): boolean {
  const { date, dateFor } = templateOf(k);
  return !!date && map['date'] === undefined && (!dateFor || map[dateFor] !== undefined);
}

/** How the file writes figures and dates, and what only the user can tell about it. */
export const styleOf = ({ k, rows, hdr, map, about, date, written }: PendingImport): Generator<void, FileStyle> =>
  writtenStyle({ rows, hdr, map, cols: templateOf(k).cols, headings: about.join(' '), until: date, written });

/** The result for a row; `i` is its number in the file, from 1. */
export interface ImportRowResult {
  i: number;
  row: FileRow;
  x?: ImportedRow;
  err: string;
}

export const isValid = ({ x, err }: ImportRowResult): boolean => !err && !x?.skip;

/** Checks all rows below the titles. Changes nothing. It can be interrupted after each row. */
export function* impCheck(pending: PendingImport): Generator<void, ImportRowResult[]> {
  const { cols, check } = templateOf(pending.k);
  const { unclear: _, ...style } = yield* styleOf(pending);
  const needed = cols.filter(({ key, required, usual }) => required || (usual && pending.map[key] !== undefined));
  const found = yield* tableRows(
    pending.rows,
    pending,
    needed.map(({ key }) => key),
    style,
  );
  yield;
  const totals = groupTotals(found.flatMap(({ row, none }) => (none ? [] : row)));
  // Without an account that is called like a total, such as "Total sales", debits and credits differ by its balance.
  const left = cols.some(({ key }) => key === 'balance') ? r2(sum(found, ({ row, none }) => (none ? 0 : balanceOf(row)))) : 0;
  const data = found.map(({ i, row, none }): TableRow => {
    if (totals.has(row)) return { i, row, none: 'total' };
    return none && !(none === 'total' && left && r2(balanceOf(row)) === -left) ? { i, row, none } : { i, row };
  });
  yield;
  const checkRow = check(
    data.flatMap(({ row, none }) => (none ? [] : row)),
    pending,
  );
  const results: ImportRowResult[] = [];
  for (const { i, row, none } of data) {
    yield;
    if (none) {
      const skip = none === 'total' ? L('صف إجمالي', 'Totals row') : L('عنوان أو ملاحظة', 'Heading or note');
      results.push({ i, row, x: { i, skip }, err: '' });
      continue;
    }
    try {
      results.push({ i, row, x: { ...checkRow(row), i }, err: '' });
    } catch (error) {
      if (!(error instanceof TErr)) console.error(error);
      results.push({ i, row, err: errMsg(error) });
    }
  }
  return results;
}

/**
 * Imports the valid rows and returns their number. Checks again, because the books may have changed since the
 * preview. It can be interrupted after each row, with `changeInSlices`.
 */
export function* impRun(pending: PendingImport): Generator<void, number> {
  const template = templateOf(pending.k);
  if (!can(template.right)) fail(...withoutRight());
  const valid = (yield* impCheck(pending)).filter(isValid);
  const earlier = S.entries.length;
  yield* template.post(
    valid.flatMap(({ x }) => x ?? []),
    pending,
  );
  if (pending.k !== 'orders') yield* markBrought(S.entries.slice(earlier));
  audit('import', template.en, `${valid.length} rows`);
  return valid.length;
}
