import { fail } from '../kernel/texts.ts';
import { CENTURY, CENTURY_DAYS, isDay, isMonth, isYearlyDay, NO_END } from './dates.ts';

/**
 * What the fields of records can hold. Pages refuse other input at the field, and the server refuses it in uploads, so
 * that sums stay exact and calculations over days and months end.
 */

/** A kind of value: the test, and the sentence that refuses others. */
export interface Meaning<V> {
  fits: (value: V) => boolean;
  ar: string;
  en: string;
}

const meaning = <V>(fits: (value: V) => boolean, ar: string, en: string): Meaning<V> => ({ fits, ar, en });

export const DAY = meaning<string>(
  isDay,
  'أدخل تاريخاً ميلادياً بين 1900 و2199',
  'Enter a Gregorian date between the years 1900 and 2199',
);

/** The last day of something. People write 9999-12-31 when it has no end. */
export const LAST_DAY: Meaning<string> = { ...DAY, fits: (day) => isDay(day) || day === NO_END };

export const MONTH = meaning<string>(
  isMonth,
  'أدخل شهراً ميلادياً بين 1900 و2199',
  'Enter a Gregorian month between the years 1900 and 2199',
);

export const YEARLY_DAY = meaning<string>(isYearlyDay, 'أدخل الشهر واليوم، مثل 01-01', 'Enter a month and a day, such as 01-01');

/** A moment in UTC. Some records only have its day. */
export const MOMENT = meaning<string>(
  (at) => isDay(at.slice(0, 10)) && !Number.isNaN(Date.parse(at)),
  'وقت غير صالح',
  'This is no valid time',
);

export const TIME = meaning<string>(
  (time) => /^([01]\d|2[0-3]):[0-5]\d(:[0-5]\d)?$/.test(time),
  'أدخل الوقت بالساعات والدقائق، مثل 08:30',
  'Enter the time in hours and minutes, such as 08:30',
);

const LONGEST_CODE = 100;

/** Numbers, codes and ids. They can have more digits than a computer calculates with. Keys of several are joined by tabs. */
export const CODE = meaning<string>(
  (code) => code.length <= LONGEST_CODE && !code.includes('\t'),
  'الرقم أو الرمز 100 حرف على الأكثر، بلا مسافات جدولة',
  'A number or code can have 100 characters at most, and no tabs',
);

/** Sums of such amounts are exact, also with three decimals. */
const LARGEST = 1e12;

export const AMOUNT = meaning<number>(
  (amount) => Math.abs(amount) <= LARGEST,
  'لا يزيد الرقم على 1,000,000,000,000',
  'A figure can be up to 1,000,000,000,000',
);

/** Refuses an amount that follows from others, such as that of a barcode typed as a quantity. */
export function checkAmount(amount: number): void {
  if (!AMOUNT.fits(amount)) fail(AMOUNT.ar, AMOUNT.en);
}

export const NOT_NEGATIVE = meaning<number>(
  (amount) => amount >= 0 && amount <= LARGEST,
  'هذا الرقم لا يكون سالباً ولا يزيد على 1,000,000,000,000',
  "This figure can't be negative or above 1,000,000,000,000",
);

/** What rounding adds to an amount, or takes from it. */
export const CENTS = meaning<number>(
  (amount) => Math.abs(amount) <= 0.1,
  'فرق التقريب لا يزيد على 0.10',
  'A rounding difference is 0.10 at most',
);

export const PERCENTAGE = meaning<number>(
  (rate) => rate >= 0 && rate <= 100,
  'النسبة بين 0 و100',
  'A percentage is between 0 and 100',
);

/** How many months or days something lasts: at most a century. */
export const MONTHS = meaning<number>(
  (months) => months >= 0 && months <= CENTURY,
  'عدد الأشهر بين 0 و1200',
  'The number of months is between 0 and 1,200',
);
export const DAYS = meaning<number>(
  (days) => days >= 0 && days <= CENTURY_DAYS,
  'عدد الأيام بين 0 و36,600',
  'The number of days is between 0 and 36,600',
);

/** How many things or events there were. */
export const COUNT = meaning<number>(
  (count) => Number.isInteger(count) && count >= 0 && count <= LARGEST,
  'أدخل عدداً صحيحاً',
  'Enter a whole number',
);
