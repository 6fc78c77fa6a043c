/*
 * Tests the bookkeeping service from three sides: the operator who assigns a client, the
 * accountant who works in its books, and the client's own users. All tests share one demo server
 * and one client, and records stay from test to test. `serve` decides whose client it is, so each
 * test calls it before it relies on an accountant's access. Changes to the books mostly go through
 * `pageOf`: load a page, change its copy in `work`, call `exchange`, and look in `lost` for what
 * the server refused.
 */
import { expect, test } from 'vitest';
import { defaultPlans, svcOf } from '../../src/bookkeeping/packages.rules.ts';
import type { BkDoc, BkMsg } from '../../src/bookkeeping/records/records.rules.ts';
import { summary } from '../../src/bookkeeping/records/summary.rules.ts';
import type { Endpoints } from '../../src/cloud/contract.ts';
import { nowMs } from '../../src/kernel/clock.ts';
import type { CompanyData, TenantRecord, User } from '../../src/kernel/state.ts';
import { audit } from '../../src/ledger/audit.ts';
import { createApp } from '../app.ts';
import { codeAt } from '../sign-in/two-step.ts';
import { Page } from '../testing/page.ts';
import { COMPANY, TENANT, type Visitor, visitor } from '../testing/seed.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo, told } from '../testing/testing.ts';

const server = await demo();
const [operator, admin, reader] = [await server.as('operator'), await server.as('admin'), await server.as('auditor')];
const PASSWORD = 'Welcome2026';
const OWN = 'own-secret-2026';

/** What the operator's page does: changes its copy of the store and sends it. */
async function changeClient(fields: Partial<TenantRecord>): Promise<void> {
  const { data, version } = await operator.call('GET /api/platform');
  data.plans = defaultPlans();
  // The price and the notes are there to be searched for later: an accountant must not receive
  // them.
  Object.assign(data.tenants[0] as TenantRecord, { price: 900, notes: 'secret' }, fields);
  await operator.call('PUT /api/platform', { data, version });
}

/**
 * Creates an accountant and signs in for the first time, which replaces the temporary password
 * with `OWN`. Without that step the account would stay behind the password gate and could not open
 * the service desk.
 */
async function accountant(username: string): Promise<{ id: string; somebody: Visitor }> {
  const { account } = await operator.call('POST /api/owner/staff', {
    ...{ name: username, username, email: `${username}@example.com`, password: PASSWORD },
  });
  const somebody = server.visitor();
  await somebody.firstSignIn({ username, password: PASSWORD }, OWN);
  return { id: account.id, somebody };
}

const [noura, sami] = [await accountant('noura'), await accountant('sami')];
/**
 * The client has a single `bkAcct`, so giving it to one accountant takes it from the one before.
 */
const serve = ({ id }: { id: string }) => changeClient({ bkPlan: 'bk-m', bkAcct: id, bkAcctName: 'x' });

/**
 * The page loads here, so it starts from what the server holds at this moment. Pages opened
 * earlier do not get later changes through it.
 */
const pageOf = (somebody: Visitor, username: string): Promise<SyncedPage> =>
  new SyncedPage(somebody, { id: username, username, ar: username, en: username } as User).load();

/**
 * By default a message from the client's administrator; `fields` is spread last and so overrides
 * any of these values.
 */
const message = (id: string, fields: Partial<BkMsg> = {}): BkMsg => ({
  ...{ id, at: '2026-12-01T08:00:00.000Z', side: 'c', by: 'admin', byName: 'مدير النظام', text: 'x' },
  ...fields,
});

