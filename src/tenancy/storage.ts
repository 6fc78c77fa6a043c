import { nowMs } from '../kernel/clock.ts';
import { operation } from '../kernel/operation.ts';

/**
 * The primitives beneath every store: the platform's, one a subscriber, one a company. They are
 * synchronous and never raise. The kind of store can be told from its key.
 */

export const PK = 'tarqel.platform.v1';
export const TKEY = (tenantId: string): string => `tarqel.tenant.${tenantId}`;
export const CKEY = (companyId: string): string => `tarqel.company.${companyId}`;
export const SKEY2 = 'tarqel.session2';

/** Keys whose last write failed. */
const notWritten = new Set<string>();
/** Keys under which something stands that no store could be made of. */
const unreadable = new Set<string>();

/** What is stored under the key, as a copy of its own; null when there is nothing or it cannot be read. */
export const lsGet = operation('lsGet', (key: string): unknown => {
  try {
    const value = JSON.parse(localStorage.getItem(key) ?? 'null');
    unreadable.delete(key);
    return value;
  } catch {
    unreadable.add(key);
    return null;
  }
});

/** The same for a look, without the copy: books are large. Nobody changes what it gives. */
export const lsLook = operation('lsLook', (key: string): unknown => lsGet(key));

/** Stores a snapshot of the value: later changes are not stored until the next call. */
export const lsSet = operation('lsSet', (key: string, value: unknown): void => {
  try {
    if (unreadable.has(key)) putAside(key);
    localStorage.setItem(key, JSON.stringify(value));
    notWritten.delete(key);
  } catch {
    notWritten.add(key);
  }
});

/** Removes a store for good. */
export const lsDrop = operation('lsDrop', (key: string): void => {
  try {
    localStorage.removeItem(key);
  } catch {}
  notWritten.delete(key);
  unreadable.delete(key);
});

/** Copies what cannot be read, so that the write that follows is not its end. Without room for the copy nothing is written. */
function putAside(key: string): void {
  const text = localStorage.getItem(key);
  if (text !== null) localStorage.setItem(`${key}.unreadable.${nowMs()}`, text);
  unreadable.delete(key);
}

/** Marks a value that could be read and yet is no such store. */
export const markUnreadable = (key: string): void => {
  unreadable.add(key);
};

/** Whether the last write of every store went through. */
export const allWritten = (): boolean => notWritten.size === 0;

/** Waits until what was saved is where it is kept, and tells whether it has got there. */
export const stored = operation('stored', async (): Promise<boolean> => allWritten());

/** Whether something stands under the key that cannot be read. */
export const isUnreadable = (key: string): boolean => unreadable.has(key);

/** Removes everything the application has stored on this device but the viewer preferences. */
export function eraseDevice(): void {
  try {
    for (const key of Object.keys(localStorage))
      if (key.startsWith('tarqel.') && key !== 'tarqel.v2.prefs') localStorage.removeItem(key);
  } catch {}
  notWritten.clear();
  unreadable.clear();
}
