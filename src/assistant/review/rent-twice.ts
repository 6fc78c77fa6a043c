import { type Lease, lsPosted } from '../../extensions/leases/leases.rules.ts';
import { accountOfBills } from '../../extensions/leases/leases.ts';
import { S } from '../../kernel/state.ts';
import { L, listed, ltr } from '../../kernel/texts.ts';
import { ymOf } from '../../ledger/dates.ts';
import { acc, accLabel, entry, openBooks } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { openDate } from '../../ledger/posting/posting.ts';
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

function rentOf(...leases: Rent['leases']): Rent {
  const pay = r2(sum(leases, (lease) => lease.pay));
  return { leases, pay, withVat: r2(pay * (1 + tax('S').rate / 100)) };
}

/** A document may be for one lease, for any two of a lessor, or for several that follow each other, such as all. */
const rentsOf = (leases: readonly Readonly<Lease>[]): Rent[] =>
  leases
    .flatMap((lease, at) => {
      const others = leases.slice(at + 1).filter(({ ct }) => ct === lease.ct);
      const following = others.map((_, last) => rentOf(lease, ...others.slice(0, last + 1)));
      return [rentOf(lease), ...others.map((other) => rentOf(lease, other)), ...following];
    })
    .sort((a, b) => a.leases.length - b.leases.length);

const hasVat = ({ lines }: Entry): boolean => lines.some((line) => line.acc === openBooks.role('vat_in'));

/** A line of an entry on a cost account. */
interface Cost {
  posted: Entry;
  line: JournalLine;
}

/**
 * Whether a cost is a rent, with its VAT when the entry has none: on any account when the entry names the lessor, on the rent account
 * when it names nobody. With -1, whether it takes the rent off again.
 */
function isRent({ posted, line }: Cost, { leases, pay, withVat }: Rent, sign: 1 | -1 = 1): boolean {
  const amount = sign * (line.dr - line.cr);
  if (amount !== pay && (amount !== withVat || (sign === 1 && hasVat(posted)))) return false;
  if (names(posted, leases[0].ct)) return true;
  return leases.length === 1 && line.acc === openBooks.role('rent') && !S.contacts.some(({ id }) => names(posted, id));
}

/** A lease with a payment account posts what was paid, but not the VAT, for which the document has to stay. */
function wayOut({ leases: [lease], pay }: Rent, posted: Entry, { acc: cost, dr }: JournalLine): string {
  const [vat, day] = [r2(dr - pay), openDate(posted.date)];
  if (lease.cash && !hasVat(posted) && !vat)
    return L(
      `إن كان لهذا العقد فألغِه بتاريخ ${ltr(day)}، فالعقد يرحّل دفعته بنفسه. واختر لحركته في شاشة البنك «قيد موجود»`,
      `If it is for this lease, cancel it with the date ${day}: the lease posts its payment itself. For its line on the bank page, choose “Existing entry”`,
    );
  const [owed, from] = [accLabel(lease.cash || accountOfBills(lease) || ''), accLabel(cost)];
  const input = accLabel(openBooks.role('vat_in') ?? '');
  const move =
    L(
      `إن كان لهذا العقد فانقله بقيد يومية بتاريخ ${ltr(day)}: ${owed} مدين باسم المؤجر، و${from} دائن`,
      `If it is for this lease, move it with a journal entry, dated ${day}: debit ${owed} with the lessor's name, credit ${from}`,
    ) +
    (vat
      ? L(
          `. وإن كانت له فاتورة ضريبية فانقل كذلك ضريبته ${fmt(vat)} إلى ${input}`,
          `. If there is a tax invoice, move its VAT of ${fmt(vat)} to ${input} in the same way`,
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
  const costs = S.entries.flatMap((posted): Cost[] => {
    const { date, status, src, reversedBy, reversalOf, lines } = posted;
    const isOther = ymOf(date) === month && status === 'posted' && src?.t !== 'lease' && !reversedBy && !reversalOf;
    return isOther ? lines.filter((line) => acc(line.acc)?.type === 'expense').map((line) => ({ posted, line })) : [];
  });
  const found = new Set<Entry>();
  const timesMoved = (rent: Rent): number => costs.filter((cost) => isRent(cost, rent, -1)).length;
  const amounts = new Set(costs.map(({ line }) => line.dr));
  const rents = rentsOf(leases).filter(({ pay, withVat }) => amounts.has(pay) || amounts.has(withVat));
  return rents.flatMap((rent) => {
    const { leases: own, pay } = rent;
    const charged = costs.filter((cost) => !found.has(cost.posted) && isRent(cost, rent));
    const documents = new Map(charged.map(({ posted, line }) => [posted, line]));
    for (const posted of documents.keys()) found.add(posted);
    // Several may be moved together, or each by itself.
    const each = own.map((lease) => timesMoved(rentOf(lease)));
    const moved = Math.max(timesMoved(rent), Math.min(...each));
    return [...documents].slice(moved).map(([posted, line]): CloseFinding => {
      const { no, ref, src } = posted;
      const isNamed = names(posted, own[0].ct);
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
        d: `${ltr(ref || no)} · ${fmt(pay)} ${cur()}. ${wayOut(rent, posted, line)}${isNamed ? '' : elsewhere}`,
        go: PLACES[src?.t ?? ''] ?? 'journal',
      };
    });
  });
}
