import { halfUnit } from '../../../ledger/money.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { type ColumnMap, wordsOf } from './import-columns.ts';
import type { FileRow } from './import-rows.ts';
import { bDate } from './written-values.rules.ts';

/**
 * Lists of invoices that are grouped by customer or supplier have the name in a row of its own, above the invoices, and
 * registers of fixed assets that of the category, and stock lists that of the warehouse. Each record gets the name, in the
 * column for it.
 */

interface Table {
  rows: readonly (readonly CellContent[])[];
  hdr: number;
  map: ColumnMap;
}

const textIn = (cell: CellContent | undefined): string => String(cell ?? '').trim();

/** Texts that are no names: totals, and what stands at the foot of a page. */
const NO_NAME = /^(?:(?:grand |sub ?)?totals?|printed|generated|page|user)\b|^(?:اجمالي|مجموع|صفحه|طبع|مستخدم)(?= |$)/;
/** What was brought forward in the ledger of a customer or supplier is theirs, without a date or number. */
const FORWARD = /^opening balance|\bb\/?f\b|forward|^رصيد (?:سابق|افتتاحي|اول|مرحل|منقول)/;
/** What stands before a name: "Customer: ". */
const LABEL = /^[^:\d]{2,25}:\s*/;

/** What names of warehouses say, but not those of years, lists and groups of goods. */
export const PLACE = /مخزن|مستودع|فرع|معرض|warehouse|store|branch|depot|godown|shop/i;

/** The columns with open amounts, the cost of assets, or what there is of an item. */
const amountsIn = ({ amt = -1, debit = -1, credit = -1, cost = -1, qty = -1 }: ColumnMap): readonly number[] => [
  amt,
  debit,
  credit,
  cost,
  qty,
];

/** What stands in a row beside its amount, unless it is an invoice. */
function headingIn(row: readonly CellContent[], map: ColumnMap): string {
  const { date, due } = map;
  // Reports print a heading wherever there is room: "Warehouse: North" above quantities.
  const amounts = amountsIn(map).filter((at) => !LABEL.test(textIn(row[at])));
  const texts = row.flatMap((cell, at) => (amounts.includes(at) ? [] : textIn(cell) || []));
  const text = texts.join(' ');
  if (!texts.length || texts.length > 2 || !/\p{L}/u.test(text) || texts.some((cell) => bDate(cell))) return '';
  // Beside an amount, a name is the heading of a group with its total, and a code the number of an invoice without a date.
  const isInvoice =
    amounts.some((at) => textIn(row[at])) &&
    ((date ?? due) === undefined || /^\S*\d\S*$/.test(text) || FORWARD.test(wordsOf(text)));
  return isInvoice ? '' : text;
}

/** The name of a category stands alone: an asset without a date isn't taken for one. */
function categoryIn(row: readonly CellContent[], map: ColumnMap): string {
  return row.filter((cell) => textIn(cell)).length === 1 ? headingIn(row, map) : '';
}

/** Stock lists may also be grouped by kinds of goods. */
function warehouseIn(row: readonly CellContent[], map: ColumnMap): string {
  const heading = headingIn(row, map);
  return PLACE.test(heading) && (LABEL.test(heading) || categoryIn(row, map)) ? heading : '';
}

/** The name in a heading. */
const nameIn = (heading: string): string => heading.replace(LABEL, '');

const HEADINGS = { party: headingIn, cat: categoryIn, wh: warehouseIn };

/** The table with the names of its groups in the column `key`; unchanged when its records name their group themselves. */
export function withGroupNames({ rows, hdr, map }: Table, key: keyof typeof HEADINGS): Pick<Table, 'rows' | 'map'> {
  const at = map[key] ?? rows.reduce((widest, { length }) => Math.max(widest, length), 0);
  const groupIn = HEADINGS[key];
  const isTotal = (row: readonly CellContent[]): boolean =>
    !bDate(row[map['date'] ?? map['bought'] ?? -1]) && row.some((cell) => NO_NAME.test(wordsOf(cell)));
  const isRecord = (row: readonly CellContent[]): boolean =>
    amountsIn(map).some((column) => textIn(row[column])) && !groupIn(row, map) && !isTotal(row);
  if (rows.some((row, i) => i > hdr && !!textIn(row[at]) && isRecord(row))) return { rows, map };

  // The first warehouse may stand above the titles, which are repeated for the next one.
  const above = key === 'wh' ? rows.slice(0, hdr).map((row) => groupIn(row, map)) : [];
  let group = nameIn(above.findLast((heading) => LABEL.test(heading)) ?? '');
  const named = rows.map((row, i) => {
    if (i <= hdr) return row;
    const heading = groupIn(row, map);
    if (heading) {
      if (!NO_NAME.test(wordsOf(heading))) group = nameIn(heading);
      // Without its total, which is no invoice.
      return [heading];
    }
    return group && isRecord(row)
      ? Array.from({ length: Math.max(row.length, at + 1) }, (_, i) => (i === at ? group : (row[i] ?? '')))
      : row;
  });
  return group ? { rows: named, map: { ...map, [key]: at } } : { rows, map };
}

/** In a stock list, the groups that stand above their items with the total of them, and with nothing else that items have. */
export function groupTotals(rows: readonly FileRow[]): ReadonlySet<FileRow> {
  const amountOf = (row: FileRow): number => row.amount(row.has('value') ? 'value' : 'qty') ?? 0;
  const hasOneOf = (row: FileRow, keys: readonly string[]): boolean => keys.some((key) => row.text(key));
  const usual = ['code', 'unit', 'cost', 'ucost', 'wh'];
  // In a list with nothing but quantities and values, groups of different goods have no quantity.
  const own = rows.some((row) => hasOneOf(row, usual)) ? usual : ['qty'];
  const totals = new Set<FileRow>();
  let [group, left]: [FileRow | undefined, number] = [undefined, 0];
  for (const row of [...rows, undefined]) {
    if (row && hasOneOf(row, own)) {
      left -= amountOf(row);
      continue;
    }
    if (group && amountOf(group) && Math.abs(left) <= halfUnit()) totals.add(group);
    [group, left] = [row, row ? amountOf(row) : 0];
  }
  return totals;
}
