import { addSum, type Books, joined } from '../books.ts';
import { openBooks } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import type { PayLine, Voucher, VoucherLine } from '../records.ts';
import { payable } from './payroll-entry.ts';

/**
 * Debts that a payment can settle besides supplier bills: salaries and social insurance of a payroll, a VAT settlement,
 * and expenses or a final settlement of an employee.
 */
export type Due = 'payroll' | 'gosiFor' | 'vatFor' | 'spentBy';

const ofPayroll =
  (amount: (line: PayLine) => number) =>
  (id: string, books: Books): number => {
    const run = books.find('payrolls', id);
    return run?.status === 'posted' ? sum(run.lines, amount) : 0;
  };

type Read<R> = (id: string, books: Books) => R;

/** The account of a system role; empty when the chart lacks it. */
const ofRole =
  (name: string): Read<string> =>
  (_id, books) =>
    books.role(name) ?? '';

const currentAccount: Read<string> = (id, books) => books.find('employees', id)?.accs?.cur ?? '';

/** Credits less debits by account. */
addSum('credit balance', {
  *entries({ status, lines }) {
    if (status === 'posted') for (const { acc, dr, cr } of lines) yield [acc, cr - dr];
  },
});

/** The balance of an employee's current account before payments. */
function spentBy(id: string, books: Books): number {
  const account = currentAccount(id, books);
  return books.sum('credit balance', account) + books.sum('paid', joined('spentBy', id, account));
}

/**
 * The net of a VAT settlement; or the balance of the account before its payments, which is higher when the periods before were
 * paid by hand on the tax accounts, or not at all.
 */
function settledVat(id: string, books: Books): number {
  const account = books.role('vat_pay') ?? '';
  const { net = 0 } = books.find('vatReturns', id) ?? {};
  return Math.max(0, net, books.sum('credit balance', account) + books.sum('paid', joined('vatFor', id, account)));
}

/** For each due: the account on which it is owed, and the amount. */
export const DUES: Readonly<Record<Due, { account: Read<string>; owed: Read<number> }>> = {
  payroll: { account: ofRole('sal_pay'), owed: ofPayroll(payable) },
  gosiFor: { account: ofRole('gosi_pay'), owed: ofPayroll((line) => line.gosiEe + line.gosiEr) },
  vatFor: { account: ofRole('vat_pay'), owed: settledVat },
  spentBy: { account: currentAccount, owed: spentBy },
};

/** Whether payments are exactly what a VAT return says. The tax office may take that while it still owes an earlier refund. */
export const isWholeReturn = (due: Due, id: string, paid: number, books: Books): boolean =>
  due === 'vatFor' && books.find('vatReturns', id)?.filed === r2(paid);

type DueLinks = Partial<Pick<Voucher, Due>>;

/** The dues that a voucher pays, with their ids. */
export const duesOf = (voucher: DueLinks): [Due, string][] =>
  (Object.keys(DUES) as Due[]).flatMap((due): [Due, string][] => (voucher[due] ? [[due, voucher[due]]] : []));

/** Only the fields that link a voucher to its dues, for copying them to another voucher. */
export const linksOf = (voucher: DueLinks): DueLinks => Object.fromEntries(duesOf(voucher));

/** The lines on which a voucher posts its amount when it has no party. */
export const counterLinesOf = ({
  ct,
  lines,
  counterAcc = '',
  amount,
  proj,
}: Pick<Voucher, 'ct' | 'lines' | 'counterAcc' | 'amount' | 'proj'>): VoucherLine[] =>
  ct ? [] : lines?.length ? lines : [{ acc: counterAcc, amt: amount, proj }];

/** The amounts that a voucher pays by due and account. Rules count only those on the account on which the due is owed. */
export function* paidParts(voucher: Voucher): Generator<[key: string, amount: number]> {
  if (voucher.status !== 'posted') return;
  const sign = voucher.kind === 'pay' ? 1 : -1;
  for (const [due, id] of duesOf(voucher))
    for (const line of counterLinesOf(voucher)) yield [joined(due, id, line.acc), sign * line.amt];
}

addSum('paid', { vouchers: paidParts });

/** The amount paid for a due. */
export const paidOf = (due: Due, id: string): number =>
  r2(openBooks.sum('paid', joined(due, id, DUES[due].account(id, openBooks))));
