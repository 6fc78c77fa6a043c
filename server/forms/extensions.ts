import { z } from 'zod';
import type { CashForecastItem } from '../../src/extensions/cash-forecast.rules.ts';
import type { ConsolidationAdjustment, ConsolidationConfig, GroupCompany } from '../../src/extensions/consolidation.rules.ts';
import type { RecurringEntry, RecurringLine } from '../../src/extensions/recurring.rules.ts';
import type { ZakatItem, ZakatWorksheet } from '../../src/extensions/zakat.rules.ts';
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

const zakatItems = z.array(formOf<ZakatItem>()({ desc: text, amt: number }));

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
