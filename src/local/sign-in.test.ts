/*
 * Tests sign-in, the lock after repeated failures, the uniqueness of names and addresses, and the
 * storage of credentials. Each test starts with fresh platform and tenant records in a
 * localStorage backed by a Map. tried() turns a sign-in into one string, either the place reached
 * or the English error, so that cases fit in a table.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { nowMs, setClock } from '../kernel/clock.ts';
import { CO_ID, CURU, OWNER, PLAT, S, SUPPORT, setPLAT, type User } from '../kernel/state.ts';
import { TErr } from '../kernel/texts.ts';
import { emailRule, usernameRule } from '../tenancy/accounts.ts';
import { setEdition } from '../tenancy/edition.ts';
import { defaultRoles, defaultRules } from '../tenancy/roles.rules.ts';
import { enterTenant } from '../tenancy/sign-in.ts';
import { lsGet, lsSet, TKEY } from '../tenancy/storage.ts';
import { closeBooks, setSession } from '../tenancy/stores.ts';
import { codeFits, hashPw, newPassword, newRecovery } from './credentials.ts';
import { LOCAL } from './edition.ts';
import { signIn } from './sign-in.ts';

// Entering an account draws the screen, which these tests have no use for.
vi.mock('../shell/frame.ts', () => ({ render: () => {}, renderLogin: { wrap() {} } }));
vi.mock('../tenancy/recovery.ts');
setEdition(LOCAL);
const kept = new Map<string, string>();
vi.stubGlobal('localStorage', {
  // Missing keys give null, as in a real localStorage, not the undefined of a Map.
  getItem: (key: string) => kept.get(key) ?? null,
  setItem: (key: string, text: string) => kept.set(key, text),
});

/**
 * The extra fields come last, so they can override the defaults and even the salt and hash.
 */
const account = async (username: string, password: string, more: Partial<User> = {}) => ({
  id: `id-${username}`,
  username,
  ar: username,
  en: '',
  email: `${username}@x.example`,
  role: 'admin',
  ...(await newPassword(password)),
  ...more,
});

const company = (id: string) => ({ id, ar: id, en: id, created: '' });

// The failure count and lock in sign-in.ts are module state that this doesn't reset, so they carry
// over from one test to the next.
beforeEach(async () => {
  kept.clear();
  setClock();
  setSession(null);
  closeBooks();
  const tenant = (id: string, companies: string[]) => ({
    id,
    code: id,
    ar: id,
    en: id,
    contact: { name: '', email: '', phone: '' },
    companies: companies.map(company),
    created: '',
    notes: '',
  });
  // The owner shares an address with majed of T2, so only the password decides which of the two
  // signs in.
  setPLAT({
    v: 1,
    owners: [{ ...(await account('owner', 'owner-123', { email: 'both@x.example' })), created: '' }],
    tenants: [tenant('T1', ['A', 'B']), tenant('T2', ['C'])],
    audit: [],
    seq: {},
    created: '',
  });
  const store = (id: string, users: User[]) =>
    lsSet(TKEY(id), { id, users, roles: defaultRoles(), approvalRules: defaultRules() });
  // Each user covers one case: layan returns to her last company, fahad's last company is not
  // among those assigned to him, noura's only company doesn't exist, salem is inactive and hind
  // has no password.
  store('T1', [
    await account('layan', 'layan-123', { email: 'Layan@X.example', lastCo: 'B' }),
    await account('fahad', 'fahad-123', { companies: ['B'], lastCo: 'A' }),
    await account('noura', 'noura-123', { companies: ['gone'] }),
    await account('salem', 'salem-123', { active: false }),
    { ...(await account('hind', '')), salt: undefined, hash: undefined, email: '' },
  ]);
  store('T2', [await account('majed', 'majed-123', { email: 'both@x.example' })]);
});

/** Where a sign-in leads, or why it leads nowhere. */
async function tried(login: string, password: string): Promise<string> {
  try {
    await signIn(login, password);
    return OWNER ? 'console' : `${CURU?.username} in ${CO_ID}`;
  } catch (error) {
    // Anything but a TErr is a crash, not a refusal, and must fail the test.
    if (!(error instanceof TErr)) throw error;
    // A refused sign-in must leave no user, owner or books open, even when the password was right,
    // as with noura.
    expect([CURU, OWNER, S]).toEqual([null, null, null]);
    return error.en;
  }
}

