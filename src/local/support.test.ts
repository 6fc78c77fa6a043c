/*
 * Tests entering a subscriber's books as support, in the place of its administrator. Each test
 * signs in an operator or an accountant, then open() finds the active administrator and calls
 * openAsSupport(). The outcome is read from the shared session variables, the audit list and the
 * stored tenant. T1 has two companies, while T2 has none and serves the failing case.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import {
  CO_ID,
  CURU,
  OWNER,
  PLAT,
  type PlatformOwner,
  STAFF,
  SUPPORT,
  setPLAT,
  type TenantRecord,
  TREC,
} from '../kernel/state.ts';
import { setEdition } from '../tenancy/edition.ts';
import { defaultRoles, defaultRules } from '../tenancy/roles.rules.ts';
import { lsGet, lsSet, TKEY } from '../tenancy/storage.ts';
import { setOwnerSession, setStaffSession } from '../tenancy/stores.ts';
import { activeAdmin, openAsSupport } from '../tenancy/support.ts';
import { LOCAL } from './edition.ts';

// Nothing is drawn here: render does nothing, and renderLogin offers just an empty wrap.
vi.mock('../shell/frame.ts', () => ({ render: () => {}, renderLogin: { wrap() {} } }));
vi.mock('../shell/dialog.ts');
setEdition(LOCAL);
const kept = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => kept.get(key) ?? null,
  setItem: (key: string, text: string) => kept.set(key, text),
});

const person = (id: string, ar = '', en = ''): PlatformOwner => ({ id, username: id, ar, en, email: '', created: '' });
/**
 * Without names of her own, noura is shown by her username.
 */
const [salman, noura] = [person('salman', 'سلمان', 'Salman'), person('noura')];
/**
 * The last company is B, the second in the list, so landing there shows that lastCo was followed
 * and not the order of the companies.
 */
const ADMIN = { id: 'u1', username: 'layan', ar: 'ليان', en: 'Layan', email: 'layan@x.example', role: 'admin', lastCo: 'B' };

const tenant = (id: string, companies: string[]): TenantRecord => ({
  id,
  code: id,
  ar: id,
  en: id,
  contact: { name: '', email: '', phone: '' },
  created: '',
  notes: '',
  companies: companies.map((company) => ({ id: company, ar: company, en: company, created: '' })),
});

beforeEach(() => {
  kept.clear();
  setPLAT({ v: 1, owners: [salman], tenants: [tenant('T1', ['A', 'B']), tenant('T2', [])], audit: [], seq: {}, created: '' });
  // The deactivated administrator comes first, so activeAdmin() has to pass over it to find u1.
  for (const id of ['T1', 'T2'])
    lsSet(TKEY(id), {
      id,
      users: [{ ...ADMIN, id: 'off', active: false }, ADMIN],
      roles: defaultRoles(),
      approvalRules: defaultRules(),
    });
});

function open(id: string, company?: string): void {
  const record = PLAT?.tenants.find((one) => one.id === id) as TenantRecord;
  openAsSupport(record, activeAdmin(id) as typeof ADMIN, 'bookkeeping', company);
}

test.each([
  ['the operator', () => setOwnerSession(salman), 'سلمان · ترقل', 'Salman · Tarqel', 'B'],
  ['an accountant without a name', () => setStaffSession(noura), 'noura · ترقل', 'noura · Tarqel', 'A'],
])("%s works in the administrator's place under the own name", (_who, signIn, ar, en, company) => {
  signIn();
  // Read before open(), which sets OWNER to null.
  const { id, username } = (OWNER ?? STAFF) as PlatformOwner;
  open('T1', company === 'A' ? 'A' : undefined);
  // The id and role stay those of the administrator, while the username, names and email are
  // replaced and _svc holds who is really at work.
  expect(CURU).toEqual({ ...ADMIN, username, ar, en, email: '', _svc: id });
  expect([SUPPORT, CO_ID, OWNER, PLAT?.audit.at(-1)]).toEqual([
    id,
    company,
    null,
    expect.objectContaining({ user: username, act: 'bookkeeping', what: 'T1' }),
  ]);
  // The replaced identity must not reach the store: the administrator is still saved there with
  // the original name and email.
  expect((lsGet(TKEY('T1')) as { users: unknown[] }).users).toContainEqual(ADMIN);
});

test.each([
  ['operator', () => setOwnerSession(salman), [salman, null]],
  ['accountant', () => setStaffSession(noura), [null, noura]],
])('the %s stays at the console when the books cannot be opened', (_who, signIn, session) => {
  signIn();
  expect(() => open('T2')).toThrow('No company is assigned to you');
  // The session is as it was before the attempt, and no audit entry tells of a visit that did not
  // happen.
  expect([OWNER, STAFF, SUPPORT, CURU, TREC, PLAT?.audit.length]).toEqual([...session, '', null, null, 0]);
});
