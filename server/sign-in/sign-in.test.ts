/*
 * Exercises the sign-in endpoints from outside, through requests to a running server, and compares
 * the status and English message of the answers. Except for two tests that create an app on fresh
 * storage, the tests that send requests share one demo server with its accounts, and run one after
 * the other. Passwords, e-mail addresses and two-step settings that a test changes therefore stay
 * changed, which is why several tests end by putting back what later ones sign in with. They also
 * share a clock that only the tests move, so locks, sessions, links and codes expire without real
 * waiting.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setClock } from '../../src/kernel/clock.ts';
import type { User } from '../../src/kernel/state.ts';
import { createApp } from '../app.ts';
import { COMPANY, TENANT, visitor } from '../testing/seed.ts';
import { demo, newStorage, textOfStorage, told } from '../testing/testing.ts';
import { hashSecret, secretFits } from './passwords.ts';
import { codeAt } from './two-step.ts';

const server = await demo();
const MINUTE = 60_000;

/** Tests move the clock on; it never goes back, so that codes count once in all of them. */
let now = Date.now();
// The callback reads `now` at each call, so a test that raises the variable moves the server's
// time at once. Between two such steps the time stands still, and parallel requests all see the
// same moment.
beforeEach(() => setClock(() => now));
// Ten minutes outlast the one-minute lock after wrong guesses, so the guesses of one test don't
// count in the next. Each row of a `test.each` table is a test of its own here. Counts that are
// kept for a day, as for unfinished sign-ins, do carry over.
afterEach(() => {
  now += 10 * MINUTE;
});

/**
 * An unknown or empty name must get the same answer as a wrong password, or the reply would reveal
 * which accounts exist.
 */
const wrong = [422, 'Incorrect username or password'];
const notValid = [422, 'The data sent is not valid. Check it and try again'];

