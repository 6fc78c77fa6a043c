import { sum } from '../../../ledger/money.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { areCodes, areDifferent, areNames, areStates, type Content, columnsByContent, contentsOf } from './column-contents.ts';
import { relatedColumns } from './column-relations.ts';
import {
  type ColumnMap,
  columnsIn,
  type ImportColumn,
  type KnownTitles,
  knownTitles,
  type Sought,
  type Title,
  titleOf,
  unclearColumns,
  wordsOf,
} from './import-columns.ts';
import { isRunning } from './running-balance.ts';
import { bDate, bDigits } from './written-values.rules.ts';

/** Finds the titles of a table, and its columns by their titles and cells. */

export interface TableHead {
  /** The position of the row with the titles; -1 when there is none. */
  hdr: number;
  map: ColumnMap;
  /** The titles as written, by position. */
  titles: readonly string[];
  contents: readonly Content[];
  /** The keys of which the user has said that the table has no column. */
  lacking: readonly string[];
  /** The missing columns that the import needs, and those for which the user is asked. */
  miss: readonly ImportColumn[];
  /** Those that several columns of the table could be. */
  unclear: readonly ImportColumn[];
  /** Whether it lists all movements, with a running balance. */
  isLedger: boolean;
}

/** How many rows may lie above the titles of a table. */
const HEAD_ROWS = 40;

const isText = (cell: CellContent): boolean => typeof cell === 'string' && !/^[\d\s.,٬٫()-]*$/.test(bDigits(cell));

interface Titles {
  titles: string[];
  named: Title[];
  /** Whether the row above names groups of them. */
  isGrouped: boolean;
}

/**
 * The ways to read the titles in a row. Those below a row of groups take the name of their group: "Closing balance" over "Debit"
 * and "Credit". A group stands above its first title, and a title that needs no group in the upper row alone. Other titles are
 * broken over two rows: "Account" over "no."
 */
function titlesAt(rows: readonly (readonly CellContent[])[], at: number, nouns?: readonly string[]): Titles[] {
  const own = (rows[at] ?? []).map((cell) => String(cell).trim());
  const above = (rows[at - 1] ?? []).map((cell) => String(cell).trim());
  const single = { titles: own, named: own.map((title) => titleOf(title, { nouns })), isGrouped: false };
  if (!above.some(Boolean) || ![...above, ...own].every((cell) => !cell || isText(cell))) return [single];
  const filled = own.filter(Boolean);
  const isGrouped =
    above.filter(Boolean).length > 1 &&
    own.some((cell, i) => cell && above[i]) &&
    own.every((cell, i) => !cell || !above[i] || (!above[i + 1] && !!own[i + 1])) &&
    (new Set(filled).size < filled.length || above.some((cell, i) => cell && !own[i]));
  const joinedWith = (groups: readonly string[]): Titles => {
    const titles = groups.map((group, i) => [group, own[i]].filter(Boolean).join(' '));
    return { titles, named: titles.map((title, i) => titleOf(title, { withoutGroup: own[i], nouns })), isGrouped };
  };
  const columns = Array.from({ length: Math.max(own.length, above.length) }, (_, i) => i);
  let group = '';
  const groups = columns.map((i) => {
    group = above[i] || (own[i] ? group : '');
    return group;
  });
  const broken = joinedWith(columns.map((i) => above[i] ?? ''));
  return [
    isGrouped ? joinedWith(groups) : single,
    { ...broken, named: broken.titles.map((title) => titleOf(title, { nouns })), isGrouped: false },
  ];
}

/** Whether a title says that a column belongs to another import. */
const goesElsewhere = (title: string | undefined, { elsewhere = [] }: Sought): boolean =>
  elsewhere.some(([pattern]) => pattern.test(wordsOf(title)));

/**
 * The columns that a table lacks, if the import needs them or a column with unknown figures may be one of them. Where one of
 * several is enough, all of them.
 */
