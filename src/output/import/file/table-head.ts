import { sum } from '../../../ledger/money.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { columnsByContent, contentsOf, isDay, isFigure } from './column-contents.ts';
import { misfits, relatedColumns } from './column-relations.ts';
import {
  type ColumnMap,
  type Content,
  columnsIn,
  type ImportColumn,
  likeness,
  type Relation,
  SIDES,
  type Sought,
  type Title,
  titleOf,
  unclearColumns,
  wordsOf,
} from './import-columns.ts';
import { bDigits } from './written-values.rules.ts';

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
  /** The keys for which the user has named a column. */
  chosen: readonly string[];
  /** The missing columns that the import needs, and those for which the user is asked. */
  miss: readonly ImportColumn[];
  /** Those that several columns of the table could be. */
  unclear: readonly ImportColumn[];
  /** Whether it lists all movements, with a running balance. */
  isLedger: boolean;
}

/** How many rows may lie above the titles of a table. */
const HEAD_ROWS = 40;

/**
 * The ways to read the titles in a row: alone, or with those above. "Account" over "no." is one title in two rows. "Closing balance"
 * over "Debit" and "Credit" names a group, and stands above the first of its titles.
 */
function titlesAt(rows: readonly (readonly CellContent[])[], at: number): string[][] {
  const own = (rows[at] ?? []).map((cell) => String(cell).trim());
  const above = (rows[at - 1] ?? []).map((cell) => String(cell).trim());
  if (!above.some(Boolean) || [...above, ...own].some((cell) => isFigure(cell) || isDay(cell))) return [own];
  const named = own.filter(Boolean);
  const areRepeated = new Set(named).size < named.length;
  const areGroups = areRepeated && own.every((title, i) => !title || !above[i] || (!above[i + 1] && own[i + 1]));
  let group = '';
  const joined = Array.from({ length: Math.max(own.length, above.length) }, (_, i) => {
    group = above[i] || (areGroups && own[i] ? group : '');
    return [group, own[i]].filter(Boolean).join(areGroups ? ' / ' : ' ');
  });
  return [own, joined];
}

/** Whether a title says that a column belongs to another import. */
const goesElsewhere = (title: string | undefined, { elsewhere = [] }: Sought): boolean =>
  elsewhere.some(([pattern]) => pattern.test(wordsOf(title)));

/**
 * The columns that a table lacks, if the import needs them or a column with unknown figures may be one of them. Where one of
 * several is enough, all of them.
 */
export function missing(
  { map, titles, contents, lacking, unclear }: Pick<TableHead, 'map' | 'titles' | 'contents' | 'lacking' | 'unclear'>,
  sought: Sought,
): ImportColumn[] {
  const { cols, oneOf = [], asked = [] } = sought;
  const isThere = (key: string): boolean => map[key] !== undefined;
  const read = new Set(Object.values(map));
  const unread = contents.filter(({ at }) => !read.has(at) && !goesElsewhere(titles[at], sought));
  const isPart = ({ figures }: Content, key: string): boolean => {
    const whole = contents.find(({ at }) => at === map[key])?.figures ?? [];
    const isAll = (figure: number, row: number): boolean => !!figure && Math.abs(figure) === whole[row];
    return figures.some(isAll) && 2 * figures.filter(Boolean).length < figures.length;
  };
  const mayBe = ({ n, is, partOf }: ImportColumn): boolean =>
    unread.some((content) =>
      is === 'state' ? content.is === is : content.kind === (n ? 'figures' : 'texts') && (!partOf || isPart(content, partOf)),
    );
  const open = asked.filter((keys) => !keys.some((key) => isThere(key) || lacking.includes(key))).flat();
  return cols.filter((column) => {
    const { key, required, aside } = column;
    const isOther = !aside && SIDES.includes(key) && SIDES.some(isThere);
    // Which VAT is that of the orders is asked, though a file can do without.
    const isAsked = !!sought.amounts && unclear.includes(column) && !lacking.includes(key);
    const isNeeded = required || isOther || isAsked || (oneOf.includes(key) && !oneOf.some(isThere));
    return !isThere(key) && (isNeeded || (open.includes(key) && mayBe(column)));
  });
}

const isSame = (one: number, other: number): boolean => Math.abs(Math.abs(one) - Math.abs(other)) < 0.0005;

/**
 * The running balance of a ledger: each is the one before with the amount of its row, or its debit and credit. It begins anew with
 * each customer or account, and a total repeats the last one. That of a supplier may grow with credits.
 */
const RUNNING: Relation = {
  keys: ['balance', 'amount', 'debit', 'credit'],
  fits([balance = 0, amount = 0, debit = 0, credit = 0], [before = 0]) {
    const added = amount || debit - credit;
    if (!balance || !added || isSame(balance, added) || isSame(balance, before)) return undefined;
    return isSame(balance - before, added);
  },
};

