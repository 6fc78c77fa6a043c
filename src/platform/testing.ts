/*
 * Sets up an operator's console for tests, without a real browser storage, clock or random source.
 * openPlatform replaces the global state one part after the other and returns the same object that
 * it gives to setPLAT. The global storages are stubbed through vitest and stay so until they are
 * unstubbed or stubbed again.
 */
import { vi } from 'vitest';
import { setClock } from '../kernel/clock.ts';
import { seeded, setRandom } from '../kernel/random.ts';
import { type PlatformOwner, type PlatformStore, setP, setPLAT } from '../kernel/state.ts';
import { TODAY } from '../ledger/testing/testing.ts';
import { LOCAL } from '../local/edition.ts';
import { setEdition } from '../tenancy/edition.ts';
import { closeBooks, setOwnerSession } from '../tenancy/stores.ts';
import type {} from './billing/billing.rules.ts';

/** What the tests of the operator's console share. */

export const SUBSCRIBER = 'T1';

/** Signs an operator in on an empty browser, with one subscriber. */
export function openPlatform(): PlatformStore {
  const stored = new Map<string, string>();
  // Both storages share this one map, so a key written to localStorage is also found in
  // sessionStorage. Each call of openPlatform starts with an empty map.
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  };
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('sessionStorage', storage);
  setEdition(LOCAL);
  setRandom(seeded(1));
  // Time stands still at noon UTC, which is the same calendar day in Riyadh.
  setClock(() => Date.parse(`${TODAY}T12:00:00Z`));
  setP({ lang: 'en', theme: 'auto', view: 'auto' });
  const owner: PlatformOwner = {
    id: 'O1',
    username: 'salman',
    ar: 'سلمان',
    en: 'Salman',
    email: 'salman@example.com',
    created: '',
  };
  const platform: PlatformStore = {
    v: 1,
    owners: [owner],
    tenants: [
      {
        id: SUBSCRIBER,
        code: 'SUB-0001',
        ar: 'رواق',
        en: 'Riwaq',
        contact: { name: '', email: '', phone: '' },
        companies: [],
        created: '',
        notes: '',
      },
    ],
    audit: [],
    seq: {},
    created: '',
  };
  closeBooks();
  setPLAT(platform);
  setOwnerSession(owner);
  return platform;
}
