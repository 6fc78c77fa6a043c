import { halfUnit } from '../../../ledger/money.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { type ColumnMap, wordsOf } from './import-columns.ts';
import { FileRow, LABEL, labelReader } from './import-rows.ts';
import type { ReadTable } from './written-style.ts';
import { bDate } from './written-values.rules.ts';

/**
 * Lists of invoices that are grouped by customer or supplier have the name in a row of its own, above the invoices, and
 * registers of fixed assets that of the category, and stock lists that of the warehouse. Each record gets the name, in the
 * column for it.
 */

type Table = Omit<ReadTable, 'cols'>;
type Group = 'party' | 'cat' | 'wh';

const textIn = (cell: CellContent | undefined): string => String(cell ?? '').trim();

/** What was brought forward in the ledger of a customer or supplier is theirs, without a date or number. */
const FORWARD = /^opening balance|\bb\/?f\b|forward|^رصيد (?:سابق|افتتاحي|اول|مرحل|منقول)/;

/** What names of warehouses say, but not those of years, lists and groups of goods. */
export const PLACE = /مخزن|مستودع|فرع|معرض|warehouse|store|branch|depot|godown|shop/i;

/** The columns with open amounts, the cost of assets, or what there is of an item. */
const AMOUNTS = ['amt', 'debit', 'credit', 'cost', 'qty'];

/** What stands above a group: the name of a customer or supplier, a category or a warehouse. */
function headingIn(cells: readonly CellContent[], map: ColumnMap, key: Group): string {
  // Reports print a heading wherever there is room: "Warehouse: North" above quantities.
  const amounts = AMOUNTS.flatMap((key) => map[key] ?? []).filter((at) => !LABEL.test(textIn(cells[at])));
  const texts = cells.flatMap((cell, at) => (amounts.includes(at) ? [] : textIn(cell) || []));
  const text = texts.join(' ');
  if (texts.length > 2 || !/\p{L}/u.test(text) || texts.some((cell) => bDate(cell))) return '';
  // Beside an amount, a name is the heading of a group with its total, and a code the number of an invoice without a date.
  if (amounts.some((at) => textIn(cells[at])))
    return (map['date'] ?? map['due']) === undefined || /^\S*\d\S*$/.test(text) || FORWARD.test(wordsOf(text)) ? '' : text;
  // Stock lists may also be grouped by kinds of goods, and an asset without a date is no category.
  const isHeading = key === 'party' || texts.length === 1 || LABEL.test(text);
  return isHeading && (key !== 'wh' || PLACE.test(text)) ? text : '';
}

/** The table with the names of its groups in the column `key`; unchanged when its records name their group themselves. */
export function withGroupNames({ rows, hdr, map }: Table, key: Group | undefined): Pick<Table, 'rows' | 'map'> {
  if (!key) return { rows, map };
  const at = map[key] ?? rows.reduce((widest, { length }) => Math.max(widest, length), 0);
  const labelOf = labelReader(rows.slice(0, hdr + 1));
  // The first warehouse may stand above the titles, which are repeated for the next one.
  const above = key === 'wh' ? rows.slice(0, hdr).map((cells) => headingIn(cells, map, key)) : [];
  let group = above.findLast((heading) => LABEL.test(heading))?.replace(LABEL, '') ?? '';
  const named = rows.slice(0, hdr + 1);
  for (const cells of rows.slice(hdr + 1)) {
    const heading = headingIn(cells, map, key);
    const own = textIn(cells[at]);
    const isRecord = AMOUNTS.some((key) => textIn(cells[map[key] ?? -1])) && !!(own || group);
    const isDated = !!bDate(cells[map['date'] ?? map['bought'] ?? -1]);
    if (!(heading || isRecord) || (!isDated && labelOf(new FileRow(0, cells, map, {})))) named.push(cells);
    else if (heading) {
      group = heading.replace(LABEL, '');
      // Without its total, which is no invoice.
      named.push([heading]);
    } else if (own) return { rows, map };
    else named.push(Object.assign([...cells], { [at]: group }));
  }
  return group ? { rows: named, map: { ...map, [key]: at } } : { rows, map };
}

/** In a stock list, the groups that stand above their items with the total of them, and with nothing else that items have. */
export function groupTotals(rows: readonly FileRow[]): FileRow[] {
  const usual = ['code', 'unit', 'cost', 'ucost', 'wh'];
  // In a list with nothing but quantities and values, groups of different goods have no quantity.
  const own = rows.some((row) => usual.some((key) => row.text(key))) ? usual : ['qty'];
  let below = 0;
  return rows.toReversed().filter((row) => {
    const amount = row.amount(row.has('value') ? 'value' : 'qty') ?? 0;
    const isItem = own.some((key) => row.text(key));
    const isTotal = !isItem && !!amount && Math.abs(amount - below) <= halfUnit();
    below = isItem ? below + amount : 0;
    return isTotal;
  });
}