test('accountants work in the books of their own clients, until these are given to somebody else', async () => {
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // The patch has no operations, so a successful request tests access without changing the books.
  const patch = { version: 1, patch: { ops: [], keys: [], audit: [], seq: {} }, expectHash: '' };
  // The order matters: the file is uploaded before it is fetched, as an accountant with access
  // must get 200 for both.
  const INSIDE: [endpoint: keyof Endpoints, id: string, body?: unknown][] = [
    ['GET /api/bk/tenants/:id/full', TENANT],
    ['GET /api/tenants/:id/store', TENANT],
    ['PUT /api/tenants/:id/store', TENANT, { ...store }],
    ['GET /api/companies/:id', COMPANY],
    ['PUT /api/companies/:id', COMPANY, patch],
    ['PUT /api/files/:id', `Abook01?company=${COMPANY}`, {}],
    ['GET /api/files/:id', 'Abook01'],
  ];
  async function statuses(who: Visitor): Promise<number[]> {
    const seen: number[] = [];
    for (const [endpoint, id, body] of INSIDE) {
      const [method, path] = endpoint.split(' ') as [string, string];
      // The id may bring a query with it: `/api/files/:id` becomes `/api/files/Abook01?company=…`.
      seen.push((await who.ask(method, path.replace(':id', id), body)).status);
    }
    return seen;
  }
  // Seven times 200 and seven times 403, one for each entry of `INSIDE`.
  const [every, none] = [200, 403].map((status) => INSIDE.map(() => status));
  // Nobody has been given the client yet, so being an accountant alone opens nothing.
  expect(await statuses(noura.somebody)).toEqual(none);

  await serve(noura);
  expect([await statuses(noura.somebody), await statuses(sami.somebody)]).toEqual([every, none]);
  const { tenants, owners, plans } = (await noura.somebody.call('GET /api/platform')).data;
  // She sees her one client and the plans, but none of the operator's people.
  expect([tenants.map(({ id }) => id), owners, plans?.length]).toEqual([[TENANT], [], 3]);
  expect(JSON.stringify(tenants)).not.toMatch(/900|secret/);
  expect((await admin.call('GET /api/tenants/:id/store', undefined, TENANT)).store.users).toEqual(store.users);

  await serve(sami);
  // The same session that had access a moment ago is now refused everywhere; she does not have to
  // sign in again for the change to take effect.
  expect([await statuses(noura.somebody), await statuses(sami.somebody)]).toEqual([none, every]);
  expect((await noura.somebody.call('GET /api/versions')).companies).toEqual({});
  // Sami serves the client at this point, so these refusals show that the operator's endpoints
  // stay closed even to the accountant in charge.
  for (const [method, path] of [
    ['PUT', '/api/platform'],
    ['POST', '/api/owner/staff'],
    ['GET', '/api/owner/errors'],
    ['DELETE', `/api/owner/tenants/${TENANT}`],
  ] as const)
    expect([path, (await sami.somebody.ask(method, path)).status]).toEqual([path, 403]);
});

test("an accountant gives nobody access to a client's books", async () => {
  // Noura must be the client's accountant here, or the refusals below would prove only that she
  // has no access at all.
  await serve(noura);
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  const [user] = store.users as [User];
  const [company, password] = [COMPANY, 'tarqel2026'];
  // The administrator creates a real key and a real webhook, so that the attempts to delete them
  // name ones that exist.
  await admin.call('POST /api/devkeys', { company, name: 'Shop', scope: 'read', password });
  await admin.call('POST /api/webhooks', { company, url: 'https://1.1.1.1', events: ['invoice.issued'], password });
  const { keys, hooks } = await (await admin.ask('GET', `/api/devkeys?company=${company}`)).json();
  const newUser = { ar: 'x', en: 'x', username: 'friend', email: 'friend@example.com', role: 'admin', active: true };
  const portalAccount = { emp: 'E-01', company: COMPANY, username: 'friend', email: newUser.email, password: PASSWORD };
  const REFUSED: [path: string, body: object | undefined, method?: string][] = [
    ['/api/users', { ...newUser, password: PASSWORD, tenant: TENANT }],
    [`/api/users/${user.id}/password`, { password: PASSWORD }],
    [`/api/users/${user.id}/mfa-reset`, {}],
    ['/api/devkeys', { company: COMPANY, name: 'x', scope: 'read', password: PASSWORD }],
    ['/api/webhooks', { company: COMPANY, url: 'https://example.com', events: ['invoice.issued'], password: PASSWORD }],
    [`/api/devkeys/${keys[0]?.id}`, undefined, 'DELETE'],
    [`/api/webhooks/${hooks[0]?.id}`, undefined, 'DELETE'],
    ['/api/ess/accounts', { ...portalAccount, name: 'x', nameEn: 'x' }],
    // The link to a customer's statement would still open it after the client was given to somebody else.
    ['/api/portal', { company: COMPANY, contact: 'c1', renew: false }],
    ['/api/pay/config', { company: COMPANY, key: '' }, 'PUT'],
  ];
  // The path is compared along with the status, so that a failure tells which endpoint let her in.
  for (const [path, body, method = 'POST'] of REFUSED)
    expect([path, (await noura.somebody.ask(method, path, body)).status]).toEqual([path, 403]);

  // Uploading the store is another way to reach the users, here by changing their e-mail
  // addresses. `changeStore` does not refuse an account without `users.manage` but returns the
  // store as it is, so the test compares the users and not the status.
  const users = store.users.map((known) => ({ ...known, email: `noura-${known.id}@example.com`.toLowerCase() }));
  await noura.somebody.ask('PUT', `/api/tenants/${TENANT}/store`, { ...store, users });
  expect((await admin.call('GET /api/tenants/:id/store', undefined, TENANT)).store.users).toEqual(store.users);
});

