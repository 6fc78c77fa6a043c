/*
 * Checks documents that the AI reader works on, in two stages. `reading` holds what was read,
 * where nearly everything can be missing, and `draft` holds the sale or purchase made ready from
 * it, with most fields required. `aiDocument` joins both with the state of the work and the record
 * that came out of it.
 */
import { z } from 'zod';
import type { AiReadLine, AiReadResult } from '../../src/intake/ai/ai-calls.rules.ts';
import type { AiDocument, AiDraft, AiDraftLine } from '../../src/intake/reader/reader.rules.ts';
import { amount, count, flag, formOf, id, maybe, moment, text } from './form.ts';

const readLine = formOf<AiReadLine>()({
  desc: maybe.text,
  qty: maybe.amount,
  unit_price: maybe.amount,
  total: maybe.amount,
  vat_rate: maybe.amount,
});

/**
 * Days, currency and direction are text here, as they are what was read and may have any form.
 * Code that needs a real day or a known direction must check them itself.
 */
const reading = formOf<AiReadResult>()({
  direction: maybe.text,
  doc_type: maybe.text,
  seller_name: maybe.text,
  seller_vat: maybe.text,
  buyer_name: maybe.text,
  buyer_vat: maybe.text,
  invoice_no: maybe.text,
  date: maybe.text,
  due_date: maybe.text,
  currency: maybe.text,
  subtotal: maybe.amount,
  vat_amount: maybe.amount,
  vat_rate: maybe.amount,
  total: maybe.amount,
  lines: z.array(readLine).nullish(),
  account_code: maybe.text,
  is_fixed_asset: maybe.flag,
  summary_ar: maybe.text,
  questions_ar: z.array(text).nullish(),
  confidence: maybe.amount,
});

const draftLine = formOf<AiDraftLine>()({
  desc: text,
  qty: amount,
  price: amount,
  withVat: maybe.flag,
  tax: text,
  acc: text,
  asset: flag,
  cat: maybe.text,
});

/**
 * `dir` is 'sale' or 'purchase', whereas `out` of the document has 'sale' or 'bill'. The two must
 * not be compared directly.
 */
const draft = formOf<AiDraft>()({
  dir: z.enum(['sale', 'purchase']),
  ct: text,
  pname: text,
  pvat: text,
  no: text,
  date: text,
  due: text,
  lines: z.array(draftLine),
  cat: text,
  cur: maybe.text,
});

/**
 * `res`, `dr` and `out` can be missing or null whatever the status is. The loose objects `out` and
 * `src` keep members that are not listed here, which a plain `z.object` would drop.
 */
export const aiDocument = formOf<AiDocument>()({
  id,
  at: moment,
  by: text,
  byName: text,
  name: text,
  status: z.enum(['new', 'ready', 'failed', 'done', 'dismissed']),
  att: text,
  size: count,
  res: reading.nullish(),
  readAt: maybe.moment,
  readBy: maybe.text,
  err: maybe.text,
  dr: draft.nullish(),
  out: z.looseObject({ t: z.enum(['sale', 'bill']), id: text, no: text }).nullish(),
  doneAt: maybe.moment,
  src: z.looseObject({ k: text, ref: text }).nullish(),
});
