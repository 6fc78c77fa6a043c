/*
 * Tests webhooks from a change in the books to the request that arrives at a real HTTP receiver on
 * this machine. Changes are made in a `SyncedPage` and reach the server with `exchange`; the
 * receiver records each request, and the tests compare what arrived and what the server says about
 * the webhook. The first tests share one server, its webhook, the clock and the receiver's status,
 * so they must run in order: the first creates the webhook that the next three use or copy.
 */
import { createHmac } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { setClock } from '../../src/kernel/clock.ts';
import type { User } from '../../src/kernel/state.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import { postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { NO_KEY, TOO_MANY } from '../../src/platform/developers/developers.rules.ts';
import { createOutgoing, isPublicAddress } from '../base/outgoing-requests.ts';
import { COMPANY } from '../testing/seed.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo, execute, textOfStorage, told } from '../testing/testing.ts';

/** The system that is told of events. */
const received: { body: string; signature: unknown }[] = [];
/**
 * The receiver's answer. It carries over from test to test, since only `received` is cleared
 * between them.
 */
let status = 200;
const receiver = createServer(async (request, response) => {
  let body = '';
  for await (const chunk of request) body += chunk;
  received.push({ body, signature: request.headers['x-tarqel-signature'] });
  if (request.url === '/slow') await new Promise((resolve) => setTimeout(resolve, 50));
  // The `Location` matters for status 302: if the sender followed it, a second request would be
  // recorded.
  response.writeHead(status, { Location: '/elsewhere' }).end('ok');
});
// Port 0 lets the system choose a free port, so `url` can be built only after listening has begun.
await new Promise<void>((done) => receiver.listen(0, '127.0.0.1', done));
const url = `http://127.0.0.1:${(receiver.address() as AddressInfo).port}/hook`;

const company = COMPANY;
/**
 * The receiver uses plain HTTP on a loopback address, which the last test shows to be refused
 * without this option.
 */
const server = await demo({ webhooksAnywhere: true });
const admin = await server.as('admin');
let page: SyncedPage;

/**
 * The clock stands still unless a test moves it, so pauses of hours can be tested to the
 * millisecond.
 */
let now = Date.now();
beforeAll(async () => {
  setClock(() => now);
  page = await new SyncedPage(admin, { id: 'admin', username: 'admin' } as User).load();
});
afterAll(() => {
  receiver.close();
  setClock();
});
beforeEach(() => {
  received.length = 0;
});

const events = () => received.map(({ body }) => JSON.parse(body));
const hook = async () => (await (await admin.ask('GET', `/api/devkeys?company=${company}`)).json()).hooks[0];

/**
 * Leads to one `contact.created` event, already stored when the exchange is over.
 */
async function addCustomer(code: string): Promise<void> {
  page.work(() => page.books.contacts.push({ id: code, kind: 'customer', code, ar: code, en: '' }));
  await page.exchange();
}

test('every event that was chosen arrives once, in order and signed', async () => {
  const chosen = ['invoice.issued', 'receipt.posted', 'contact.created'];
  const { secret } = await admin.call('POST /api/webhooks', { company, url, events: chosen, password: 'tarqel2026' });
  await addCustomer('C-001');
  // The payment at the end isn't among the chosen events, so three requests are expected and not
  // four. The receipt of 115 covers the price of 100 with its tax.
  page.work(() => {
    const lines = [{ desc: 'Work', qty: 1, price: 100, tax: 'S', acc: '4101' }];
    const { id } = issueSale(saveSale({ ct: 'C-001', date: '2026-07-01', lines }).id);
    const receipt = { kind: 'rcpt', date: '2026-07-01', method: '1102', ct: 'C-001', amount: 115 } as const;
    postVoucher({ ...receipt, alloc: [{ doc: id, amt: 115 }] });
    postVoucher({ kind: 'pay', date: '2026-07-01', method: '1102', counterAcc: '5201', amount: 5 });
  });
  await page.exchange();
  await vi.waitFor(() => expect(received).toHaveLength(3));
  expect(events()).toMatchObject([
    { event: 'contact.created', company, data: { code: 'C-001' } },
    { event: 'invoice.issued', data: { no: 'INV-00001', customer: 'C-001', total: 115 } },
    { event: 'receipt.posted', data: { contact: 'C-001', documents: [{ no: 'INV-00001', amount: 115 }] } },
  ]);
  // The signature is checked over the body exactly as received; parsing and writing it again could
  // change the bytes.
  for (const { body, signature } of received) expect(signature).toBe(createHmac('sha256', secret).update(body).digest('hex'));
  expect(await textOfStorage(server.storage)).not.toContain(secret);
  // The status is stored after the receiver has answered, so it may come a little later than the
  // request.
  await vi.waitFor(async () => expect(await hook()).toMatchObject({ last_status: '200', active: true }));
});

test('a server without its old key keeps the events and sends them once it has the key again', async () => {
  const file = join(server.storage.data, 'secret.key');
  const key = readFileSync(file);
  writeFileSync(file, 'the key of another server');
  await server.restart();
  await addCustomer('C-010');
  await vi.waitFor(async () => expect(await hook()).toMatchObject({ last_status: NO_KEY, active: true }));
  expect(received).toEqual([]);
  writeFileSync(file, key);
  // Without its key, `sendNext` sets the next try 240 minutes ahead. Four hours are exactly that,
  // so the webhook is due after the restart.
  now += 4 * 60 * 60_000;
  await server.restart();
  await vi.waitFor(() => expect(events()).toMatchObject([{ event: 'contact.created', data: { code: 'C-010' } }]));
});

