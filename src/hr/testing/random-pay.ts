/*
 * Draws random operations on pay, advances and end of service from the shared state `S`, and
 * compares what the records say with the account balances. `anyPay` fixes an employee, a month and
 * a date, then returns one closure that does nothing until the caller runs it. After such
 * operations, `payDifferences` lists the pairs of record total and account balance whose
 * difference is not zero after `r2`, so an empty list means that both sides agree.
 */
import { S } from '../../kernel/state.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { addDays, ymAdd } from '../../ledger/dates.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { role } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { cancelPayroll, postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { payrollOwed } from '../../ledger/payroll/payroll-run.ts';
import { paidOf } from '../../ledger/posting/dues.ts';
import { saveDay } from '../attendance/attendance.ts';
import { cancelProvision, lastProvision, provisionAt, runProvision } from '../end-of-service/provision.ts';
import { cancelSettlement, postSettlement, saveSettlement } from '../end-of-service/settlements.ts';
import { cancelLeave, recordLeave } from '../leave/leaves.ts';
import { newLoan, payOutLoan } from '../pay/advances.ts';
import { loansLeft } from '../pay/pay.rules.ts';
import { recalcPayroll } from '../pay/payroll-link.ts';

/** For tests: random operations on pay, advances and end of service, and what must tie to the ledger after them. */

const isPosted = ({ status }: { status: string }): boolean => status === 'posted';

/** One thing that human resources may do, often at the wrong moment. */
export function anyPay(random: () => number): () => unknown {
  // Whole numbers from 0 to n - 1, for a `random` that stays below 1. For n = 0 it gives 0, so
  // `pick` takes undefined from an empty list, and `idOf` turns that into ''.
  const upTo = (n: number): number => Math.floor(random() * n);
  const pick = <T>(list: readonly T[]): T => list[upTo(list.length)] as T;
  const idOf = (list: readonly { id: string }[]): string => pick(list)?.id ?? '';
  const person = pick(S.employees);
  const month = ymAdd('2026-06', upTo(7));
  // At most 199 days after 1 June, which is 17 December 2026. Dates and months (June to December)
  // thus overlap, and operations meet in the same periods.
  const date = addDays('2026-06-01', upTo(200));
  // A function, so that the draft is looked up when the operation runs, not when it is drawn.
  const draft = (): string => idOf(S.payrolls.filter(({ status }) => status === 'draft'));
  // The factor `upTo(2)` is 0 or 1, so about half of the settlements have no salary days; the
  // others have 0 to 39.
  const settled = { emp: person.id, date, reason: pick(['end', 'resign']), salDays: upTo(40) * upTo(2), add: 0, ded: upTo(200) };
  // Each entry is equally likely. Posting a payroll stands twice, which doubles its chance,
  // because many other operations need a posted run.
  return pick([
    () => preparePayroll(month),
    () => postPayroll(draft()),
    () => postPayroll(draft()),
    () => recalcPayroll(draft()),
    () => cancelPayroll(idOf(S.payrolls.filter(isPosted))),
    () => payOutLoan(newLoan(person, 100 + upTo(3000), 1 + upTo(5), month).id, '1102', date),
    () => cancelVoucher(idOf(S.vouchers.filter(isPosted))),
    () => runProvision(month),
    () => cancelProvision(lastProvision()?.id ?? ''),
    () => postSettlement(saveSettlement(settled).id),
    () => cancelSettlement(idOf(S.settlements.filter(isPosted))),
    () => {
      const [counterAcc = '', amount] = [person.accs?.adv, upTo(2000)];
      // `compared` takes the record side of the advance account from loans alone. A receipt from
      // an employee without a loan would have no record to match it.
      const hasAdvances = S.loans.some(({ emp }) => emp === person.id);
      if (hasAdvances) postVoucher({ kind: 'rcpt', date, method: '1102', amount, counterAcc });
    },
    () => {
      const [counterAcc = '', spentBy] = [person.accs?.cur, person.id];
      postVoucher({ kind: 'pay', date, method: '1102', amount: 1 + upTo(20000), counterAcc, spentBy });
    },
    () => recordLeave({ emp: person.id, type: pick(['unpaid', 'sick']), from: date, to: addDays(date, upTo(40)), note: '' }),
    () => cancelLeave(idOf(S.leaves.filter(({ status }) => status === 'approved'))),
    () => saveDay(person.id, date, { st: pick(['A', '']), in: '', out: '', ot: 0, note: '' }),
    () => !person.settled && Object.assign(person, { end: pick([date, '']) }),
    () => {
      const run = pick(S.payrolls.filter(isPosted));
      // Without a posted run this is undefined, and a run that is paid in full gives 0. Neither
      // posts a voucher.
      const amount = run && payrollOwed(run).salaries;
      if (amount) postVoucher({ kind: 'pay', date, method: '1102', amount, counterAcc: role('sal_pay'), payroll: run.id });
    },
  ]);
}

/** What the records say is owed or provided, beside the balance of its account. */
const compared = (alsoOwed: (employee: string) => number, left = loansLeft(S)): [records: number, account: number][] => [
  [sum(S.payrolls, (run) => payrollOwed(run).salaries), bal(role('sal_pay'))],
  [
    sum(S.eosRuns.filter(isPosted), ({ amount }) => amount) - sum(S.settlements.filter(isPosted), ({ covered }) => covered),
    provisionAt(),
  ],
  ...S.employees.map(({ id, accs }): [number, number] => [
    sum(S.settlements, ({ emp, status, net }) => (emp === id && status === 'posted' ? net : 0)) +
      sum(
        S.payrolls.filter(isPosted).flatMap(({ lines }) => lines),
        ({ emp, net }) => (emp === id ? Math.min(0, net) : 0),
      ) -
      paidOf('spentBy', id) +
      alsoOwed(id),
    bal(accs?.cur ?? ''),
  ]),
  ...S.employees.map(({ id, accs }): [number, number] => [
    sum(
      S.loans.filter(({ emp, disb }) => emp === id && disb),
      ({ id }) => left.get(id),
    ),
    bal(accs?.adv ?? ''),
  ]),
];

/**
 * The pairs that differ; none when the ledger agrees with the records. `alsoOwed` gives what other records owe to an
 * employee.
 */
export const payDifferences = (alsoOwed: (employee: string) => number = () => 0): [records: number, account: number][] =>
  compared(alsoOwed).filter(([records, account]) => r2(records - account));
