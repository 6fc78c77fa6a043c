import { hasDecimalCommas, writtenAmount } from '../../../kernel/written-amounts.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { bDate, bDigits, dateOrder } from './written-values.rules.ts';

/** What the columns of a table hold, whatever their titles say. */

export interface Content {
  at: number;
  kind: 'days' | 'figures' | 'texts';
  /** The cells as they are written, without the empty ones. */
  texts: readonly string[];
  /** The figures of all rows, 0 for an empty cell; none in other columns. */
  figures: readonly number[];
}

/** How many rows tell what a column holds. */
const SAMPLE = 200;

/** A figure may have a currency or a unit beside it. */
const FIGURE = /^(?:[\p{L}.]{1,5}\s+)?[^\p{L}\d]*\d[\d\s.,٬٫،]*(?:[^\d]{0,8}|\/\d\d)$/u;
const dayIn = (cell: CellContent): string | null => bDate(cell) ?? bDate(cell, 'mdy');
/** Days that can't be read, such as those of the Hijri calendar. */
const OTHER_DAY = /^\s*\d{1,4}([-/.])\d\d?\1\d{2,4}\b.{0,20}$/;
export const isDay = (cell: CellContent): boolean =>
  typeof cell !== 'number' && (dayIn(cell) !== null || OTHER_DAY.test(bDigits(cell)));
export const isFigure = (cell: CellContent): boolean => typeof cell === 'number' || (FIGURE.test(bDigits(cell)) && !isDay(cell));

export const textOf = (cell: CellContent): string =>
  cell instanceof Date ? cell.toISOString().slice(0, 10) : String(cell).trim();

/** The columns that hold something, by the rows below the titles. A cell that stands alone is a heading. */
export function contentsOf(rows: readonly (readonly CellContent[])[]): Content[] {
  const sample = rows.slice(0, SAMPLE).filter((row) => row.filter((cell) => cell !== '').length > 1);
  const width = Math.max(0, ...sample.map((row) => row.length));
  const columns = Array.from({ length: width }, (_, at) => sample.map((row) => row[at] ?? ''));
  const decimalCommas = hasDecimalCommas(columns.flat().filter(isFigure));
  return columns.flatMap((cells, at): Content[] => {
    const filled = cells.filter((cell) => cell !== '');
    const mostAre = (test: (cell: CellContent) => boolean): boolean => 2 * filled.filter(test).length > filled.length;
    const kind = mostAre(isDay) ? 'days' : mostAre(isFigure) ? 'figures' : 'texts';
    const figures = kind === 'figures' ? cells.map((cell) => writtenAmount(cell, decimalCommas) ?? 0) : [];
    return filled.length ? [{ at, kind, texts: filled.map(textOf), figures }] : [];
  });
}

/** What is known of the cells of a column that a table is read for. */
export interface SoughtContent {
  key: string;
  /** Holds days: any, or none after the day of the import. */
  day?: 'any' | 'past';
  /** Holds names, codes and numbers that each stand there once, or one of a few states. */
  is?: 'name' | 'code' | 'state';
  /** Tells which texts can stand in it. It is called once for a table. */
  holds?(): (text: string) => boolean;
}

const isCode = (text: string): boolean => /^\S*\d\S*$/.test(text) && !/^\+?\d{9,}$/.test(text);
const areMostly = (texts: readonly string[], test: (text: string) => boolean): boolean =>
  2 * texts.filter(test).length > texts.length;

/** Whether a column holds codes. Those of digits alone all have the same length, unlike quantities. */
export const areCodes = ({ kind, texts }: Content): boolean =>
  kind === 'figures'
    ? areMostly(texts, (text) => /^\d{4,8}$/.test(text) && text.length === texts[0]?.length)
    : kind === 'texts' && areMostly(texts, isCode);

/** Whether a column may hold states: a few texts that return. */
export const areStates = ({ kind, texts }: Content): boolean => {
  const { size } = new Set(texts);
  return kind === 'texts' && size > 1 && size < 13 && 2 * size <= texts.length;
};

export const areDifferent = ({ texts }: Content): boolean => 2 * new Set(texts).size > texts.length;
export const areNames = (content: Content): boolean => content.kind === 'texts' && areDifferent(content) && !areCodes(content);

/** The columns that are `known`, and others that their cells tell. Only some of them `mayBeCodes`. */
export function columnsByContent(
  contents: readonly Content[],
  known: Readonly<Record<string, number>>,
  cols: readonly SoughtContent[],
  mayBeCodes: (at: number) => boolean,
): Readonly<Record<string, number>> {
  const map = { ...known };
  // An invoice is due after its date, and an asset is depreciated after it was bought.
  const days = contents.filter(({ kind }) => kind === 'days');
  const order = dateOrder(days.flatMap(({ texts }) => texts));
  const firstDay = ({ texts }: Content): string => texts.map((text) => bDate(text, order) ?? '').sort()[0] ?? '';
  days.sort((a, b) => (firstDay(a) < firstDay(b) ? -1 : 1));
  const hasDays = cols.some(({ day }) => day === 'past');

  const fitting = ({ day, is, holds }: SoughtContent): readonly Content[] => {
    if (day) return hasDays ? days : [];
    if (holds) {
      const test = holds();
      // One known state is enough: no other column has it.
      return contents.filter(
        (content) => (is === 'state' && areStates(content) && content.texts.some(test)) || areMostly(content.texts, test),
      );
    }
    if (is === 'name') return contents.filter(areNames);
    return is === 'code'
      ? contents.filter((content) => areDifferent(content) && areCodes(content) && mayBeCodes(content.at))
      : [];
  };
  for (const column of cols) {
    if (map[column.key] !== undefined) continue;
    const taken = Object.values(map);
    const found = fitting(column).find(({ at }) => !taken.includes(at));
    if (found) map[column.key] = found.at;
  }
  return map;
}