test('an event that is not taken is sent again, also after a restart, and after a day the webhook is switched off', async () => {
  status = 302;
  await addCustomer('C-002');
  await vi.waitFor(async () => expect(await hook()).toMatchObject({ last_status: '302' }));
  // Waits behind C-002, which has not been accepted, so the receiver still has one request.
  await addCustomer('C-003');
  status = 200;
  expect(received).toHaveLength(1);
  // The first failure sets a pause of one minute, the shortest one.
  now += 60_000;
  await server.restart();
  // C-002 appears twice: once refused with 302 and once accepted.
  await vi.waitFor(() => expect(events().map(({ data }) => data.code)).toEqual(['C-002', 'C-002', 'C-003']));

  status = 500;
  await addCustomer('C-004');
  await vi.waitFor(async () => expect(await hook()).toMatchObject({ last_status: '500', active: true }));
  // Equals `PATIENCE` of 1440 minutes since the first failure. The event is tried once more,
  // fails, and the webhook is switched off with its events deleted.
  now += 24 * 60 * 60_000;
  await server.restart();
  await vi.waitFor(async () => expect(await hook()).toMatchObject({ active: false }));
  const count = received.length;
  // No active webhook is left, so no event is stored and the restart has nothing to send.
  await addCustomer('C-005');
  await server.restart();
  expect(received).toHaveLength(count);
});

test('a subscriber with more slow webhooks than get events at once keeps none of others waiting', async () => {
  status = 200;
  // More than the 50 of `AT_ONCE`, so the slow webhooks alone could take every place.
  const ids = Array.from({ length: 60 }, (_, n) => `slow${n}`);
  // The copies leave out `active` and the failure fields, so they don't take over the switched-off
  // state of the webhook they come from.
  for (const id of [...ids, 'theirs'])
    await execute(
      server.storage,
      `INSERT INTO webhook (id, company, url, events, secret, created)
       SELECT '${id}', company, '${url.replace('hook', id === 'theirs' ? 'hook' : 'slow')}', events, secret, created FROM webhook LIMIT 1`,
    );
  const stored = [
    ...ids.flatMap((id) => [1, 2, 3, 4].map((n) => `('${id}', 1, ${n}, '"slow"')`)),
    `('theirs', 1, 1, '"theirs"')`,
  ];
  await execute(server.storage, `INSERT INTO webhook_event (webhook, version, n, body) VALUES ${stored.join()}`);
  // Rows written directly to the database don't wake the job, so the restart does.
  await server.restart();
  await vi.waitFor(() => expect(events()).toContain('theirs'), 10_000);
  // The slow webhooks have 240 events in all. Taking turns by `last_at` brings the other one
  // within the first 120 requests.
  expect(events().indexOf('theirs')).toBeLessThan(2 * ids.length);
});

test('when too many events wait, the webhook is switched off and they are deleted', async () => {
  // Events may take 0.01 of the space, here 10,000 characters. Forty events fit, but eighty don't.
  const small = await demo({ webhooksAnywhere: true, space: 1e6 });
  const owner = await small.as('admin');
  // Nothing is accepted, so the first forty events are still waiting when the next forty come.
  status = 500;
  await owner.call('POST /api/webhooks', { company, url, events: ['contact.created'], password: 'tarqel2026' });
  const work = await new SyncedPage(owner, { id: 'admin', username: 'admin' } as User).load();
  const add = async (from: number) => {
    const codes = Array.from({ length: 40 }, (_, n) => `C-${from + n}`);
    work.work(() =>
      work.books.contacts.push(...codes.map((code) => ({ id: code, kind: 'customer' as const, code, ar: code, en: '' }))),
    );
    await work.exchange();
    const { hooks } = await (await owner.ask('GET', `/api/devkeys?company=${company}`)).json();
    return hooks[0];
  };
  expect(await add(100)).toMatchObject({ active: true });
  expect(await add(200)).toMatchObject({ active: false, last_status: TOO_MANY });
  const { data } = await owner.call('GET /api/companies/:id', undefined, company);
  // Both batches of contacts are stored: giving up the events doesn't undo the change that caused
  // them.
  expect(data?.contacts).toHaveLength(80);
});

test('webhooks reach public addresses alone, whatever a name leads to when they are sent', async () => {
  const addresses = [
    '127.0.0.1',
    '10.1.2.3',
    '169.254.169.254',
    '::1',
    '::ffff:10.0.0.1',
    'fd00::1',
    '2002:a00:1::',
    '8.8.8.8',
    '2606:4700::1',
  ];
  expect(addresses.filter(isPublicAddress)).toEqual(['8.8.8.8', '2606:4700::1']);

  const strict = createOutgoing({ resolve: async () => [{ address: '127.0.0.1', family: 4 }] });
  const port = new URL(url).port;
  for (const refused of [
    'http://example.com/',
    'https://127.0.0.1/',
    'https://[::1]/',
    'https://2130706433/',
    'https://books.test/',
    'x',
  ])
    await expect(strict.check(refused), refused).rejects.toThrow();
  // `post` has to refuse by itself, because a name may lead elsewhere than when it was checked.
  // The port is the receiver's, so a request that got through would show up in `received`.
  for (const host of ['books.test', '127.0.0.1']) {
    await expect(strict.post(`http://${host}:${port}/`, {}, '{}')).rejects.toMatchObject({ code: 'PRIVATE' });
  }
  // A name that resolves to nothing passes the check, but `localhost` is refused even then.
  const offline = createOutgoing({ resolve: async () => [] });
  await offline.check('https://store.example/');
  await expect(offline.check('https://localhost/')).rejects.toThrow();
  expect(received).toEqual([]);
  // The events are checked before the password, so the empty password doesn't change the answer.
  expect(await told(admin.ask('POST', '/api/webhooks', { company, url, events: [], password: '' }))).toEqual([
    422,
    'Choose at least one event',
  ]);
});
