import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { setClock } from '../../src/kernel/clock.ts';
import { emptyCompany } from '../../src/ledger/company.ts';
import { ctyApply } from '../../src/ledger/countries.ts';
import { defaultRoles, defaultRules } from '../../src/tenancy/roles.rules.ts';
import { COMPANY, TENANT } from '../testing/seed.ts';
import { standInMail } from '../testing/stand-in-mail.ts';
import { demo, told } from '../testing/testing.ts';
import { codeAt } from './two-step.ts';

/** Who has known a secret of somebody else's account, or has made the account, stays out once its owner has a password. */

const server = await demo();
const MINUTE = 60_000;
let now = Date.now();
beforeEach(() => setClock(() => now));
afterAll(() => setClock());

const PASSWORD = 'tarqel2026';
const post = (path: string, body: object) => told(server.visitor().ask('POST', `/api/auth/${path}`, body));
const recover = (login: string, code: string) => post('recover', { login, code, password: 'thief2026' });
const wrongCode = [422, 'Recovery code is incorrect'];

const mailsTo = (email: string): string[] => server.mails().filter((mail) => mail.includes(`To: ${email}\n`));

/** The token of the link that is mailed to an address. */
async function mailedToken(email: string): Promise<string> {
  const links = () => mailsTo(email).flatMap((mail) => /#reset=([\w-]{43})/.exec(mail)?.[1] ?? []);
  const earlier = links();
  expect(await post('forgot', { login: email })).toEqual([200]);
  return vi.waitFor(() => links().find((token) => !earlier.includes(token)) ?? expect.fail('no mail'));
}

test('only users get their recovery code, which ends when somebody else sets their password', async () => {
  const [admin, noura] = [await server.as('admin'), server.visitor()];
  const names = { ar: 'نورة', en: '', username: 'noura', email: 'noura@example.com' };
  const added = { ...names, role: 'sales', active: true, password: 'given2026', tenant: TENANT };
  const reply = await admin.call('POST /api/users', added);
  expect(reply).not.toHaveProperty('code');

  const { id } = reply.user;
  const choose = async (current: string, next: string): Promise<string> => {
    await noura.signIn({ username: 'noura', password: current });
    return (await noura.call('POST /api/auth/password', { current, next })).code ?? '';
  };
  const first = await choose('given2026', 'first2026');
  expect(first).toMatch(/^(\w{4}-){2}\w{4}$/);
  // Somebody may have seen both.
  const second = await choose('first2026', 'second2026');
  expect(await recover('noura', first)).toEqual(wrongCode);

  await admin.call('POST /api/users/:id/password', { password: 'given2027' }, id);
  expect(await recover('noura', second)).toEqual(wrongCode);
  const third = await choose('given2027', 'third2026');
  expect(await recover('noura', third)).toEqual([200]);
});

test('who has signed up with the address of somebody else is out once its owner has reset the password by mail', async () => {
  const [stranger, email] = [server.visitor(), 'huda@example.com'];
  const data = emptyCompany();
  ctyApply(data, 'SA');
  const { boot, recoveryCode, username } = await stranger.call('POST /api/signup', {
    ...{ name: 'هدى', company: 'تمور', country: 'SA', phone: '0501234567', email, password: PASSWORD },
    ...{ agree: true, t: 9000, lang: 'ar', data, roles: defaultRoles(), approvalRules: defaultRules() },
  });
  const [company = ''] = Object.keys(boot.companies);
  const { key } = await stranger.call('POST /api/devkeys', { company, name: '', scope: 'read', password: PASSWORD });
  const { secret } = await stranger.call('POST /api/auth/mfa/setup', { password: PASSWORD });
  await stranger.call('POST /api/auth/mfa/enable', { code: codeAt(secret, now) });
  // A colleague who moves the address and back proves nothing.
  const [tenant = ''] = Object.keys(boot.stores);
  const added = { ar: 'صديق', en: '', username: 'friend', email: 'friend@example.com', role: 'admin', active: true, tenant };
  await stranger.call('POST /api/users', { ...added, password: PASSWORD });
  const friend = server.visitor();
  await friend.firstSignIn({ username: 'friend', password: PASSWORD });
  for (const moved of ['moved.away@example.com', email]) {
    const { store } = await friend.call('GET /api/tenants/:id/store', undefined, tenant);
    const users = store.users.map((user) => (user.username === username ? { ...user, email: moved } : user));
    await friend.call('PUT /api/tenants/:id/store', { ...store, users }, tenant);
  }
  const readBooks = () => server.request('/api/v1/company', { headers: { Authorization: `Bearer ${key}` } });
  expect((await readBooks()).status).toBe(200);

  const owner = server.visitor();
  const reset = async (password: string) => owner.call('POST /api/auth/reset', { token: await mailedToken(email), password });
  const { code, ended } = await reset('huda-2026');
  expect(ended).toEqual({ twoStep: true, keys: 1, users: 1 });
  expect((await readBooks()).status).toBe(401);
  expect((await stranger.ask('GET', '/api/versions')).status).toBe(401);
  expect(await recover(username, recoveryCode)).toEqual(wrongCode);
  expect(await owner.signIn({ username: email, password: 'huda-2026' })).toHaveProperty('boot');

  // From now on the address is hers: what she sets up outlives a forgotten password.
  now += MINUTE;
  const own = await owner.call('POST /api/auth/mfa/setup', { password: 'huda-2026' });
  await owner.call('POST /api/auth/mfa/enable', { code: codeAt(own.secret, now) });
  expect(await reset('huda-2027')).toEqual({ username, code: expect.not.stringMatching(code ?? '') });
  expect(await owner.signIn({ username: email, password: 'huda-2027' })).toHaveProperty('mfa');
});

test('links that were mailed to an earlier address end with it, and it is told', async () => {
  const [sales, admin] = [await server.as('sales'), await server.as('admin')];
  const token = await mailedToken('sales@example.com');
  await sales.call('POST /api/auth/security', { email: 'moved@example.com', password: PASSWORD });
  expect((await post('reset', { token, password: 'thief2026' }))[0]).toBe(422);
  const told = (email: string) =>
    vi.waitFor(() => expect(mailsTo(email).join()).toContain('no longer belongs to the account sales'));
  await told('sales@example.com');

  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  const users = store.users.map((user) => (user.username === 'sales' ? { ...user, email: 'sales@example.com' } : user));
  await admin.call('PUT /api/tenants/:id/store', { ...store, users }, TENANT);
  await told('moved@example.com');
});

test('two-step verification takes a confirmed address, so that a reset by mail never gets past it', async () => {
  const mailServer = await standInMail();
  const strict = await demo({ smtp: mailServer.address });
  const codeTo = (email: string): string => {
    const mail = mailServer.mails.find((text) => text.includes(`To: ${email}`) && text.includes('The code'));
    return /code (\d{6})/.exec(mail ?? '')?.[1] ?? '';
  };
  const [phone, sales] = [await strict.as('sales'), await strict.as('sales')];
  const ask = (path: string, body: object) => told(sales.ask('POST', `/api/auth/${path}`, body));
  await sales.call('POST /api/auth/security', { email: 'typo@example.com', password: PASSWORD });

  expect(await sales.call('POST /api/auth/mfa/setup', { password: PASSWORD })).toMatchObject({ mailed: 'typo@example.com' });
  const moved = { password: PASSWORD, email: 'sales2@example.com' };
  const { secret } = await sales.call('POST /api/auth/mfa/setup', moved);
  const code = () => codeAt(secret, now);
  const notConfirmed = [422, 'The code from the mail is incorrect'];
  for (const mailed of [undefined, codeTo('typo@example.com')])
    expect(await ask('mfa/enable', { code: code(), mailed })).toEqual(notConfirmed);
  expect(await ask('mfa/enable', { code: code(), mailed: codeTo('sales2@example.com') })).toEqual([200]);
  expect((await phone.ask('GET', '/api/versions')).status).toBe(401);

  // The next address has to be confirmed as well.
  const next = { email: 'sales3@example.com', password: PASSWORD };
  expect(await ask('security', next)).toEqual([422, 'Enter the code that was sent to sales3@example.com']);
  expect(await ask('security', { ...next, code: '12345' })).toEqual(notConfirmed);
  expect(await ask('security', { ...next, code: codeTo('sales3@example.com') })).toEqual([200]);

  await strict.visitor().call('POST /api/auth/forgot', { login: 'sales' });
  const link = await vi.waitFor(() => {
    const found = /#reset=([\w-]{43})/.exec(mailServer.mails[0] ?? '');
    return (found as RegExpExecArray)[1];
  });
  expect(await told(strict.visitor().ask('POST', '/api/auth/reset', { token: link, password: 'other2026' }))).toEqual([200]);
  expect(await strict.visitor().signIn({ username: 'sales', password: 'other2026' })).toHaveProperty('mfa');

  // While no mail gets out, it can be switched on without a code.
  mailServer.close();
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  const store = await strict.as('store');
  await store.call('POST /api/auth/security', { email: 'keeper@example.com', password: PASSWORD });
  const own = await store.call('POST /api/auth/mfa/setup', { password: PASSWORD });
  expect(own).not.toHaveProperty('mailed');
  await store.call('POST /api/auth/mfa/enable', { code: codeAt(own.secret, now) });
  said.mockRestore();
});

test('who has a password and guesses codes waits ever longer, and the owner is told and gets in', async () => {
  const cfo = await server.as('cfo');
  const { secret } = await cfo.call('POST /api/auth/mfa/setup', { password: PASSWORD });
  await cfo.call('POST /api/auth/mfa/enable', { code: codeAt(secret, now) });
  const begin = (headers: Record<string, string> = {}) =>
    server.visitor().ask('POST', '/api/auth/login', { login: 'cfo', password: PASSWORD }, headers);
  const signIn = async (headers: Record<string, string> = {}): Promise<Response> => {
    now += MINUTE;
    const { ticket } = await (await begin(headers)).json();
    return server.visitor().ask('POST', '/api/auth/mfa', { ticket, code: codeAt(secret, now) }, headers);
  };
  const known = (await signIn()).headers.getSetCookie().map((cookie) => cookie.split(';')[0]);

  /** Guesses until the next sign-in is refused, and returns how many codes were tried. */
  async function guess(): Promise<number> {
    for (let tried = 0; ; ) {
      const begun = await begin();
      if (begun.status === 429) return tried;
      const { ticket } = await begun.json();
      while ((await post('mfa', { ticket, code: '000000' }))[0] === 422) tried++;
    }
  }
  expect(await guess()).toBe(20);
  expect(mailsTo('cfo@example.com')).toEqual([expect.stringContaining('wrong codes')]);
  // Elsewhere the owner doesn't wait, even without having signed in there before.
  expect((await signIn({ 'X-Forwarded-For': '203.0.113.9' })).status).toBe(200);
  const later: number[] = [];
  for (let minute = 0; minute < 60; minute++) {
    now += MINUTE;
    if (await guess()) later.push(minute);
  }
  expect(later).toEqual([0, 2, 6, 14, 30]);

  // A browser that has signed in before has a count of its own.
  expect((await signIn({ Cookie: known.join('; ') })).status).toBe(200);
  // A new password ends the waiting everywhere.
  const token = await mailedToken('cfo@example.com');
  expect(await post('reset', { token, password: PASSWORD })).toEqual([200]);
  expect((await signIn()).status).toBe(200);
});

test("a switched-off user's sessions don't come back when the user is switched on", async () => {
  const [admin, store] = [await server.as('admin'), await server.as('store')];
  const setActive = async (active: boolean) => {
    const { store, version } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
    const users = store.users.map((user) => (user.username === 'store' ? { ...user, active } : user));
    await admin.call('PUT /api/tenants/:id/store', { ...store, version, users }, TENANT);
  };
  const read = () => told(store.ask('GET', `/api/companies/${COMPANY}`));
  await setActive(false);
  expect(await read()).toEqual([401, 'Your account was deactivated']);
  await setActive(true);
  expect(await read()).toEqual([401, 'Your session has ended. Please sign in again']);
});
