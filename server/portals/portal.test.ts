/*
 * Runs the employee portal against one demo server, with employees as visitors and human resources
 * as a page that keeps a copy of the books and exchanges it. Employee e1 reports to e2, while e3
 * has no manager and is in nobody's team. The tests share the server's books and accounts and
 * depend on their order: the request that e1 sends early counts towards the daily limit later, and
 * the last tests end e2's employment and reset e3's account.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PortalRequest } from '../../src/hr/hc.rules.ts';
import type { PortalAccount, PortalReply } from '../../src/hr/portal/portal-calls.rules.ts';
import { approveHrRequest } from '../../src/hr/requests/requests.ts';
import { keep } from '../../src/kernel/atomic.ts';
import { setClock } from '../../src/kernel/clock.ts';
import type { User } from '../../src/kernel/state.ts';
import { COMPANY, newTenant, TENANT, type Visitor } from '../testing/seed.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo, told } from '../testing/testing.ts';

const server = await demo();

/** A working Wednesday, 9:00 in Riyadh. */
const MORNING = Date.parse('2026-07-15T06:00:00Z');
const TEMPORARY = 'Welcome2026';
const OWN = 'mine2026';

/**
 * Each call loads a new copy of the books, so two of these pages can differ until they exchange.
 */
const hrPage = async (): Promise<SyncedPage> =>
  new SyncedPage(await server.as('hr'), { id: 'hr', username: 'hr.officer' } as User).load();

const accountOf = (emp: string) => ({
  ...{ emp, company: COMPANY, username: `emp.${emp}`, email: '', password: TEMPORARY },
  ...{ name: emp, nameEn: emp },
});

/** An employee, signed in to the portal. */
async function employee(id: string, password = OWN): Promise<Visitor> {
  // Each call is a visitor of its own with a new session, so one employee can be signed in several
  // times.
  const somebody = server.visitor();
  await somebody.signIn({ username: `emp.${id}`, password });
  return somebody;
}

const ask = (somebody: Visitor, act: string, p: object): Promise<Response> => somebody.ask('POST', '/api/ess/act', { act, p });

async function request(somebody: Visitor, asked: PortalRequest): Promise<string> {
  // A reply without a request gives an empty id instead of an error here; the failure then shows
  // in the test that uses the id.
  const reply: PortalReply = await (await ask(somebody, 'req', asked)).json();
  return reply.req?.id ?? '';
}

beforeAll(async () => {
  // The clock stands still for the whole run, so all requests fall on one day and clocking in and
  // out both give 09:00.
  setClock(() => MORNING);
  const page = await hrPage();
  const person = (id: string, mgr = '') => ({ id, code: id, ar: id, en: id, hire: '2024-01-01', basic: 5000, mgr });
  page.work(() => page.books.employees.push(person('e1', 'e2'), person('e2'), person('e3')));
  // The employees must be in the stored books before the accounts are made, because the server
  // refuses an account for an employee it doesn't find.
  await page.exchange();
  for (const id of ['e1', 'e2', 'e3']) {
    await page.somebody.call('POST /api/ess/accounts', accountOf(id));
    // Replaces the temporary password, which would otherwise block everything in the portal, with
    // the one that employee() uses by default.
    await server.visitor().firstSignIn({ username: `emp.${id}`, password: TEMPORARY }, OWN);
  }
});
afterAll(() => setClock());

test("an employee's session begins with the own view alone, and opens nothing that users have", async () => {
  const salem = await employee('e1');
  const boot = await salem.call('GET /api/bootstrap');
  expect(boot).toMatchObject({ kind: 'emp', ess: { emp: { id: 'e1' }, team: [] } });
  expect(Object.keys(boot)).not.toContain('stores');
  const store = { roles: [], approvalRules: [], users: [] };
  // The path is part of the compared value, so that a failure names the route that was open.
  for (const [method, path, body] of [
    ['GET', '/api/versions'],
    ['GET', '/api/platform'],
    ['GET', `/api/companies/${COMPANY}`],
    ['PUT', `/api/companies/${COMPANY}`, {}],
    ['GET', `/api/tenants/${TENANT}/store`],
    ['PUT', `/api/tenants/${TENANT}/store`, store],
    ['GET', '/api/files/some'],
    ['POST', '/api/users', {}],
    ['POST', '/api/ess/accounts', accountOf('e9')],
    ['GET', '/api/owner/errors'],
  ] as const)
    expect([path, (await salem.ask(method, path, body)).status]).toEqual([path, 403]);
  // The reverse holds too: staff can't open the employee's own view.
  expect((await (await server.as('hr')).ask('GET', '/api/ess')).status).toBe(403);
});

