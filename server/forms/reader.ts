import { z } from 'zod';
import type { AiReadLine, AiReadResult } from '../../src/intake/ai/ai-calls.rules.ts';
import type { AiDocument, AiDraft, AiDraftLine } from '../../src/intake/reader/reader.rules.ts';
import { flag, formOf, maybe, number, text } from './form.ts';

const readLine = formOf<AiReadLine>()({
  desc: maybe.text,
  qty: maybe.number,
  unit_price: maybe.number,
  total: maybe.number,
  vat_rate: maybe.number,
});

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
  subtotal: maybe.number,
  vat_amount: maybe.number,
  vat_rate: maybe.number,
  total: maybe.number,
  lines: z.array(readLine).nullish(),
  account_code: maybe.text,
  is_fixed_asset: maybe.flag,
  summary_ar: maybe.text,
  questions_ar: z.array(text).nullish(),
  confidence: maybe.number,
});

const draftLine = formOf<AiDraftLine>()({
  desc: text,
  qty: number,
  price: number,
  tax: text,
  acc: text,
  asset: flag,
  cat: maybe.text,
});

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
});

export const aiDocument = formOf<AiDocument>()({
  id: text.min(1),
  at: text,
  by: text,
  byName: text,
  name: text,
  status: z.enum(['new', 'ready', 'failed', 'done', 'dismissed']),
  att: text,
  size: number,
  res: reading.nullish(),
  readAt: maybe.text,
  readBy: maybe.text,
  err: maybe.text,
  dr: draft.nullish(),
  out: z.looseObject({ t: z.enum(['sale', 'bill']), id: text, no: text }).nullish(),
  doneAt: maybe.text,
  src: z.looseObject({ k: text, ref: text }).nullish(),
});
