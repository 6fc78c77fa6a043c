import { z } from 'zod';
import type { RecurringEntry, RecurringLine } from '../../src/extensions/recurring.rules.ts';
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