/** The columns of a table that its titles or the user have named, and those that its cells tell. */
export function withFound(
  { contents, titles, map, lacking, chosen, unclear }: Omit<TableHead, 'hdr' | 'miss' | 'isLedger'>,
  sought: Sought,
): Pick<TableHead, 'map' | 'unclear'> {
  const cols = sought.cols.filter(({ key }) => !lacking.includes(key));
  const relations = (sought.relations ?? []).filter(({ keys }) => !keys.some((key) => lacking.includes(key)));
  const likenessOf = (key: string, at: number): number => likeness(titles[at] ?? '', key, sought);
  const related = relatedColumns(contents, relations, map, likenessOf, chosen.length + lacking.length > 0);
  const found = { ...columnsByContent(contents, related, cols, (at) => !goesElsewhere(titles[at], sought)) };
  const figures = contents.filter(({ kind }) => kind === 'figures');
  const isFree = (at: number): boolean => !Object.values(found).includes(at);
  // Credits stand behind debits.
  const { debit = Number.NaN, credit = Number.NaN } = found;
  for (const [key, at] of [['debit', credit - 1] as const, ['credit', debit + 1] as const])
    if (found[key] === undefined && isFree(at) && figures.some((column) => column.at === at)) found[key] = at;
  const balance = cols.find(({ net }) => net)?.key;
  if (balance && !sought.oneOf?.some((key) => found[key] !== undefined)) {
    // The only figures of a list are its balances, and so is the total of them by age.
    const free = figures.filter(({ at }) => isFree(at) || cols.some(({ key, aside }) => aside && found[key] === at));
    const isTotal = ({ figures }: Content): boolean =>
      figures.every((total, row) => Math.abs(sum(free, (other) => other.figures[row] ?? 0) - 2 * total) < 0.01);
    const balances = free[2] ? free.find(isTotal) : !free[1] && free[0];
    if (balances) found[balance] = balances.at;
  }
  for (const { key, fallback = '' } of cols) {
    if (found[key] !== undefined || found[fallback] === undefined) continue;
    found[key] = found[fallback];
    delete found[fallback];
  }
  if (!sought.amounts || !contents.length) return { map: found, unclear };
  const amounts = sought.amounts({ contents, titles, map: found, chosen, lacking });
  return { map: amounts.map, unclear: cols.filter(({ key }) => amounts.unclear.includes(key)) };
}

const isFilled = (cell: CellContent): boolean => cell !== '';

/**
 * Finds the titles of a table among its first rows: the row that names most columns, or the first one that can only hold titles.
 * Below them, a row with figures is none.
 */
function titleRow(rows: readonly (readonly CellContent[])[], sought: Sought): { hdr: number; titles: readonly Title[] } {
  let best: { hdr: number; titles: readonly Title[]; score: number } = { hdr: -1, titles: [], score: 0 };
  const isList = rows.every((row) => row.filter(isFilled).length < 2);
  for (const [hdr, row] of rows.slice(0, HEAD_ROWS).entries()) {
    const filled = row.filter(isFilled);
    // "Over 60 days" and "2025" are titles.
    const hasFigures = filled.some((cell) => isFigure(cell) && !/^\p{L}|^20\d\d$/u.test(bDigits(cell)));
    // A heading stands alone in the first column.
    const isHeading = filled.length < 2 && !isList && (row[0] ?? '') !== '';
    if (isHeading || (hasFigures && best.hdr >= 0)) continue;
    let ownScore = 0;
    for (const [way, written] of titlesAt(rows, hdr).entries()) {
      const titles = written.map((title) => titleOf(title, sought.nouns));
      const map = columnsIn(titles, sought);
      const unclear = unclearColumns(titles, map, sought).length;
      // Debits tell which credits are theirs.
      const score = Object.keys(map).length - (unclear > 1 ? unclear : 0);
      if (!way) ownScore = score;
      // Titles in two rows may name as many columns in the first one alone. A record below the titles names none.
      const isBroken = best.hdr === hdr - 1 && way > 0 && ownScore > 1;
      const isFuller =
        score === best.score && (best.hdr === hdr || isBroken) && (rows[hdr - 1] ?? []).filter(isFilled).length > 1;
      const isBetter = score > Math.max(best.score, hasFigures ? 1 : 0) || isFuller;
      if (isBetter || (best.hdr < 0 && filled.length > 1 && !hasFigures)) best = { hdr, titles, score };
    }
  }
  return best;
}

/** Finds the titles of a table and its columns. */
export function impMap(rows: readonly (readonly CellContent[])[], sought: Sought): TableHead {
  const { hdr, titles } = titleRow(rows, sought);
  const map = columnsIn(titles, sought);
  const contents = contentsOf(rows.slice(hdr + 1));
  // Where the balance runs, the amounts beside it are read instead, and itself only where it was brought forward.
  const { key: balance = '' } = sought.cols.find(({ net }) => net) ?? {};
  const at = map[balance] ?? -1;
  const others = columnsIn(titles, sought, [at]);
  const isLedger = misfits(contents, RUNNING, { ...others, amount: others[balance], balance: at }) !== undefined;
  const columns = isLedger ? { [balance]: at, ...others } : map;
  const unclear = unclearColumns(titles, columns, sought);
  const named = Object.fromEntries(Object.entries(columns).filter(([key]) => !unclear.some((column) => column.key === key)));
  const contentOf = (key: string): Content | undefined => contents.find(({ at }) => at === named[key]);
  const hasOtherNames = contents.some(({ at, is }) => is === 'name' && !Object.values(named).includes(at));
  // A balance stands on one side: where most rows have both, they are the movement.
  const [debits = [], credits = []] = SIDES.map((key) => contentOf(key)?.figures);
  const areMovement = 2 * debits.filter((debit, row) => debit && credits[row]).length > debits.length;
  /** Whether the cells of a column can be what its title says. */
  const isRight = ({ key, n, is, holds }: ImportColumn): boolean => {
    const content = contentOf(key);
    if (!content) return true;
    if (n) return content.kind === 'figures' && !(areMovement && SIDES.includes(key));
    // "Item" may stand above the codes.
    if (is === 'name' && !holds && content.is === 'code') return !hasOtherNames;
    // "Unit" may stand above its price.
    return key !== 'unit' || content.kind !== 'figures';
  };
  const right = Object.entries(named).filter(([key]) => sought.cols.some((column) => column.key === key && isRight(column)));
  const head = { hdr, titles: titles.map(({ written }) => written), contents, lacking: [], chosen: [], unclear };
  const found = { ...head, ...withFound({ ...head, map: Object.fromEntries(right) }, sought) };
  return { ...found, miss: missing(found, sought), isLedger };
}
