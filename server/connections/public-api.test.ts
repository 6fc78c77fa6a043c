/*
 * Exercises the public interface under /api/v1 and the management of its keys on a demo server.
 * Staff make keys through the signed-in endpoints, ask sends requests with such a key, and a
 * synced page plays the part of a colleague working in the same books. The tests build on each
 * other: the read and write keys from the setup serve throughout, and the invoices stay in the
 * books from one test to the next.
 */
import { execFile, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { promisify } from 'node:util';
import { serve } from '@hono/node-server';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { User } from '../../src/kernel/state.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import { COMPANY, TENANT } from '../testing/seed.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo, textOfStorage, told } from '../testing/testing.ts';

const server = await demo();
const admin = await server.as('admin');
const company = COMPANY;
const line = { desc: 'Product A', qty: 2, price: 100, tax: 'S' };
const order = { customer: 'C-001', ext: 'ORDER-1', date: '2026-11-07', lines: [line] };

let page: SyncedPage;
const keys = { read: '', write: '' };
beforeAll(async () => {
  page = await new SyncedPage(admin, { id: 'admin', username: 'admin' } as User).load();
  page.work(() => {
    // The 30 days of terms set the due date of invoices from outside: 2026-11-07 becomes
    // 2026-12-07.
    page.books.contacts.push({ id: 'cust', kind: 'customer', code: 'C-001', ar: 'عميل', en: 'Customer', terms: 30 });
    page.books.items.push({ id: 'i1', code: 'IT-1', ar: 'صنف', en: 'Item', type: 'service', price: 50, tax: 'Z' });
  });
  // The server must know the customer and the item before requests can name them by code.
  await page.exchange();
  // The keys are made one after the other, which fixes their order in the list checked below. The
  // spaces around the name are there to be trimmed.
  for (const scope of ['read', 'write'] as const)
    keys[scope] = (await admin.call('POST /api/devkeys', { company, name: ` ${scope} `, scope, password: 'tarqel2026' })).key;
});

/**
 * With a body this is a POST, without one a GET. An empty key tests a request that has no usable
 * key.
 */
const ask = async (key: string, path: string, body?: object): Promise<Response> =>
  server.request(`/api/v1/${path}`, {
    headers: { Authorization: `Bearer ${key}` },
    ...(body && { method: 'POST', body: JSON.stringify(body) }),
  });

test('a key opens one company until it is revoked, and is stored as a hash', async () => {
  expect(await told(ask('', 'company'))).toEqual([401, expect.stringContaining('API key')]);
  expect(await (await ask(keys.read, 'company')).json()).toMatchObject({ id: company, currency: 'SAR' });
  expect(await textOfStorage(server.storage)).not.toContain(keys.read);

  // Made without a name, it is listed as API.
  const lost = await admin.call('POST /api/devkeys', { company, name: '', scope: 'write', password: 'tarqel2026' });
  const list = async () => (await (await admin.ask('GET', `/api/devkeys?company=${company}`)).json()).keys;
  // The read key has been used above, so it has a time of last use. The write key must not be used
  // before this check, which expects an empty one.
  expect(await list()).toMatchObject([
    { name: 'read', scopes: 'read', prefix: keys.read.slice(0, 10), last_used: expect.stringMatching(/^\d{4}-/), active: true },
    { name: 'write', scopes: 'write', last_used: '' },
    { name: 'API', active: true },
  ]);
  await admin.call('DELETE /api/devkeys/:id', undefined, (await list())[2].id);
  expect(await told(ask(lost.key, 'company'))).toEqual([401, expect.anything()]);
  // A revoked key stays in the list as inactive, although requests with it now get 401.
  expect((await list())[2]).toMatchObject({ name: 'API', active: false });
});

