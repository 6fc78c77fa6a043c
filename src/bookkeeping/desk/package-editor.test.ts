/*
 * Tests seeding and saving of packages against a store that is replaced before each test. The
 * stubbed `localStorage` finds nothing and drops what is written, so state lives only in memory.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type PlatformStore, setPLAT } from '../../kernel/state.ts';
import { LOCAL } from '../../local/edition.ts';
import { setEdition } from '../../tenancy/edition.ts';
import { defaultPlans } from '../packages.rules.ts';
import { packages } from '../packages.ts';
import { savePackage, seedPackages } from './package-editor.ts';

setEdition(LOCAL);
vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });

const store = (more: Partial<PlatformStore> = {}): void =>
  setPLAT({ v: 1, owners: [], tenants: [], audit: [], seq: {}, created: '', ...more });
beforeEach(() => store());

const FIELDS = { ar: 'باقة', en: 'Plan', docs: null, services: ['vat'], tag: '' };

// The second call must change nothing, as the first one marked the store. A store that already has
// its own `bk-m` keeps it in first place and gets just the two missing defaults behind it.
test('a new platform gets the default packages once; changed ones stay as they are', () => {
  seedPackages();
  savePackage('bk-m', FIELDS);
  seedPackages();
  expect(packages()).toEqual(defaultPlans().map((plan) => (plan.id === 'bk-m' ? { ...plan, ...FIELDS } : plan)));

  const own = { id: 'bk-m', kind: 'bk' as const, ...FIELDS };
  store({ plans: [own] });
  seedPackages();
  expect(packages().map(({ id }) => id)).toEqual(['bk-m', 'bk-s', 'bk-l']);
  expect(packages()[0]).toEqual(own);
});

// Both refusals must leave the list empty, so the checks have to come before any change.
test('a package needs a name and a service, and is added also where there was none', () => {
  expect(() => savePackage('', { ...FIELDS, ar: '' })).toThrow('Plan name is required');
  expect(() => savePackage('', { ...FIELDS, services: [] })).toThrow('Choose at least one service');
  expect(packages()).toEqual([]);
  savePackage('', FIELDS);
  expect(packages()).toEqual([{ id: expect.stringMatching(/^bk-.{5}$/), kind: 'bk', ...FIELDS }]);
});
