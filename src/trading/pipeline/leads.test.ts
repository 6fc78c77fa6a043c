/*
 * Exercises saving, the pipeline figures and the making of a customer, on a company that is opened
 * before each test with sara as the user. Records are made through saveLead, so the log, the
 * stages and the closing days come from the code under test. Where a result depends on the day,
 * the test moves the clock before it saves, because closing stamps the current day.
 */
import { beforeEach, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { S, setCURU, type User } from '../../kernel/state.ts';
import { contact } from '../../ledger/lookups.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { customerForQuotation, type LeadInput, lead, pipelineFigures, saveLead } from './leads.ts';

beforeEach(() => {
  openCompany();
  setCURU({ id: 'U1', username: 'sara' } as User);
});

const save = (fields: Partial<LeadInput> = {}, note = '', id = '') =>
  saveLead(
    {
      co: 'Gulf Tower',
      name: 'Huda',
      phone: '0501234567',
      email: '',
      src: 'ref',
      stage: 'new',
      value: 100000,
      prob: '',
      nextAct: 'Call',
      nextDate: '2026-07-14',
      lostWhy: '',
      ...fields,
    },
    note,
    id,
  );

const onDay = (date: string): void => setClock(() => Date.parse(`${date}T12:00:00Z`));
const logOf = (id: string) => lead(id)?.notes.map(({ by, t }) => `${by}: ${t}`);

test('the log keeps notes and changes of the stage; closing needs a reason and stamps the day', () => {
  const { id } = save();
  save({}, 'Wants a discount', id);
  // Both refusals come before anything is written, so the log checked below shows no trace of
  // them.
  expect(refusal(() => save({ stage: 'lost' }, '', id))).toBe('Record why it was lost');
  expect(refusal(() => save({ co: '', name: '' }))).toBe('Enter a company or contact name');
  save({ stage: 'lost', lostWhy: 'Price' }, '', id);
  expect(logOf(id)).toEqual(['sara: Stage: New', 'sara: Wants a discount', 'sara: Stage: Lost']);
  expect(lead(id)).toMatchObject({ owner: 'sara', created: '2026-07-15', closed: '2026-07-15' });
});

test('figures: what is open by its probability, what was won this month, and the win rate', () => {
  const open = save({ stage: 'nego' });
  // Due on 15 July itself, so not overdue that day. Its own 70 percent replaces the 80 of the
  // stage: 80,000 + 70,000 = 150,000.
  save({ stage: 'nego', prob: 70, nextDate: '2026-07-15' });
  onDay('2026-06-30');
  const won = save({ stage: 'won', value: 5000 });
  save({ stage: 'lost', lostWhy: 'Late' });
  onDay('2026-07-15');
  // Won and rate ignore the list passed in: both deals closed in June, so none counts for July,
  // yet one won of two closed gives 50.
  expect(pipelineFigures([open])).toMatchObject({ open: 1, openValue: 100000, weighted: 80000, overdue: 1, won: 0, rate: 50 });
  expect(pipelineFigures(S.leads)).toMatchObject({ open: 2, weighted: 150000, overdue: 1 });

  // Reopening the won deal leaves only the lost one closed, a rate of 0. Winning it again stamps
  // 15 July, which brings it into this month.
  save({ stage: 'nego', value: 5000 }, '', won.id);
  expect(pipelineFigures([]).rate).toBe(0);
  save({ stage: 'won', value: 5000 }, '', won.id);
  expect(pipelineFigures([])).toMatchObject({ won: 1, wonValue: 5000 });
});

test('a quotation makes the customer once', () => {
  const { id } = save({ co: '', stage: 'qual' });
  const customer = customerForQuotation(id);
  expect(contact(customer)).toMatchObject({ code: 'C-002', ar: 'Huda', phone: '0501234567', terms: S.settings.paymentTerms });
  // A won opportunity keeps its stage when it is quoted again; another stage would become prop.
  save({ stage: 'won' }, '', id);
  expect([customerForQuotation(id), lead(id)?.stage, S.contacts.length]).toEqual([customer, 'won', 3]);
});
