/*
 * Adds the endpoint that asks the model which customer, supplier or account each bank line belongs
 * to. The page sends the lines together with its accounts and contacts; both go to the model as
 * JSON in the user message, while the task stands in the system message. The answer is checked
 * against a form and returned to the page, and nothing is posted here.
 */
import { z } from 'zod';
import { AI_BANK_LINES, type AiBankAnswer } from '../../src/intake/ai/ai-calls.rules.ts';
import { addressOf } from '../base/addresses.ts';
import { type Endpoint, type Server, SIGNED_IN, text } from '../endpoint.ts';
import { number } from '../forms/form.ts';
import { contextForm, fraction, MOST_ASKED, ONLY_DATA, words } from './ai-forms.ts';

/** Asks the AI model how bank lines enter the books. */

const TASK =
  'You are the accountant of a company and decide how transactions on its bank statement enter the books: with a customer, ' +
  'a supplier or an account of the company data. Negative amounts leave the bank. Answer every line by its number i. ' +
  'When you are not sure, ask a short question in Arabic and offer two to four answers.';

/**
 * Shared by an answer and by the options of its question, so that a chosen option names its target
 * in the same fields.
 */
const target = {
  contact_id: words('Id of the customer who pays, or of the supplier who is paid'),
  account_code: words('Code of the account, when no customer or supplier is concerned'),
};

/**
 * A kind that is not in the list becomes 'other' instead of failing the answers to all lines:
 * 'match' is read as 'other'. Confidence has no such fallback, so 1.2 fails the form.
 */
const answerForm: z.ZodType<{ items: AiBankAnswer[] }> = z.object({
  items: z.array(
    z.object({
      i: z.number().int().describe('Number of the line'),
      ...target,
      kind: z
        .enum([
          'customer_receipt',
          'supplier_payment',
          'expense',
          'revenue',
          'transfer',
          'bank_fee',
          'payroll',
          'gosi',
          'vat',
          'owner',
          'loan',
          'other',
        ])
        .catch('other'),
      confidence: fraction('How sure the answer is'),
      reason_ar: words('The reason, in a few Arabic words'),
      question_ar: words('A question in Arabic, only when the answer is not sure'),
      options: z.array(z.object({ ...target, label_ar: words('The answer in a few Arabic words') })).nullish(),
    }),
  ),
});

export function install(endpoint: Endpoint, { ai, proxies }: Server): void {
  // The page numbers the lines with i and the model repeats it, so answers are matched by number
  // and not by their position.
  const line = z.object({ i: number, date: text, amt: number, desc: text, ref: text });
  const body = z.object({ company: text, lines: z.array(line).max(AI_BANK_LINES), ctx: contextForm });
  // Needs the right to create ledger entries, as the answers prepare postings. The items are
  // returned as they are, without the result wrapper of the other AI endpoints.
  endpoint(
    'POST /api/ai/bank',
    { for: SIGNED_IN, right: 'gl.create', body, most: MOST_ASKED },
    ({ tenant, body: { lines, ctx }, c }) =>
      ai.forSubscriber(tenant, addressOf(c, proxies)).data(
        [
          { role: 'system', content: `${TASK} ${ONLY_DATA}` },
          { role: 'user', content: JSON.stringify({ company_data: ctx, lines }) },
        ],
        'bank_lines',
        answerForm,
      ),
  );
}
