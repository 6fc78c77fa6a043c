import { EDITION } from './edition.ts';

/** The stores of the edition by their keys, which tell the kind of store. */

export const PK = 'tarqel.platform.v1';
export const TKEY = (tenantId: string): string => `tarqel.tenant.${tenantId}`;
export const CKEY = (companyId: string): string => `tarqel.company.${companyId}`;
export const SKEY2 = 'tarqel.session2';

/** A copy of the store; null when there is none. */
export const lsGet = (key: string): unknown => EDITION.storage.get(key);
export const lsSet = (key: string, value: unknown): void => EDITION.storage.set(key, value);
