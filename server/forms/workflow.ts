/*
 * Checks attachments and approval requests. A request can carry the voucher or stock document that
 * waits for the decision, checked with the input forms of documents.ts. `approvalType` is also
 * used by the approval rules of new-subscriber.ts.
 */
import { z } from 'zod';
import type { Named } from '../../src/kernel/texts.ts';
import type { Attachment } from '../../src/output/attachments/attachments.rules.ts';
import type { ApprovalRequest } from '../../src/tenancy/approvals/requests.rules.ts';
import { stockInput, voucherInput } from './documents.ts';
import { amount, code, count, formOf, id, maybe, moment, text } from './form.ts';

/**
 * `ref` can be null but must be given. `staff` is true or absent: false is refused, so a test for
 * truth is enough.
 */
export const attachment = formOf<Attachment>()({
  id,
  k: text,
  ref: text.nullable(),
  name: text,
  type: text,
  size: count,
  orig: count,
  at: moment,
  by: text,
  byName: text,
  note: text,
  thumb: text,
  staff: z.literal(true).nullish(),
});

/**
 * A new kind of document must be added here before a rule or a request can name it.
 */
export const approvalType = z.enum(['sale', 'cn', 'rcpt', 'bill', 'pay', 'grn', 'dn', 'trn', 'adj', 'jv', 'payroll']);

/**
 * For `payload`, Zod tries the voucher form first and then the stock form, and takes the first
 * that fits, so the order matters for input that would fit both. The cast widens the static type
 * to unknown; the check at run time stays. `roles` can be null but not missing. `people` needs
 * both names for each key.
 */
export const approvalRequest = formOf<ApprovalRequest>()({
  id,
  no: code,
  type: approvalType,
  amount,
  desc: text,
  ref: text.nullable(),
  along: z.array(text).nullish(),
  brings: z.array(text).nullish(),
  payload: z.union([voucherInput, stockInput]).nullish() as z.ZodType<unknown>,
  editor: maybe.text,
  by: text,
  at: moment,
  status: z.enum(['pending', 'approved', 'rejected', 'withdrawn']),
  roles: z.array(text).nullable(),
  reason: z.enum(['rule', 'perm']),
  staff: z.literal(true).nullish(),
  decidedBy: maybe.text,
  decidedAt: maybe.moment,
  note: maybe.text,
  result: maybe.text,
  people: z.record(text, formOf<Required<Named>>()({ ar: text, en: text })).nullish(),
});
