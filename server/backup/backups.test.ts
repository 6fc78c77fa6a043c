import { cpSync, readdirSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { afterAll, expect, test, vi } from 'vitest';
import type { BackupInfo } from '../../src/cloud/contract.ts';
import { nowISO, setClock } from '../../src/kernel/clock.ts';
import { dayOf, nextTime } from '../../src/kernel/riyadh.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import { createApp } from '../app.ts';
import { LOST_KEY } from '../base/secrets.ts';
import type { AppOptions } from '../settings.ts';
import { COMPANY, newTenant, TENANT, visitor } from '../testing/seed.ts';
import { startStore } from '../testing/stand-in-store.ts';
import { demo, newStorage, told } from '../testing/testing.ts';

const access = { key: 'key-id', secret: 'a secret' };
const store = await startStore(access);
afterAll(() => store.close());
const offsite = { ...access, url: store.url, region: 'eu-central-1' };

const server = await demo({ offsite });
const folder = join(server.storage.data, 'backups');
const operator = await server.as('operator');
const admin = await server.as('admin');

const NEW_OWNER = { name: 'New', username: 'new.owner', email: 'new@example.com', password: 'tarqel2026' };

/** An empty server of its own, set up by a new operator. */
async function emptyServer(options: Partial<AppOptions> = {}) {
  // The storage is made once and outlives a restart, so `open` finds the same data again.
  const storage = await newStorage();
  const open = () => createApp({ ...storage, twoStepOptional: true, hashCost: 2, ...options });
  let app = await open();
  afterAll(() => app.close());
  // Looks up `app` at each call, so visitors made before a restart reach the new app afterwards.
  const running = { request: (...call: Parameters<typeof app.request>) => app.request(...call) };
  const owner = visitor(running);
  await owner.call('POST /api/setup/owner', NEW_OWNER);
  return {
    storage,
    owner,
    visitor: () => visitor(running),
    async restart(): Promise<void> {
      await app.close();
      app = await open();
    },
  };
}

const bytesOf = async (response: Promise<Response>) => new Uint8Array(await (await response).arrayBuffer());
const unpacked = (file: Uint8Array) => JSON.parse(gunzipSync(file).toString());
const exported = async (somebody: typeof operator) => unpacked(await bytesOf(somebody.ask('GET', '/api/owner/export')));

/** Restores a file as it lies on the disk, or its content as JSON text. */
const restore = (somebody: typeof operator, file: Uint8Array | object) =>
  somebody.ask(
    'POST',
    '/api/owner/import?confirm=RESTORE',
    file instanceof Uint8Array ? file : new TextEncoder().encode(JSON.stringify(file)),
  );

/** What an export holds, without what signing in and restoring themselves change. */
function contentOf({ tables, companies }: Awaited<ReturnType<typeof exported>>) {
  // The platform's row holds its data as JSON text. It is parsed so that the audit list can be
  // emptied; last logins and visits are blanked as well, as they differ after any sign-in.
  const { data } = tables.platform[0];
  const accounts = tables.account.map((account: object) => ({ ...account, last_login: null }));
  return { ...tables, platform: { ...JSON.parse(data), audit: [] }, account: accounts, visit: [], companies };
}

interface BillingRow {
  kind: string;
  place: number;
  text: string;
}

/** Adds an attachment with its record, as a page does. */
async function attach(id: string, bytes: Uint8Array, by = admin): Promise<void> {
  await by.ask('PUT', `/api/files/${id}?company=${COMPANY}`, bytes, {
    'X-File-Name': `${id}.png`,
    'Content-Type': 'image/png',
  });
}
/**
 * A refused request gives an empty list, which lets callers wait until the bytes arrive.
 */
const fileOf = async (somebody: typeof operator, id: string): Promise<number[]> => {
  const response = await somebody.ask('GET', `/api/files/${id}`);
  return response.ok ? [...new Uint8Array(await response.arrayBuffer())] : [];
};

test('a full export makes an empty server the same platform, with its attachments from the off-site store', async () => {
  await attach('receipt1', new Uint8Array([1, 0, 255]));
  const { data, version } = await operator.call('GET /api/platform');
  // I2 stands before I1, so a restore that sorted invoices by id instead of keeping their place
  // would fail the comparison.
  const billing = {
    seq: { inv: 2 },
    invoices: [
      { id: 'I2', tid: TENANT },
      { id: 'I1', tid: TENANT },
    ],
    payments: [{ id: 'P1', tid: TENANT }],
  };
  await operator.call('PUT /api/platform', { data: { ...data, billing }, version });
  // This run also copies the attachment to the off-site store, from where the other server fetches
  // it later.
  expect(await operator.call('POST /api/owner/backups/run', {})).toEqual({
    companies: 1,
    offsite: { ok: true },
    files: { total: 1, pending: 0 },
  });
  // The file is kept as downloaded for the cut and the real restore; the unpacked form serves for
  // altered copies and comparisons.
  const file = await bytesOf(operator.ask('GET', '/api/owner/export'));
  const backup = unpacked(file);
  const other = await emptyServer({ offsite });
  const withoutOwner = backup.tables.account.filter(({ kind }: { kind: string }) => kind !== 'owner');
  // Each case spoils one thing: the format, the schema number, the owner's account, or the end of
  // the compressed file. The first three are sent as plain JSON, which the reader also accepts.
  // The same owner sends them all, so a refusal must leave that session working.
  for (const [odd, reason] of [
    [{ ...backup, format: 'other' }, 'This is not a full Tarqel export'],
    [{ ...backup, schema: 999 }, 'The file is from a newer release of Tarqel. Update this server first'],
    [{ ...backup, tables: { ...backup.tables, account: withoutOwner } }, 'The file holds no active owner of the platform'],
    [file.subarray(0, file.length - 1000), 'The file is damaged or incomplete. Use another backup'],
  ] as const)
    expect(await told(restore(other.owner, odd))).toEqual([422, reason]);
  expect(await (await restore(other.owner, file)).json()).toEqual({ companies: 1, failed: [] });

  // The operator who has restored it is not in the backup.
  expect(await told(other.owner.ask('GET', '/api/owner/errors'))).toContain(401);
  const again = other.visitor();
  // Signs in with the password from the first server, which shows that the accounts came along.
  await again.signIn(server.signIn('operator'));
  expect(contentOf(await exported(again))).toEqual(contentOf(backup));
  const user = other.visitor();
  await user.signIn(server.signIn('admin'));
  expect(Object.keys((await user.call('GET /api/bootstrap')).companies)).toEqual([COMPANY]);
  // The archive holds no bytes of attachments, and this server's own backup folder lacks them. A
  // job fetches them from the off-site store after the restore, so the test has to wait.
  await vi.waitFor(async () => expect(await fileOf(user, 'receipt1')).toEqual([1, 0, 255]), 20_000);
  // The first one with these ids ended with the restored accounts.
  expect(await fileOf(other.owner, 'receipt1')).toEqual([]);
});

test('on the server itself a restored backup takes back changes, and leaves what it does not hold', async () => {
  // Taken before the new subscriber exists, so the backup knows nothing of 'Tlater1'.
  const backup = await exported(operator);
  const { tenant, ...rest } = newTenant('Tlater1', 'Clater1', { ar: 'لاحقة', en: 'Later' }, 'later');
  await operator.call('POST /api/owner/tenants', { tenant, ...rest });
  const before = await admin.call('GET /api/companies/:id', undefined, COMPANY);
  // A new `created` and no contacts make these different books, not just an edit of the old ones.
  // `books` in the call below still names the old stamp.
  const data = { ...structuredClone(before.data), created: nowISO(), contacts: [] } as unknown as CompanyData;
  data.settings.company.ar = 'اسم خاطئ';
  await admin.call('PUT /api/companies/:id', { data, version: before.version, books: before.data?.created }, COMPANY);

  expect(await told(restore(operator, backup))).toEqual([200]);
  const user = await server.as('admin');
  const restored = await user.call('GET /api/companies/:id', undefined, COMPANY);
  expect(restored.data).toEqual(before.data);
  // The save already raised the version, and restoring must raise it further instead of going
  // back. Otherwise a page could hold a version number that later stands for other data.
  expect(restored.version).toBeGreaterThan(before.version + 1);
  const { plat } = await (await server.as('operator')).call('GET /api/bootstrap');
  // The backup's own subscriber is replaced, while the one it doesn't hold survives.
  expect(plat.tenants.map(({ id }) => id).sort()).toEqual([TENANT, 'Tlater1'].sort());
  // Pages that go on working on the lost state are told.
  const upload = { version: restored.version + 5, patch: { ops: [], keys: [], audit: [], seq: {} }, expectHash: '' };
  // The page claims a version five above the restored one, as if it had saved more before the
  // restore.
  expect(await told(user.ask('PUT', `/api/companies/${COMPANY}`, { ...upload, books: before.data?.created }))).toContain(409);
});

test('the invoices to subscribers come back from a backup of an earlier release', async () => {
  const owner = await server.as('operator');
  const backup = await exported(owner);
  const { platform, billing, ...tables } = backup.tables;
  // In the older form the order of a list is its only order, so the rows are sorted by `place`
  // before they become lists again.
  const inOrder = billing.toSorted((a: BillingRow, b: BillingRow) => a.place - b.place);
  const records = (list: string) => inOrder.flatMap(({ kind, text }: BillingRow) => (kind === list ? [JSON.parse(text)] : []));
  const data = JSON.parse(platform[0].data);
  Object.assign(data.billing, { invoices: records('invoices'), payments: records('payments') });
  // Rebuilds the older layout: invoices and payments lie inside the platform's data, and there is
  // no billing table.
  const earlier = { ...tables, platform: [{ data: JSON.stringify(data) }] };
  // Two invoices and one payment from the first test. The check keeps the comparison at the end
  // from passing on empty lists.
  expect(billing).toHaveLength(3);
  expect(await told(restore(owner, { ...backup, tables: earlier }))).toEqual([200]);
  const restored = await exported(await server.as('operator'));
  expect(restored.tables.billing).toEqual(billing);
});

test('a key that was revoked after the backup does not work again', async () => {
  const user = await server.as('admin');
  const { key } = await user.call('POST /api/devkeys', { company: COMPANY, name: 'Shop', scope: 'read', password: 'tarqel2026' });
  // Asks as a visitor without a session, so only the key in the header can give access.
  const read = () => told(server.visitor().ask('GET', '/api/v1/company', undefined, { Authorization: `Bearer ${key}` }));
  const owner = await server.as('operator');
  // The key exists by now, so the backup holds it in its working state.
  const backup = await exported(owner);
  expect(await read()).toEqual([200]);
  const { keys } = await (await user.ask('GET', `/api/devkeys?company=${COMPANY}`)).json();
  // Takes the last key in the list for the one just made.
  await user.call('DELETE /api/devkeys/:id', undefined, keys.at(-1).id);
  expect(await told(restore(owner, backup))).toEqual([200]);
  // Restoring must leave existing keys as they are; bringing back the row from the backup would
  // undo the revocation.
  expect(await read()).toContain(401);
});

test('who was switched off after the backup stays so, and the operator hears of subscribers without an administrator', async () => {
  const owner = await server.as('operator');
  const backup = await exported(owner);
  // Reads the subscriber's store and writes it back whole, with only the named users changed.
  const setActive = async (somebody: typeof owner, active: boolean, ...names: string[]) => {
    const { store } = await somebody.call('GET /api/tenants/:id/store', undefined, TENANT);
    const users = store.users.map((user) => (names.includes(user.username) ? { ...user, active } : user));
    await somebody.call('PUT /api/tenants/:id/store', { ...store, users }, TENANT);
  };
  await setActive(owner, false, 'cfo');
  expect(await told(restore(owner, backup))).toEqual([200]);
  await expect(server.as('cfo')).rejects.toThrow('Incorrect username or password');
  // Somebody who wasn't switched off can still sign in, so the refusal above isn't due to the
  // restore as such.
  await server.as('sales');

  // The next administrator came after the backup.
  const again = await server.as('operator');
  const next = {
    ar: 'سارة',
    en: '',
    username: 'sara',
    email: 'sara@example.com',
    role: 'admin',
    active: true,
    password: 'sara2026',
  };
  await again.call('POST /api/users', { ...next, tenant: TENANT });
  await setActive(again, false, 'admin');
  // The restore removes 'sara', who isn't in the backup, and leaves 'admin' switched off, so the
  // subscriber has no active administrator left.
  expect(await told(restore(again, backup))).toEqual([200]);
  const last = await server.as('operator');
  expect(await last.call('GET /api/owner/notices')).toMatchObject([{ en: expect.stringContaining('administrator: SUB-0001.') }]);
  // Switches both back on, which ends the notice; the tests below sign in as 'admin' again.
  await setActive(last, true, 'admin', 'cfo');
  expect(await last.call('GET /api/owner/notices')).toEqual([]);
});

test('every night there is a backup, also after a night without a server, and a failed copy is reported', async () => {
  // Makes the store refuse copies, so the nightly backup succeeds on the disk but fails off-site.
  store.state.refusal = 'The disk is full';
  const night = nextTime(Date.now(), 4);
  // The clock stands a minute past the backup's time before the restart, so the server comes up
  // when the backup is already due.
  setClock(() => night + 60_000);
  await server.restart();
  const owner = await server.as('operator');
  const newest = async () => (await owner.call('GET /api/owner/backups'))[0] as BackupInfo;
  // Two companies: the seeded one and 'Clater1' from the second test. The backup runs on its own
  // after the start, hence the waiting.
  await vi.waitFor(async () => expect(await newest()).toMatchObject({ why: 'auto', companies: 2 }), 20_000);
  await vi.waitFor(() => expect(server.mails().join()).toContain('Off-site copy: 403 The disk is full'), 20_000);
  store.state.refusal = '';
  // The one by hand and the content that both need stay.
  expect((await owner.call('GET /api/owner/backups')).map(({ why }) => why)).toContain('manual');
  // The manual and the nightly backup name the same content of 'receipt1', so the folder holds one
  // file for both.
  expect(readdirSync(join(folder, 'files'))).toHaveLength(1);

  const { name, size, offsite: copied } = await newest();
  // Without the word of confirmation the request is refused, though the name is right.
  expect(await told(owner.ask('POST', `/api/owner/backups/${name}`, {}))).toContain(422);
  // The failed copy leaves `offsite` unset in the list, while the local archive has a plausible
  // size.
  expect([copied, size > 1000]).toEqual([undefined, true]);
  const file = await bytesOf(owner.ask('GET', `/api/owner/backups/${name}`));
  expect(file).toHaveLength(size);
  expect(unpacked(file)).toMatchObject({ format: 'tarqel-export', companies: { [COMPANY]: {}, Clater1: {} } });
  // The first name would lead out of the backup folder once decoded; the second lies in it, but is
  // the folder of contents and not an archive.
  for (const other of ['..%2Ftarqel.db', 'files'])
    expect(await told(owner.ask('GET', `/api/owner/backups/${other}`))).toContain(403);
  expect(await told((await server.as('admin')).ask('GET', '/api/owner/backups'))).toContain(403);

  expect(await owner.call('GET /api/owner/notices')).toEqual([]);
  // Three days after that night no newer backup exists, so the notice names the day of the last
  // one.
  setClock(() => night + 3 * 86_400_000);
  expect((await owner.call('GET /api/owner/notices')).map(({ en }) => en)).toEqual([
    `The last backup is from ${dayOf(night)}. Make one under Settings, and look for the reason under System errors`,
  ]);
  setClock();
  const chosen = owner.ask('POST', `/api/owner/backups/${name}`, { confirm: 'RESTORE' });
  // The same request as the refused one above, now confirmed; it restores both companies of the
  // nightly archive.
  expect(await (await chosen).json()).toEqual({ companies: 2, failed: [] });
});

test('the console says what a restored server still lacks: its old key, and attachments until their folder is copied', async () => {
  const owner = await server.as('operator');
  const key = { company: COMPANY, key: 'sk_test_0123456789abcdef', password: server.signIn('admin').password };
  const somebody = await server.as('admin');
  await somebody.call('PUT /api/pay/config', key);
  // A second attachment, so that one can be fetched by opening it and the other by the job. The
  // backup run below puts its content into the folder.
  await attach('receipt2', new Uint8Array([7]), somebody);
  await owner.call('POST /api/owner/backups/run', {});
  // This server has no off-site store, so the contents can only come from its backup folder. Its
  // storage is its own, so it lacks the old server's key as well.
  const other = await emptyServer();
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await told(restore(other.owner, await exported(owner)))).toEqual([200]);
  const user = other.visitor();
  await user.signIn(server.signIn('admin'));
  expect(await told(user.ask('GET', '/api/files/receipt1'))).toEqual([
    404,
    'The file has not arrived on the server yet. Try again in a minute',
  ]);
  // Looks twice, while the check below expects a single line on the console: the lost key is
  // reported once, not at each use.
  for (let look = 0; look < 2; look++)
    expect(await (await user.ask('GET', `/api/pay/config?company=${COMPANY}`)).json()).toMatchObject({ configured: false });
  expect(said.mock.calls).toEqual([[`${LOST_KEY.en}.`]]);
  said.mockRestore();
  const again = other.visitor();
  await again.signIn(server.signIn('operator'));
  const notices = async () => (await again.call('GET /api/owner/notices')).map(({ en }) => en);
  // The two files are 'receipt1' and 'receipt2'.
  expect(await notices()).toEqual([LOST_KEY.en, expect.stringContaining('have not arrived yet: 2.')]);

  const copied = join(other.storage.data, 'backups', 'files');
  cpSync(join(folder, 'files'), copied, { recursive: true });
  // Fresh files count as still being copied for ten seconds. Setting their times far back makes
  // them readable at once.
  for (const name of readdirSync(copied)) utimesSync(join(copied, name), 0, 0);
  // Opening an attachment fetches its content on the spot, without waiting for the job.
  expect(await fileOf(user, 'receipt1')).toEqual([1, 0, 255]);
  // The others come without anybody opening them.
  await other.restart();
  // After the restart the notice about files goes away, but the one about the key stays, as
  // copying the folder brings no key.
  await vi.waitFor(async () => expect(await notices()).toEqual([LOST_KEY.en]), 20_000);
  expect(await fileOf(user, 'receipt2')).toEqual([7]);
});