const WRONG = 'Incorrect username or password';
const LOCKED = 'Too many attempts. Try again in a minute';

describe('signing in', () => {
  // Case and outer spaces are ignored in the login but count in the password, hence the trailing
  // space in the refused row for layan.
  test.each([
    ['owner', 'owner-123', 'console'],
    ['both@x.example', 'owner-123', 'console'],
    ['both@x.example', 'majed-123', 'majed in C'],
    ['layan', 'layan-123', 'layan in B'],
    [' LAYAN@x.example ', 'layan-123', 'layan in B'],
    ['layan', 'layan-123 ', WRONG],
    ['fahad', 'fahad-123', 'fahad in B'],
    ['noura', 'noura-123', 'No company is assigned to you. Contact your administrator'],
    ['salem', 'salem-123', WRONG],
    ['hind', '', WRONG],
    ['', '', WRONG],
    ['nobody', 'layan-123', WRONG],
  ])('%j with %j: %s', async (login, password, expected) => {
    expect(await tried(login, password)).toBe(expected);
    // A success ends the count of failures.
    await tried('owner', 'owner-123');
  });

  test('is written down by the person, not by who helps in that person’s place', async () => {
    await tried('layan', 'layan-123');
    const before = CURU?.lastLogin;
    expect([before, S.audit.at(-1)]).toEqual([expect.any(String), expect.objectContaining({ act: 'login', ref: 'layan' })]);
    const tenant = PLAT?.tenants[0];
    // The third argument marks the entry as support: the log gets a support entry, and lastLogin
    // keeps the value from the user's own sign-in.
    if (tenant && CURU) enterTenant(tenant, CURU, 'id-owner');
    expect([SUPPORT, CURU?.lastLogin, S.audit.at(-1)?.act]).toEqual(['id-owner', before, 'support']);
  });
});

test('five failures close the page for a minute, also to the right password', async () => {
  let now = nowMs();
  // The clock stands still unless the test moves it, so the lock can be measured to the
  // millisecond.
  setClock(() => now);
  const said: string[] = [];
  for (let i = 0; i < 5; i++) said.push(await tried('layan', 'guess'));
  // The fifth attempt starts the lock but still reports a wrong password; the refusal shows from
  // the next attempt on.
  expect(said).toEqual(Array(5).fill(WRONG));
  now += 59_999;
  expect(await tried('layan', 'layan-123')).toBe(LOCKED);
  // The lock holds while the time is below its end, so 59,999 ms is refused and 60,000 ms is let
  // in.
  now += 1;
  expect(await tried('layan', 'layan-123')).toBe('layan in B');
});

test('a name or an e-mail address belongs to one account of the whole platform', () => {
  expect(() => usernameRule('majed')).toThrow('already taken');
  expect(() => emailRule('layan@x.example')).toThrow('linked to another user');
  // With the account's own id the same name passes, so a user can be saved unchanged.
  usernameRule('majed', 'id-majed');
  emailRule('layan@x.example', 'id-layan');
});

test('a new recovery code ends the one before, and nothing is kept in the clear', async () => {
  const user = (lsGet(TKEY('T1')) as { users: User[] }).users[0] as User;
  const codes: string[] = [];
  for (let n = 0; n < 2; n++) {
    const { code, fields } = await newRecovery();
    // Lower case shows that a code fits however its letters are typed.
    codes.push(code.toLowerCase());
    Object.assign(user, fields);
  }
  // Both codes are tried on the same user after the second round, when the first salt and hash
  // have been overwritten.
  expect(await Promise.all(codes.map((code) => codeFits(user, code)))).toEqual([false, true]);
  expect(JSON.stringify(user)).not.toContain(codes[1]?.slice(0, 4).toUpperCase());
});

test('passwords are stored as before: what older data holds still fits', async () => {
  expect(await hashPw('salt', 'secret12')).toBe('9e39b244ceb3a4a5459527cfda7a5c4bab4658e5ed34477c1012293901c2bc45');
  // Without crypto.subtle the digest call throws, and hashPw falls back to plainHash, whose
  // results start with f.
  vi.stubGlobal('crypto', {});
  expect(await hashPw('salt', 'secret12')).toBe('f1f1b40c8949381de');
  // This also removes the localStorage stub set at the top, so a test added below would need to
  // stub it again.
  vi.unstubAllGlobals();
});
