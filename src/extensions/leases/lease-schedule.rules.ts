import { CENTURY, monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import { instalments } from '../instalments.ts';
import { isOver, isRunning, type Lease, LFQ, lsPosted } from './leases.rules.ts';

/** The schedule of a lease under IFRS 16. It is never stored, only computed. */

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

export type LeaseTerms = Pick<Lease, 'start' | 'months' | 'pay' | 'freq' | 'timing' | 'rate' | 'exempt' | 'idc' | 'prepaid'>;

const termOf = ({ months }: Pick<Lease, 'months'>): number => Math.min(CENTURY, Math.max(1, Math.round(months) || 1));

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
    k,
    ym: ymAdd(ymOf(lease.start), k),
    pay: payments[k] ?? 0,
    open: 0,
    int: 0,
    close: 0,
    dep: 0,
    exp: 0,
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

export interface LeasePosition {
  s: LeaseSchedule;
  /** The liability on the date. */
  liab: number;
  /** Months that have ended by the date and are not posted. */
  due: number;
}

export function lsNow(lease: Readonly<Lease>, date: string = todayISO()): LeasePosition {
  const s = lsSchedule(lease);
  const ended = s.rows.filter(({ ym }) => monthEnd(ym) <= date);
  return {
    s,
    liab: lease.initE && !isOver(lease) ? (ended.at(-1)?.close ?? s.pv) : 0,
    due: isOver(lease) ? 0 : ended.filter(({ ym }) => !lsPosted(lease)[ym]).length,
  };
}

/** The months up to the given one that are to be posted. */
export const monthsDue = (lease: Readonly<Lease>, last: string): LeaseScheduleRow[] =>
  isRunning(lease) ? lsSchedule(lease).rows.filter(({ ym }) => ym <= last && !lsPosted(lease)[ym]) : [];