test('employee and company come from the session, and only the own team is decided', async () => {
  const [salem, mona, ali] = await Promise.all([employee('e1'), employee('e2'), employee('e3')]);
  // The cast lets the test send emp and cid, which aren't fields of a request. The server's schema
  // drops them, and the request below belongs to e1, the employee of the session.
  const id = await request(salem, { type: 'other', subject: 'x', emp: 'e3', cid: 'other' } as PortalRequest);
  const view = async (somebody: Visitor) => (await somebody.call('GET /api/ess')).view;
  expect((await view(salem)).reqs).toMatchObject([{ id, emp: 'e1', status: 'mgr' }]);
  // Employee e3, whom the forged field named, has neither received the request nor sees it as a
  // manager.
  expect([(await view(ali)).reqs, (await view(ali)).teamReqs]).toEqual([[], []]);
  expect(await told(ask(ali, 'decide', { id, ok: true }))).toEqual([403, 'This request is not from your team']);
  expect(await told(ask(ali, 'cancel', { id }))).toEqual([403, "You cannot cancel another employee's request"]);
  expect(await told(ask(mona, 'decide', { id, ok: true }))).toEqual([200]);
  // The approval of e2 doesn't finish the request: it moves from the manager to human resources,
  // with the step recorded under the employee's id.
  expect((await view(salem)).reqs).toMatchObject([{ id, status: 'hr', steps: [{}, { act: 'mgr-ok', by: 'emp:e2' }] }]);
});

// Every plain JavaScript object inherits a property called constructor, so a lookup by that name
// finds something although no such type exists. An array such as ['annual'] turns into the text
// annual when used as a key. Both must be refused like any unknown value.
test.each<[string, object, number]>([
  ['req', { type: 'constructor' }, 422],
  ['req', { type: 'leave', lt: 'constructor', from: '2026-08-02', to: '2026-08-03' }, 422],
  ['req', { type: 'leave', lt: ['annual'] }, 422],
  ['req', { type: 'leave', lt: 'annual', from: "2026-08-02' OR 1=1", to: '2026-08-03' }, 422],
  ['constructor', { type: 'other' }, 422],
  ['decide', { id: 'e1', ok: 'yes' }, 422],
])('a forged %s with %o is refused', async (act, p, status) => {
  expect((await ask(await employee('e3'), act, p)).status).toBe(status);
  // Expects an empty list, so these cases must run before the test in which e3 sends a real
  // request.
  expect((await (await employee('e3')).call('GET /api/ess')).view.reqs).toEqual([]);
});

test('employees clock in while human resources fills the same month: nothing is lost', async () => {
  const page = await hrPage();
  const days = { '01': { st: 'P' as const } };
  page.work(() =>
    page.books.attendance.push(...['e1', 'e2'].map((emp) => ({ id: `2026-07|${emp}`, period: '2026-07', emp, days }))),
  );
  const [salem, mona] = await Promise.all([employee('e1'), employee('e2')]);
  // The calls start here without being awaited, so that they overlap with the page's upload below.
  const both = [salem, mona].map((somebody) => told(ask(somebody, 'punch', { kind: 'in' })));
  expect(await Promise.all([...both, page.exchange()])).toEqual([[200], [200], true]);
  await page.exchange();

  // The page works on, with a copy from before the next clock-out.
  expect(await told(ask(salem, 'punch', { kind: 'out' }))).toEqual([200]);
  page.work(() => {
    const month = page.books.attendance.find(({ emp }) => emp === 'e1');
    // The page's copy of the 15th has no clock-out yet. It adds overtime to that same day and a
    // new day 16, so the result is right only if the day is merged field by field.
    if (month) keep(month).days = { ...month.days, '15': { ...month.days['15'], ot: 2 }, '16': { st: 'H' } };
  });
  await page.exchange();
  await page.exchange();
  // A newly loaded page shows what the server has stored, not just what the first page has merged
  // for itself.
  const other = await hrPage();
  for (const { books } of [page, other])
    expect(Object.fromEntries(books.attendance.map(({ emp, days }) => [emp, days]))).toEqual({
      e1: { '01': { st: 'P' }, '15': { in: '09:00', out: '09:00', src: 'ess', ot: 2 }, '16': { st: 'H' } },
      e2: { '01': { st: 'P' }, '15': { in: '09:00', src: 'ess' } },
    });
  expect(page.lost).toEqual([]);
});

test('a request that its employee has just cancelled can no longer be approved', async () => {
  const ali = await employee('e3');
  const id = await request(ali, { type: 'leave', lt: 'annual', from: '2026-08-02', to: '2026-08-04' });
  // Loaded before the cancellation, so this copy still has the request open and the approval below
  // succeeds locally.
  const page = await hrPage();
  expect(await told(ask(ali, 'cancel', { id }))).toEqual([200]);
  page.work(() => approveHrRequest(id, ''));
  // The leave exists only in the page's copy so far.
  expect(page.books.leaves).toHaveLength(1);
  await page.exchange();
  await page.exchange();
  // The approval and the leave it made are one changeset. When the request conflicts, the leave
  // has to go with it, or an employee would have leave for a cancelled request.
  expect(page.books.leaves).toEqual([]);
  expect(page.books.hrReqs.find((asked) => asked.id === id)?.status).toBe('cancelled');
  // A conflict, not a refusal for another reason.
  expect(page.lost).toMatchObject([{ changeset: { records: [{ list: 'hrReqs' }, { list: 'leaves' }] } }]);
  expect(page.lost[0]?.reason).toBeUndefined();
});

