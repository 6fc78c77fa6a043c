import { nowMs } from '../kernel/clock.ts';
import type { CompanyData } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { emptyCompany } from '../ledger/company.ts';
import { toast } from '../shell/messages.ts';
import type { Edition } from '../tenancy/edition.ts';
import { CKEY } from '../tenancy/storage.ts';
import { ensureSecurity } from '../tenancy/stores.ts';

/** The stores in the storage of this browser. */

/** Keys whose last write failed. */
const notWritten = new Set<string>();
/** Keys whose text can't be read as the store it should be. */
const unreadable = new Set<string>();

function get(key: string): unknown {
  try {
    const value = JSON.parse(localStorage.getItem(key) ?? 'null');
    unreadable.delete(key);
    return value;
  } catch {
    unreadable.add(key);
    return null;
  }
}

function set(key: string, value: unknown): void {
  try {
    if (unreadable.has(key)) putAside(key);
    localStorage.setItem(key, JSON.stringify(value));
    notWritten.delete(key);
  } catch {
    notWritten.add(key);
  }
}

/** Copies an unreadable text before it is replaced. Without room for the copy nothing is written. */
function putAside(key: string): void {
  const text = localStorage.getItem(key);
  if (text !== null) localStorage.setItem(`${key}.unreadable.${nowMs()}`, text);
  unreadable.delete(key);
}

function drop(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {}
  notWritten.delete(key);
  unreadable.delete(key);
}

/** Marks a store that could be parsed but lacks what such a store must have. */
export const markUnreadable = (key: string): void => {
  unreadable.add(key);
};

/** Whether the text under the key can't be read. */
export const isUnreadable = (key: string): boolean => unreadable.has(key);

const allWritten = (): boolean => notWritten.size === 0;

/** Shown after the message of whatever opened the company. */
const tellUnreadable = (): void => {
  setTimeout(() =>
    toast(
      L(
        'تعذرت قراءة دفاتر هذه الشركة ففُتحت فارغة. ما كان محفوظاً باقٍ على هذا الجهاز. استعد نسخة احتياطية من الإعدادات',
        'The books of this company could not be read, so it opened empty. What was stored is kept on this device. Restore a backup in Settings',
      ),
      true,
    ),
  );
};

export const storage: Edition['storage'] = {
  get,
  look: get,
  set,
  drop,
  books({ id, ar, en }) {
    const key = CKEY(id);
    const stored = get(key) as CompanyData | null;
    if (Array.isArray(stored?.accounts)) return stored;
    if (stored) markUnreadable(key);
    if (isUnreadable(key)) tellUnreadable();
    // Completed with default roles of its own: otherwise rights that were taken from the subscriber's roles would come back.
    const empty = ensureSecurity(emptyCompany());
    Object.assign(empty.settings.company, { ar, en: en || '' });
    return empty;
  },
  fetch: async () => {},
  allWritten,
  stored: async () => allWritten(),
};

/** Removes everything the application has stored in this browser but the viewer preferences. */
export function eraseDevice(): void {
  try {
    for (const key of Object.keys(localStorage))
      if (key.startsWith('tarqel.') && key !== 'tarqel.v2.prefs') localStorage.removeItem(key);
  } catch {}
  notWritten.clear();
  unreadable.clear();
}
