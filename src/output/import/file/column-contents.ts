import { hasDecimalCommas, writtenAmount } from '../../../kernel/written-amounts.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import type { ColumnMap, Content, ImportColumn } from './import-columns.ts';
import { bDate, bDigits, dateOrder } from './written-values.rules.ts';

/** What the columns of a table hold, whatever their titles say. */

/** How many rows tell what a column holds. */
const SAMPLE = 200;

/** The currencies of the region and its trade, the most likely first: some share a name or a sign. */
export const CURRENCIES: readonly string[] = 'USD EUR GBP SAR AED EGP KWD QAR BHD OMR JOD CNY INR TRY JPY CHF'.split(' ');

/** A figure may have a currency or a unit beside it. Letters without a space are those of a code, unless they are a currency. */
const FIGURE = new RegExp(
  `^[-+(]?(?:[\\p{L}.]{1,5}\\s+|${CURRENCIES.join('|')}|ر\\.س\\.?)?[^\\p{L}\\d]*\\d[\\d\\s.,٬٫،]*(?:[^\\d]{0,8}|/\\d\\d)$`,
  'u',
);
const dayIn = (cell: CellContent): string | null => bDate(cell) ?? bDate(cell, 'mdy');
/** Days that can't be read, such as those of the Hijri calendar. */
const OTHER_DAY = /^\s*\d{1,4}([-/.])\d\d?\1\d{2,4}\b.{0,20}$/;
export const isDay = (cell: CellContent): boolean =>
  typeof cell !== 'number' && (dayIn(cell) !== null || OTHER_DAY.test(bDigits(cell)));
export const isFigure = (cell: CellContent): boolean => typeof cell === 'number' || (FIGURE.test(bDigits(cell)) && !isDay(cell));

export const textOf = (cell: CellContent): string =>
  cell instanceof Date ? cell.toISOString().slice(0, 10) : String(cell).trim();

const areMostly = <Cell>(cells: readonly Cell[], test: (cell: Cell) => boolean): boolean =>
  2 * cells.filter(test).length > cells.length;

const areDifferent = (texts: readonly string[]): boolean => 2 * new Set(texts).size > texts.length;

/** What the texts of a column are. Codes of digits alone all have the same length, unlike quantities. */
function sortOf(kind: Content['kind'], texts: readonly string[]): Content['is'] {
  const isNumber = (text: string): boolean => /^\d{4,8}$/.test(text) && text.length === texts[0]?.length;
  if (kind === 'figures') return areMostly(texts, isNumber) ? 'code' : undefined;
  if (kind === 'days') return undefined;
  if (areMostly(texts, (text) => /^\S*\d\S*$/.test(text))) return 'code';
  const { size } = new Set(texts);
  return areDifferent(texts) ? 'name' : size > 1 && size < 13 ? 'state' : undefined;
}

/** The columns that hold something, by the rows below the titles. A cell that stands alone is a heading. */
export function contentsOf(rows: readonly (readonly CellContent[])[]): Content[] {
  const sample = rows.slice(0, SAMPLE).filter((row) => row.filter((cell) => cell !== '').length > 1);
  const width = Math.max(0, ...sample.map((row) => row.length));
  const columns = Array.from({ length: width }, (_, at) => sample.map((row) => row[at] ?? ''));
  const decimalCommas = hasDecimalCommas(columns.flat().filter(isFigure));
  return columns.flatMap((cells, at): Content[] => {
    const filled = cells.filter((cell) => cell !== '');
    const texts = filled.map((cell) => bDigits(textOf(cell)));
    const kind = areMostly(filled, isDay) ? 'days' : areMostly(filled, isFigure) ? 'figures' : 'texts';
    const figures = kind === 'figures' ? cells.map((cell) => writtenAmount(cell, decimalCommas) ?? 0) : [];
    return filled.length ? [{ at, kind, is: sortOf(kind, texts), cells, texts, figures }] : [];
  });
}

/** The columns that are `known`, and others that their cells tell. Only some of them `mayBeAny`, by their title. */
export function columnsByContent(
  contents: readonly Content[],
  known: ColumnMap,
  cols: readonly ImportColumn[],
  mayBeAny: (at: number) => boolean,
): ColumnMap {
  const map = { ...known };
  // An invoice is due after its date, and an asset is depreciated after it was bought.
  const days = contents.filter(({ kind }) => kind === 'days');
  const order = dateOrder(days.flatMap(({ texts }) => texts));
  const firstDay = ({ texts }: Content): string => texts.map((text) => bDate(text, order) ?? '').sort()[0] ?? '';
  days.sort((a, b) => (firstDay(a) < firstDay(b) ? -1 : 1));
  const hasDays = cols.some(({ day }) => day === 'past');

  // The sides of balances come first: in a short list, they may be as different as names.
  for (const { key, day, is, holds } of [...cols.filter(({ closing }) => closing), ...cols]) {
    if (map[key] !== undefined) continue;
    const test = holds?.();
    // One known state is enough: no other column has it.
    const isFitting = (content: Content): boolean =>
      test
        ? areMostly(content.texts, test) || (is === 'state' && content.is === is && content.texts.some(test))
        : !!is && content.is === is && areDifferent(content.texts) && mayBeAny(content.at);
    const taken = Object.values(map);
    const fitting = day && hasDays ? days : contents.filter(isFitting);
    const found = fitting.find(({ at }) => !taken.includes(at));
    if (found) map[key] = found.at;
  }
  return map;
}