test('an accountant signs the audit trail with the own name alone', async () => {
  await serve(noura);
  for (const [user, status] of [
    ['noura', 200],
    ['admin', 422],
  ] as const) {
    // The session stays Noura's while the page takes the user name from the list, so in the second
    // case the audit record carries a name that is not hers. A plain `Page` is used because `send`
    // gives the status as its first item.
    const page = await new Page(noura.somebody, { username: user } as User).load();
    page.work(() => audit('edit', 'customer'));
    expect((await page.send())[0]).toBe(status);
  }
});

test('an accountant sees clients only with two-step verification and a password of her own', async () => {
  // A separate account, as this test ends by deactivating it; Noura and Sami are still needed
  // afterwards.
  const layla = await accountant('layla');
  await serve(layla);
  // A second app on the same storage, created without `twoStepOptional`. Layla has not set up
  // two-step verification, so here she meets the gate.
  const strict = await createApp({ ...server.storage, hashCost: 2 });
  const gated = visitor(strict);
  await gated.signIn({ username: 'layla', password: OWN });
  // `toEqual` allows no further fields, so the answer holds nothing about clients. The request
  // after it shows that the desk itself refuses her too, not only the page.
  expect(await gated.call('GET /api/bootstrap')).toEqual({
    ...{ edition: 'cloudflare', kind: 'staff', gate: 'mfa' },
    me: expect.objectContaining({ username: 'layla' }),
  });
  expect((await gated.ask('GET', '/api/bk/desk')).status).toBe(403);
  await strict.close();

  const { secret } = await layla.somebody.call('POST /api/auth/mfa/setup', { password: OWN });
  // The code is computed from the secret that the setup returned, as an authenticator app would do
  // it.
  await layla.somebody.call('POST /api/auth/mfa/enable', { code: codeAt(secret, nowMs()) });
  await operator.call('POST /api/owner/staff/:id/mfa-reset', {}, layla.id);
  expect(await layla.somebody.call('GET /api/auth/mfa')).toMatchObject({ enabled: false });

  await operator.call('POST /api/owner/staff/:id/password', { password: PASSWORD }, layla.id);
  // The operator's new password ends her session. It is temporary, so after signing in she is
  // stopped at the password gate until she chooses her own.
  expect((await layla.somebody.ask('GET', '/api/bootstrap')).status).toBe(401);
  expect(await layla.somebody.signIn({ username: 'layla', password: PASSWORD })).toMatchObject({ boot: { gate: 'password' } });
  expect((await layla.somebody.ask('GET', '/api/bk/desk')).status).toBe(403);
  const { plat } = await operator.call('POST /api/owner/staff/:id/active', { active: false }, layla.id);
  // `mustChange` is still true because she has not replaced the temporary password.
  expect(plat.staff?.find(({ id }) => id === layla.id)).toMatchObject({ active: false, mustChange: true });
  expect((await layla.somebody.ask('GET', '/api/bootstrap')).status).toBe(401);
  await expect(layla.somebody.signIn({ username: 'layla', password: PASSWORD })).rejects.toThrow('422');
  // Accounts of other kinds are not the operator's accountants.
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // This id belongs to a subscriber's user, so `checkAccountant` refuses it although the account
  // exists.
  const user = store.users[0]?.id;
  expect((await operator.ask('POST', `/api/owner/staff/${user}/password`, { password: PASSWORD })).status).toBe(403);
});

