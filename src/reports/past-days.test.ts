/*
 * Checks that figures for a past day don't change through later work. For each seed a company goes
 * through 86 days of random business, and after each day the aging and the advances are copied. At
 * the end the same days are computed again and compared, then matched with the statements, and the
 * ledger is reconciled. The clock is set day by day and gives the actions their date.
 */
import { expect, test } from 'vitest';
import { keep } from '../kernel/atomic.ts';
import { setClock } from '../kernel/clock.ts';
import { seeded } from '../kernel/random.ts';
import { S } from '../kernel/state.ts';
import { TErr } from '../kernel/texts.ts';
import { advancesOn } from '../ledger/balances/advances.ts';
import { addDays, todayISO } from '../ledger/dates.ts';
import { applyInOrder, openDocuments } from '../ledger/documents/allocation.ts';
import { approveBill, saveBill, voidBill } from '../ledger/documents/bills.ts';
import { creditsOf, setAgainst, spread, takeBack } from '../ledger/documents/offsets.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../ledger/documents/vouchers.ts';
import { role } from '../ledger/lookups.ts';
import { postEntry, reverseEntry } from '../ledger/posting/posting.ts';
import { reconcile } from '../ledger/testing/reconcile.ts';
import { openCompany } from '../ledger/testing/testing.ts';
import { statementRows } from '../shell/master-data/statement.ts';
import { aging } from './periods.ts';

/** Something that happens today to a customer or a supplier, on credit and with money on account. */
function work(random: () => number): () => unknown {
  const upTo = (n: number): number => Math.floor(random() * n);
  // An empty list yields undefined in spite of the cast, which is why the calls on stored records
  // below read the id with a fallback.
  const pick = <T>(list: readonly T[]): T => list[upTo(list.length)] as T;
  const [ct, kind, account] = pick([['cust', 'rcpt', role('ar')] as const, ['sup', 'pay', role('ap')] as const]);
  // Amounts run from 10 to 500 in steps of 10.
  const [date, amount] = [todayISO(), 10 * (1 + upTo(50))];
  const open = () => openDocuments(ct, kind).slice(0, 2);
  const document = (acc: string) => {
    return { ct, date, due: addDays(date, upTo(60)), lines: [{ desc: 'x', qty: 1, price: amount, tax: pick(['S', 'Z']), acc }] };
  };
  const invoice = () => (kind === 'rcpt' ? issueSale(saveSale(document('4101')).id) : approveBill(saveBill(document('5202')).id));
  const deposit = () => {
    // A customer's deposit is a credit on receivables, a supplier's a debit on payables; the
    // opening account takes the other side.
    const [own, other] = kind === 'rcpt' ? (['cr', 'dr'] as const) : (['dr', 'cr'] as const);
    const lines = [
      { acc: account, ct, [own]: amount },
      { acc: role('opening'), [other]: amount },
    ];
    // The opening flag is what lets the reversal below find these entries.
    Object.assign(keep(postEntry({ date, lines })), { opening: true, deposit: pick([true, false]) });
  };
  // Picks one of eleven entries with equal chance; invoice is listed twice, so it has 2 chances in
  // 11. The chosen action runs when the caller calls the result.
  return pick<() => unknown>([
    invoice,
    invoice,
    () => postVoucher({ kind, ct, date, method: '1102', amount }),
    () => {
      const alloc = [...applyInOrder(open(), amount, date)].map(([doc, amt]) => ({ doc, amt }));
      return postVoucher({ kind, ct, date, method: '1102', amount, alloc });
    },
    () => issueSale(saveSale({ ...newCreditNoteFrom(pick(S.sales)?.id ?? ''), date }).id),
    () => voidBill(pick(S.bills)?.id ?? ''),
    () => cancelVoucher(pick(S.vouchers)?.id ?? ''),
    () => setAgainst(ct, spread(creditsOf(ct), open())),
    () => takeBack(pick(S.offsets)?.id ?? ''),
    deposit,
    () => reverseEntry(pick(S.entries.filter(({ opening }) => opening))?.id ?? '', date),
  ]);
}

/** What was owed and paid in advance at the end of a day. */
const knownOf = (day: string) => ({ day, ages: [...aging('ar', day), ...aging('ap', day)], advances: advancesOn([day])(day) });

test.each([1, 2, 3])('what was owed and paid in advance on a day stays so, whatever happens later (company %i)', (seed) => {
  const random = seeded(seed);
  openCompany();
  const known: ReturnType<typeof knownOf>[] = [];
  // ISO dates compare correctly as text. With three tries a day there are 258 per company.
  for (let day = '2026-01-05'; day < '2026-04-01'; day = addDays(day, 1)) {
    setClock(() => Date.parse(`${day}T09:00:00Z`));
    for (let n = 0; n < 3; n++)
      try {
        work(random)();
      } catch (error) {
        // A random action can be refused with a TErr, which is passed over; any other error must
        // fail the test.
        if (!(error instanceof TErr)) throw error;
      }
    // The aging holds document records that later actions may change. Without the copy, the old
    // figures could change along with them.
    known.push(structuredClone(knownOf(day)));
  }
  // A document may rightly change later, for instance when it is cancelled, so it is reduced to
  // its number. What was open on it stays in the comparison.
  const withoutDocuments = ({ ages, ...rest }: ReturnType<typeof knownOf>) => ({
    ...rest,
    ages: ages.map(({ docs, ...row }) => [row, docs.map(({ doc, ...open }) => [doc.no, open])]),
  });
  for (const before of known) {
    expect(withoutDocuments(knownOf(before.day))).toEqual(withoutDocuments(before));
    // The party stands on both sides so that a failure names it.
    for (const { ct, total } of before.ages) expect([ct, total]).toEqual([ct, statementRows(ct, '', before.day).close]);
  }
  expect(reconcile('2026-02-15')).toEqual({});
});