describe('signing in', () => {
  test.each([
    ['by username, whatever its case', ' Sales ', 'tarqel2026', [200]],
    ['by e-mail address', 'SALES@example.com', 'tarqel2026', [200]],
    ['with a wrong password', 'store', 'tarqel2025', wrong],
    ['as nobody', 'nobody', 'tarqel2026', wrong],
    ['with an empty name', '', 'tarqel2026', wrong],
    ['with a control character after the name', 'sales\0', 'tarqel2026', notValid],
  ])('%s', async (_, login, password, expected) => {
    expect(await told(server.visitor().ask('POST', '/api/auth/login', { login, password }))).toEqual(expected);
  });

  test('five wrong guesses, made at once or one by one, close an account for a minute, whatever name they use', async () => {
    const guess = (password: string, login = 'cfo') => told(server.visitor().ask('POST', '/api/auth/login', { login, password }));
    const names = ['cfo', 'CFO ', 'cfo@example.com'];
    // The index modulo 3 spreads the eight guesses over three spellings of one account. If each
    // spelling had its own count, none would reach the limit: they would get 3, 3 and 2 guesses.
    const answers = await Promise.all(Array.from({ length: 8 }, (_, n) => guess(`wrong${n}`, names[n % 3])));
    // Five guesses are checked and the other three are refused. This holds for parallel requests
    // because a guess is counted before its password is checked. Which ones are refused depends on
    // timing, hence the sorting.
    expect(answers.map(([status]) => status).sort()).toEqual([422, 422, 422, 422, 422, 429, 429, 429]);
    // Even the right password is refused while the lock lasts. Otherwise guessing could go on, and
    // a different answer would give the password away.
    expect(await guess('tarqel2026')).toEqual([429, 'Too many attempts. Try again in a minute']);
    // A count holds while its end is later than now, and the end is one minute after the last
    // counted guess. One millisecond past the minute is thus clearly outside the lock.
    now += MINUTE + 1;
    expect(await guess('tarqel2026')).toEqual([200]);
  });

  test('guesses of others keep nobody from signing in with a browser that has done so before', async () => {
    const signIn = (password: string, Cookie = '') =>
      server.visitor().ask('POST', '/api/auth/login', { login: 'store', password }, { Cookie });
    const before = await signIn('tarqel2026');
    // Cuts attributes such as Path and Max-Age off, leaving the name=value pairs that a browser
    // would send back. Besides the session, these include the cookie by which the server knows the
    // browser again.
    const cookies = before.headers.getSetCookie().map((cookie) => cookie.split(';')[0]);
    // These guesses come without cookies and use up the count for unknown browsers. The clock
    // isn't moved afterwards, so the next two sign-ins, both with the right password, differ only
    // in their cookies: 429 without them, 200 with them.
    for (let n = 0; n < 5; n++) await signIn(`wrong${n}`);
    expect((await signIn('tarqel2026')).status).toBe(429);
    expect((await signIn('tarqel2026', cookies.join('; '))).status).toBe(200);
  });

  test('a session lasts as long as it is used, survives a restart and ends with the sign-out', async () => {
    const sales = await server.as('sales');
    const kept = sales.cookie();
    const again = await server.visitor().ask('POST', '/api/auth/login', { login: 'sales', password: 'tarqel2026' });
    // The browser must not forget it earlier.
    expect(Number(/Max-Age=(\d+)/.exec(again.headers.get('Set-Cookie') ?? '')?.[1])).toBeGreaterThan(10 * 24 * 60 * 60);
    // Ten days are longer than the week after which an unused session ends, so this passes only if
    // each use extends the session. The restart halfway shows that sessions are not just kept in
    // memory.
    for (let day = 0; day < 10; day++) {
      now += 24 * 60 * MINUTE;
      if (day === 5) await server.restart();
      expect((await sales.ask('GET', '/api/versions')).status).toBe(200);
    }
    await sales.call('POST /api/auth/logout');
    // Sends the cookie that was saved before the sign-out. Deleting it in the browser would not be
    // enough: the server itself has to end the token.
    expect((await server.visitor().ask('GET', '/api/versions', undefined, { Cookie: kept })).status).toBe(401);
    const away = await server.as('sales');
    // Eight days without a request exceed the week, in contrast to the daily use above.
    now += 8 * 24 * 60 * MINUTE;
    expect(await told(away.ask('GET', '/api/versions'))).toEqual([401, 'Your session has ended. Please sign in again']);
  });

  test('no secret is stored, and no script or other site gets the cookie', async () => {
    const somebody = server.visitor();
    const answer = await somebody.ask('POST', '/api/auth/login', { login: 'sales', password: 'tarqel2026' });
    const { code } = await somebody.call('POST /api/auth/recovery-code', { password: 'tarqel2026' });
    expect(answer.headers.get('Set-Cookie')).toMatch(/^(?=.*; HttpOnly)(?=.*; SameSite=(Lax|Strict))/);
    const stored = await textOfStorage(server.storage);
    // Proves that the storage was really read as text. Without this, an empty or unreadable dump
    // would pass the check for secrets below.
    expect(stored).toContain('sales@example.com');
    const secrets = ['tarqel2026', somebody.cookie().replace(/.*=/, ''), code, code.replaceAll('-', '')];
    expect(secrets.filter((secret) => stored.includes(secret))).toEqual([]);
  });

  test('a password that was hashed by an earlier release still fits, and no two hashes are the same', async () => {
    // By scrypt: a cost of 2 ** 4, blocks of 8, 3 passes.
    const stored = '4.MDEyMzQ1Njc4OWFiY2RlZg.cmE-uZR9FqfKcroRsejjEAxinM9L8vA-5rldc8ZKvrQ';
    // The cost is read from the stored text, so hashes made with another cost keep working. Block
    // size and passes are constants that the text doesn't contain: changing them would make
    // existing hashes useless, and this line would fail.
    expect([await secretFits('tarqel2026', stored), await secretFits('tarqel2025', stored)]).toEqual([true, false]);
    // The same secret and cost give different texts because each hash gets a new random salt.
    expect(await hashSecret('tarqel2026', 4)).not.toBe(await hashSecret('tarqel2026', 4));
  });

  test('the phone shell gets its token with the reply and no cookie', async () => {
    const shell = { 'X-Tarqel-Mobile': '1' };
    const answer = await server.visitor().ask('POST', '/api/auth/login', { login: 'sales', password: 'tarqel2026' }, shell);
    const { mobileToken } = await answer.json();
    expect(answer.headers.get('Set-Cookie')).toBeNull();
    // The header that marks the phone shell is needed here too: without it, the server looks for
    // the session in the cookie and ignores Authorization.
    const bearer = { ...shell, Authorization: `Bearer ${mobileToken}` };
    expect((await server.visitor().ask('GET', '/api/versions', undefined, bearer)).status).toBe(200);
  });
});

