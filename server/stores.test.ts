/*
 * Checks the stores of subscribers and of the operator over HTTP, from the pages' side: a test
 * loads a store, changes a copy and sends it back with the version it was based on. The tests
 * share one demonstration server and its sessions, and they build on each other in order: the
 * company added in one is expected in the next, and a deactivated user stays out. Versions and
 * counts are therefore compared with values read at the start of a test.
 */
import { expect, test, vi } from 'vitest';
import type { Reply, StoreUpload } from '../src/cloud/contract.ts';
import type { TenantStore } from '../src/kernel/state.ts';
import { COMPANY, newTenant, TENANT } from './testing/seed.ts';
import { demo, told } from './testing/testing.ts';

const server = await demo();
const [operator, admin, sales, cfo] = [
  await server.as('operator'),
  await server.as('admin'),
  await server.as('sales'),
  await server.as('cfo'),
];

/**
 * Loaded as the administrator whoever made the change, so that two results of it can be compared
 * as a whole.
 */
const load = () => admin.call('GET /api/tenants/:id/store', undefined, TENANT);
/** A page's copy of the subscriber's store after a change, as it is sent. */
const changed = ({ store, version }: Reply<'GET /api/tenants/:id/store'>, change: (store: TenantStore) => void): StoreUpload => {
  // The copy leaves the loaded store as it was, so that tests can compare with it later or base a
  // second upload on it.
  const copy = structuredClone(store);
  change(copy);
  return { ...copy, version } as unknown as StoreUpload;
};
/**
 * Gives the status alone when the request succeeds, and the status with the English text of the
 * error when it is refused.
 */
const send = (body: unknown, somebody = admin) => told(somebody.ask('PUT', `/api/tenants/${TENANT}/store`, body));
/**
 * Found by the start of the user name, not by the role, so `store` is still found after its role
 * was changed. It is the object in the store itself, so assigning to it changes that store.
 */
const user = (store: TenantStore, role: string) =>
  store.users.find((one) => one.username.startsWith(role)) as TenantStore['users'][number];

test('an ordinary user changes the company opened last and nothing else', async () => {
  const before = await load();
  const reply = await sales.call(
    'PUT /api/tenants/:id/store',
    changed(before, (store) => {
      // Of these changes only the sender's own `lastCo` may arrive. The new role, the other user's
      // fields and the emptied roles are dropped without an error.
      Object.assign(user(store, 'sales'), { lastCo: COMPANY, role: 'admin' });
      Object.assign(user(store, 'cfo'), { lastCo: 'other', ar: 'x' });
      store.roles.length = 0;
    }),
    TENANT,
  );
  Object.assign(user(before.store, 'sales'), { lastCo: COMPANY });
  // The version is part of the comparison, so this change must not raise it.
  expect(reply).toEqual(before);
  expect(await load()).toEqual(before);
});

test('what two administrators change at once is all kept; of the same thing the later', async () => {
  const before = await load();
  // Gives the array in the store itself, which the changes below edit in place.
  const rightsOfSales = (store: TenantStore): string[] => store.roles.find(({ id }) => id === 'sales')?.perms ?? [];
  const one = changed(before, (store) => {
    Object.assign(user(store, 'store'), { ar: 'أمين', role: 'sales' });
    rightsOfSales(store).splice(rightsOfSales(store).indexOf('sales.create'), 1);
    store.roles.push({ id: 'r1', ar: 'دور', en: 'Role', perms: ['dash.view'] });
  });
  // Based on the same `before` as the first change, so this upload still has the old name, rights
  // and roles that the first one replaces.
  const other = changed(before, (store) => {
    Object.assign(user(store, 'store'), { en: 'Keeper', role: 'accountant' });
    rightsOfSales(store).push('hr.view');
    Object.assign(store.approvalRules[0] as object, { min: 7 });
  });
  // Sent one after the other: the second comes with an outdated version and is merged, not
  // refused.
  expect([await send(one), await send(other)]).toEqual([[200], [200]]);
  const { store, version } = await load();
  // The names come from different uploads and both stay. The role was set by both, to `sales` and
  // then to `accountant`, so the later one holds.
  expect(user(store, 'store')).toMatchObject({ ar: 'أمين', en: 'Keeper', role: 'accountant' });
  // One upload removed `sales.create` and the other added `hr.view`; the merged list shows both.
  expect(rightsOfSales(store)).toEqual(['dash.view', 'sales.view', 'inv.view', 'hr.view']);
  expect([store.roles.at(-1)?.id, store.approvalRules[0]?.min, version]).toEqual(['r1', 7, before.version + 2]);
});

