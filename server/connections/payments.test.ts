/*
 * Exercises the endpoints for payment links, their status and the gateway key on a demo server
 * that is joined to a test gateway. The helpers make an invoice in a synced page, exchange it with
 * the server and then ask for a link. The tests share the books, the page and the stored key, so
 * their order matters: the first needs a company without a key, and leaves behind the key that the
 * later ones use.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { S, type User } from '../../src/kernel/state.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import { postVoucher } from '../../src/ledger/documents/vouchers.ts';
import type { Sale } from '../../src/ledger/records.ts';
import type { PaymentLink } from '../../src/trading/collecting/payment-links.rules.ts';
import { notYours } from '../refusals.ts';
import { Page } from '../testing/page.ts';
import { COMPANY } from '../testing/seed.ts';
import { startGateway } from '../testing/stand-in-gateway.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo, textOfStorage, told } from '../testing/testing.ts';

const KEY = 'sk_test_0123456789abcdef';
/**
 * Must be running before the demo server starts, which takes its address.
 */
const gateway = await startGateway({ key: KEY });
afterAll(() => gateway.close());
const server = await demo({ gateway: gateway.url });
const admin = await server.as('admin');
const company = COMPANY;

let page: SyncedPage;
beforeAll(async () => {
  page = await new SyncedPage(admin, { id: 'admin', username: 'admin' } as User).load();
  page.work(() => S.contacts.push({ id: 'cust', kind: 'customer', code: 'C-001', ar: 'عميل', en: 'Customer' }));
});

/**
 * Returns the id of a new invoice over 100 plus tax, 115 in all, which is the default amount of
 * the link helpers. The exchange comes before the return because the link endpoint checks the
 * books on the server, not those of the page.
 */
async function invoice(status: Sale['status'] = 'issued'): Promise<string> {
  const lines = [{ desc: 'Work', qty: 1, price: 100, tax: 'S', acc: '4101' }];
  const { id } = page.work(() => {
    const draft = saveSale({ kind: 'inv', ct: 'cust', date: '2026-07-01', lines });
    return status === 'issued' ? issueSale(draft.id) : draft;
  });
  await page.exchange();
  return id;
}

const link = (sale: string, amount = 115) => admin.call('POST /api/pay/link', { company, sale, amount });
/**
 * Gives the status and the message of a refusal, where link gives the answer of a successful call.
 */
const askLink = (sale: string, amount = 115, somebody = admin) =>
  told(Promise.resolve(somebody.ask('POST', '/api/pay/link', { company, sale, amount })));

test('the key is checked by the gateway, and stored where nobody can read it', async () => {
  const sale = await invoice();
  expect(await askLink(sale)).toEqual([422, expect.stringContaining('not connected')]);
  const { password } = server.signIn('admin');
  for (const [wrong, reason] of [
    [undefined, 'Reload the page, then enter the key with your password'],
    ['wrong', 'Current password is incorrect'],
  ])
    expect(await told(admin.ask('PUT', '/api/pay/config', { company, key: KEY, password: wrong }))).toEqual([422, reason]);
  // Saving checks only the form of the key and the user's password, so a well-formed key of
  // another account is stored. The gateway turns it down when the first link is asked for.
  await admin.call('PUT /api/pay/config', { company, key: 'sk_live_of_another_shop', password });
  expect(await askLink(sale)).toEqual([422, expect.stringContaining('does not accept the secret key')]);

  // The mask keeps the first eight characters and the last four.
  const config = { configured: true, masked: 'sk_test_…cdef', test: true };
  expect(await admin.call('PUT /api/pay/config', { company, key: KEY, password })).toEqual(config);
  const read = await admin.ask('GET', `/api/pay/config?company=${company}`);
  expect(await read.json()).toEqual(config);
  expect(await textOfStorage(server.storage)).not.toContain(KEY);
});

