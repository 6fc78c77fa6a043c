/*
 * Schemas for bank statements, their lines and the rules for them. A bank line holds up to two
 * nested records: a suggestion in `sug` and a link in `how`. Both can contain `parts`, which share
 * one schema.
 */
import { z } from 'zod';
import type {
  BankLine,
  BankLineLink,
  BankOption,
  BankPart,
  BankRule,
  BankStatement,
  BankSuggestion,
} from '../../src/intake/bank/bank.rules.ts';
import type { VoucherAlloc } from '../../src/ledger/records.ts';
import { amount, blank, code, count, day, flag, formOf, id, maybe, moment, number, text } from './form.ts';

/**
 * `read` and its optional members may be left out but not sent as null, since `optional` doesn't
 * accept null as `nullish` does.
 */
export const bankStatement = formOf<BankStatement>()({
  id,
  acc: text,
  name: text,
  at: moment,
  by: text,
  n: count,
  from: blank.day,
  to: blank.day,
  open: maybe.amount,
  close: maybe.amount,
  ends: z.array(text).optional(),
  read: formOf<NonNullable<BankStatement['read']>>()({
    titles: z.array(text),
    columns: z.record(text, number),
    order: z.enum(['dmy', 'mdy']).optional(),
    decimalCommas: flag.optional(),
    signed: flag.optional(),
    owed: flag.optional(),
    paid: z.record(text, flag).optional(),
    out: text.optional(),
  }).optional(),
});

/**
 * `own` is either `true` or left out; `false` is refused.
 */
const parts = z.array(formOf<BankPart>()({ je: text, amt: amount, of: maybe.amount, own: z.literal(true).optional() }));

/**
 * No member is required, and `kind` is free text, so code that uses a suggestion has to check for
 * what it needs.
 */
const suggestion = formOf<BankSuggestion>()({
  kind: maybe.text,
  je: maybe.text,
  parts: parts.nullish(),
  ct: maybe.text,
  acc: maybe.text,
  alloc: z.array(formOf<VoucherAlloc>()({ doc: text, amt: amount })).nullish(),
  fee: maybe.amount,
  conf: maybe.amount,
  src: maybe.text,
  inFull: maybe.flag,
  why: maybe.text,
  whyEn: maybe.text,
  rule: maybe.text,
  prefer: maybe.text,
  q: maybe.text,
  opts: z.array(formOf<BankOption>()({ contact_id: text, account_code: text, label_ar: text })).nullish(),
});

/**
 * `t` decides which members are required: a `voucher` without `je` is refused, while a `request`
 * needs only its `id`. Loose objects keep members that aren't listed here instead of dropping
 * them.
 */
const link: z.ZodType<BankLineLink> = z.discriminatedUnion('t', [
  z.looseObject({ t: z.literal('match'), je: text, no: code, parts: parts.optional() }),
  z.looseObject({ t: z.literal('voucher'), id: text, no: code, je: text }),
  z.looseObject({ t: z.literal('request'), id: text }),
]);

/**
 * `sug` has to be present, with null for no suggestion, whereas `how` may be missing. `h` may not
 * be empty. `status` isn't compared with `how`: a line that is `done` passes without a link.
 */
export const bankLine = formOf<BankLine>()({
  id,
  st: text,
  acc: text,
  status: z.enum(['open', 'pending', 'done', 'ignored']),
  h: text.min(1),
  date: day,
  desc: text,
  ref: text,
  amt: amount,
  bal: maybe.amount,
  sug: suggestion.nullable(),
  how: link.nullish(),
});

/**
 * `dir` may be missing or null; if it is given, only `in` and `out` pass.
 */
export const bankRule = formOf<BankRule>()({
  id,
  kw: text,
  dir: z.enum(['in', 'out']).nullish(),
  kind: text,
  ct: text,
  acc: text,
  at: moment,
  by: text,
});