test('of two who set up the platform at once, one becomes its owner', async () => {
  // Needs storage of its own, as the platform must not have an owner yet. The low cost keeps
  // hashing fast.
  const app = await createApp({ ...(await newStorage()), hashCost: 2 });
  const setUp = (username: string) =>
    told(
      visitor(app).ask('POST', '/api/setup/owner', {
        name: 'A',
        username,
        email: `${username}@example.com`,
        password: 'tarqel2026',
      }),
    );
  expect(await visitor(app).call('GET /api/setup/status')).toEqual({ hasOwner: false, signUp: false });
  const refused = [403, 'The platform already has an owner. Please sign in'];
  // Either request may win. Sorting compares the answers as text, which puts the 200 before the
  // 403.
  expect((await Promise.all([setUp('one'), setUp('two')])).sort()).toEqual([[200], refused]);
  expect(await setUp('three')).toEqual(refused);
  await app.close();
});

describe('two-step verification', () => {
  test('is asked for at every sign-in once it is on; each code counts once, a ticket five times', async () => {
    const sales = await server.as('sales');
    const { secret } = await sales.call('POST /api/auth/mfa/setup', { password: 'tarqel2026' });
    // The spaces around the code stand for careless typing and must not matter. Enabling also uses
    // this code up.
    await sales.call('POST /api/auth/mfa/enable', { code: ` ${codeAt(secret, now)} ` });
    expect(await sales.call('GET /api/auth/mfa')).toMatchObject({
      enabled: true,
      required: false,
      policy: { can: false, on: false },
    });

    const again = server.visitor();
    const second = async (code: string, ticket: string) => told(again.ask('POST', '/api/auth/mfa', { ticket, code }));
    const ticketOf = async () => ((await again.signIn(server.signIn('sales'))) as { ticket: string }).ticket;
    const ticket = await ticketOf();
    expect((await again.ask('GET', '/api/versions')).status).toBe(401);
    // The clock hasn't moved, so this is the very code that switched two-step verification on. It
    // is refused although it is still current.
    expect(await second(codeAt(secret, now), ticket)).toEqual([422, 'The code is incorrect']);
    // Codes change every 30 seconds, so half a minute later there is a fresh one. The same ticket
    // still accepts it after one wrong try.
    now += MINUTE / 2;
    expect(await second(codeAt(secret, now), ticket)).toEqual([200]);
    expect((await again.ask('GET', '/api/versions')).status).toBe(200);

    const other = await ticketOf();
    for (let n = 0; n < 5; n++) expect((await second('000000', other))[0]).toBe(422);
    // Gives the right code a new time step, so that the refusal below can't come from a code that
    // was used before. It is the ticket that is used up after five wrong codes.
    now += MINUTE;
    expect(await second(codeAt(secret, now), other)).toEqual([401, 'Too many wrong codes. Please sign in again']);
    // The password is wrong on purpose: that two-step verification is already on is checked first,
    // so no guess is counted.
    expect(await told(sales.ask('POST', '/api/auth/mfa/setup', { password: 'x' }))).toEqual([
      422,
      'Two-step verification is already on',
    ]);
    await sales.call('POST /api/auth/mfa/disable', { password: 'tarqel2026' });
    expect(await again.signIn(server.signIn('sales'))).toHaveProperty('boot');
  });

  test('an administrator can demand it of everybody in the company', async () => {
    const [admin, store] = [await server.as('admin'), await server.as('store')];
    await admin.call('POST /api/tenant/mfa-policy', { on: true });
    // This session was opened before the policy was set. The demand applies to it at once, not
    // just from the next sign-in.
    const refused = await store.ask('GET', '/api/versions');
    expect([refused.status, await refused.json()]).toEqual([
      403,
      {
        code: 'mfa_required',
        error: { code: 'mfa_required', ar: expect.any(String), en: 'Switch on two-step verification to continue' },
      },
    ]);
    expect(await store.call('GET /api/bootstrap')).toMatchObject({ gate: 'mfa' });
    const { secret } = await store.call('POST /api/auth/mfa/setup', { password: 'tarqel2026' });
    await store.call('POST /api/auth/mfa/enable', { code: codeAt(secret, now) });
    expect((await store.ask('GET', '/api/versions')).status).toBe(200);
    expect((await store.ask('POST', '/api/auth/mfa/disable', { password: 'tarqel2026' })).status).toBe(403);

    // The administrator belongs to the company as well and has to meet the demand. At the end the
    // policy goes first, because two-step verification can't be switched off while it is demanded;
    // later tests sign in as admin with the password alone.
    const own = await admin.call('POST /api/auth/mfa/setup', { password: 'tarqel2026' });
    await admin.call('POST /api/auth/mfa/enable', { code: codeAt(own.secret, now) });
    await admin.call('POST /api/tenant/mfa-policy', { on: false });
    await admin.call('POST /api/auth/mfa/disable', { password: 'tarqel2026' });
  });

  test('the operator cannot work without it', async () => {
    const strict = await demoWithout();
    expect(strict).toMatchObject({ status: 403, gate: 'mfa', why: 'platform' });
  });

  async function demoWithout() {
    const app = await createApp({ ...(await newStorage()), hashCost: 2 });
    const owner = visitor(app);
    await owner.call('POST /api/setup/owner', { name: 'A', username: 'one', email: 'one@example.com', password: 'tarqel2026' });
    const { status } = await owner.ask('GET', '/api/platform');
    const { gate } = await owner.call('GET /api/bootstrap');
    const { why } = await owner.call('GET /api/auth/mfa');
    // Closes the app before the answers are compared, so a failed comparison doesn't leave it
    // open.
    await app.close();
    return { status, gate, why };
  }
});

