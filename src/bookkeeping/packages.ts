import { PLAT, type TenantRecord } from '../kernel/state.ts';
import { nm } from '../kernel/texts.ts';
import './clients.rules.ts';
import { type BookkeepingPackage, SVC } from './packages.rules.ts';

/** The bookkeeping packages that the operator offers. */

/** The list may hold plans of other kinds. */
export const packages = (): BookkeepingPackage[] => (PLAT?.plans ?? []).filter(({ kind }) => kind === 'bk');

/** The package of a subscriber; null when it doesn't take the service. */
export const bkPlanOf = (tenant: Readonly<TenantRecord> | null): BookkeepingPackage | null =>
  packages().find(({ id }) => id === tenant?.bkPlan) ?? null;

export const bkSvcName = (key: string): string => (Object.hasOwn(SVC, key) ? nm(SVC[key]) : key);
