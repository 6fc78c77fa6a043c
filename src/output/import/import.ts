import { S } from '../../kernel/state.ts';
import { errMsg, fail, L, nm, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { r2, sum } from '../../ledger/money.ts';
import { deleteDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { can, withoutRight } from '../../tenancy/rights.ts';
import { attMove } from '../attachments/attachments.ts';
import type { CellContent, FileSheet } from '../workbooks/file-sheet.ts';
import { balanceOf } from './accounts/account-rows.ts';
import { textOf } from './file/column-contents.ts';
import { groupTotals, withGroupNames } from './file/grouped-rows.ts';
import { headingDay } from './file/heading-day.ts';
import type { ColumnMap } from './file/import-columns.ts';
import { type FileRow, tableRows } from './file/import-rows.ts';
import { impMap, missing, withFound } from './file/table-head.ts';
import { withDaysAsMeant, withWeekAsMeant } from './file/turned-days.ts';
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

/** The table of a sheet, what stands around its rows from the closest, and how clearly that speaks of the records of a kind. */
function readSheet({ name, rows }: FileSheet, kind: string) {
  const head = impMap(rows, templateOf(kind));
  const headings = rows.slice(0, Math.max(0, head.hdr)).flat().map(textOf);
  const about = [name, headings.join(' '), head.titles.join(' ')];
  const named = about.map((text) => naming(text, kind)).find(Boolean) ?? 0;
  return { table: { ...head, rows, about }, named, columns: Object.keys(head.map).length };
}

/** Lists that are easily mixed up, because a name is enough for a customer. */
const LISTS = ['customers', 'suppliers', 'items'];

/** The kind that a list was probably meant for: the one that its words name, or that reads clearly more of its columns. */
export function likelierKind({ k, sheets, sheet }: PendingImport): ImportTemplate | undefined {
  const table = sheets[sheet];
  if (!table || !LISTS.includes(k)) return undefined;
  const own = readSheet(table, k);
  const kind = LISTS.find((other) => {
    const { named, columns } = readSheet(table, other);
    return (named > 0 && own.named < 0) || (named >= own.named && columns >= own.columns + 2);
  });
  return kind === undefined ? undefined : templateOf(kind);
}

/** A title such as "Price incl. VAT", but not "Price without VAT". */
const includesVat = (title = ''): boolean =>
  /شامل|incl|gross|vat\b|tax|ضريب/i.test(title) && !/غير|قبل|بدون|دون|excl|before|without|\bnet\b|\bex\b/i.test(title);

/** A sheet with its days as they were meant. Printed reports have empty columns between those of their table. */
function tidied({ name, rows, signs }: FileSheet, asMeant: typeof withDaysAsMeant): FileSheet {
  const positions = (test: (cell: CellContent) => boolean): Set<number> =>
    new Set(rows.flatMap((row) => row.flatMap((cell, at) => (test(cell) ? at : []))));
  const filled = positions((cell) => cell !== '');
  const days = positions((cell) => cell instanceof Date);
  const kept = [...filled].sort((a, b) => a - b);
  return {
    name,
    rows: asMeant(rows, [...days]).map((row) => row.filter((_, at) => filled.has(at))),
    ...(signs && { signs: signs.map((row) => kept.map((at) => row[at] ?? '')) }),
  };
}

/** A file of which one sheet will be read: the chosen one, or the one that has most of what the import needs. */
export function pendingImport(k: string, name: string, file: readonly FileSheet[], chosen?: number, date = ''): PendingImport {
  // Another sheet is chosen of a file that was read before.
  const asMeant = k === 'orders' ? withWeekAsMeant : withDaysAsMeant;
  const sheets = chosen === undefined ? file.map((sheet) => tidied(sheet, asMeant)) : file;
  const tables = sheets.map((sheet, at) => ({ sheet: at, ...readSheet(sheet, k) }));
  const compare = (a: (typeof tables)[number], b: (typeof tables)[number]): number =>
    a.table.miss.length - b.table.miss.length ||
    b.named - a.named ||
    b.columns - a.columns ||
    b.table.rows.length - a.table.rows.length;
  const { sheet, table } = tables[chosen ?? -1] ?? tables.reduce((best, other) => (compare(best, other) > 0 ? other : best));
  const pending = {
    ...table,
    k,
    name,
    sheets,
    sheet,
    about: [...table.about, name],
    date: table.about.map(headingDay).findLast(Boolean) || date || openingDay() || '',
    acc: '',
    issue: true,
    single: false,
    choices: {},
    statuses: {},
    confirmed: false,
    gross: includesVat(table.titles[table.map['price'] ?? -1]),
  };
  return withColumns(pending, table.map);
}

/** Reads these columns of the file. */
function withColumns(pending: PendingImport, columns: ColumnMap): PendingImport {
  const { k, sheets, sheet, hdr } = pending;
  const template = templateOf(k);
  const { rows, map } = withGroupNames({ rows: sheets[sheet]?.rows ?? [], hdr, map: columns }, template.group);
  return { ...pending, rows, map, miss: missing({ ...pending, map }, template) };
}

/** Reads another column of the file, by its position, for a column of the import; none when the text is empty. */
export function withColumn(pending: PendingImport, key: string, position: string): PendingImport {
  const others = Object.entries(pending.map).filter(([other, at]) => other !== key && String(at) !== position);
  const map = Object.fromEntries(position ? [...others, [key, Number(position)]] : others);
  const lacking = [...pending.lacking.filter((other) => other !== key), ...(position ? [] : [key])];
  const chosen = position ? [...pending.chosen, key] : pending.chosen.filter((other) => other !== key);
  const gross = key === 'price' ? includesVat(pending.titles[Number(position)]) : pending.gross;
  const head = { ...pending, map, lacking, chosen, gross };
  const found = withFound(head, templateOf(pending.k));
  return withColumns({ ...head, ...found }, found.map);
}

/** Whether the import needs the day of the balances, and no column has it. */
export function needsDay({ k, map }: PendingImport): boolean {
  const { date } = templateOf(k);
  return !!date && map['date'] === undefined && (!date.of || map[date.of] !== undefined);
}

/** The opening balances of a draft, to be reviewed like those of a file. */
export function typedImport(draft: Readonly<JournalEntry>): PendingImport {
  const { memo, date } = draft;
  // What has come before is taken off the lines of its parties first.
  const parties = new Set([...S.sales, ...S.bills].flatMap(({ opening, ct }) => (opening ? ct : [])));
  const lines = draft.lines.toSorted((a, b) => Number(parties.has(b.ct)) - Number(parties.has(a.ct)));
  const titles = balancesImport.cols.filter(({ key }) => ['code', 'debit', 'credit'].includes(key)).map(nm);
  const rows = [titles, ...lines.map(({ acc, dr, cr }) => [acc, dr, cr])];
  return { ...pendingImport('ob', memo, [{ name: '', rows }]), date, typed: { ...draft, lines } };
}

/** How the file writes figures and dates, and what only the user can tell about it. */
export const styleOf = ({ k, rows, hdr, map, about, date, written = {} }: PendingImport): Generator<void, FileStyle> =>
  writtenStyle({ rows, hdr, map, cols: templateOf(k).cols, headings: about.join(' '), until: date, written });

/** The result for a row; `i` is its number in the file, from 1. */
export interface ImportRowResult {
  i: number;
  row: FileRow;
  x?: ImportedRow;
  err: string;
}

export const isValid = ({ x, err }: ImportRowResult): boolean => !err && !x?.skip;

const isRecord = ({ none }: FileRow): boolean => !none;

/** Checks all rows below the titles. Changes nothing. It can be interrupted after each row. */
export function* impCheck(pending: PendingImport): Generator<void, ImportRowResult[]> {
  const { cols, check, endsInSums } = templateOf(pending.k);
  const rows = yield* tableRows({ ...pending, cols }, yield* styleOf(pending));
  for (const group of groupTotals(rows.filter(isRecord))) group.none = 'total';
  const last = rows.findLast(isRecord);
  if (last && endsInSums?.(rows.filter(isRecord))) last.none = 'total';
  yield;
  // Without an account that is called like a total, such as "Total sales", debits and credits differ by its balance.
  const left = cols.some(({ key }) => key === 'balance') ? r2(sum(rows.filter(isRecord), balanceOf)) : 0;
  const account = rows.find((row) => !isRecord(row) && left && r2(balanceOf(row)) === -left);
  if (account) account.none = undefined;
  yield;
  const checkRow = check(rows.filter(isRecord), pending);
  const results: ImportRowResult[] = [];
  for (const row of rows) {
    yield;
    const { i, none } = row;
    const skip = none === 'total' ? L('صف إجمالي', 'Totals row') : L('عنوان أو ملاحظة', 'Heading or note');
    try {
      if (!none) row.checkFigures(cols);
      results.push({ i, row, x: { ...(none ? { skip } : checkRow(row)), i }, err: '' });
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
  const [earlier, asked] = [S.entries.length, S.requests.length];
  yield* template.post(
    valid.flatMap(({ x }) => x ?? []),
    pending,
  );
  if (pending.k !== 'orders') {
    const waiting = S.requests.slice(asked);
    yield* markBrought(S.entries.slice(earlier), waiting);
    if (pending.typed) {
      attMove(pending.typed.id, 'je', S.entries[earlier]?.id ?? '', 'je');
      deleteDraft(pending.typed.id);
    }
    const numbers = waiting.map(({ no }) => no);
    if (numbers.length) pending.result = L('بانتظار الاعتماد: ', 'awaiting approval: ') + numbers.join(L('، ', ', '));
  }
  audit('import', template.en, `${valid.length} rows`);
  return valid.length;
}
