/*
 * Tests how the browser edition keeps its stores when texts are damaged, room runs out, a page
 * reloads or data of the older edition is found. Each test starts with new fake storages and no
 * session, and most call subscriber() to get one tenant with two companies and one user. The state
 * lives in shared module variables, so beforeEach closes the books and the session before the next
 * test.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { CURU, PLAT, S, SUPPORT, setPLAT, TEN, TREC } from '../kernel/state.ts';
import { emptyCompany } from '../ledger/company.ts';
import { toast } from '../shell/messages.ts';
import { setEdition } from '../tenancy/edition.ts';
import { CKEY, lsGet, lsSet, PK, TKEY } from '../tenancy/storage.ts';
import { closeBooks, openCompany, openTenant, save, setSession } from '../tenancy/stores.ts';
import { LOCAL } from './edition.ts';
import { load } from './start.ts';
import { isUnreadable } from './storage.ts';

// Replaces toast with a mock whose calls can be counted.
vi.mock('../shell/messages.ts');
setEdition(LOCAL);

/** A browser's storage with room for so many characters. */
class FakeStorage {
  [key: string]: unknown;
  constructor(room = Number.POSITIVE_INFINITY) {
    // The methods are not enumerable, so Object.keys() lists the stored keys alone, as it does for
    // a browser's storage. eraseDevice() and aside() go through the keys that way.
    const own = (value: unknown) => ({ value, enumerable: false });
    Object.defineProperties(this, {
      getItem: own((key: string) => (Object.hasOwn(this, key) ? this[key] : null)),
      removeItem: own((key: string) => delete this[key]),
      setItem: own((key: string, text: string) => {
        // The old text of the key being written does not count, since the new one replaces it.
        // With room for 10, a key holding 8 characters can be rewritten with 10 if nothing else is
        // stored.
        const used = Object.entries(this).reduce((n, [name, value]) => n + (name === key ? 0 : String(value).length), 0);
        if (used + text.length > room) throw new Error('full');
        this[key] = text;
      }),
    });
  }
}

const stored = () => localStorage as unknown as Record<string, string>;
const aside = (key: string) => Object.keys(localStorage).filter((name) => name.startsWith(`${key}.unreadable`));

const user = { id: 'u1', username: 'layan', ar: 'ليان', en: 'Layan', email: '', role: 'admin' };

function subscriber(): void {
  load();
  const names = { ar: 'رواق', en: 'Riwaq' };
  PLAT?.tenants.push({
    id: 'T1',
    code: 'SUB-0001',
    ...names,
    contact: { name: '', email: '', phone: '' },
    companies: ['C1', 'C2'].map((id) => ({ id, ar: `شركة ${id}`, en: '', created: '' })),
    created: '',
    notes: '',
  });
  openTenant('T1');
  // A copy, because the reload tests change this record and the constant must stay as it is for
  // the others.
  TEN?.users.push({ ...user });
  openCompany('C1');
  save();
}

beforeEach(() => {
  // The message about unreadable books is sent through setTimeout, so the tests run it by hand.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  vi.stubGlobal('localStorage', new FakeStorage());
  vi.stubGlobal('sessionStorage', new FakeStorage());
  setSession(null);
  closeBooks();
  vi.mocked(toast).mockClear();
});

describe('what cannot be read', () => {
  // The first text fails to parse. The other two parse, but lack the lists of owners and tenants,
  // so load() marks them itself.
  test.each(['{"owners":[', '"text"', '{}'])('a platform store %s is no first run and stays as it is', (text) => {
    localStorage.setItem(PK, text);
    load();
    save();
    expect([PLAT, isUnreadable(PK), stored()[PK]]).toEqual([null, true, text]);
  });

  test.each([
    ['a company', CKEY('C1'), '{"accounts":[{"co'],
    ['a company without accounts', CKEY('C1'), '{"v":2}'],
    ['a subscriber', TKEY('T1'), 'x'],
  ])('the text of %s is kept aside by the write that replaces it', (_, key, text) => {
    subscriber();
    localStorage.setItem(key, text);
    openTenant('T1');
    openCompany('C1');
    vi.runAllTimers();
    expect(toast).toHaveBeenCalledTimes(key === CKEY('C1') ? 1 : 0);
    // The first save copies the damaged text aside and clears its mark. The second finds no mark,
    // which is why one copy is expected and not two.
    expect(save()).toBe(true);
    save();
    expect(aside(key).map((name) => stored()[name])).toEqual([text]);
    expect(lsGet(key)).toBeTypeOf('object');
  });

  test('without room for the copy nothing is replaced', () => {
    subscriber();
    // The text has 80,013 characters. Its copy would bring the total to 160,026 where 100,000 fit,
    // so putAside() throws before the original is overwritten, and the key counts as not written.
    const text = `{"accounts":[${'1,'.repeat(40_000)}`;
    vi.stubGlobal('localStorage', new FakeStorage(100_000));
    localStorage.setItem(CKEY('C1'), text);
    openCompany('C1');
    expect(save()).toBe(false);
    expect(stored()[CKEY('C1')]).toBe(text);
  });
});

