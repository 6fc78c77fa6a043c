import { S } from '../../kernel/state.ts';
import { entriesOn } from '../../ledger/balances/journal.ts';
import { entry, openBooks } from '../../ledger/lookups.ts';

/** Leases held as lessee. */

/** The longest term in months. */
export const LONGEST_TERM = 1200;

/** Months in a payment period. */
export const LFQ = { m: 1, q: 3, y: 12 } as const;

export interface Lease {
  id: string;
  code: string;
  desc: string;
  /** The lessor. */
  ct: string;
  start: string;
  months: number;
  /** One payment, without VAT. */
  pay: number;
  freq: keyof typeof LFQ;
  /** Whether payments fall at the start or at the end of their period. */
  timing: 'begin' | 'end';
  /** Discount rate in percent a year. */
  rate: number;
  /** Short-term leases and low-value assets have no asset and no liability, only a rent expense. */
  exempt: '' | 'short' | 'low';
  /** Initial direct costs, and payments before commencement. */
  idc: number;
  prepaid: number;
  /** The account from which payments are posted. Without one, users record them with vouchers. */
  cash: string;
  /** The expense account of an exempt lease; empty: the rent account. */
  expAcc: string;
  cc: string;
  proj: string;
  status: 'draft' | 'active' | 'ended';
  /** The entry of each posted month, or `none` for a month that had nothing to post. */
  posted?: Record<string, string>;
  /** The commencement entry. */
  initE?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    leases: Lease[];
  }
}

export const lease = (id: string | undefined): Readonly<Lease> | undefined => S.leases.find((lease) => lease.id === id);

export const lsPosted = (lease: Readonly<Lease>): Readonly<Record<string, string>> => lease.posted ?? {};

/** Whether anything was posted for the lease. From then on its terms stay as they are. */
export const isBooked = (lease: Readonly<Lease>): boolean => !!lease.initE || Object.keys(lsPosted(lease)).length > 0;

/**
 * Whether the commencement entry was reversed, and no right-of-use asset was entered by hand since. Earlier releases left such a
 * lease active, and asked for the correct amounts as a journal entry.
 */
function isCommencementReversed({ initE }: Readonly<Lease>): boolean {
  const commencement = entry(initE);
  if (!commencement?.reversedBy) return false;
  const account = openBooks.role('rou_asset');
  return !entriesOn([account]).some(
    ({ src, at, reversedBy, lines }) =>
      (src?.t ?? 'manual') === 'manual' &&
      at >= commencement.at &&
      !reversedBy &&
      lines.some(({ acc, dr }) => acc === account && dr > 0),
  );
}

/** Whether nothing more is posted for the lease: all months are, or it was ended, by itself or with its commencement entry. */
export const isOver = (lease: Readonly<Lease>): boolean => lease.status === 'ended' || isCommencementReversed(lease);

/** Whether months of the lease can be posted. */
export const isRunning = (lease: Readonly<Lease>): boolean => !isOver(lease) && !!(lease.exempt || lease.initE);
