/*
 * Tests the operator's own books and what others see of subscription invoices, against one demo
 * server that all tests here share. What one test stores is still there for the next, so each test
 * reads the platform first, spreads the billing data it found into its upload and sends the
 * version it read.
 */
import { expect, test } from 'vitest';
import type { OwnBooks } from '../../src/cloud/contract.ts';
import type { PlatformStore } from '../../src/kernel/state.ts';
import { rulesOff } from '../../src/tenancy/roles.rules.ts';
import { newTenant, TENANT } from '../testing/seed.ts';
import { demo, told } from '../testing/testing.ts';

const server = await demo();
const operator = await server.as('operator');

/** What the operator's page sends for its own books. */
function ownBooks(tid: string, cid: string): OwnBooks {
  const { tenant, company, roles } = newTenant(tid, cid, { ar: 'ترقل', en: 'Tarqel' }, 'x');
  return {
    tenant: { ...tenant, code: 'TQ-BOOKS', internal: true },
    company,
    roles,
    approvalRules: rulesOff(),
    admin: { linkOwner: true },
    billing: { books: { tid, cid } },
  };
}

test('of two operators who create the own books at the same moment, one does; nobody signs in to them', async () => {
  // The two requests use different ids, so the refusal cannot come from an id that is already
  // taken.
  const answers = await Promise.all(
    ['1', '2'].map((n) => told(operator.ask('POST', '/api/owner/tenants', ownBooks(`Tbooks${n}`, `Cbooks${n}`)))),
  );
  // Either request may win. Sorting compares the answers as text, which puts 200 before 409.
  expect(answers.sort()).toEqual([[200], [409, 'Your company books already exist']]);
  const { data } = await operator.call('GET /api/platform');
  const tid = data.billing?.books?.tid ?? '';
  expect(data.tenants.find(({ id }) => id === tid)).toMatchObject({ code: 'TQ-BOOKS', internal: true });
  const { store } = await operator.call('GET /api/owner/tenants/:id/full', undefined, tid);
  // The upload names no administrator, only `linkOwner`, yet the store has one with the operator's
  // name.
  expect(store.users).toMatchObject([{ role: 'admin', en: 'Operator', active: true }]);
  const username = store.users[0]?.username;
  expect((await server.visitor().ask('POST', '/api/auth/login', { login: username, password: '' })).status).toBe(422);
});

test('a subscriber sees its own valid invoices, and only who manages its settings', async () => {
  const { data, version } = await operator.call('GET /api/platform');
  const record = (id: string, tid: string, status = 'issued') => ({ id, tid, status, by: 'operator' });
  // Each record but I1 and P1 has one reason to be hidden: I2 is void, while I3 and P2 belong to
  // another subscriber.
  const billing = {
    ...data.billing,
    invoices: [record('I1', TENANT), record('I2', TENANT, 'void'), record('I3', 'Tother1')],
    payments: [record('P1', TENANT), record('P2', 'Tother1')],
  };
  await operator.call('PUT /api/platform', { data: { ...data, billing } as unknown as PlatformStore, version });
  const admin = await server.as('admin');
  // `toMatchObject` also compares the lengths of lists, so one invoice or payment too many fails
  // the test. The empty `by` shows that the operator's user name is left out.
  expect(await admin.call('GET /api/billing/mine')).toMatchObject({
    invoices: [{ id: 'I1', by: '' }],
    payments: [{ id: 'P1' }],
    seller: { country: 'SA' },
    buyer: { code: 'SUB-0001' },
  });
  expect((await admin.call('GET /api/platform')).data.billing).toBeUndefined();
  // The salesperson lacks the right `setup.manage`; the operator is refused because the endpoint
  // is for subscribers' users only.
  expect((await (await server.as('sales')).ask('GET', '/api/billing/mine')).status).toBe(403);
  expect((await operator.ask('GET', '/api/billing/mine')).status).toBe(403);
});

test('nobody sees a receipt without its invoice, also while both are being stored', async () => {
  const counts: unknown[] = [];
  for (let n = 0; n < 20; n++) {
    const { data, version } = await operator.call('GET /api/platform');
    const added = { id: `N${n}`, tid: TENANT, status: 'issued', by: 'operator' };
    const { invoices = [], payments = [] } = data.billing ?? {};
    const billing = { ...data.billing, invoices: [...invoices, added], payments: [...payments, added] };
    const upload = operator.call('PUT /api/platform', { data: { ...data, billing } as unknown as PlatformStore, version });
    // These reads are started without waiting for the upload, so they can fall before, during or
    // after it.
    const reading = Array.from({ length: 10 }, async () => (await operator.call('GET /api/platform')).data.billing);
    // Each round adds one invoice and one payment, so the difference must stay the same. With 3
    // and 2 it is 1, and with 4 and 3 it is 1 again; a half-stored upload would show 2 or 0.
    for (const seen of await Promise.all(reading)) counts.push((seen?.invoices.length ?? 0) - (seen?.payments.length ?? 0));
    // The next round must read the version that this upload produces, or its own upload would be
    // out of date.
    await upload;
  }
  expect(new Set(counts).size).toBe(1);
});
