import { westernDigits, withoutMarks } from './texts.ts';

/** Parses amounts as written by people, banks and other programs. */

/** The end of an amount without a fraction: "1,500/-". */
export const NO_FRACTION = /\/[-=]\s*$/;

/** The text of a figure with plain separators. */
function figureText(value: unknown): string {
  const text = withoutMarks(westernDigits(String(value ?? '')))
    .replace(/[٬،]/g, ',')
    .replace(/٫/g, '.')
    .replace(/\u2212/g, '-')
    .replace(NO_FRACTION, '')
    .trim();
  // A fraction after a slash: "1,500/50".
  return text.replace(/(\d)\/(\d\d)(?!\d)/, text.includes('.') ? '$1,$2' : '$1.$2');
}

/** Only the digits and separators of a figure. The points in "ر.س" belong to the currency. */
const figureOf = (text: string): string => text.replace(/\p{L}\s*[.,]?|[^\d.,]/gu, '');

/** A figure in which the sign before the last digits can't separate thousands: 1.234,56 or 0,125 or 1234,5. */
const DECIMAL_COMMA = /\.\d+,\d*$|^0,\d{3}$|^\d{4,},\d+$/;
/** The same with a point, or with several commas. */
const DECIMAL_POINT = /,\d+\.\d*$|^\d*\.(?!\d{3}$)\d*$|^(?:0|\d{4,})?\.\d{3}$|,\d+,/;
/** One whose comma can separate either. */
const EITHER = /^[1-9]\d{0,2},\d{3}$/;

const figureIn = (cell: unknown): string => (typeof cell === 'string' ? figureOf(figureText(cell)) : '');

/** Whether all commas of a column or table separate decimals: beside 0,125 also the one in 1,250. */
export function hasDecimalCommas(cells: readonly unknown[]): boolean {
  let isFound = false;
  for (const cell of cells) {
    const figure = figureIn(cell);
    if (DECIMAL_POINT.test(figure)) return false;
    isFound ||= DECIMAL_COMMA.test(figure);
  }
  return isFound;
}

/**
 * Whether a table tells that its points separate decimals. Where money has three of them, so does 742.250 when no figure has a
 * comma.
 */
export function hasDecimalPoints(cells: readonly unknown[], decimals: number): boolean {
  const figures = cells.map(figureIn);
  return (
    figures.some((figure) => DECIMAL_POINT.test(figure)) ||
    (decimals === 3 &&
      figures.some((figure) => /^\d{1,3}\.\d{3}$/.test(figure)) &&
      !figures.some((figure) => figure.includes(',')))
  );
}

/**
 * A figure such as 142,375 in a table that doesn't tell what its commas separate: all its figures are like it, or others have
 * a decimal comma, which may just be typed by hand.
 */
export function unclearComma(cells: readonly unknown[]): string | undefined {
  let [unclear, isSure, isTyped] = ['', false, false];
  for (const cell of cells) {
    const figure = figureIn(cell);
    if (DECIMAL_COMMA.test(figure) || DECIMAL_POINT.test(figure)) return undefined;
    if (EITHER.test(figure)) unclear ||= figure;
    else if (/[1-9]/.test(figure)) isSure = true;
    isTyped ||= /,\d\d?$/.test(figure);
  }
  return (isTyped || !isSure) && unclear ? unclear : undefined;
}

/** A figure in the form that `parseFloat` reads. A comma that can't separate thousands separates decimals. */
function withDecimalPoint(figure: string, decimalCommas: boolean): string {
  const comma = figure.lastIndexOf(',');
  const single = comma >= 0 && figure.indexOf(',') === comma;
  const isDecimal = figure.includes('.')
    ? comma > figure.lastIndexOf('.')
    : single && (decimalCommas || !/^[1-9]\d{0,2},\d{3}$/.test(figure));
  const isGrouped = /^\d{1,3}(\.\d{3}){2,}$/.test(figure) || (decimalCommas && /^[1-9]\d{0,2}\.\d{3}$/.test(figure));
  return isDecimal || isGrouped ? figure.replace(/\./g, '').replace(',', '.') : figure.replace(/,/g, '');
}

/** Two figures with more than a separator of thousands between them: "100+10", "3:1". */
const TWO_FIGURES = /\d[\s.,'’´`]*[^\d\s.,'’´`]\D*\d/;

/** The signed amount in a field or a cell; null when there is none, or more than one. */
export function writtenAmount(value: unknown, decimalCommas = false): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (value instanceof Date) return null;
  const text = figureText(value);
  // As spreadsheets write long figures into text files: 1.5E+05.
  const isScientific = /^[+-]?\d([.,]\d+)?E[+-]?\d+$/i.test(text);
  if (!isScientific && TWO_FIGURES.test(text)) return null;
  const amount = isScientific
    ? Math.abs(Number(text.replace(',', '.')))
    : Number.parseFloat(withDecimalPoint(figureOf(text), decimalCommas));
  const negative = /^\(.*\)$|^-|^\D*-\d|-$|(?:^|\P{L})DR\b|مدين/isu.test(text);
  return !Number.isFinite(amount) ? null : negative && amount ? -amount : amount;
}

/** Whether a text holds digits, but not one amount. */
export const isUnclearAmount = (value: unknown): boolean =>
  typeof value === 'string' && /\p{Nd}/u.test(value) && writtenAmount(value) === null;
