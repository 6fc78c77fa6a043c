import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { keep } from '../../src/kernel/atomic.ts';
import { S, type User } from '../../src/kernel/state.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import { postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { sale } from '../../src/ledger/lookups.ts';
import type { CustomerStatement } from '../../src/trading/collecting/customer-statement.rules.ts';
import { notYours } from '../refusals.ts';
import { COMPANY } from '../testing/seed.ts';
import { startGateway } from '../testing/stand-in-gateway.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo, execute, textOfStorage, told } from '../testing/testing.ts';

const gateway = await startGateway({ pages: 'https://pay.example' });
afterAll(() => gateway.close());
const server = await demo({ gateway: gateway.url, url: 'https://books.example/' });
const admin = await server.as('admin');
const company = COMPANY;

const paymentLink = { provider: 'moyasar', amount: 115, at: '', by: 'admin' } as const;

let page: SyncedPage;
/** An issued invoice of 115 riyals. */
function invoice(ct: string, date: string, due = date): string {
  const lines = [{ desc: 'Work', qty: 1, price: 100, tax: 'S', acc: '4101' }];
  return issueSale(saveSale({ kind: 'inv', ct, date, due, lines }).id).id;
}

beforeAll(async () => {
  page = await new SyncedPage(admin, { id: 'admin', username: 'admin' } as User).load();
  page.work(() => {
    for (const id of ['cust', 'other']) S.contacts.push({ id, kind: 'customer', code: id, ar: `عميل ${id}`, en: id });
    S.contacts.push({ id: 'shop', kind: 'supplier', code: 'shop', ar: 'مورد', en: 'Supplier' });
    S.contacts.push({ id: 'till', kind: 'customer', code: 'till', ar: 'نقدي', en: 'Cash', walkin: true });
  });
  await page.exchange();
  await admin.call('PUT /api/pay/config', {
    company,
    key: 'sk_test_0123456789abcdef',
    password: server.signIn('admin').password,
  });
});

async function link(contact = 'cust', renew = false): Promise<string> {
  const { url } = await admin.call('POST /api/portal', { company, contact, renew });
  const [address, token = ''] = url.split('#');
  expect([address, token.length]).toEqual(['https://books.example/site/portal/', 43]);
  return token;
}
const open = async (token: string): Promise<Response> => server.request(`/api/portal/${token}`, { headers: { 'X-Tarqel': '1' } });
const statement = async (token: string): Promise<CustomerStatement> => (await open(token)).json();

test('a customer sees the own balance, what is overdue, and where each invoice can be paid', async () => {
  const payable = page.work(() => {
    invoice('other', '2026-01-01');
    const alloc = [{ doc: invoice('cust', '2026-01-05'), amt: 115 }];
    postVoucher({ kind: 'rcpt', date: '2026-01-06', method: '1101', amount: 115, ct: 'cust', alloc });
    invoice('cust', '2026-01-07', '2026-02-07');
    return invoice('cust', '2026-01-08', '2199-01-01');
  });
  await page.exchange();
  const { id, url } = await admin.call('POST /api/pay/link', { company, sale: payable, amount: 115 });
  expect(url).toMatch('https://pay.example/');

  const token = await link();
  const seen = await statement(token);
  expect(seen).toMatchObject({ balance: 230, overdue: 115, decimals: 2, currency: 'SAR', customer: { name_en: 'cust' } });
  const open = [
    ['2026-02-07', 115, undefined],
    ['2199-01-01', 115, url],
  ];
  expect(seen.open.map(({ due, balance, pay }) => [due, balance, pay])).toEqual(open);
  expect(seen.paid.map(({ date, total }) => [date, total])).toEqual([['2026-01-05', 115]]);

  const payAddresses = async () => (await statement(token)).open.map(({ pay }) => pay);
  const setStatus = async (status: string): Promise<void> => {
    page.work(() => {
      const invoice = sale(payable);
      if (invoice) keep(invoice).pay = { ...paymentLink, id, url, amount: 115, status };
    });
    await page.exchange();
  };
  await setStatus('paid');
  expect(await payAddresses()).toEqual([undefined, undefined]);
  await setStatus('initiated');
  expect(await payAddresses()).toEqual([undefined, url]);
  // The link still asks for the whole amount.
  page.work(() => {
    const alloc = [{ doc: payable, amt: 15 }];
    postVoucher({ kind: 'rcpt', date: '2026-01-09', method: '1101', amount: 15, ct: 'cust', alloc });
  });
  await page.exchange();
  expect(await payAddresses()).toEqual([undefined, undefined]);
});

test('a link stays until it is renewed, which ends it at once', async () => {
  const [first, second] = await Promise.all([link('other'), link('other')]);
  expect(second).toBe(first);
  expect((await statement(first)).customer.name_en).toBe('other');

  const renewed = await link('other', true);
  expect(await told(open(first))).toEqual([404, expect.stringContaining('no longer valid')]);
  expect((await statement(renewed)).balance).toBe(115);
  page.work(() => postVoucher({ kind: 'rcpt', date: '2026-01-06', method: '1101', amount: 100, ct: 'other' }));
  await page.exchange();
  const { balance, credit, open: unpaid } = await statement(renewed);
  expect([balance, credit, unpaid.map((invoice) => invoice.balance)]).toEqual([15, 100, [15]]);
  expect(await link('other')).toBe(renewed);
  expect(await textOfStorage(server.storage)).not.toContain(renewed);
});

test('only customers get links, from people with the right', async () => {
  const ask = (contact: string, somebody = admin) =>
    told(Promise.resolve(somebody.ask('POST', '/api/portal', { company, contact, renew: false })));
  for (const contact of ['shop', 'till', 'nobody']) expect(await ask(contact)).toEqual([422, 'Customer not found']);
  expect(await ask('cust', await server.as('store'))).toEqual([403, notYours().en]);
});

test('the error log leaves out the token', async () => {
  const token = await link();
  await execute(server.storage, 'ALTER TABLE pay_link RENAME TO gone');
  const log = vi.spyOn(console, 'error').mockReturnValue();
  expect((await open(token)).status).toBe(500);
  await execute(server.storage, 'ALTER TABLE gone RENAME TO pay_link');
  expect(log.mock.calls.map(([path]) => path)).toEqual(['GET /api/portal/…']);
  const operator = await server.as('operator');
  const [error] = await operator.call('GET /api/owner/errors');
  expect(error).toMatchObject({ path: 'GET /api/portal/…' });
  expect(JSON.stringify([error, log.mock.calls])).not.toContain(token);
});
