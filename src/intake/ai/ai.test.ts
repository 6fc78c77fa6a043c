/*
 * Checks how the page learns whether AI can be used, how a refusal from the server changes that,
 * and what the model is told about a company. One mock answers the calls made through `api`, so
 * its call counts show whether a status came from memory. The clock is a variable that the tests
 * move by hand. The status is remembered in the tested module itself, so it has to be forgotten
 * before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CallError } from '../../cloud/connection.ts';
import { setClock } from '../../kernel/clock.ts';
import { S, setCO_ID } from '../../kernel/state.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { type Edition, setEdition } from '../../tenancy/edition.ts';
import { api } from '../../tenancy/server-calls.ts';
import { aiAvailText, aiCtx, aiPost, aiStatus, forgetAiStatus } from './ai.ts';

const server = vi.fn();
api.wrap('test', () => server);

let now = 0;
beforeEach(() => {
  openCompany();
  setClock(() => now);
  setEdition({ server: true } as Edition);
  setCO_ID('C1');
  forgetAiStatus();
  server.mockReset().mockResolvedValue({ on: true });
});

test('the status is asked for once a minute and company', async () => {
  // The rows build on one another, since the clock and the call count carry over. After 59 seconds
  // the first answer still holds, `fresh` asks anyway, and C2 cannot use the answer kept for C1.
  // At exactly 60 seconds the answer is too old, because its age must be below 60,000 ms.
  for (const [company, seconds, fresh, calls] of [
    ['C1', 0, false, 1],
    ['C1', 59, false, 1],
    ['C1', 0, true, 2],
    ['C2', 0, false, 3],
    ['C2', 60, false, 4],
  ] as const) {
    setCO_ID(company);
    now += seconds * 1000;
    expect(await aiStatus(fresh)).toEqual({ on: true });
    expect(server).toHaveBeenCalledTimes(calls);
  }
  expect(server).toHaveBeenLastCalledWith('GET', '/api/ai/status?company=C2');
});

test('a status that cannot be read counts as off; without a server nothing is asked', async () => {
  server.mockRejectedValue(new CallError({ ar: 'خطأ', en: 'Cannot reach the server' }));
  expect(await aiStatus()).toEqual({ on: false, err: 'Cannot reach the server' });
  expect(aiAvailText(await aiStatus())).toBe('AI is not switched on for the platform yet.');
  // A failed reading is remembered like any other status, so the second `aiStatus` within the
  // minute did not ask again.
  expect(server).toHaveBeenCalledTimes(1);
  setEdition({ server: false } as Edition);
  expect(aiAvailText(await aiStatus())).toBe('AI reading is available in the cloud edition.');
  expect(server).toHaveBeenCalledTimes(1);
});

test('when the server says that AI is off, the next status is asked for again', async () => {
  await aiStatus();
  server.mockRejectedValueOnce(new CallError({ ar: 'خطأ', en: 'off' }, 422, { code: 'ai_off' }));
  await expect(aiPost('POST /api/ai/doc' as never, {} as never)).rejects.toThrow('off');
  expect(server).toHaveBeenLastCalledWith('POST', '/api/ai/doc', { company: 'C1' }, expect.anything());
  await aiStatus();
  // Status, refused question, status: three calls. The clock has not moved, so a status still
  // remembered would have left the count at two.
  expect(server).toHaveBeenCalledTimes(3);
});

test('the model learns of accounts and parties, never of cash, equity or what is inactive', () => {
  Object.assign(S.settings.company, { ar: '', en: 'Oasis', country: '' });
  S.contacts.push({ id: 'old', kind: 'customer', code: 'C-9', ar: 'قديم', en: 'Old', active: false });
  const { company, accounts, contacts } = aiCtx();
  expect(company).toEqual({ name: 'Oasis', vat: '', country: 'SA' });
  expect(contacts).toEqual([
    ['cust', 'Customer', 'customer', ''],
    ['sup', 'Supplier', 'supplier', ''],
  ]);
  const codes = accounts.map(([code]) => code);
  expect(codes).toEqual([...codes].sort());
  expect(codes).toContain('4101');
  expect(codes.some((code) => ['1101', '1102'].includes(code) || code.startsWith('3'))).toBe(false);
});
