import { afterAll, expect, test } from 'vitest';
import { COMPANY } from '../testing/seed.ts';
import { type Asked, says, startStandIn } from '../testing/stand-in-model.ts';
import { demo } from '../testing/testing.ts';

const asked: Asked['body'][] = [];
const standIn = await startStandIn(({ body }) => {
  asked.push(body);
  return says({ summary: 'Two points are open.', priorities: [{ id: 'pay', why: 'Costs are missing', action: 'Post it' }] });
});
afterAll(standIn.close);
const server = await demo({ ai: { url: standIn.url, model: 'small' } });

test('the model reviews the findings of a month, for users of the company alone', async () => {
  const findings = [{ id: 'pay', sev: 'bad', title: 'Payroll is not posted', detail: '' }];
  const figures = { revenue: 10, expenses: 4, net_profit: 6, already_locked: false };
  const body = { company: COMPANY, lang: 'en', facts: { month: '2026-10', currency: 'SAR', ...figures, findings } };
  const accountant = await server.as('accountant');
  // The page gets the model's answer unchanged under result, since each of its texts is already
  // short and on one line.
  expect(await (await accountant.ask('POST', '/api/ai/review', body)).json()).toEqual({
    result: { summary: 'Two points are open.', priorities: [{ id: 'pay', why: 'Costs are missing', action: 'Post it' }] },
  });
  expect(JSON.stringify(asked[0]?.messages)).toContain('Payroll is not posted');
  // Another company's id is refused before anything is sent: the count stays at the one request
  // from above.
  expect((await accountant.ask('POST', '/api/ai/review', { ...body, company: 'Cother' })).status).toBe(403);
  expect(asked).toHaveLength(1);
});
