/*
 * Runs uploads, the programming interface and the employee portal against one demo server whose
 * company has a member of 13 million characters. `beforeAll` creates the employee, the customer,
 * the portal account and the key that the tests use, then adds the large member and restarts the
 * server. The tests share these books.
 */
import { beforeAll, expect, test } from 'vitest';
import { cclone } from '../src/cloud/merging/hash.rules.ts';
import type { User } from '../src/kernel/state.ts';
import { Page } from './testing/page.ts';
import { COMPANY } from './testing/seed.ts';
import { demo, execute, told } from './testing/testing.ts';

/** Requests that need large books, which another process reads. They get the answers that they would get anywhere. */

const LENGTH = 13e6;
/**
 * One server for the whole file, so what one test stores is there for the next.
 */
const server = await demo();
const admin = await server.as('admin');
const user = { id: 'admin', username: 'admin' } as User;
const employee = { username: 'emp.e1', password: 'mine2026' };
/**
 * Filled in `beforeAll`, as the server makes it up; the tests read it when they run.
 */
let key = '';

// The order matters: the employee must be stored before an account can name e1, and the requests
// that prepare the data come before the books grow.
beforeAll(async () => {
  const page = await new Page(admin, user).load();
  page.books.employees.push({ id: 'e1', code: 'e1', ar: 'سالم', en: 'Salem', hire: '2024-01-01', basic: 5000 });
  page.books.contacts.push({ id: 'k1', kind: 'customer', code: 'C-001', ar: 'عميل', en: 'Customer' });
  await page.send();
  const account = {
    emp: 'e1',
    company: COMPANY,
    username: employee.username,
    email: '',
    password: 'Welcome2026',
    name: 'e1',
    nameEn: '',
  };
  await admin.call('POST /api/ess/accounts', account);
  // The first sign-in replaces the password of the account with the one in `employee`, which the
  // portal test then uses.
  await server.visitor().firstSignIn({ ...employee, password: account.password }, employee.password);
  key = (await admin.call('POST /api/devkeys', { company: COMPANY, name: 'x', scope: 'write', password: 'tarqel2026' })).key;
  // The text is longer than the 10 million characters that size.ts allows, so it is written
  // straight to the storage. The version is raised first, and the new row takes the raised version
  // from the company.
  await execute(
    server.storage,
    `UPDATE company SET version = version + 1 WHERE id = '${COMPANY}';
     INSERT INTO record (company, member, key, place, version, text)
     SELECT id, 'tsAlloc', '', -256, version, '{"x":"${'x'.repeat(LENGTH)}"}' FROM company WHERE id = '${COMPANY}'`,
  );
  // The row was written past the server, so a restart makes it start from what is stored.
  await server.restart();
}, 60_000);

test('users open them, and each upload is stored once', async () => {
  const boot = await admin.call('GET /api/bootstrap');
  // The bootstrap leaves out the books of this company and gives a stub; `load` still has to come
  // back with the whole text.
  expect(boot.companies[COMPANY]).toEqual({ _stub: true });
  const page = await new Page(admin, user).load();
  expect(page.books.tsAlloc).toEqual({ x: 'x'.repeat(LENGTH) });
  const { version } = page;
  // A second page with the same base and version as the first. Its books are a clone, so that
  // pushing a contact on one page does not change the other.
  const other = Object.assign(new Page(admin, user), { base: page.base, books: cclone(page.base), version });
  const customer = (id: string) => ({ id, kind: 'customer', code: id, ar: 'عميل', en: id }) as const;
  page.books.contacts.push(customer('k2'));
  expect(await page.send()).toEqual([200]);
  // The answer has the whole books, as another page has changed them.
  other.books.contacts.push(customer('k3'));
  // This upload starts from the version before k2 was stored, so the server has to merge it.
  expect(await other.send()).toEqual([200]);
  // Without an id, an upload must not be sent twice.
  other.books.contacts.push(customer('k4'));
  // Takes the id out of the upload and sends the rest.
  const { upload: _id, ...upload } = other.upload();
  // A single status means that one request was made, with no second try.
  expect(await other.send(upload)).toEqual([200]);
  // k2 has arrived from the first page, and k4 is there once.
  expect(other.books.contacts.map(({ id }) => id)).toEqual(['k1', 'k2', 'k3', 'k4']);
  // Three uploads, for k2, k3 and k4, raise the version by exactly 3.
  expect(other.version).toBe(version + 3);
});

test('other programs read them and create each invoice once', async () => {
  const ask = async (path: string, body?: object): Promise<Response> =>
    server.request(`/api/v1/${path}`, {
      headers: { Authorization: `Bearer ${key}` },
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    });
  const invoice = { customer: 'C-001', ext: 'ORDER-1', lines: [{ desc: 'Product', qty: 2, price: 100 }] };
  // The refused invoice has the same `ext` as the next one. That one gets 201, which shows that a
  // refusal does not use up ORDER-1.
  expect(await told(ask('invoices', { ...invoice, customer: 'C-009' }))).toEqual([422, 'Customer not found: C-009']);
  expect((await ask('invoices', invoice)).status).toBe(201);
  expect(await told(ask('invoices', invoice))).toEqual([409, 'There is already an invoice for ORDER-1']);
  // Of the three attempts, one invoice is stored.
  expect((await (await ask('invoices')).json()).data).toHaveLength(1);
});

test('employees sign in to the portal and send requests', async () => {
  const salem = server.visitor();
  const { boot } = (await salem.signIn(employee)) as { boot: { ess: object } };
  expect(boot.ess).toMatchObject({ emp: { id: 'e1' } });
  await salem.call('POST /api/ess/act', { act: 'req', p: { type: 'other', subject: 'x' } });
  // Reads the view again with a new request, so the list shows what was stored and not just the
  // answer to the action.
  expect((await salem.call('GET /api/ess')).view.reqs).toHaveLength(1);
});