test.each<[what: string, change: (store: TenantStore) => unknown, text: string]>([
  [
    'the own role',
    (store) => Object.assign(user(store, 'admin'), { role: 'cfo' }),
    'You cannot deactivate yourself or change your own role',
  ],
  [
    'a role in use',
    (store) =>
      store.roles.splice(
        store.roles.findIndex((one) => one.id === 'hr'),
        1,
      ),
    'This role is assigned to users. Change their role first',
  ],
  [
    'an e-mail address in use',
    (store) => Object.assign(user(store, 'hr'), { email: 'Operator@example.com' }),
    'This email is linked to another user',
  ],
])('an administrator cannot change %s', async (_, change, text) => {
  // A refused change must leave store and version alone, and the refusal brings the store as it
  // stands. The address in the last case differs from the operator's only by its capital letter
  // and still counts as taken.
  const before = await load();
  const answer = await admin.ask('PUT', `/api/tenants/${TENANT}/store`, changed(before, change));
  const { error, latest, version } = await answer.json();
  expect([answer.status, error.en]).toEqual([422, text]);
  expect({ store: latest, version }).toEqual(before);
  expect(await load()).toEqual(before);
});

test('a role has only rights that exist, and changes to a version that is no longer kept are refused', async () => {
  const before = await load();
  // `sales.all` is no existing right. The role is accepted all the same and stored without it.
  const added = { id: 'r2', ar: 'دور', en: 'Role', perms: ['sales.view', 'sales.all'] };
  expect(await send(changed(before, (store) => store.roles.push(added as TenantStore['roles'][number])))).toEqual([200]);
  const rename = async (en: string) => {
    // Loads afresh for each renaming, so that every upload is based on the current version and
    // only `before` grows old.
    const sent = changed(await load(), (store) => Object.assign(store.roles.at(-1) as object, { en }));
    return (await send(sent))[0];
  };
  expect((await load()).store.roles.at(-1)).toMatchObject({ perms: ['sales.view'] });
  for (let n = 0; n < 51; n++) expect(await rename(`Role ${n}`)).toBe(200);
  // By now the added role and 51 renamings lie between `before` and the stored version.
  const late = changed(before, (store) => store.roles.pop());
  expect(await send(late)).toEqual([409, 'Users or roles were changed on another device']);
  // What was changed is in the trail of the company.
  const { data } = await admin.call('GET /api/companies/:id', undefined, COMPANY);
  // One record for adding the role and 51 for its renamings make 52. The refused upload has left
  // none.
  expect(data?.audit.filter(({ what, ref }) => what === 'role' && ref === 'r2')).toHaveLength(52);
});

test('one active administrator stays, and who is deactivated is out at once', async () => {
  const without = changed(await load(), (store) => Object.assign(user(store, 'admin'), { active: false }));
  // Sent by the operator, because an administrator would already be refused for deactivating the
  // own account.
  expect(await send(without, operator)).toEqual([422, 'At least one active administrator must remain']);
  expect(await send(changed(await load(), (store) => Object.assign(user(store, 'cfo'), { active: false })))).toEqual([200]);
  // The session was opened before the deactivation, so it has to end with the next request and not
  // only at the next sign-in.
  expect(await told(cfo.ask('GET', '/api/versions'))).toEqual([401, 'Your account was deactivated']);
  expect((await cfo.ask('POST', '/api/auth/login', { login: 'cfo', password: 'tarqel2026' })).status).toBe(422);
});

test('operators hear how many users of a subscriber can sign in', async () => {
  const counted = async (): Promise<[users: number | undefined, version: number]> => {
    const { data, version } = await operator.call('GET /api/platform');
    return [data.tenants.find(({ id }) => id === TENANT)?.users, version];
  };
  const switchStore = async (active: boolean): Promise<void> => {
    const sent = changed(await load(), (store) => Object.assign(user(store, 'store'), { active }));
    expect(await send(sent)).toEqual([200]);
  };
  // If the subscriber were not found, the default of 0 would make the next check expect -1, which
  // fails.
  const [users = 0, version] = await counted();
  await switchStore(false);
  // The change was made in the subscriber's store, yet the version of the operator's store has to
  // rise too, as the number of users is shown there.
  expect(await counted()).toEqual([users - 1, version + 1]);
  await switchStore(true);
  expect(await counted()).toEqual([users, version + 2]);
});

test('a company that a user adds, or renames, is in everybody’s list', async () => {
  const { company } = newTenant('', '', { ar: 'فرع', en: 'Branch' }, 'x');
  const { plat } = await sales.call('GET /api/versions');
  // Version 0 goes with a company that isn't stored yet. The renaming below is based on the
  // version 1 that this leaves.
  await admin.call('PUT /api/companies/:id', { data: company, version: 0, tenant: TENANT }, 'Cbranch');
  company.settings.company.en = 'Second branch';
  await admin.call('PUT /api/companies/:id', { data: company, version: 1, tenant: TENANT }, 'Cbranch');
  // This number tells pages that the platform store has changed, here even for a user who changed
  // nothing.
  expect((await sales.call('GET /api/versions')).plat).toBeGreaterThan(plat);
  const { data } = await sales.call('GET /api/platform');
  expect(data.tenants[0]?.companies.map((one) => one.en)).toEqual(['Oasis Trading', 'Second branch']);
});