test('the client sends and asks, the accountant does the rest, and the desk counts it', async () => {
  await serve(noura);
  const client = await pageOf(admin, 'admin');
  const sent: BkDoc = {
    ...{ id: 'BD1', at: '2026-12-01T08:00:00.000Z', by: 'admin', byName: 'مدير النظام', kind: 'sale', ym: '2026-11' },
    ...{ note: '', status: 'new', side: 'c' },
  };
  client.work(() => {
    client.books.bkDocs.push(sent);
    client.books.bkMsgs.push(message('BM1'));
    client.books.settings.company.country = 'AE';
  });
  await client.exchange();
  expect(client.lost).toEqual([]);
  const { sums } = await noura.somebody.call('GET /api/bk/desk');
  // The new document and the client's message each count once as work for the accountant.
  expect(sums[COMPANY]).toMatchObject({ docsNew: 1, msgsForStaff: 1, closeTotal: 6 });
  // The operator gets the same sums, while an accountant without this client gets none.
  expect((await operator.call('GET /api/bk/desk')).sums).toEqual(sums);
  expect((await sami.somebody.call('GET /api/bk/desk')).sums).toEqual({});

  // Loaded after the client's exchange, so the page already holds BD1 and BM1.
  const service = await pageOf(noura.somebody, 'noura');
  service.work(() => {
    service.books.bkDocs = [{ ...sent, status: 'done', doneBy: 'noura' }];
    service.books.bkSet = { vatFreq: 'm', fyEnd: '12-31', wht: false, since: '2026-01-01' };
    service.books.bkMsgs.push(message('BM2', { side: 's', by: 'noura', byName: 'Noura · Tarqel' }));
  });
  await service.exchange();
  expect(service.lost).toEqual([]);
  // The page and the server must count alike: the summary of the page's books is compared with
  // what the desk returns. Finishing BD1 has brought `docsNew` from 1 down to 0.
  const figures = summary(service.books, svcOf(defaultPlans().find(({ id }) => id === 'bk-m')));
  expect(figures).toMatchObject({ docsNew: 0, since: '2026-01-01' });
  expect((await noura.somebody.call('GET /api/bk/desk')).sums[COMPANY]).toEqual(figures);
});

