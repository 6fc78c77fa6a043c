import { operation } from '../kernel/operation.ts';

/**
 * The two primitives beneath every store: the platform's, one a subscriber, one a company. Both are
 * synchronous and never raise. The kind of store can be told from its key.
 */

export const PK = 'tarqel.platform.v1';
export const TKEY = (tenantId: string): string => `tarqel.tenant.${tenantId}`;
export const CKEY = (companyId: string): string => `tarqel.company.${companyId}`;
export const SKEY2 = 'tarqel.session2';

/** Keys whose last write failed, and keys whose text could not be read. */
const notWritten = new Set<string>();
const unreadable = new Set<string>();

/** What is stored under the key, as a copy of its own; null when there is nothing or it cannot be read. */
export const lsGet = operation('lsGet', <T>(key: string): T | null => {
  let text: string | null = null;
  try {
    text = localStorage.getItem(key);
    const value = text === null ? null : (JSON.parse(text) as T);
    unreadable.delete(key);
    return value;
  } catch {
    unreadable.add(key);
    // Whatever it is, the next write must not be its end.
    if (text !== null) keepAside(key, text);
    return null;
  }
});

function keepAside(key: string, text: string): void {
  try {
    if (localStorage.getItem(`${key}.unreadable`) === null) localStorage.setItem(`${key}.unreadable`, text);
  } catch {}
}

/** Stores a snapshot of the value: later changes are not stored until the next call. */
export const lsSet = operation('lsSet', (key: string, value: unknown): void => {
  try {
    localStorage.setItem(key, JSON.stringify(value));
    notWritten.delete(key);
  } catch {
    notWritten.add(key);
  }
});

/** Whether the last write of every store went through. */
export const allWritten = (): boolean => notWritten.size === 0;

/** Whether something stands under the key that cannot be read. */
export const isUnreadable = (key: string): boolean => unreadable.has(key);

/** Removes everything the application has stored on this device but the viewer preferences. */
export function eraseDevice(): void {
  for (const key of Object.keys(localStorage))
    if (key.startsWith('tarqel.') && key !== 'tarqel.v2.prefs') localStorage.removeItem(key);
  notWritten.clear();
  unreadable.clear();
}
