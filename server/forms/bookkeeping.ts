/*
 * Schemas for the records of the bookkeeping service: documents, messages, monthly closes,
 * filings, reports and settings. They share `side` and `stamp`, so a change to either reaches
 * several records at once.
 */
import { z } from 'zod';
import type {
  BkClose,
  BkDoc,
  BkFiling,
  BkMsg,
  BkReport,
  BkSettings,
  BkStamp,
} from '../../src/bookkeeping/records/records.rules.ts';
import { amount, blank, flag, formOf, id, maybe, moment, month, text, yearlyDay } from './form.ts';

const side = z.enum(['c', 's']);
/**
 * Says who did something and when. A monthly close uses it for `sent` and for each of its `steps`,
 * a report for `ack`.
 */
const stamp = formOf<BkStamp>()({ by: text, name: text, at: moment });

export const bkDoc = formOf<BkDoc>()({
  id,
  at: moment,
  by: text,
  byName: text,
  kind: text,
  ym: month,
  note: text,
  status: z.enum(['new', 'work', 'query', 'done', 'rejected']),
  side,
  ref: maybe.text,
  staffNote: maybe.text,
  doneBy: maybe.text,
  doneName: maybe.text,
  doneAt: maybe.moment,
});

/**
 * `staff` and `seen` are `true`, null or missing. Sending `false` is refused, so an unset flag has
 * to be left out.
 */
export const bkMsg = formOf<BkMsg>()({
  id,
  at: moment,
  side,
  by: text,
  byName: text,
  text,
  doc: maybe.text,
  staff: z.literal(true).nullish(),
  seen: z.literal(true).nullish(),
});

/**
 * Only `id` and `ym` are required, so a month can be recorded before anything in it is done.
 * `steps` has a stamp under the name of each step it lists.
 */
export const bkClose = formOf<BkClose>()({
  id,
  ym: month,
  sent: stamp.nullish(),
  steps: z.record(text, stamp).nullish(),
  status: z.enum(['open', 'closed']).nullish(),
  closedAt: maybe.moment,
});

/**
 * `amount` has to be present even when there is no figure: null passes, a missing member doesn't.
 */
export const bkFiling = formOf<BkFiling>()({
  id,
  kind: z.enum(['vat', 'zakat', 'gosi', 'wht']),
  from: blank.day,
  to: blank.day,
  due: blank.day,
  status: z.enum(['prepared', 'submitted']),
  date: blank.day,
  ref: text,
  amount: amount.nullable(),
  note: text,
  by: text,
  name: text,
  at: moment,
});

export const bkReport = formOf<BkReport>()({
  id,
  ym: month,
  title: text,
  note: text,
  reps: z.array(text),
  by: text,
  name: text,
  at: moment,
  ack: stamp.nullish(),
});

/**
 * `vatFreq` may be left out, but null is refused.
 */
export const bkSettings = formOf<BkSettings>()({
  vatFreq: z.enum(['q', 'm']).optional(),
  fyEnd: yearlyDay,
  wht: flag,
  since: blank.day,
});