test('a write that failed is told until it has gone through', () => {
  subscriber();
  const full = new FakeStorage(10);
  const roomy = localStorage;
  vi.stubGlobal('localStorage', full);
  // Two saves, because a failure must be reported each time and not just when it first happens.
  expect([save(), save()]).toEqual([false, false]);
  // The books of a company that is not open: no later save writes them again.
  lsSet(CKEY('C2'), S);
  vi.stubGlobal('localStorage', roomy);
  expect([save(), save()]).toEqual([false, false]);
  lsSet(CKEY('C2'), S);
  expect(save()).toBe(true);
});

test('companies share the lists of their subscriber, which are stored once, and take their names from the settings', () => {
  subscriber();
  S.roles = S.roles.filter((role) => role.id !== 'hr');
  for (const role of S.roles) role.perms = role.perms.filter((right) => right !== 'sales.edit');
  Object.assign(S.settings.company, { ar: 'اسم جديد', en: '' });
  save();
  expect(lsGet(CKEY('C1'))).not.toHaveProperty('roles');
  expect(TREC?.companies[0]).toMatchObject({ ar: 'اسم جديد', en: '' });
  openTenant('T1');
  openCompany('C2');
  // Nor do books begun anew give back what was taken from a role.
  expect(S.roles.some((role) => role.id === 'hr' || role.perms.includes('sales.edit'))).toBe(false);
  expect([S.users, S.roles, S.approvalRules]).toEqual([TEN?.users, TEN?.roles, TEN?.approvalRules]);
  // The very same array, not an equal one: a user added through the books is then in the
  // subscriber's list too.
  expect(S.users).toBe(TEN?.users);
  expect(S.settings.company.ar).toBe('شركة C2');
});

describe('a reload', () => {
  // Empties the variables as a new page would, so that load() has to rebuild them from the two
  // storages.
  const reload = () => {
    closeBooks();
    setPLAT(null);
    load();
    return [CURU?.id, SUPPORT, S?.settings.company.ar];
  };
  const pointer = (more: object) =>
    sessionStorage.setItem('tarqel.session2', JSON.stringify({ k: 'user', t: 'T1', u: 'u1', c: 'C2', ...more }));

  // Each row gives the changes to the session pointer, the expected user, support id and company
  // name, and the changes to the stored user. A pointer to C2 with only C1 allowed falls back to
  // C1, the first company left.
  test.each<[string, object, unknown[], object?]>([
    ['comes back to the company that was open', {}, ['u1', '', 'شركة C2']],
    ['stays in support mode', { sup: 'O1' }, ['u1', 'O1', 'شركة C2']],
    ['leaves a company that is no longer allowed', {}, ['u1', '', 'شركة C1'], { companies: ['C1'] }],
    ['ends for a deactivated user', {}, [undefined, '', undefined], { active: false }],
    ['ends without any allowed company', {}, [undefined, '', undefined], { companies: ['C9'] }],
    ['ends without its subscriber', { t: 'T9' }, [undefined, '', undefined]],
  ])('%s', (_, more, expected, change = {}) => {
    subscriber();
    Object.assign(TEN?.users[0] ?? {}, change);
    save();
    pointer(more);
    expect(reload()).toEqual(expected);
  });
});

describe('the data of the older edition', () => {
  // One user is enough to make this data worth migrating, even with no entries.
  const old = (change: object = {}) => ({ ...emptyCompany(), users: [user], ...change });

  test('becomes the first subscriber, once', () => {
    localStorage.setItem('tarqel.v21.data', JSON.stringify(old()));
    load();
    load();
    expect(PLAT?.tenants).toMatchObject([{ code: 'SUB-0001', ar: 'شركتي', companies: [{ ar: 'شركتي' }] }]);
    openTenant(PLAT?.tenants[0]?.id ?? '');
    expect(TEN?.users).toEqual([user]);
  });

  test('is left for the next start when there is no room for it', () => {
    const text = JSON.stringify(old());
    // The old text takes two thirds of the room and stays there during the migration, so the new
    // stores do not fit beside it. migrate() then returns before it adds a tenant or sets the
    // migrated flag.
    vi.stubGlobal('localStorage', new FakeStorage(text.length * 1.5));
    localStorage.setItem('tarqel.v21.data', text);
    load();
    expect([PLAT?.tenants, PLAT?.migrated]).toEqual([[], undefined]);
  });

  test('without entries and users is nothing', () => {
    localStorage.setItem('tarqel.v21.data', JSON.stringify(old({ users: [] })));
    load();
    // The flag is set although nothing was taken over, so later starts do not look at the old data
    // again.
    expect([PLAT?.tenants, PLAT?.migrated]).toEqual([[], true]);
  });
});
