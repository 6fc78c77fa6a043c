/*
 * Starts one demo server, signs in callers of different standing and checks over its API which
 * calls each of them may make and what the replies give away. The server, the sessions and the
 * `store` object are shared by all the tests, and nothing is reset in between. The order therefore
 * matters: the setup creates a second subscriber and a file, the table then creates the company
 * `Cnew0001`, and the last test relies on that company.
 */
import { expect, test } from 'vitest';
import type { Endpoints } from '../../src/cloud/contract.ts';
import { COMPANY, newTenant, TENANT } from '../testing/seed.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();
const [operator, admin, sales] = [await server.as('operator'), await server.as('admin'), await server.as('sales')];
const other = newTenant('Tother1', 'Cother1', { ar: 'أخرى', en: 'Other' }, 'stranger');
// The second subscriber has to exist before its administrator can sign in for the first time
// below.
await operator.call('POST /api/owner/tenants', other);
/**
 * Both begin as visitors without a session. Only `stranger` signs in; `nobody` stays signed out,
 * which gives the 401 column of the table.
 */
const [stranger, nobody] = [server.visitor(), server.visitor()];
await stranger.firstSignIn(other.admin);
/**
 * Read once here, before the table runs; the last test edits this same object and writes it back.
 */
const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
/**
 * The user whose password and second factor the table tries to reset. With fewer than two users
 * the id would be empty and those paths would lead nowhere useful.
 */
const USER = store.users[1]?.id ?? '';
const page = new TextEncoder().encode('<script>');
// The admin uploads this file, not `sales`, so the later refusals to replace or delete it concern
// somebody else's upload. The HTML type and the script tag make it a page that a browser could
// run.
await admin.ask('PUT', `/api/files/Afile01?company=${COMPANY}`, page, { 'Content-Type': 'text/html' });

/**
 * Who may call what: 200 answers, 422 says that the call was allowed and only its content was refused, 403
 * and 401 that it was not. The ids name the subscriber of `admin` and `sales`; `stranger` administers another.
 */
// biome-ignore format: a table
const TABLE: [endpoint: keyof Endpoints, id: string, body: unknown, nobody: number, stranger: number, sales: number, admin: number, operator: number][] = [
  ['GET /api/bootstrap', '', undefined, 401, 200, 200, 200, 200],
  ['GET /api/versions', '', undefined, 401, 200, 200, 200, 200],
  ['GET /api/platform', '', undefined, 401, 200, 200, 200, 200],
  ['PUT /api/platform', '', {}, 401, 403, 403, 403, 422],
  ['GET /api/tenants/:id/store', TENANT, undefined, 401, 403, 200, 200, 200],
  ['PUT /api/tenants/:id/store', TENANT, { users: [], roles: [], approvalRules: [] }, 401, 403, 200, 422, 422],
  ['GET /api/companies/:id', COMPANY, undefined, 401, 403, 200, 200, 200],
  ['GET /api/companies/:id', `${COMPANY}?since=1e400`, undefined, 401, 403, 200, 200, 200],
  ['PUT /api/companies/:id', COMPANY, { version: 1, patch: { ops: [], keys: [], audit: [], seq: {} }, expectHash: '' }, 401, 403, 200, 200, 200],
  ['PUT /api/companies/:id', 'Cnew0001', { version: 0, tenant: TENANT, data: newTenant('', '', { ar: 'ج', en: '' }, 'x').company }, 401, 403, 403, 200, 409],
  ['GET /api/auth/mfa', '', undefined, 401, 200, 200, 200, 200],
  ['POST /api/auth/password', '', { current: 'x', next: 'x' }, 401, 422, 422, 422, 422],
  ['POST /api/auth/mfa/enable', '', { code: '1' }, 401, 422, 422, 422, 422],
  ['POST /api/auth/mfa/disable', '', { password: 'x' }, 401, 422, 422, 422, 422],
  ['POST /api/auth/security', '', { email: 'x', password: 'x' }, 401, 422, 422, 422, 403],
  ['POST /api/tenant/mfa-policy', '', { on: false }, 401, 200, 403, 200, 403],
  ['POST /api/users', '', { ar: 'x', en: '', username: 'x', email: 'x', role: 'sales', active: true, password: 'x', tenant: TENANT }, 401, 403, 403, 422, 422],
  ['POST /api/users/:id/password', USER, { password: 'x' }, 401, 403, 403, 422, 422],
  ['POST /api/users/:id/mfa-reset', USER, {}, 401, 403, 403, 200, 200],
  ['PUT /api/files/:id', `Afile02?company=${COMPANY}`, {}, 401, 403, 200, 200, 200],
  ['PUT /api/files/:id', 'Afile01?company=Cother1', {}, 401, 403, 403, 403, 403],
  // No document names the file.
  ['GET /api/files/:id', 'Afile01', undefined, 401, 403, 403, 200, 200],
  ['DELETE /api/files/:id', 'Afile02', undefined, 401, 403, 200, 200, 200],
  ['GET /api/ai/status', '', undefined, 401, 403, 403, 403, 403],
  ['GET /api/ai/status', `?company=${COMPANY}`, undefined, 401, 403, 200, 200, 200],
  ['GET /api/devkeys', `?company=${COMPANY}`, undefined, 401, 403, 403, 200, 200],
  ['POST /api/devkeys', '', { company: COMPANY, name: 'x', scope: 'read', password: 'tarqel2026' }, 401, 403, 403, 200, 200],
  // The company that is checked is the one in the body.
  ['POST /api/devkeys', '?company=Cother1', { company: COMPANY, name: 'x', scope: 'read', password: 'tarqel2026' }, 401, 403, 403, 200, 200],
  ['POST /api/pay/status', '', { company: COMPANY, ids: [] }, 401, 403, 422, 422, 422],
  ['POST /api/owner/tenants', '', {}, 401, 403, 403, 403, 422],
  ['GET /api/owner/tenants/:id/full', TENANT, undefined, 401, 403, 403, 403, 200],
  ['DELETE /api/owner/tenants/:id', 'Tnobody', undefined, 401, 403, 403, 403, 403],
  ['GET /api/owner/errors', '', undefined, 401, 403, 403, 403, 200],
  ['POST /api/client-error', '', { msg: 'x', stack: '', url: '', ver: '' }, 200, 200, 200, 200, 200],
];