test('the keys of a user who leaves are listed and ended, and the trail tells who made and ended them', async () => {
  const cfo = await server.as('cfo');
  const { key } = await cfo.call('POST /api/devkeys', { company, name: 'Shop', scope: 'read', password: 'tarqel2026' });
  const { keys: all } = await (await admin.ask('GET', `/api/devkeys?company=${company}`)).json();
  expect(all.at(-1)).toMatchObject({ name: 'Shop', by: { en: 'Finance manager' } });

  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  const { id = '' } = store.users.find(({ username }) => username === 'cfo') ?? {};
  // The finance manager may make a key, but this endpoint refuses them even for their own account.
  expect((await cfo.ask('DELETE', `/api/users/${id}/keys`)).status).toBe(403);
  // The administrator sees the name and the first ten characters, enough to recognise a key but
  // not to use it.
  expect(await admin.call('GET /api/users/:id/keys', undefined, id)).toEqual({ names: [`Shop · ${key.slice(0, 10)}…`] });
  await admin.call('DELETE /api/users/:id/keys', undefined, id);
  expect((await ask(key, 'company')).status).toBe(401);

  const { data } = await admin.call('GET /api/companies/:id', undefined, company);
  // These have to be the two newest entries, so nothing else that is noted in the trail may happen
  // between making the key and ending it.
  expect(data?.audit.slice(-2)).toMatchObject([
    { user: 'cfo', act: 'create', what: 'API key', ref: key.slice(0, 10) },
    { user: 'admin', act: 'cancel', what: 'API keys', ref: 'cfo' },
  ]);
});

test('making and revoking keys takes the right to change the settings', async () => {
  const viewer = await server.as('auditor');
  // This is the read key, which later tests still use. If the auditor could revoke it, they would
  // fail as well.
  const [{ id }] = (await (await admin.ask('GET', `/api/devkeys?company=${company}`)).json()).keys;
  expect(await told(viewer.ask('POST', '/api/devkeys', { company, name: 'x', scope: 'read', password: 'tarqel2026' }))).toEqual([
    403,
    expect.anything(),
  ]);
  expect(await told(viewer.ask('DELETE', `/api/devkeys/${id}`))).toEqual([403, expect.anything()]);
});

test('an invoice from outside is a draft, once for each order', async () => {
  expect(await told(ask(keys.read, 'invoices', order))).toEqual([403, expect.anything()]);
  // The second line gives only a code and a quantity, so price and tax come from the item.
  const made = await ask(keys.write, 'invoices', { ...order, lines: [line, { item: 'IT-1', qty: 1 }] });
  expect(made.status).toBe(201);
  const invoice = await made.json();
  // Net is 2 × 100 + 1 × 50 = 250. Tax falls on the 200 of the first line alone, which gives 30,
  // and the total is 280.
  expect(invoice).toMatchObject({ status: 'draft', no: '', ext: 'ORDER-1', due: '2026-12-07', net: 250, vat: 30, total: 280 });

  // The first request repeats the order number of the invoice above, the second has a new one.
  // They run together, and the refusal of one doesn't hold up the other.
  const answers = await Promise.all([
    ask(keys.write, 'invoices', order),
    ask(keys.write, 'invoices', { ...order, ext: 'ORDER-2' }),
  ]);
  expect(answers.map(({ status }) => status)).toEqual([409, 201]);
  // The refusal carries the existing invoice, so the caller can find it without a search.
  expect(await answers[0].json()).toMatchObject({ code: 'duplicate', latest: { id: invoice.id } });

  // One that a file of the store has brought.
  const lines = [{ ...line, acc: '' }];
  // The server treats store:3 and ORDER-3 as the same order, although the texts differ. ORDER-4
  // has no such counterpart and is accepted.
  page.work(() => saveSale({ ct: 'cust', date: order.date, ext: 'store:3', lines }));
  await page.exchange();
  const asked = [
    ask(keys.write, 'invoices', { ...order, ext: 'ORDER-3' }),
    ask(keys.write, 'invoices', { ...order, ext: 'ORDER-4' }),
  ];
  expect((await Promise.all(asked)).map(({ status }) => status)).toEqual([409, 201]);

  // The first exchange brings the invoice made from outside into the page, where it can then be
  // issued. The second takes the issued invoice back to the server.
  await page.exchange();
  page.work(() => issueSale(invoice.id));
  await page.exchange();
  const issued = await (await ask(keys.read, 'invoices?status=issued')).json();
  // The other invoices are still drafts, so the filter leaves one. It received its number on
  // issue; as a draft it had none.
  expect(issued).toEqual({ data: [expect.objectContaining({ id: invoice.id, no: 'INV-00001', status: 'issued' })] });
});

