/*
 * Checks the shape of recurring entries, forecast items, leases, prepaid schedules, zakat
 * worksheets and the consolidation setup before they are stored. `index.ts` runs four of the
 * schemas on single list records and two on whole members, so a fault in one worksheet refuses the
 * entire `zakat` member. Fields are checked one by one: totals and links between fields are not
 * compared here.
 */
import { z } from 'zod';
import type { CashForecastItem } from '../../src/extensions/cash-forecast/cash-forecast.rules.ts';
import type {
  ConsolidationAdjustment,
  ConsolidationConfig,
  GroupCompany,
} from '../../src/extensions/consolidation/consolidation.rules.ts';
import { type Lease, LONGEST_TERM } from '../../src/extensions/leases/leases.rules.ts';
import { LONGEST_SCHEDULE, type PrepaidSchedule } from '../../src/extensions/prepaid/prepaid.rules.ts';
import type { RecurringEntry, RecurringLine } from '../../src/extensions/recurring/recurring.rules.ts';
import type { ZakatItem, ZakatWorksheet } from '../../src/extensions/zakat/zakat.rules.ts';
import { amount, blank, code, count, formOf, id, maybe, moment, month, notNegative, number, percentage, text } from './form.ts';

/**
 * `next` must be present but may be '', while `end` and `last` may also be null or missing.
 * `skipped` may be missing but not null.
 */
export const recurringEntry = formOf<RecurringEntry>()({
  id,
  code,
  memo: text,
  freq: maybe.months,
  next: blank.day,
  count: maybe.count,
  end: maybe.lastDay,
  eom: maybe.flag,
  closes: maybe.flag,
  closesNone: maybe.flag,
  auto: maybe.flag,
  active: maybe.flag,
  day: maybe.count,
  done: count,
  last: maybe.day,
  skipped: z.array(text).optional(),
  lines: z.array(formOf<RecurringLine>()({ acc: text, note: text, dr: notNegative, cr: notNegative, proj: text })),
});

export const cashForecastItem = formOf<CashForecastItem>()({
  id,
  desc: text,
  date: blank.day,
  rep: z.enum(['n', 'w', 'm']),
  amt: amount,
  end: blank.lastDay,
});

const zakatItems = z.array(formOf<ZakatItem>()({ id: maybe.text, desc: text, amt: amount }));

export const zakatWorksheet = formOf<ZakatWorksheet>()({
  adds: zakatItems,
  deds: zakatItems,
  own: maybe.percentage,
  je: maybe.text,
  base: maybe.amount,
  due: maybe.amount,
});

/**
 * A number, '' or nothing at all: 60 and '' pass, but the text '60' and null are refused.
 */
const blankable = z.union([amount, z.literal('')]).optional();

export const consolidation = formOf<ConsolidationConfig>()({
  cos: z.record(text, formOf<GroupCompany>()({ on: maybe.flag, own: blankable, cr: blankable, ar: blankable })),
  adj: z.array(formOf<ConsolidationAdjustment>()({ id, note: text, code, dr: amount, cr: amount })),
});

const entriesByMonth = z.record(text, text);

/**
 * The term is a whole number from 1 to the limit that the lease rules export. A term outside it
 * raises a plain zod issue without a sentence, so it is refused even in restored books, where a
 * value that only breaks a meaning is let through.
 */
export const lease = formOf<Lease>()({
  id,
  code,
  desc: text,
  ct: text,
  start: blank.day,
  months: number.int().min(1).max(LONGEST_TERM),
  pay: notNegative,
  freq: z.enum(['m', 'q', 'y']),
  timing: z.enum(['begin', 'end']),
  rate: percentage,
  exempt: z.enum(['', 'short', 'low']),
  idc: notNegative,
  prepaid: notNegative,
  cash: text,
  expAcc: text,
  cc: text,
  proj: text,
  status: z.enum(['draft', 'active', 'ended']),
  posted: entriesByMonth.nullish(),
  initE: maybe.text,
});

/**
 * Unlike `posted` of a lease, `done` must be there: {} stands for no entries.
 */
export const prepaidSchedule = formOf<PrepaidSchedule>()({
  id,
  no: code,
  ar: text,
  pacc: text,
  eacc: text,
  amount: notNegative,
  start: month,
  months: number.int().min(1).max(LONGEST_SCHEDULE),
  proj: text,
  done: entriesByMonth,
  status: z.enum(['active', 'void']),
  created: moment,
});