test('of two operators who change the platform store the second gets the first one’s', async () => {
  const { data, version } = await operator.call('GET /api/platform');
  const next = structuredClone(data);
  // The notes are to be kept. The emptied lists of companies and owners are to be ignored, as the
  // checks at the end show.
  Object.assign(next.tenants[0] as object, { notes: 'vip', companies: [] });
  next.audit.push({ at: '2099', user: 'operator', act: 'edit', what: 'SUB-0001' });
  next.owners = [];
  expect(await operator.call('PUT /api/platform', { data: next, version })).toEqual({ version: version + 1 });
  // Still has the version from before the first upload, so it is refused and gets the store that
  // it missed.
  const late = await operator.ask('PUT', '/api/platform', { data, version });
  const held = await operator.call('GET /api/platform');
  expect([late.status, await late.json()]).toEqual([
    409,
    expect.objectContaining({ code: 'conflict', latest: held.data, version: version + 1 }),
  ]);
  expect(held.data.tenants[0]).toMatchObject({ notes: 'vip', companies: [{ id: COMPANY }, { id: 'Cbranch' }] });
  expect(held.data.owners.map((one) => one.username)).toEqual(['operator']);
  // Users of the subscriber get the record with its notes blanked.
  expect((await sales.call('GET /api/platform')).data.tenants[0]?.notes).toBe('');
});

test('a subscriber comes with all it needs and goes with all it has', async () => {
  const other = newTenant('Tother1', 'Cother1', { ar: 'أخرى', en: 'Other' }, 'boss');
  // The address belongs to a user of another subscriber, so it must be unique across all of them.
  const taken = { ...other, admin: { ...other.admin, email: 'sales@example.com' } };
  expect(await told(operator.ask('POST', '/api/owner/tenants', taken))).toEqual([422, 'This email is linked to another user']);
  // JSON leaves out a member that is undefined, so the subscriber arrives without a contact.
  const unreachable = { ...other, tenant: { ...other.tenant, contact: undefined } };
  expect((await operator.ask('POST', '/api/owner/tenants', unreachable)).status).toBe(422);
  const reply = await operator.call('POST /api/owner/tenants', other);
  // The number that the page had in mind is the first subscriber's.
  expect(reply.plat.tenants.map((one) => one.code)).toEqual(['SUB-0001', 'SUB-0002']);
  expect(reply).toMatchObject({
    plat: { seq: { t: 2 } },
    store: { users: [{ username: 'boss', mustChange: true }] },
    companyVersion: 1,
  });
  const boss = server.visitor();
  await boss.firstSignIn(other.admin);
  // Gives the subscriber a file, so that the deletion has more to remove than rows of its books.
  await boss.ask('PUT', '/api/files/Aother?company=Cother1', new Uint8Array([1]));
  expect(Object.keys((await operator.call('GET /api/owner/tenants/:id/full', undefined, 'Tother1')).companies)).toEqual([
    'Cother1',
  ]);

  const { plat } = await operator.call('DELETE /api/owner/tenants/:id', undefined, 'Tother1');
  expect(plat.tenants).toHaveLength(1);
  expect((await boss.ask('GET', '/api/versions')).status).toBe(401);
  // Even the operator gets 403 for what belonged to the deleted subscriber.
  for (const path of ['/api/companies/Cother1', '/api/files/Aother', '/api/tenants/Tother1/store'])
    expect((await operator.ask('GET', path)).status).toBe(403);
  // Nothing of the old books is left under an id that comes again.
  await operator.call('POST /api/owner/tenants', other);
  // After the restart the company has to come from storage. It must equal the newly sent one, with
  // nothing added from before the deletion.
  await server.restart();
  expect((await operator.call('GET /api/companies/:id', undefined, 'Cother1')).data).toEqual(other.company);
});

test('equal errors count together, reset links stay secret, and the operator hears of new ones', async () => {
  const report = (msg: string, url = '/#sales') =>
    sales.call('POST /api/client-error', { msg, url, stack: 'at x (/#reset=SECRET)', ver: '3.60.0' });
  // The two addresses differ only after `reset=`. As the rest is cut off before errors are
  // compared, they count as one error with `n` 2.
  for (const url of ['/#reset=SECRET', '/#reset=OTHER']) await report('broken', url);
  const errors = await operator.call('GET /api/owner/errors');
  expect(errors).toEqual([
    expect.objectContaining({
      src: 'client',
      msg: 'broken',
      path: '/#reset=',
      who: 'sales',
      n: 2,
      stack: '3.60.0\nat x (/#reset=',
    }),
  ]);
  // The mail may leave after the reports are answered, so this tries again until the newest one is
  // for the operator.
  const mail = await vi.waitFor(() => {
    const [newest] = server.mails();
    expect(newest).toContain('To: operator@example.com');
    return newest;
  });
  expect(mail).toContain('client: broken');
  expect(mail).not.toContain('SECRET');
  // Each message is different, so without a limit the list would hold 81 errors with the one
  // above.
  for (let n = 0; n < 80; n++) await report(`flood ${n}`);
  expect((await operator.call('GET /api/owner/errors')).length).toBeLessThan(80);
});
