import { COLLECTIONS, MANUAL } from '../ledger/collections.ts';
import { monthEnd, ymAdd, ymOf } from '../ledger/dates.ts';
import { r2, sum } from '../ledger/money.ts';
import { ACCOUNTS_IN, NAMED } from '../ledger/references.ts';
import '../management/cost-centres.rules.ts';
import { instalments } from './instalments.ts';

/** Leases held as lessee, and their schedules under IFRS 16. A schedule is never stored, only computed. */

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

declare module '../kernel/state.ts' {
  interface CompanyData {
    leases: Lease[];
  }
}

COLLECTIONS.push({ name: 'leases', key: 'id', numbered: 'code', whole: true, modules: ['gl'] });
NAMED['contacts']?.push(['leases', 'ct']);
NAMED['projects']?.push(['leases', 'proj']);
NAMED['costCentres']?.push(['leases', 'cc']);
ACCOUNTS_IN.push(['leases', 'cash'], ['leases', 'expAcc']);
MANUAL.push('lease');

export interface LeaseScheduleRow {
  /** Index of the month, from 0, and the month. */
  k: number;
  ym: string;
  /** The liability at the start and at the end of the month. */
  open: number;
  int: number;
  pay: number;
  close: number;
  dep: number;
  /** Rent expense of an exempt lease. */
  exp: number;
}

export interface LeaseSchedule {
  n: number;
  /** Monthly discount rate. */
  rm: number;
  /** The initial liability and the initial right-of-use asset. */
  pv: number;
  rou: number;
  /** All payments. */
  total: number;
  rows: LeaseScheduleRow[];
  exempt: boolean;
}

export type LeaseTerms = Pick<
  Lease,
  'start' | 'months' | 'pay' | 'freq' | 'timing' | 'rate' | 'exempt' | 'idc' | 'prepaid'
>;

const termOf = ({ months }: Pick<Lease, 'months'>): number => Math.max(1, Math.round(months) || 1);

/** The last day of the term. */
export const lsEnd = (lease: Pick<Lease, 'start' | 'months'>): string => monthEnd(ymAdd(ymOf(lease.start), termOf(lease) - 1));

export function lsSchedule(lease: Readonly<LeaseTerms>): LeaseSchedule {
  const n = termOf(lease);
  const rm = (1 + lease.rate / 100) ** (1 / 12) - 1;
  const inAdvance = lease.timing === 'begin';
  const period = LFQ[lease.freq] ?? 1;
  const payments = Array.from({ length: n }, (_, k) => ((inAdvance ? k : k + 1) % period === 0 ? lease.pay : 0));
  const total = sum(payments);
  const rowOf = (k: number, figures: Partial<LeaseScheduleRow>): LeaseScheduleRow => ({
    ...{ k, ym: ymAdd(ymOf(lease.start), k), pay: payments[k] ?? 0 },
    ...{ open: 0, int: 0, close: 0, dep: 0, exp: 0 },
    ...figures,
  });
  if (lease.exempt) {
    const rows = instalments(total, n).map((exp, k) => rowOf(k, { exp }));
    return { n, rm, pv: 0, rou: 0, total, rows, exempt: true };
  }

  const pv = r2(payments.reduce((value, payment, k) => value + payment / (1 + rm) ** (inAdvance ? k : k + 1), 0));
  const rou = r2(pv + lease.idc + lease.prepaid);
  let balance = pv;
  const rows = instalments(rou, n).map((dep, k) => {
    const open = balance;
    const payment = payments[k] ?? 0;
    const unpaid = r2(open - payment);
    const accrued = r2((inAdvance ? unpaid : open) * rm);
    // What the rounding of all months has left over goes into the last month's interest.
    const int = k === n - 1 ? r2(-unpaid) : accrued;
    balance = r2(unpaid + int);
    return rowOf(k, { open, int, close: balance, dep });
  });
  return { n, rm, pv, rou, total, rows, exempt: false };
}

export const lsPosted = (lease: Readonly<Lease>): Readonly<Record<string, string>> => lease.posted ?? {};

/** Whether anything was posted for the lease. From then on its terms stay as they are. */
export const isBooked = (lease: Readonly<Lease>): boolean => !!lease.initE || Object.keys(lsPosted(lease)).length > 0;

/** Whether months of the lease can be posted. */
export const isRunning = ({ status, exempt, initE }: Readonly<Lease>): boolean => status !== 'ended' && !!(exempt || initE);

/** The months up to the given one that are not posted yet. */
export const openMonths = (lease: Readonly<Lease>, last: string): LeaseScheduleRow[] =>
  lsSchedule(lease).rows.filter(({ ym }) => ym <= last && !lsPosted(lease)[ym]);
