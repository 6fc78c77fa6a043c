import type { TenantRecord } from '../kernel/state.ts';
import type { AccountRecord } from '../tenancy/records.ts';
import type { BookkeepingPackage } from './packages.rules.ts';

/** The clients of the bookkeeping service, and the accountants who serve them. */

/** An accountant of the operator. */
export interface PlatformAccountant extends AccountRecord {
  created: string;
}

declare module '../kernel/state.ts' {
  interface PlatformStore {
    plans?: BookkeepingPackage[];
    /** The default packages have been added. */
    bkSeeded?: boolean;
    /** Only the server changes this list. */
    staff?: PlatformAccountant[];
  }
  interface TenantRecord {
    /** The id of the subscriber's package; empty without the service. */
    bkPlan?: string;
    /** The id of the operator or accountant who serves the client. */
    bkAcct?: string;
    /** That person's name when the client was assigned. */
    bkAcctName?: string;
    /** The day on which the service was switched on for the first time. */
    bkSince?: string;
  }
}

/** Whether a subscriber takes the service. The operator's own books never do. */
export const isClient = ({ internal, bkPlan }: Readonly<TenantRecord>): boolean => !internal && !!bkPlan;

/** Whether this person serves the client. */
export const isServedBy = (tenant: Readonly<TenantRecord>, id: string): boolean => isClient(tenant) && tenant.bkAcct === id;

type ServiceFields = Required<Pick<TenantRecord, 'bkPlan' | 'bkAcct' | 'bkAcctName' | 'bkSince'>>;

/** The service of a subscriber once the operator has chosen its package and who serves it. */
export function serviceOf(
  before: Readonly<TenantRecord>,
  bkPlan: string,
  person: { id: string; name: string } | undefined,
  today: string,
): ServiceFields {
  const serves = bkPlan ? person : undefined;
  return {
    bkPlan,
    bkAcct: serves?.id ?? '',
    bkAcctName: serves?.name ?? '',
    bkSince: before.bkSince || (bkPlan && !before.bkPlan ? today : ''),
  };
}