test("nobody else writes the service's records, however they arrive", async () => {
  await serve(noura);
  // Each case breaks one rule: removing messages, writing in the accountant's name, changing the
  // service's settings, and writing without permission. The first needs messages in the books,
  // such as BM1 and BM2 from the test before; `splice(0)` on an empty list would change nothing.
  const CHANGES: [who: Visitor, username: string, change: (books: CompanyData) => void, reason: string][] = [
    [admin, 'admin', (books) => books.bkMsgs.splice(0), 'Only the service accountant can do this'],
    [
      admin,
      'admin',
      (books) => books.bkMsgs.push(message('BM3', { by: 'noura' })),
      'You cannot write in the name of another user',
    ],
    [
      admin,
      'admin',
      (books) => Object.assign(books, { bkSet: { ...books.bkSet, vatFreq: 'q' } }),
      'Only the service accountant can do this',
    ],
    [
      reader,
      'auditor',
      (books) => books.bkMsgs.push(message('BM4', { by: 'auditor' })),
      'You do not have permission for this action',
    ],
  ];
  const before = (await admin.call('GET /api/companies/:id', undefined, COMPANY)).data as CompanyData;
  for (const [who, username, change, reason] of CHANGES) {
    const page = await pageOf(who, username);
    page.work(() => change(page.books));
    await page.exchange();
    // One change can lose several records, such as one for each removed message, so equal reasons
    // are merged before comparing.
    expect([...new Set(page.lost.map((lost) => lost.reason?.en))]).toEqual([reason]);
  }
  const { data, version } = await admin.call('GET /api/companies/:id', undefined, COMPANY);
  // The same removal in another form: the whole books are uploaded at once instead of through a
  // page's exchange, and the rule must hold there too.
  const restored = { ...(data as CompanyData), bkMsgs: [] };
  const upload = { version, books: restored.created, data: restored };
  expect(await told(admin.ask('PUT', `/api/companies/${COMPANY}`, upload))).toEqual([
    403,
    'Only the service accountant can do this',
  ]);
  const after = (await admin.call('GET /api/companies/:id', undefined, COMPANY)).data as CompanyData;
  // The refusals alone do not prove that nothing was stored, so messages and settings are compared
  // with those from before.
  expect([after.bkMsgs, after.bkSet]).toEqual([before.bkMsgs, before.bkSet]);
});

test('the files of a document stay until the server has accepted its removal', async () => {
  await serve(noura);
  const id = 'Abook02';
  await admin.ask('PUT', `/api/files/${id}?company=${COMPANY}`, new Uint8Array(1));
  const status = async (method: string) => (await admin.ask(method, `/api/files/${id}`)).status;
  const client = await pageOf(admin, 'admin');
  const sent = { at: '2026-12-01T08:00:00.000Z', by: 'admin', byName: '' };
  client.work(() => {
    client.books.bkDocs.push({ ...sent, id: 'BD2', kind: 'sale', ym: '2026-11', note: '', status: 'new', side: 'c' });
    // The attachment ties the file to the document: its `id` is that of the uploaded file and its
    // `ref` that of the document.
    client.books.attachments.push({
      ...sent,
      id,
      k: 'bkdoc',
      ref: 'BD2',
      name: '',
      type: '',
      size: 1,
      orig: 1,
      note: '',
      thumb: '',
    });
  });
  await client.exchange();
  // The items are evaluated from left to right, so the file is fetched after the attempt to delete
  // it. 409 and then 200 mean that the file survived.
  expect([client.lost, await status('DELETE'), await status('GET')]).toEqual([[], 409, 200]);

  // Sets the status of BD2 as the accountant, on a newly loaded page.
  const decide = async (to: BkDoc['status']): Promise<void> => {
    const service = await pageOf(noura.somebody, 'noura');
    service.work(() => {
      service.books.bkDocs = service.books.bkDocs.map((document) =>
        document.id === 'BD2' ? { ...document, status: to } : document,
      );
    });
    await service.exchange();
  };
  // Removes the document and its attachment together and returns the reasons for what was refused;
  // an empty list means that the server accepted the removal.
  const withdraw = async (): Promise<(string | undefined)[]> => {
    const page = await pageOf(admin, 'admin');
    page.work(() => {
      page.books.attachments = page.books.attachments.filter((file) => file.id !== id);
      page.books.bkDocs = page.books.bkDocs.filter((document) => document.id !== 'BD2');
    });
    await page.exchange();
    return page.lost.map(({ reason }) => reason?.en);
  };
  // Once the accountant works on the document, the client can no longer withdraw it. The books
  // then still list the file, so deleting it gives 409 as before.
  await decide('work');
  expect(await withdraw()).toEqual([expect.stringContaining('accountant')]);
  expect(await status('DELETE')).toBe(409);
  await decide('new');
  // With the document new again, the removal is accepted first and only then can the file be
  // deleted. Fetching it afterwards gives 403.
  expect([await withdraw(), await status('DELETE'), await status('GET')]).toEqual([[], 200, 403]);
});
