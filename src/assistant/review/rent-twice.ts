import { type Lease, lsPosted } from '../../extensions/leases/leases.rules.ts';
import { accountOfBills } from '../../extensions/leases/leases.ts';
import { S } from '../../kernel/state.ts';
import { L, listed, ltr } from '../../kernel/texts.ts';
import { joined } from '../../ledger/books.ts';
import { ymOf } from '../../ledger/dates.ts';
import { acc, accLabel, entry, openBooks } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import type { JournalEntry, JournalLine } from '../../ledger/records.ts';
import { tax } from '../../ledger/taxes.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';
import { mentions } from './named-suppliers.ts';

type Entry = Readonly<JournalEntry>;

const names = ({ lines, memo }: Entry, id: string): boolean => lines.some(({ ct }) => !!ct && ct === id) || mentions(memo, id);

/** What one document may charge, without VAT and with it: a payment of one lease, or of several from the same lessor. */
interface Rent {
  leases: readonly [Readonly<Lease>, ...Readonly<Lease>[]];
  pay: number;
  withVat: number;
}

const rentOf = (leases: Rent['leases'], pay: number): Rent => ({ leases, pay, withVat: r2(pay * (1 + tax('S').rate / 100)) });

/** Many leases of one lessor at different prices have more sums than anybody would look for. */
const MOST_SUMS = 500;

function rentsOf(leases: readonly Readonly<Lease>[]): Rent[] {
  const rents = leases.map((lease) => rentOf([lease], lease.pay));
  const known = new Set<string>();
  for (const [at, lease] of leases.entries())
    for (const { leases: others, pay } of [...rents.slice(0, at), ...rents.slice(leases.length)]) {
      const both = r2(pay + lease.pay);
      const key = joined(lease.ct, String(both));
      if (others[0].ct !== lease.ct || known.has(key) || known.size >= MOST_SUMS) continue;
      known.add(key);
      rents.push(rentOf([...others, lease], both));
    }
  // One bill for all of them is the most usual, however many they are.
  for (const ct of new Set(leases.map((lease) => lease.ct))) {
    const [first, ...others] = leases.filter((lease) => lease.ct === ct);
    const all = r2(sum([first, ...others], (lease) => lease?.pay));
    if (first && others.length && !known.has(joined(ct, String(all)))) rents.push(rentOf([first, ...others], all));
  }
  return rents;
}

const hasVat = ({ lines }: Entry): boolean => lines.some((line) => line.acc === openBooks.role('vat_in'));

/**
 * The line of an entry that charges a rent, with its VAT when the entry has none: to any cost when it names the lessor, to the rent
 * account when it names nobody. With -1, the line that takes it off again.
 */
function rentLine(posted: Entry, { leases, pay, withVat }: Rent, sign: 1 | -1 = 1): JournalLine | undefined {
  const half = halfUnit();
  const isRent = (amount: number): boolean =>
    Math.abs(amount - pay) <= half || (Math.abs(amount - withVat) <= half && !(sign === 1 && hasVat(posted)));
  const payments = posted.lines.filter(({ acc: code, dr, cr }) => isRent(sign * (dr - cr)) && acc(code)?.type === 'expense');
  if (!payments.length || names(posted, leases[0].ct)) return payments[0];
  const rent = leases.length === 1 && payments.find((line) => line.acc === openBooks.role('rent'));
  return rent && !S.contacts.some(({ id }) => names(posted, id)) ? rent : undefined;
}

/** A lease with a payment account posts what was paid, but not the VAT, for which the document has to stay. */
function wayOut({ leases: [lease], pay }: Rent, posted: Entry, { acc: cost, dr }: JournalLine): string {
  const vat = r2(dr - pay);
  if (lease.cash && !hasVat(posted) && !vat)
    return L('يرحّل العقد دفعته بنفسه: ألغِ هذا المستند', 'The lease posts its payment itself: cancel this document');
  const [owed, from] = [accLabel(lease.cash || accountOfBills(lease) || ''), accLabel(cost)];
  const input = accLabel(openBooks.role('vat_in') ?? '');
  const move =
    L(
      `انقله بقيد يومية: ${owed} مدين باسم المؤجر، و${from} دائن`,
      `Move it with a journal entry: debit ${owed} with the lessor's name, credit ${from}`,
    ) +
    (vat
      ? L(
          `. وانقل ضريبته ${fmt(vat)} إلى ${input} إن كانت لها فاتورة ضريبية`,
          `. Move its VAT of ${fmt(vat)} to ${input} if there is a tax invoice`,
        )
      : '');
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
  const timesMoved = (rent: Rent): number => others.filter((other) => rentLine(other, rent, -1)).length;
  return rentsOf(leases).flatMap((rent) => {
    const { leases: own, pay } = rent;
    const charged = others.flatMap((other) => {
      const line = !found.has(other) && rentLine(other, rent);
      return line ? { other, line } : [];
    });
    if (!charged.length) return [];
    for (const { other } of charged) found.add(other);
    // Several may be moved together, or each by itself.
    const each = own.map((lease) => timesMoved(rentOf([lease], lease.pay)));
    return charged.slice(Math.max(timesMoved(rent), Math.min(...each))).map(({ other, line }): CloseFinding => {
      const { no, ref, src } = other;
      const isNamed = names(other, own[0].ct);
      const elsewhere = L(
        '. وإن كان لمكان آخر فأضف مؤجره إلى الموردين، واذكر اسمه في البيان',
        '. If it is for another place, add its landlord to the suppliers, and name them in the description',
      );
      return {
        id: `rent-${no}`,
        sev: isNamed ? 'bad' : 'warn',
        t:
          L('إيجار قد يكون محسوباً مرتين، بعقده وبمستند آخر: ', 'Rent may count twice, with its lease and another document: ') +
          listed(own.map(({ desc }) => desc)),
        d: `${ltr(ref || no)} · ${fmt(pay)} ${cur()}. ${wayOut(rent, other, line)}${isNamed ? '' : elsewhere}`,
        go: PLACES[src?.t ?? ''] ?? 'journal',
      };
    });
  });
}