test('an employee sends no more than twenty requests a day, and a manager who has left no longer sees the team', async () => {
  const [salem, mona] = await Promise.all([employee('e1'), employee('e2')]);
  const teamOf = async ({ team, teamReqs }: PortalReply['view']) => [team.length, teamReqs.length > 0];
  expect(await teamOf((await mona.call('GET /api/ess')).view)).toEqual([1, true]);
  const sent: number[] = [];
  // With the request from the earlier test, e1 reaches twenty after 19 of these 22, and the last
  // three are refused.
  for (let n = 0; n < 22; n++) sent.push((await ask(salem, 'req', { type: 'other', subject: 'x' })).status);
  // One is from another test.
  expect(sent.filter((status) => status === 200)).toHaveLength(19);
  expect(await told(ask(salem, 'req', { type: 'other', subject: 'x' }))).toEqual([
    422,
    'You have sent many requests today. Try again tomorrow',
  ]);

  const page = await hrPage();
  page.work(() => {
    // The end date is two weeks before the fixed clock of 15 July, so e2 counts as having left,
    // although the session of e2 still works.
    for (const person of page.books.employees) if (person.id === 'e2') keep(person).end = '2026-07-01';
  });
  await page.exchange();
  expect(await teamOf((await mona.call('GET /api/ess')).view)).toEqual([0, false]);
});

test('human resources gives, resets and takes back access in their companies; each employee has one account', async () => {
  const officer = await server.as('hr');
  const create = (fields: object) => told(officer.ask('POST', '/api/ess/accounts', { ...accountOf('e3'), ...fields }));
  // The username is new, so the refusal can only be about the employee.
  expect(await create({ username: 'second' })).toEqual([422, 'This employee already has a portal account']);
  expect(await create({ emp: 'e9', username: 'ninth' })).toEqual([404, 'Employee record not found']);
  expect((await create({ company: 'Cother1', username: 'other' }))[0]).toBe(403);
  const sales = await server.as('sales');
  expect((await sales.ask('POST', '/api/ess/accounts', accountOf('e3'))).status).toBe(403);

  const ali = await employee('e3');
  const accountIn = (ess: PortalAccount[] = []): PortalAccount => ess.find(({ emp }) => emp === 'e3') as PortalAccount;
  const { store } = await officer.call('GET /api/tenants/:id/store', undefined, TENANT);
  const { id, mustChange } = accountIn(store.ess);
  // The flag is gone because e3 chose a password in the set-up. The text of the list is searched
  // as a whole, so a password field would be found at any depth.
  expect([mustChange, JSON.stringify(store.ess)]).toEqual([undefined, expect.not.stringMatching(/password|hash":"[^1]/)]);

  const admin = await server.as('admin');
  const { company: data } = newTenant('', '', { ar: 'فرع', en: 'Branch' }, 'x');
  await admin.call('PUT /api/companies/:id', { data, version: 0, tenant: TENANT }, 'Cbranch');
  const names = { ar: 'x', en: 'x', username: 'branch', email: 'branch@example.com' };
  // The same role as the officer, but limited to the new branch. All portal accounts belong to the
  // first company, so this user must see none.
  const user = { ...names, password: TEMPORARY, role: 'hr', active: true, companies: ['Cbranch'], tenant: TENANT };
  await admin.call('POST /api/users', user);
  const ofBranch = server.visitor();
  await ofBranch.firstSignIn(user, OWN);
  expect((await ofBranch.call('GET /api/tenants/:id/store', undefined, TENANT)).store.ess).toEqual([]);

  const reset = await officer.call('POST /api/ess/accounts/:id/password', { password: TEMPORARY }, id);
  expect(accountIn(reset.ess).mustChange).toBe(true);
  // The reset ends sessions that were open under the old password.
  expect((await ali.ask('GET', '/api/ess')).status).toBe(401);
  const again = await employee('e3', TEMPORARY);
  // Until it is replaced, a temporary password opens nothing.
  expect(await again.call('GET /api/bootstrap')).toEqual({
    ...{ edition: 'cloudflare', kind: 'emp', gate: 'password' },
    me: expect.objectContaining({ mustChange: true }),
  });
  expect(await told(again.ask('GET', '/api/ess'))).toEqual([403, 'Choose a new password to continue']);
  // The id of a staff account: companyOf finds no employee's company for it, so this route can't
  // switch off a colleague.
  const own = store.users.find(({ username }) => username === 'hr.officer')?.id ?? '';
  expect((await officer.ask('POST', `/api/ess/accounts/${own}/active`, { active: false })).status).toBe(403);
  await officer.call('POST /api/ess/accounts/:id/active', { active: false }, id);
  expect((await again.ask('GET', '/api/ess')).status).toBe(401);
  // The message is the one for a wrong password, so it doesn't reveal that the account exists but
  // is switched off.
  await expect(employee('e3', TEMPORARY)).rejects.toThrow('Incorrect username or password');
  await officer.call('POST /api/ess/accounts/:id/active', { active: true }, id);
  // Switching the account on again doesn't revive the sessions that ended; the employee has to
  // sign in anew.
  expect((await again.ask('GET', '/api/ess')).status).toBe(401);
});
