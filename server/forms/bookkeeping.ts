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
import { flag, formOf, maybe, text } from './form.ts';

const id = text.min(1);
const side = z.enum(['c', 's']);
const stamp = formOf<BkStamp>()({ by: text, name: text, at: text });

export const bkDoc = formOf<BkDoc>()({
  id,
  at: text,
  by: text,
  byName: text,
  kind: text,
  ym: text,
  note: text,
  status: z.enum(['new', 'work', 'query', 'done', 'rejected']),
  side,
  ref: maybe.text,
  staffNote: maybe.text,
  doneBy: maybe.text,
  doneName: maybe.text,
  doneAt: maybe.text,
});

export const bkMsg = formOf<BkMsg>()({
  id,
  at: text,
  side,
  by: text,
  byName: text,
  text,
  doc: maybe.text,
  seen: z.literal(true).nullish(),
});

export const bkClose = formOf<BkClose>()({
  id,
  ym: text,
  sent: stamp.nullish(),
  steps: z.record(text, stamp).nullish(),
  status: z.enum(['open', 'closed']).nullish(),
  closedAt: maybe.text,
});

export const bkFiling = formOf<BkFiling>()({
  id,
  kind: z.enum(['vat', 'zakat', 'gosi', 'wht']),
  from: text,
  to: text,
  due: text,
  status: z.enum(['prepared', 'submitted']),
  date: text,
  ref: text,
  amount: z.number().nullable(),
  note: text,
  by: text,
  name: text,
  at: text,
});

export const bkReport = formOf<BkReport>()({
  id,
  ym: text,
  title: text,
  note: text,
  reps: z.array(text),
  by: text,
  name: text,
  at: text,
  ack: stamp.nullish(),
});

export const bkSettings = formOf<BkSettings>()({ vatFreq: z.enum(['q', 'm']), fyEnd: text, wht: flag, since: text });
