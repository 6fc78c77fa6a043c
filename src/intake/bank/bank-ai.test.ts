/*
 * Checks how bank lines go to the model in batches, how its answers become suggestions that fit
 * the company's own records, and how a chosen option becomes the user's decision. The wrapped
 * `api` says that AI is on, records each batch in `questions` and replies with what the current
 * `answers` function returns. The last test is about statement lines that the model has read and
 * makes no call.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { S, setCO_ID } from '../../kernel/state.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { type Edition, setEdition } from '../../tenancy/edition.ts';
import { api } from '../../tenancy/server-calls.ts';
import type { AiBankAnswer, AiBankLine } from '../ai/ai-calls.rules.ts';
import { linesFrom } from '../statements/statement-pdf.ts';
import type { BankLine } from './bank.rules.ts';
import { bAskAI, suggestionFrom, takeOption } from './bank-ai.ts';
import { isConfident, isUnknown } from './bank-suggestion.ts';

const BANK = '1102';

/**
 * `request` counts from 1, because a batch is recorded before its answer is made.
 */
let answers: (lines: AiBankLine[], request: number) => AiBankAnswer[] = () => [];
const questions: AiBankLine[][] = [];
api.wrap('test', () => async (method, _url, body) => {
  if (method === 'GET') return { on: true };
  const { lines } = body as { lines: AiBankLine[] };
  questions.push(lines);
  return { items: answers(lines, questions.length) };
});

// No fields are on the page.
vi.stubGlobal('document', { querySelectorAll: () => [] });
vi.mock('../../shell/messages.ts', async (original) => ({ ...(await original<object>()), tell: vi.fn() }));

beforeEach(() => {
  openCompany();
  setEdition({ server: true, storage: { allWritten: () => true } } as Edition);
  setCO_ID('C1');
  questions.length = 0;
});

function bankLine(amt: number, desc = 'POS 4417'): BankLine {
  // Numbering by the lines present keeps ids distinct even when date, text and amount are the
  // same.
  const id = `BL${S.bankLines.length}`;
  const line: BankLine = { id, st: 'BS', acc: BANK, date: '2026-07-01', desc, ref: '', amt, status: 'open', h: id, sug: null };
  S.bankLines.push(line);
  return line;
}

test('lines are asked about sixty at a time; after a failure the answers so far stay', async () => {
  const lines = Array.from({ length: 130 }, () => bankLine(-10));
  answers = (asked) => asked.map(({ i }) => ({ i, kind: 'expense', account_code: '5202', confidence: 0.9 }));
  expect(await bAskAI(BANK, lines)).toBe(130);
  // 130 lines make batches of 60, 60 and 10. Each batch numbers its lines from 0 again, so the `i`
  // of an answer has a meaning only within its own batch.
  expect(questions.map((asked) => [asked[0]?.i, asked.length])).toEqual([
    [0, 60],
    [0, 60],
    [0, 10],
  ]);
  // Without this, suggestions from the first run would be counted in the second.
  for (const line of lines) line.sug = null;
  questions.length = 0;
  answers = (asked, request) => {
    if (request > 1) throw new Error('offline');
    return [...asked.map(({ i }) => ({ i, kind: 'other' })), { i: 99 }];
  };
  (lines[1] as BankLine).status = 'ignored';
  // One of the first 60 lines is no longer open, so 59 get a suggestion, and answer 99 belongs to
  // no line. The second request fails: the call still returns its count, and the third batch is
  // not sent.
  expect(await bAskAI(BANK, lines)).toBe(59);
  expect(lines.filter(({ sug }) => sug)).toHaveLength(59);
  expect(questions).toHaveLength(2);
});

test('an answer counts only as far as the company has its party or account', () => {
  const bill = approveBill(
    saveBill({ ct: 'sup', date: '2026-06-01', lines: [{ desc: 'x', qty: 1, price: 80, tax: 'Z', acc: '5202' }] }).id,
  );
  const suggested = (amt: number, answer: Partial<AiBankAnswer>) =>
    suggestionFrom(bankLine(amt), { i: 0, kind: 'loan', ...answer });
  // The answer names a party and an account and calls the line a loan. The known supplier wins:
  // the kind becomes a supplier payment, the account is emptied, and the 80 goes to the open bill.
  expect(suggested(-80, { contact_id: 'sup', account_code: '5202' })).toMatchObject({
    kind: 'supplier_payment',
    ct: 'sup',
    acc: '',
    alloc: [{ doc: bill.id, amt: 80 }],
  });
  // With an unknown party, the kind and the account of the answer stay as they are.
  expect(suggested(80, { contact_id: 'nobody', account_code: '5202' })).toMatchObject({ kind: 'loan', ct: '', acc: '5202' });
  const options = [
    { account_code: '5202', label_ar: 'إيجار' },
    { account_code: 'x', label_ar: 'لا شيء' },
  ];
  // Options are held to the same rule as the answer itself: the one with account `x` is dropped.
  expect(suggested(-1, { account_code: '52', options })).toMatchObject({ acc: '', opts: [{ account_code: '5202' }] });
});

test('a line with a question is not approved by itself; an option becomes the routing of the user', () => {
  const line = bankLine(-10);
  const answer = { i: 0, kind: 'supplier_payment', account_code: '5202', confidence: 0.9 };
  line.sug = suggestionFrom(line, answer);
  expect([isConfident(line), isUnknown(line)]).toEqual([true, false]);
  // The confidence is still 0.9, so it is the open question alone that stops the approval.
  line.sug = suggestionFrom(line, { ...answer, question_ar: 'إيجار؟', options: [{ account_code: '5203', label_ar: 'كهرباء' }] });
  expect(isConfident(line)).toBe(false);
  expect(refusal(() => takeOption(line, 1))).toBe('The option does not exist');
  takeOption(line, 0);
  const why = { why: 'إجابتك: كهرباء', whyEn: 'Your answer: كهرباء' };
  // Nothing of the model's suggestion is left, not even its kind. The label exists only in Arabic,
  // so the English reason quotes it too.
  expect(line.sug).toEqual({ kind: 'other', ct: '', acc: '5203', conf: 1, src: 'user', ...why });
  expect(isConfident(line)).toBe(true);
});

test('a statement read by the model: printed signs do not count, lines without a date are left out and counted', () => {
  const { lines, undated } = linesFrom({
    lines: [
      { date: '2026-07-02', desc: 'B', debit: -250, balance: 750 },
      { date: null, desc: 'Carried forward', credit: 5 },
      { date: '2026-07-01', desc: ' A ', credit: 1000, balance: 1000 },
      { date: '2026-07-01', desc: 'Total' },
    ],
  });
  // Only the line without a date is counted. `Total` has a date but no amount, and is left out
  // uncounted.
  expect(undated).toBe(1);
  // The lines come back in order of date, with trimmed texts. The column decides the sign: a debit
  // printed as -250 stays -250 and does not turn into money received.
  expect(lines.map(({ desc, amt, bal }) => [desc, amt, bal])).toEqual([
    ['A', 1000, 1000],
    ['B', -250, 750],
  ]);
});
