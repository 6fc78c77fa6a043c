import { type Lease, lsPosted } from '../../extensions/leases/leases.rules.ts';
import { accountOfBills } from '../../extensions/leases/leases.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { ymOf } from '../../ledger/dates.ts';
import { acc, accLabel, entry, openBooks } from '../../ledger/lookups.ts';
import { fmt, halfUnit } from '../../ledger/money.ts';
import type { JournalEntry, JournalLine } from '../../ledger/records.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';
import { mentions } from './named-suppliers.ts';

type Entry = Readonly<JournalEntry>;

const names = ({ lines, memo }: Entry, id: string): boolean => lines.some(({ ct }) => !!ct && ct === id) || mentions(memo, id);

/**
 * The line of an entry that charges one payment of a lease: to any cost when it names the lessor, to the rent account when it names
 * nobody. With -1, the line that takes it off again.
 */
function rentLine(posted: Entry, lease: Readonly<Lease>, sign: 1 | -1 = 1): JournalLine | undefined {
  const payments = posted.lines.filter(
    ({ acc: code, dr, cr }) => acc(code)?.type === 'expense' && Math.abs(sign * (dr - cr) - lease.pay) <= halfUnit(),
  );
  if (!payments.length || names(posted, lease.ct)) return payments[0];
  const rent = payments.find((line) => line.acc === openBooks.role('rent'));
  return rent && !S.contacts.some(({ id }) => names(posted, id)) ? rent : undefined;
}

/** A lease with a payment account posts what was paid, but not the VAT, for which the bill has to stay. */
function wayOut(lease: Readonly<Lease>, { lines }: Entry, cost: string): string {
  const hasVat = lines.some((line) => line.acc === openBooks.role('vat_in'));
  if (lease.cash && !hasVat)
    return L('يرحّل العقد دفعته بنفسه: ألغِ هذا المستند', 'The lease posts its payment itself: cancel this document');
  const [owed, from] = [accLabel(lease.cash || accountOfBills(lease) || ''), accLabel(cost)];
  const move = L(
    `انقله بقيد يومية: ${owed} مدين باسم المؤجر، و${from} دائن`,
    `Move it with a journal entry: debit ${owed} with the lessor's name, credit ${from}`,
  );
  return lease.cash ? move : `${move}. ${L(`واختر ${owed} في فواتيره القادمة`, `Choose ${owed} on the next bills`)}`;
}

const PLACES: Readonly<Record<string, string>> = { bill: 'bills', voucher: 'payments' };

/** The rent that a lease has charged in the month, and a bill, a payment or another entry once more. */
export function rentTwice({ month }: { month: string }): CloseFinding[] {
  const isPosted = (lease: Readonly<Lease>): boolean => {
    const posted = entry(lsPosted(lease)[month]);
    return !!posted && !posted.reversedBy;
  };
  const leases = S.leases.filter(isPosted);
  if (!leases.length) return [];
  const others = S.entries.filter(
    ({ date, status, src, reversedBy, reversalOf }) =>
      ymOf(date) === month && status === 'posted' && src?.t !== 'lease' && !reversedBy && !reversalOf,
  );
  const found = new Set<JournalEntry>();
  return leases.flatMap((lease) => {
    const charged = others.filter((other) => !found.has(other) && rentLine(other, lease));
    for (const other of charged) found.add(other);
    const moved = others.filter((other) => rentLine(other, lease, -1)).length;
    return charged.slice(moved).map((other): CloseFinding => {
      const { no, ref, src } = other;
      const isNamed = names(other, lease.ct);
      const elsewhere = L(
        '. وإن كان لمكان آخر فأضف مؤجره إلى الموردين، واذكر اسمه في البيان',
        '. If it is for another place, add its landlord to the suppliers, and name them in the description',
      );
      return {
        id: `rent-${no}`,
        sev: isNamed ? 'bad' : 'warn',
        t:
          L('إيجار قد يكون محسوباً مرتين، بعقده وبمستند آخر: ', 'Rent may count twice, with its lease and another document: ') +
          lease.desc,
        d: `${ltr(ref || no)} · ${fmt(lease.pay)} ${cur()}. ${wayOut(lease, other, rentLine(other, lease)?.acc ?? '')}${isNamed ? '' : elsewhere}`,
        go: PLACES[src?.t ?? ''] ?? 'journal',
      };
    });
  });
}
