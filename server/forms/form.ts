import { z } from 'zod';
import {
  AMOUNT,
  CENTS,
  CODE,
  COUNT,
  DAY,
  DAYS,
  LAST_DAY,
  type Meaning,
  MOMENT,
  MONTH,
  MONTHS,
  NOT_NEGATIVE,
  PERCENTAGE,
  TIME,
  YEARLY_DAY,
} from '../../src/ledger/values.ts';

/** Building blocks of forms. The compiler checks that a form matches the type of its record. */

/** Values with a meaning. What doesn't fit is refused with its sentence, unless the record was stored with it. */
const withMeaning = <V>(form: z.ZodType<V>, { fits, ar, en }: Meaning<V>): z.ZodType<V> =>
  form.refine(fits, { params: { ar, en } });

/** The same, or an empty text: fields of the page that are left empty. */
const orBlank = (form: z.ZodType<string>, kind: Meaning<string>): z.ZodType<string> =>
  withMeaning(form, { ...kind, fits: (value) => value === '' || kind.fits(value) });

/** Any text, such as a name or a note. */
export const text = z.string();
export const flag = z.boolean();
/** Any finite number, such as a position on the map. */
export const number = z.number();

export const id = withMeaning(text.min(1), CODE);
export const code = withMeaning(text, CODE);
/** A day that the record can't do without. In other fields, `blank.day` and `maybe.day`, it may be missing. */
export const day = withMeaning(text, DAY);
export const month = withMeaning(text, MONTH);
/** A month and a day, such as the first of a financial year. */
export const yearlyDay = withMeaning(text, YEARLY_DAY);
export const moment = orBlank(text, MOMENT);
export const blank = {
  day: orBlank(text, DAY),
  lastDay: orBlank(text, LAST_DAY),
  month: orBlank(text, MONTH),
  time: orBlank(text, TIME),
};

/** An amount of money or a quantity that may be negative. */
export const amount = withMeaning(number, AMOUNT);
export const notNegative = withMeaning(number, NOT_NEGATIVE);
/** A figure as it stands in its field, which can be empty. */
export const typed = withMeaning<string | number>(z.union([text, number]), {
  ...NOT_NEGATIVE,
  fits: (value) => NOT_NEGATIVE.fits(Number(value)),
});
export const cents = withMeaning(number, CENTS);
export const percentage = withMeaning(number, PERCENTAGE);
export const months = withMeaning(number, MONTHS);
export const days = withMeaning(number, DAYS);
export const count = withMeaning(number, COUNT);

const OTHER_WORD = { ar: 'اختر من القائمة', en: 'Choose from the list' };

/** One of the words that a list of the page offers, by the table with their labels. */
export const wordOf = (table: object): z.ZodType<string> =>
  withMeaning(text, { ...OTHER_WORD, fits: (word) => Object.hasOwn(table, word) });

/** Values that may be missing. Pages take null for missing. */
export const maybe = {
  text: text.nullish(),
  flag: flag.nullish(),
  number: number.nullish(),
  code: code.nullish(),
  day: blank.day.nullish(),
  lastDay: blank.lastDay.nullish(),
  month: blank.month.nullish(),
  moment: moment.nullish(),
  time: blank.time.nullish(),
  amount: amount.nullish(),
  notNegative: notNegative.nullish(),
  percentage: percentage.nullish(),
  months: months.nullish(),
  days: days.nullish(),
  count: count.nullish(),
};

/** Optional values may also be null. */
type Taken<V> = undefined extends V ? V | null : V;

/** The schema of a field, if it accepts exactly the values that the type allows; otherwise `never`. */
type Part<V, P> = P extends z.ZodType<infer O> ? ([V] extends [O] ? ([O] extends [Taken<V>] ? P : never) : never) : never;

/**
 * The form of a record of type T. The compiler reports missing fields, including those that modules add to the type, and
 * schemas that don't match the field's type. At run time, unknown fields are accepted.
 */
export const formOf =
  <T>() =>
  <S extends Record<string, z.ZodType>>(
    shape: S & { [K in keyof T]-?: K extends keyof S ? Part<T[K], S[K]> : z.ZodType<Taken<T[K]>> },
  ): z.ZodType<T, T> =>
    z.looseObject(shape) as unknown as z.ZodType<T, T>;

/** A form that checks only the named fields of a type. Other code checks the rest, or does without it. */
export const partOf = <T>(shape: { [K in keyof T]?: z.ZodType }): z.ZodType<T, T> =>
  z.looseObject(shape) as unknown as z.ZodType<T, T>;
