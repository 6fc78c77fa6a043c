import { S } from '../kernel/state.ts';

/** Currencies whose minor unit is a thousandth. Every other one has two decimals. */
export const DP3: readonly string[] = ['OMR', 'BHD', 'KWD', 'JOD'];

let known: string | undefined;
let decimals: 2 | 3 = 2;

/** The decimals of the company's currency. Cached, as every rounding reads them. */
export const curDP = (): 2 | 3 => {
  const currency = S?.settings.currency;
  if (currency !== known) {
    known = currency;
    decimals = DP3.includes(currency ?? '') ? 3 : 2;
  }
  return decimals;
};

/**
 * Rounds halves up, also for negative values. The small addition corrects values such as 1.005, which are stored
 * slightly too low.
 */
export const roundTo = (value: unknown, factor: number): number => {
  const scaled = Number(value) * factor;
  const rounded = Math.round(scaled + Math.abs(scaled) * 2 ** -50) / factor;
  return rounded === 0 ? 0 : rounded;
};

/** Money in the company's currency. */
export const r2 = (value: unknown): number => roundTo(value, curDP() === 3 ? 1000 : 100);

export const smallestUnit = (): number => (curDP() === 3 ? 0.001 : 0.01);

/** The tolerance for comparing amounts: half of the currency's smallest unit, and a little for floating-point errors. */
export const halfUnit = (): number => smallestUnit() / 2 + 1e-6;

/** Quantities and unit costs. */
export const r4 = (value: unknown): number => roundTo(value, 10000);

/** Quantities this close count as equal. */
export const SAME_QTY = 0.0001;

const number = (value: unknown): number => {
  const n = Number(value);
  return Number.isFinite(n) ? n : 0;
};

/** The total over a list, rounded once. Values that are not numbers count as zero. */
export function sum<T>(list: readonly T[], of: (element: T) => unknown = (element) => element): number {
  let total = 0;
  for (const element of list) total += number(of(element));
  return r2(total);
}

/** Adds up quantities, which have four places. */
export const sumQty = <T extends { qty: number }>(list: readonly T[]): number =>
  r4(list.reduce((total, { qty }) => total + number(qty), 0));

const formats = new Map<number, Intl.NumberFormat>();

/** Whether an amount is shown as negative. Floating-point errors are not. */
export const isNegative = (value: unknown): boolean => number(value) < (curDP() === 3 ? -0.0004 : -0.004);

/** Money for display: Western digits, negatives in brackets. */
export function fmt(value: unknown, decimals: number = curDP()): string {
  const n = number(value);
  let format = formats.get(decimals);
  if (!format) {
    format = new Intl.NumberFormat('en-US', { minimumFractionDigits: decimals, maximumFractionDigits: decimals });
    formats.set(decimals, format);
  }
  if (isNegative(n)) return `(${format.format(-n)})`;
  return format.format(n > 0 ? n : 0);
}

/** The decimals that a list of unit prices needs: those of the currency, and up to six when prices have more. */
export const unitDecimals = (values: readonly unknown[]): number =>
  values.reduce<number>((decimals, value) => {
    const millionths = Math.round(number(value) * 1e6);
    let most = decimals;
    while (most < 6 && millionths % 10 ** (6 - most)) most++;
    return most;
  }, curDP());

const exchangeRate = new Intl.NumberFormat('en-US', { minimumFractionDigits: 4, maximumFractionDigits: 8 });

/** An exchange rate as it was entered: four decimals would change amounts in dinars and rials of Oman. */
export const fmtRate = (rate: number): string => exchangeRate.format(rate);

const quantity = new Intl.NumberFormat('en-US', { maximumFractionDigits: 3 });

export const fmtQ = (value: unknown): string => {
  const text = quantity.format(number(value));
  return text === '-0' ? '0' : text;
};

/** A short figure for the axes of charts: 1.5K, 250K, -1.2M. */
export function compact(value: unknown): string {
  const n = number(value);
  const size = Math.abs(n);
  const short = (q: number, unit: string): string => q.toFixed(q < 100 ? 1 : 0).replace(/\.0$/, '') + unit;
  const text = size >= 1e6 ? short(size / 1e6, 'M') : size >= 1e3 ? short(size / 1e3, 'K') : String(Math.round(size));
  return n < 0 && text !== '0' ? `-${text}` : text;
}
