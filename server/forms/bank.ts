import { z } from 'zod';
import type {
  BankLine,
  BankLineLink,
  BankOption,
  BankRule,
  BankStatement,
  BankSuggestion,
} from '../../src/intake/bank/bank.rules.ts';
import type { VoucherAlloc } from '../../src/ledger/records.ts';
import { formOf, maybe, number, text } from './form.ts';

export const bankStatement = formOf<BankStatement>()({
  id: text.min(1),
  acc: text,
  name: text,
  at: text,
  by: text,
  n: number,
  from: text,
  to: text,
  open: maybe.number,
  close: maybe.number,
});

const suggestion = formOf<BankSuggestion>()({
  kind: maybe.text,
  je: maybe.text,
  ct: maybe.text,
  acc: maybe.text,
  alloc: z.array(formOf<VoucherAlloc>()({ doc: text, amt: number })).nullish(),
  conf: maybe.number,
  src: maybe.text,
  inFull: maybe.flag,
  why: maybe.text,
  rule: maybe.text,
  prefer: maybe.text,
  q: maybe.text,
  opts: z.array(formOf<BankOption>()({ contact_id: text, account_code: text, label_ar: text })).nullish(),
});

const link: z.ZodType<BankLineLink> = z.discriminatedUnion('t', [
  z.looseObject({ t: z.literal('match'), je: text, no: text }),
  z.looseObject({ t: z.literal('voucher'), id: text, no: text, je: text }),
  z.looseObject({ t: z.literal('request'), id: text }),
]);

export const bankLine = formOf<BankLine>()({
  id: text.min(1),
  st: text,
  acc: text,
  status: z.enum(['open', 'pending', 'done', 'ignored']),
  h: text.min(1),
  date: text.regex(/^\d{4}-\d{2}-\d{2}$/),
  desc: text,
  ref: text,
  amt: number,
  bal: maybe.number,
  sug: suggestion.nullable(),
  how: link.nullish(),
});

export const bankRule = formOf<BankRule>()({
  id: text.min(1),
  n: number,
  kw: text,
  dir: z.enum(['in', 'out']).nullish(),
  kind: text,
  ct: text,
  acc: text,
  at: text,
  by: text,
});
