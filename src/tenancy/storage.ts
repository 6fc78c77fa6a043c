import { EDITION } from './edition.ts';

/** The stores of the edition by their keys. */

/** How the keys begin, by the kind of store: the platform's, a subscriber's, a company's. The last two end in the id. */
const KEYS = { plat: 'tarqel.platform.v1', store: 'tarqel.tenant.', company: 'tarqel.company.' } as const;

export const PK = KEYS.plat;
export const TKEY = (tenantId: string): string => KEYS.store + tenantId;
export const CKEY = (companyId: string): string => KEYS.company + companyId;
export const SKEY2 = 'tarqel.session2';

/** The kind of store behind a key. */
export function keyKind(key: string): keyof typeof KEYS {
  for (const kind of ['plat', 'store', 'company'] as const) if (key.startsWith(KEYS[kind])) return kind;
  throw new Error(`No store has the key ${key}`);
}

/** The id of the subscriber or the company in a key. */
export const keyId = (key: string): string => key.slice(KEYS[keyKind(key)].length);

/** A copy of the store; null when there is none. */
export const lsGet = (key: string): unknown => EDITION.storage.get(key);
/** Stores the value as it is now. With a server, it is also uploaded. */
export const lsSet = (key: string, value: unknown): void => EDITION.storage.set(key, value);