describe('a forgotten password', () => {
  // The address of a request is the sender's choice.
  const forgot = (login: string) => told(server.visitor().ask('POST', 'http://other.example/api/auth/forgot', { login }));
  const reset = (token: string, password: string) => told(server.visitor().ask('POST', '/api/auth/reset', { token, password }));
  const dead = [422, 'This link is no longer valid. Ask for a new one'];

  /** The token of the link that is mailed to the user. */
  async function mailedToken(login: string): Promise<string> {
    now += MINUTE;
    const earlier = server.mails().length;
    expect(await forgot(login)).toEqual([200]);
    // Polls until the expectations hold, since the mail may be sent after the reply. Exactly one
    // more mail is expected, and the first in the list is taken as the newest.
    const mail = await vi.waitFor(() => {
      const mails = server.mails();
      expect(mails).toHaveLength(earlier + 1);
      expect(mails[0]).toContain(`To: ${login}@example.com`);
      return mails[0] as string;
    });
    // The request went to other.example, yet the link must name the server's own address. If it
    // followed the request, anyone could have a working token mailed in a link to a host of their
    // choice.
    return /http:\/\/localhost\/#reset=([\w-]{43})/.exec(mail)?.[1] as string;
  }

  test('is replaced with a link that counts once, for half an hour, and ends all sessions', async () => {
    expect(await forgot('nobody')).toEqual([200]);
    const before = await server.as('accountant');
    const token = await mailedToken('accountant');
    // A password that breaks the rules must not use the token up: the same token works in the next
    // line.
    expect(await reset(token, 'short1')).toEqual([422, 'Password must be at least 8 characters with letters and digits']);
    expect((await Promise.all([reset(token, 'another2026'), reset(token, 'another2026')])).sort()).toEqual([[200], dead]);
    expect((await before.ask('GET', '/api/versions')).status).toBe(401);
    await server.visitor().signIn({ username: 'accountant', password: 'another2026' });
    const late = await mailedToken('accountant');
    now += 31 * MINUTE;
    expect(await reset(late, 'another2027')).toEqual(dead);
  });

  test('is replaced with the recovery code, however it is typed, which another one follows', async () => {
    const admin = await server.as('admin');
    const { code } = await admin.call('POST /api/auth/recovery-code', { password: 'tarqel2026' });
    const recover = (typed: string) =>
      server.visitor().ask('POST', '/api/auth/recover', { login: 'admin', code: typed, password: 'tarqel2026' });
    expect(await told(recover('AAAA-BBBB-CCCC'))).toEqual([422, 'Recovery code is incorrect']);
    // Lower case, spaces for hyphens and a leading space must all be accepted. The reply carries a
    // new code, after which the old one is refused and the new one works. Each recovery sets the
    // demo password again, so later tests can still sign in as admin.
    const reply = await (await recover(` ${code.toLowerCase().replaceAll('-', ' ')}`)).json();
    expect(reply).toEqual({ username: 'admin', code: expect.stringMatching(/^(\w{4}-){2}\w{4}$/) });
    expect((await recover(code)).status).toBe(422);
    expect((await recover(reply.code)).status).toBe(200);
  });
});

