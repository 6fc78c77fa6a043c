/*
 * Turns a lease and its computed schedule into journal lines, and enters leases in the ledger's
 * shared lists when the module is loaded. commencementLines and monthLines hold the accounting;
 * leaseEntries runs them again for what a lease has posted, pairing the lines with the entry ids
 * kept on the lease. Since amounts are recomputed from the terms, those must stay as they are once
 * something is posted.
 */
import type { Books } from '../../ledger/books.ts';
import { monthEnd } from '../../ledger/dates.ts';
import { role } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { COLLECTIONS, MANUAL } from '../../ledger/posting/collections.ts';
import type { DocumentEntry } from '../../ledger/posting/entry-lines.ts';
import type { LineInput } from '../../ledger/records.ts';
import { CASH_IN } from '../../ledger/rules/cash-rules.ts';
import { offer } from '../../ledger/rules/offers.ts';
import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';
import '../../management/cost-centres/cost-centres.rules.ts';
import { type LeaseScheduleRow, lsSchedule } from './lease-schedule.rules.ts';
import { isBooked, type Lease, lsPosted } from './leases.rules.ts';

/** The entries of leases, and what their fields offer. */

/** An amount on the debit side; a negative one stands on the credit side. */
const debit = (amount: number, line: Omit<LineInput, 'dr' | 'cr'>): LineInput => ({
  ...line,
  dr: Math.max(amount, 0),
  cr: Math.max(-amount, 0),
});
/**
 * A negative credit comes out as a debit: credit(-666.67) becomes debit(666.67), so `dr` is 666.67
 * and `cr` is 0. Callers can pass a difference without looking at its sign.
 */
const credit = (amount: number, line: Omit<LineInput, 'dr' | 'cr'>): LineInput => debit(-amount, line);

/** What was paid before the start, with the direct costs. */
export const paidBefore = ({ idc, prepaid }: Readonly<Lease>): number => r2(idc + prepaid);

/** The right-of-use asset and the liability on the commencement date. */
export function commencementLines(lease: Readonly<Lease>, books: Books): LineInput[] {
  // The three lines balance because the schedule sets `rou` to `pv` plus the same two costs:
  // 4,001.97 = 3,901.97 + 100. Without such costs the cash line is 0, so an empty `cash` does no
  // harm there.
  const { code: note, ct, cc, proj, cash } = lease;
  const { rou, pv } = lsSchedule(lease);
  return [
    debit(rou, { acc: role('rou_asset', books), cc, proj, note }),
    credit(pv, { acc: role('lease_liab', books), ct, note }),
    credit(paidBefore(lease), { acc: cash, note }),
  ];
}

/** What a month posts. Lines without an amount are left out when the entry is posted. */
export function monthLines(lease: Readonly<Lease>, row: LeaseScheduleRow, books: Books): LineInput[] {
  const { code: note, ct, cc, proj, cash } = lease;
  // Without a payment account the month posts no payment; it is then recorded by voucher, and the
  // liability or the accrued rent stays open until that is done.
  const paid = cash ? row.pay : 0;
  // Rent is spread evenly while payments come in lumps, and the accrual takes the gap. With 1,000
  // a quarter, two months credit 333.33 each and the third, 333.33 - 1,000, debits 666.67.
  if (lease.exempt)
    return [
      debit(row.exp, { acc: lease.expAcc || role('rent', books), cc, proj, note }),
      credit(paid, { acc: cash, note }),
      credit(r2(row.exp - paid), { acc: role('lease_accr', books), ct, ...(!paid && { note }) }),
    ];
  // Three pairs of lines, each balanced in itself. If rounding makes the last month's interest
  // negative, both lines of that pair change sides.
  const [liability, interest] = [role('lease_liab', books), role('lease_int', books)];
  return [
    debit(row.dep, { acc: role('rou_dep', books), cc, proj, note }),
    credit(row.dep, { acc: role('rou_accdep', books), note }),
    debit(row.int, { acc: interest, cc, proj, note }),
    credit(row.int, { acc: liability, ct, note }),
    debit(paid, { acc: liability, ct, note }),
    credit(paid, { acc: cash, note }),
  ];
}

function leaseEntries(lease: Readonly<Lease>, books: Books): DocumentEntry[] {
  const { initE, start } = lease;
  const posted = lsPosted(lease);
  // A month marked `none` passes this filter as well, since the word is truthy; its lines carry no
  // amounts.
  const months = lsSchedule(lease).rows.filter(({ ym }) => posted[ym]);
  return [
    ...(initE ? [{ je: initE, date: start, lines: commencementLines(lease, books) }] : []),
    ...months.map((row) => ({ je: posted[row.ym], date: monthEnd(row.ym), lines: monthLines(lease, row, books) })),
  ];
}

COLLECTIONS.push({
  name: 'leases',
  key: 'id',
  numbered: 'code',
  counters: [],
  modules: ['gl'],
  // A month marked `none` is enough to make a lease booked, as isBooked counts the keys of
  // `posted`. The same test serves `isPosted` below.
  unposted: (lease: Lease) => !isBooked(lease),
  schedules: 'lease',
  progress: ['posted', 'initE'],
  entryLines: leaseEntries,
  lasting: { changes: ['posted', 'status'], additions: ['initE'], isPosted: (lease: Lease) => isBooked(lease) },
});
NAMED.contacts.push(['leases', 'ct']);
NAMED.projects.push(['leases', 'proj']);
NAMED.costCentres.push(['leases', 'cc']);
ACCOUNTS_IN.push(['leases', 'cash'], ['leases', 'expAcc']);
CASH_IN.push(['leases', 'cash']);
offer({ in: ['leases', 'ct'], of: 'contacts', fits: ({ kind }) => kind === 'supplier' });
// The same condition filters the list in the lease dialog, so the two have to change together.
offer({ in: ['leases', 'expAcc'], of: 'accounts', fits: ({ type }) => type === 'expense' });
MANUAL.push('lease');