test('an invoice has one link that can be paid, whoever asks and whatever the balance', async () => {
  const sale = await invoice();
  // Both requests run at once. The server lets one at a time work on an invoice, so the second
  // finds the link of the first instead of creating another.
  const [first, second] = await Promise.all([link(sale), link(sale)]);
  expect(first).toMatchObject({ amount: 115, status: 'initiated', url: expect.stringContaining(gateway.url) });
  // Asking for 50 still gives the link over 115: a link that can be paid is reused as long as it
  // isn't higher than the balance.
  expect([second, await link(sale, 50)]).toEqual([first, first]);

  // An expired link can't be paid any more, so the next request creates a new one with the amount
  // it asks for.
  gateway.settle(first.id, 'expired');
  const renewed = await link(sale, 50);
  expect([renewed.id === first.id, renewed.amount]).toEqual([false, 50]);
});

test('after a part payment, a link for the rest takes the place of the one that asks for more', async () => {
  const sale = await invoice();
  const first = await link(sale);
  // The receipt of 15 leaves a balance of 100, so the link over 115 now asks for too much.
  page.work(() =>
    postVoucher({ kind: 'rcpt', date: '2026-07-02', ct: 'cust', amount: 15, method: '1101', alloc: [{ doc: sale, amt: 15 }] }),
  );
  await page.exchange();
  expect(await askLink(sale)).toEqual([422, expect.stringContaining('balance of the invoice has changed')]);
  // The new amount is checked before the old link is cancelled, so a refused request leaves the
  // old link as it was.
  expect(gateway.invoices.get(first.id)?.status).toBe('initiated');
  const rest = await link(sale, 100);
  expect([rest.amount, await link(sale, 100)]).toEqual([100, rest]);
  expect(gateway.invoices.get(first.id)?.status).toBe('canceled');
});

test('an invoice takes no link but its own', async () => {
  const [sale, other] = [await invoice(), await invoice()];
  const { id, url, amount, at } = await link(sale);
  const paymentLink: PaymentLink = { provider: 'moyasar', id, url, amount, at, status: 'initiated', by: 'admin' };
  // Each call loads a page of its own, so a refused change isn't sent again with the next one.
  const send = async (to: string, more: Partial<PaymentLink> = {}): Promise<unknown> => {
    const page = await new Page(admin, { id: 'admin', username: 'admin' } as User).load();
    page.work(() => {
      for (const sale of S.sales) if (sale.id === to) sale.pay = { ...paymentLink, ...more };
    });
    return page.send();
  };
  const refused = [422, 'The payment link is not of this invoice. Create it again'];
  // The first link belongs to another invoice. The second has the right id but a different
  // address.
  expect([await send(other), await send(sale, { url: 'https://pay.example/mine' })]).toEqual([refused, refused]);
  // The server compares id, url and amount. A change of the status alone passes.
  expect([await send(sale), await send(sale, { status: 'paid' })]).toEqual([[200], [200]]);
  expect(await send(sale, { url: 'https://pay.example/mine' })).toEqual(refused);
});

test('the status tells what was paid, in Saudi time, and nothing of other links', async () => {
  const { id } = await link(await invoice());
  // Riyadh is three hours ahead of UTC, so 22:30 on the 14th becomes 01:30 on the 15th.
  gateway.settle(id, 'paid', '2026-07-14T22:30:00Z');
  // The second id is in no stored link of the company. It gets its own error, and the answer for
  // the first one still arrives.
  const { items } = await admin.call('POST /api/pay/status', { company, ids: [id, 'foreign'] });
  expect(items).toEqual([
    { id, status: 'paid', paid: 115, fee: 1.15, at: '2026-07-15T01:30:00', payment: `pay-${id}` },
    { id: 'foreign', error: 'Not found' },
  ]);
});

test('only issued invoices get links, up to their balance, from people with the right', async () => {
  const sale = await invoice();
  const store = await server.as('store');
  expect(await askLink(await invoice('draft'))).toEqual([422, 'Choose an issued invoice']);
  expect(await askLink(sale, 115.5)).toEqual([422, expect.stringContaining('balance of the invoice has changed')]);
  expect(await askLink(sale, 115, store)).toEqual([403, notYours().en]);
  // An empty key would remove the stored one, and needs no password, so the missing right has to
  // stop this call.
  expect(await told(Promise.resolve(store.ask('PUT', '/api/pay/config', { company, key: '' })))).toEqual([403, notYours().en]);
});