describe('at an open page', () => {
  const wrong = [422, 'Current password is incorrect'];
  // biome-ignore format: a table
  test.each([
    ['another e-mail address and recovery code', 'auth/security', { email: 'thief@example.com' }],
    ['a new recovery code', 'auth/recovery-code', {}],
    ['two-step verification on another phone', 'auth/mfa/setup', {}],
    ['another password', 'auth/password', { next: 'thief2026' }],
    ['an API key', 'devkeys', { company: COMPANY, name: 'x', scope: 'read' }],
    ['a webhook', 'webhooks', { company: COMPANY, url: 'https://example.com', events: ['invoice.issued'] }],
  ])('%s takes the password', async (_, path, body) => {
    // Each row spends one wrong guess on the same account. Within a single minute the sixth row
    // would find five counted guesses and get 429; the ten minutes between tests prevent that.
    const admin = await server.as('admin');
    // One body serves all rows: the password change reads `current`, the other endpoints read
    // `password`.
    const sent = { ...body, password: 'guess2026', current: 'guess2026' };
    expect(await told(admin.ask('POST', `/api/${path}`, sent))).toEqual(wrong);
    expect((await admin.ask('POST', `/api/${path}`, body)).status).toBe(422);
  });

  test('administrators change how they sign in with their password alone, not as that of another user', async () => {
    const admin = await server.as('admin');
    const { store, version } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
    const self = store.users.find(({ username }) => username === 'admin') as User;
    for (const [path, body] of Object.entries({ password: { password: 'thief2026' }, 'mfa-reset': {} }))
      expect((await admin.ask('POST', `/api/users/${self.id}/${path}`, body)).status).toBe(422);

    // Builds the upload of a page that loaded the store earlier: it changes the administrator's
    // own address and the role of one other user. Comparing with `===` works because `self` was
    // taken from this same list.
    const withEmail = (email: string, role = 'sales') => ({
      ...store,
      version,
      users: store.users.map((user) => ({ ...user, ...(user === self ? { email } : user.username === 'store' && { role }) })),
    });
    const upload = (sent: object) => told(admin.ask('PUT', `/api/tenants/${TENANT}/store`, sent));
    expect(await upload(withEmail('thief@example.com'))).toEqual([422, 'To change your own email, enter your password']);
    await admin.call('POST /api/auth/security', { email: 'New@example.com', password: 'tarqel2026' });
    // A page that still has the earlier address changes something else.
    expect(await upload(withEmail(self.email ?? '', 'store'))).toEqual([200]);
    // The upload with the earlier address was accepted but did not bring that address back. The
    // new one is stored in lower case.
    expect((await admin.call('GET /api/bootstrap')).me.email).toBe('new@example.com');
    await admin.call('POST /api/auth/security', { email: 'admin@example.com', password: 'tarqel2026' });
  });
});

test('a password that an administrator sets ends what was open, and opens nothing until it is replaced', async () => {
  const [admin, hr] = [await server.as('admin'), await server.as('hr')];
  const names = { ar: 'فهد', en: '', username: 'fahad', email: 'fahad@example.com' };
  const added = { ...names, role: 'sales', active: false, password: 'given2026', tenant: TENANT };
  expect((await admin.call('POST /api/users', added)).user.mustChange).toBe(true);
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  const { id = '' } = store.users.find((one) => one.role === 'hr') ?? {};
  await admin.call('POST /api/users/:id/password', { password: 'given2026' }, id);
  expect((await hr.ask('GET', '/api/versions')).status).toBe(401);

  // Compared as a whole, so that any further data in the answer, such as companies, fails the
  // test.
  const empty = { edition: 'cloudflare', kind: 'user', gate: 'password', me: expect.objectContaining({ mustChange: true }) };
  expect(await hr.signIn({ username: 'hr.officer', password: 'given2026' })).toEqual({ boot: empty });
  expect(await hr.call('GET /api/bootstrap')).toEqual(empty);
  // The last two rows send the right temporary password and are refused all the same. Otherwise
  // whoever knows it could get a recovery code or set up two-step verification before the user has
  // chosen a password.
  for (const [method, path, body] of [
    ['GET', 'versions'],
    ['GET', 'platform'],
    ['GET', `tenants/${TENANT}/store`],
    ['GET', `companies/${COMPANY}`],
    ['POST', 'auth/recovery-code', { password: 'given2026' }],
    ['POST', 'auth/mfa/setup', { password: 'given2026' }],
  ] as const)
    expect(await told(hr.ask(method, `/api/${path}`, body))).toEqual([403, 'Choose a new password to continue']);

  const replace = (current: string, next: string) => told(hr.ask('POST', '/api/auth/password', { current, next }));
  expect(await replace('wrong', 'chosen2026')).toEqual([422, 'Current password is incorrect']);
  expect(await replace('given2026', 'given2026')).toEqual([422, 'Choose another password than the temporary one']);
  expect(await replace('given2026', 'chosen2026')).toEqual([200]);
  // The session that made the change stays open and now gets the full data, without another
  // sign-in.
  expect(await hr.call('GET /api/bootstrap')).toHaveProperty('companies');
});
