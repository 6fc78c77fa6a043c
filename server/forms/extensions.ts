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
import { formOf, maybe, number, text } from './form.ts';

const id = text.min(1);

export const recurringEntry = formOf<RecurringEntry>()({
  id,
  code: text,
  memo: text,
  freq: maybe.number,
  next: text,
  count: maybe.number,
  end: maybe.text,
  eom: maybe.flag,
  auto: maybe.flag,
  active: maybe.flag,
  day: maybe.number,
  done: number,
  last: maybe.text,
  skipped: z.array(text).optional(),
  lines: z.array(formOf<RecurringLine>()({ acc: text, note: text, dr: number, cr: number, proj: text })),
});

export const cashForecastItem = formOf<CashForecastItem>()({
  id,
  desc: text,
  date: text,
  rep: z.enum(['n', 'w', 'm']),
  amt: number,
  end: text,
});

const zakatItems = z.array(formOf<ZakatItem>()({ id: maybe.text, desc: text, amt: number }));

export const zakatWorksheet = formOf<ZakatWorksheet>()({
  adds: zakatItems,
  deds: zakatItems,
  own: maybe.number,
  je: maybe.text,
  base: maybe.number,
  due: maybe.number,
});

const blankable = z.union([number, z.literal('')]).optional();

export const consolidation = formOf<ConsolidationConfig>()({
  cos: z.record(text, formOf<GroupCompany>()({ on: maybe.flag, own: blankable, cr: blankable, ar: blankable })),
  adj: z.array(formOf<ConsolidationAdjustment>()({ id, note: text, code: text, dr: number, cr: number })),
});

const entriesByMonth = z.record(text, text);

export const lease = formOf<Lease>()({
  id,
  code: text,
  desc: text,
  ct: text,
  start: text,
  months: number.int().min(1).max(LONGEST_TERM),
  pay: number,
  freq: z.enum(['m', 'q', 'y']),
  timing: z.enum(['begin', 'end']),
  rate: number,
  exempt: z.enum(['', 'short', 'low']),
  idc: number,
  prepaid: number,
  cash: text,
  expAcc: text,
  cc: text,
  proj: text,
  status: z.enum(['draft', 'active', 'ended']),
  posted: entriesByMonth.nullish(),
  initE: maybe.text,
});

export const prepaidSchedule = formOf<PrepaidSchedule>()({
  id,
  no: text,
  ar: text,
  pacc: text,
  eacc: text,
  amount: number,
  start: text,
  months: number.int().min(1).max(LONGEST_SCHEDULE),
  proj: text,
  done: entriesByMonth,
  status: z.enum(['active', 'void']),
  created: text,
});