export function missing(
  { map, titles, contents, lacking }: Pick<TableHead, 'map' | 'titles' | 'contents' | 'lacking'>,
  sought: Sought,
): ImportColumn[] {
  const { cols, oneOf = [], asked = [] } = sought;
  const isThere = (key = ''): boolean => map[key] !== undefined;
  const read = new Set(Object.values(map));
  const unread = contents.filter(({ at }) => !read.has(at) && !goesElsewhere(titles[at], sought));
  const isPart = ({ figures }: Content, key: string): boolean => {
    const whole = contents.find(({ at }) => at === map[key])?.figures ?? [];
    const isAll = (figure: number, row: number): boolean => !!figure && Math.abs(figure) === whole[row];
    return figures.some(isAll) && 2 * figures.filter(Boolean).length < figures.length;
  };
  const mayBe = ({ n, is, partOf }: ImportColumn): boolean =>
    unread.some((content) =>
      is === 'state' ? areStates(content) : content.kind === (n ? 'figures' : 'texts') && (!partOf || isPart(content, partOf)),
    );
  const open = asked.filter((keys) => !keys.some((key) => isThere(key) || lacking.includes(key))).flat();
  return cols.filter((column) => {
    const { key, required, pair, aside } = column;
    if (isThere(key)) return false;
    return (
      required ||
      (!aside && isThere(pair)) ||
      (oneOf.includes(key) && !oneOf.some(isThere)) ||
      (open.includes(key) && mayBe(column))
    );
  });
}

/**
 * The columns of a ledger, when the balance runs that would be read: the amounts beside it are read instead, and the balance
 * only where it was brought forward, beside no debit or credit.
 */
function ledgerColumns(
  rows: readonly (readonly CellContent[])[],
  titles: readonly Title[],
  map: ColumnMap,
  { cols, known }: { cols: readonly ImportColumn[]; known: KnownTitles },
): ColumnMap | undefined {
  const { key = '' } = cols.find((column) => column.insteadOf && map[column.key] !== undefined) ?? {};
  const at = map[key];
  if (at === undefined) return undefined;
  const others = columnsIn(titles.with(at, titleOf('')), cols, known);
  const isLedger = isRunning(rows, at, [others[key], others['debit'], others['credit']]);
  return isLedger ? { [key]: at, ...others } : undefined;
}

/** How many words a title shares with those that are known for a column. */
const sharedWords = ({ text }: Title, names: readonly string[] = []): number =>
  text.split(' ').filter((word) => names.some((name) => name.split(' ').includes(word))).length;

/** The columns of a table that its titles or the user have named, and those that its cells tell. */
export function withFound(
  contents: readonly Content[],
  { titles, map, lacking }: Pick<TableHead, 'titles' | 'map' | 'lacking'>,
  sought: Sought,
  areSure = false,
): ColumnMap {
  const known = knownTitles(sought);
  const cols = sought.cols.filter(({ key }) => !lacking.includes(key));
  const relations = (sought.relations ?? []).filter(({ keys }) => !keys.some((key) => lacking.includes(key)));
  const likeness = (key: string, at: number): number => sharedWords(titleOf(titles[at] ?? ''), known.get(key));
  const related = relatedColumns(contents, relations, map, likeness, areSure);
  const found = { ...columnsByContent(contents, related, cols, (at) => !goesElsewhere(titles[at], sought)) };
  const figures = contents.filter(({ kind }) => kind === 'figures');
  // A balance stands on one side: where most rows have both, they are the movement.
  const [debits = [], credits = []] = [found['debit'], found['credit']].map(
    (at) => figures.find((content) => content.at === at)?.figures,
  );
  if (2 * debits.filter((debit, row) => debit && credits[row]).length > debits.length) {
    delete found['debit'];
    delete found['credit'];
  }
  // Credits stand behind debits.
  for (const [key, other, step] of [['credit', 'debit', 1] as const, ['debit', 'credit', -1] as const]) {
    const at = (found[other] ?? Number.NaN) + step;
    if (found[key] === undefined && figures.some((column) => column.at === at) && !Object.values(found).includes(at))
      found[key] = at;
  }
  // The only figures of a list are its balances, and so is the total of them by age.
  const taken = cols.flatMap(({ key, aside }) => (aside ? [] : found[key]));
  const free = figures.filter(({ at }) => !taken.includes(at));
  const isTotal = ({ figures }: Content): boolean =>
    free.length > 2 && figures.every((total, row) => Math.abs(sum(free, (other) => other.figures[row] ?? 0) - 2 * total) < 0.01);
  const balances = free[1] ? free.find(isTotal) : free[0];
  const balance = cols.find(({ insteadOf }) => insteadOf)?.key;
  if (balance && !sought.oneOf?.some((key) => found[key] !== undefined) && balances) found[balance] = balances.at;
  for (const { key, fallback = '' } of cols) {
    if (found[key] !== undefined || found[fallback] === undefined) continue;
    found[key] = found[fallback];
    delete found[fallback];
  }
  return found;
}

