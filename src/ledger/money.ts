import { S } from '../kernel/state.ts';

/** Currencies whose minor unit is a thousandth. Every other one has two decimals. */
export const DP3: readonly string[] = ['OMR', 'BHD', 'KWD', 'JOD'];

/** The currency in which is counted for a while, when it is not the company's. */
let other: string | undefined;
let known: string | undefined;
let decimals: 2 | 3 = 2;

/** The decimals of the money that is counted, as a rule the company's. Every rounding asks for them, thousands of times a drawing. */
export const curDP = (): 2 | 3 => {
  const currency = other ?? S?.settings.currency;
  if (currency !== known) {
    known = currency;
    decimals = DP3.includes(currency ?? '') ? 3 : 2;
  }
  return decimals;
};

/** Rounds and shows in the money of another currency whatever `run` does. */
export function inMoneyOf<R>(currency: string, run: () => R): R {
  const outer = other;
  other = currency;
  try {
    return run();
  } finally {
    other = outer;
  }
}

/** What a few steps of arithmetic may lose, as a share of the value: 14.5 at 15 % comes out a trace below 2.175. */
const LOST = 4 * Number.EPSILON;

/** Halves go up, also for negative values and when fractions have lost a trace. */
const round = (value: unknown, factor: number): number => {
  const scaled = Number(value) * factor;
  const rounded = Math.round(scaled + Math.abs(scaled) * LOST) / factor;
  return rounded === 0 ? 0 : rounded;
};

/** Money in the company's currency. */
export const r2 = (value: unknown): number => round(value, curDP() === 3 ? 1000 : 100);

/** Quantities and unit costs. */
export const r4 = (value: unknown): number => round(value, 10000);

const number = (value: unknown): number => {
  const n = Number(value);
  return Number.isFinite(n) ? n : 0;
};

/** The total over a list, rounded once; what is no number counts zero. */
export function sum<T>(list: readonly T[], of: (one: T) => unknown = (one) => one): number {
  let total = 0;
  for (const one of list) total += number(of(one));
  return r2(total);
}

const formats = new Map<number, Intl.NumberFormat>();

/** Money for display: Western digits, negatives in brackets. */
export function fmt(value: unknown, decimals: number = curDP()): string {
  const n = number(value);
  let format = formats.get(decimals);
  if (!format) {
    format = new Intl.NumberFormat('en-US', { minimumFractionDigits: decimals, maximumFractionDigits: decimals });
    formats.set(decimals, format);
  }
  if (n < -0.004) return `(${format.format(-n)})`;
  return format.format(n > 0 ? n : 0);
}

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