test.each([
  ['an unknown customer', { ...order, customer: 'C-9' }, 'Customer not found: C-9'],
  ['an unknown tax code', { ...order, lines: [{ ...line, tax: 'X' }] }, 'The tax code on line 1 does not exist: X'],
  ['a tax code of purchases', { ...order, lines: [{ ...line, tax: 'RC' }] }, 'The tax code on line 1 is for purchases only'],
  ['a day that does not exist', { ...order, date: '2026-02-30' }, 'Not valid: date'],
  ['a misspelled field', { ...order, lines: [{ ...line, discount: 5 }] }, 'Not valid: lines.0.discount'],
  ['no lines', { ...order, lines: [] }, 'Not valid: lines'],
])('%s is refused with the reason', async (_what, sent, reason) => {
  // All cases share one order number. That works because a refused invoice isn't stored, so the
  // next case doesn't meet a duplicate.
  expect(await told(ask(keys.write, 'invoices', { ...sent, ext: 'WRONG' }))).toEqual([422, reason]);
});

test('long lists come in pages', async () => {
  page.work(() => {
    // Three more drafts make sure that a limit of 2 leaves something for a second page.
    for (const no of [1, 2, 3]) saveSale({ ct: 'cust', date: '2026-07-01', notes: `page ${no}`, lines: [{ ...line, acc: '' }] });
  });
  await page.exchange();
  const all = (await (await ask(keys.read, 'invoices')).json()).data;
  const first = await (await ask(keys.read, 'invoices?limit=2')).json();
  const rest = await (await ask(keys.read, `invoices?after=${first.next}`)).json();
  // Joined together, the pages must equal the whole list, so an invoice that is skipped, repeated
  // or out of order fails here.
  expect([...first.data, ...rest.data]).toEqual(all);
  expect(rest.next).toBeUndefined();
  // An unknown filter is refused. If it were ignored, a caller who misspells status would get
  // invoices of every status.
  expect(await told(ask(keys.read, 'invoices?state=issued'))).toEqual([422, 'There is no filter state']);
});

// Some small images of Linux have no curl.
test.skipIf(spawnSync('curl', ['--version']).status !== 0)('the examples in the documentation work as they stand', async () => {
  // Port 0 lets the system choose a free port, which is read back for the address below.
  const port = serve({ fetch: (request) => server.request(request), port: 0 });
  afterAll(() => port.close());
  const TARQEL = `http://localhost:${(port.address() as AddressInfo).port}`;
  const text = readFileSync(new URL('../../docs/api.md', import.meta.url), 'utf8');
  // The export lines are dropped because they would overwrite the address and the key that the
  // environment supplies.
  const examples = [...text.matchAll(/```sh\n(.*?)```/gs)].map(([, commands]) => commands?.replace(/^export .*\n/gm, '') ?? '');
  const answers: unknown[] = [];
  for (const commands of examples) {
    // Keeps curl from sending the local requests through a proxy set on the machine.
    const env = { ...process.env, TARQEL, KEY: keys.write, NO_PROXY: 'localhost' };
    // The server runs in this same process, so the shell has to run asynchronously. A blocking
    // call would stop the server from answering curl.
    const { stdout } = await promisify(execFile)('sh', ['-c', commands.replaceAll('curl ', 'curl -s ')], { env });
    answers.push(JSON.parse(stdout));
  }
  // The examples run in the order of the document, and the lengths must match too, so a new
  // example there needs an entry here.
  expect(answers).toMatchObject([
    { id: company },
    { data: expect.anything() },
    { ext: 'ORDER-1001', status: 'draft', total: 230 },
  ]);
});