// Each row is spread into arguments: the first two fill the `%s` places in the test name, and the
// rest parameter gathers the five statuses in column order.
test.each(TABLE)('%s %s', async (endpoint, id, body, ...expected) => {
  const [method, path] = endpoint.split(' ') as [string, string];
  const seen: number[] = [];
  // The calls run one after another in column order, because an earlier caller can change what a
  // later one meets. For `Cnew0001` the admin's version 0 creates the company (200), so the same
  // version 0 from the operator conflicts (409). An id without a `:id` place is appended, which is
  // how `?company=…` reaches `/api/ai/status`.
  for (const one of [nobody, stranger, sales, admin, operator])
    seen.push((await one.ask(method, path.includes(':id') ? path.replace(':id', id) : path + id, body)).status);
  // Comparing all five at once makes a failure show the whole row, not just the first wrong
  // caller.
  expect(seen).toEqual(expected);
});

test('nobody is told what belongs to others, whatever the reply', async () => {
  const boot = JSON.stringify(await stranger.call('GET /api/bootstrap'));
  expect(boot).not.toMatch(/Tdemo01|Cdemo01|Oasis|operator/);
  // The quote before `hash` and `salt` ties them to the start of a JSON key or string, so a longer
  // word that merely contains them does not fail the test.
  expect(boot).not.toMatch(/password|recovery|"(hash|salt)/);
  expect(await sales.call('GET /api/versions')).toMatchObject({
    stores: { [TENANT]: expect.any(Number) },
    companies: { [COMPANY]: expect.any(Number) },
  });
  // A company that does not exist and one that belongs to others must give the same status and the
  // same body; any difference would tell `stranger` which ids are in use.
  const absent = await stranger.ask('GET', '/api/companies/Cnobody');
  const foreign = await stranger.ask('GET', `/api/companies/${COMPANY}`);
  expect([foreign.status, await foreign.text()]).toEqual([absent.status, await absent.text()]);
});

test('a change needs the header that other sites cannot send', async () => {
  // The empty value overrides the header for this one call. The refusal also matters for what
  // follows, since the admin's session is used again by the later tests.
  expect((await admin.ask('POST', '/api/auth/logout', {}, { 'X-Tarqel': '' })).status).toBe(403);
  // Reading changes nothing, so a GET passes without the header.
  expect((await admin.ask('GET', '/api/versions', undefined, { 'X-Tarqel': '' })).status).toBe(200);
});

test('an uploaded page is handed out as a file and never runs here', async () => {
  const { headers, status } = await admin.ask('GET', '/api/files/Afile01');
  // `attachment` makes the browser save the page instead of showing it, and `nosniff` keeps it
  // from guessing another type. The upload gave no name, and the reply calls it `file`.
  expect([status, headers.get('Content-Disposition'), headers.get('X-Content-Type-Options')]).toEqual([
    200,
    "attachment; filename*=UTF-8''file",
    'nosniff',
  ]);
  // A second barrier should the page be opened after all: `sandbox` without any allowances blocks
  // scripts, and no other page may frame it.
  expect(headers.get('Content-Security-Policy')).toBe("default-src 'none'; frame-ancestors 'none'; sandbox");
  // One byte more than 15 MiB, that is 15,728,641 bytes.
  const large = await sales.ask('PUT', `/api/files/Afile03?company=${COMPANY}`, new Uint8Array(15 * 2 ** 20 + 1));
  expect(large.status).toBe(413);
  // What somebody has uploaded stays as it is for others.
  for (const method of ['PUT', 'DELETE'])
    expect((await sales.ask(method, `/api/files/Afile01?company=${COMPANY}`, page)).status).toBe(403);
});

test('a user limited to some companies opens those alone', async () => {
  // `Cnew0001` exists because the admin's row in the table created it, so this test depends on the
  // table having run first.
  for (const one of store.users) if (one.role === 'sales') one.companies = ['Cnew0001'];
  await admin.call('PUT /api/tenants/:id/store', store, TENANT);
  // The same call gave `sales` 200 in the table. The session is still the old one, so the new
  // limit applies without another sign-in.
  expect((await sales.ask('GET', `/api/companies/${COMPANY}`)).status).toBe(403);
  expect(Object.keys((await sales.call('GET /api/bootstrap')).companies)).toEqual(['Cnew0001']);
  expect((await sales.ask('GET', '/api/files/Afile01')).status).toBe(403);
});