/** Amounts, with a currency or side behind them, but not years and days. */
const isFigure = (cell: CellContent): boolean =>
  /^[^\p{L}\d]*(?!20\d\d$)\d+(?:[.,٬٫]\d+)*\D{0,8}$/u.test(bDigits(cell)) && !bDate(bDigits(cell));

const isFilled = (cell: CellContent): boolean => cell !== '';

interface TitleRow extends Titles {
  hdr: number;
  map: ColumnMap;
}

/**
 * Finds the titles of a table among its first rows: the row that names most columns, or the first one that can only hold titles.
 * Below them, a row with figures is none.
 */
function titleRow(rows: readonly (readonly CellContent[])[], { cols, nouns }: Sought, known: KnownTitles): TitleRow {
  let best: TitleRow = { hdr: -1, map: {}, titles: [], named: [], isGrouped: false };
  const isList = rows.every((row) => row.filter(isFilled).length < 2);
  for (const [hdr, row] of rows.slice(0, HEAD_ROWS).entries()) {
    const filled = row.filter(isFilled);
    const hasFigures = filled.some(isFigure);
    // A heading stands alone, in the first column or with a label: "Warehouse: North".
    const isHeading = filled.length < 2 && !isList && ((row[0] ?? '') !== '' || /:\s*\S/.test(String(filled[0])));
    if (isHeading || (hasFigures && best.hdr >= 0)) continue;
    for (const titles of titlesAt(rows, hdr, nouns)) {
      const map = columnsIn(titles.named, cols, known);
      const [score = 0, most = 0] = [map, best.map].map((columns) => Object.keys(columns).length);
      // Titles in two rows end with the second one, even when the first names all columns.
      const isFuller = titles.isGrouped
        ? best.hdr === hdr - 1
        : best.hdr === hdr && !best.isGrouped && (rows[hdr - 1]?.filter(isFilled).length ?? 0) > 1;
      const isBetter = score > Math.max(most, hasFigures ? 1 : 0) || (score === most && isFuller);
      if (isBetter || (best.hdr < 0 && filled.length > 1 && !hasFigures)) best = { ...titles, hdr, map };
    }
  }
  return best;
}

/** Whether the cells of a column can't be what its title says. */
function isWrong({ key, n, is, holds }: ImportColumn, content: Content, hasOtherNames: boolean): boolean {
  if (n) return content.kind !== 'figures';
  // "Item" may stand above the codes.
  if (is === 'name' && !holds && areCodes(content)) return hasOtherNames;
  // "Quantity in the warehouse" names no warehouse.
  return ['unit', 'wh'].includes(key) && content.kind === 'figures' && areDifferent(content);
}

/** Finds the titles of a table and its columns. */
export function impMap(rows: readonly (readonly CellContent[])[], sought: Sought): TableHead {
  const { cols } = sought;
  const known = knownTitles(sought);
  const { hdr, titles, named, map } = titleRow(rows, sought, known);
  const below = rows.slice(hdr + 1);
  const contents = contentsOf(below);
  const ledger = ledgerColumns(below, named, map, { cols, known });
  const unclear = unclearColumns(named, ledger ?? map, cols, known);
  const clear = Object.entries(ledger ?? map).filter(([key]) => !unclear.some((column) => column.key === key));
  const hasOtherNames = contents.some((content) => areNames(content) && !clear.some(([, at]) => at === content.at));
  const right = clear.filter(([key, at]) => {
    const [column, content] = [cols.find((column) => column.key === key), contents.find((content) => content.at === at)];
    return !column || !content || !isWrong(column, content, hasOtherNames);
  });
  const head = { hdr, titles, contents, lacking: [] };
  const found = { ...head, map: withFound(contents, { ...head, map: Object.fromEntries(right) }, sought) };
  return { ...found, unclear, miss: missing(found, sought), isLedger: !!ledger };
}
