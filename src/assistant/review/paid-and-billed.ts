import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { daysBetween, ymAdd, ymOf } from '../../ledger/dates.ts';
import { billBalance } from '../../ledger/documents/bills.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { acc, contact } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import type { Bill, DocTotals, Voucher, VoucherLine } from '../../ledger/records.ts';
import { plainName } from '../../output/import/accounts/account-words.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** How many days a payment and a bill may be apart; further when the payment names the supplier, unless it returns each month. */
const DAYS = 3;
const DAYS_MONTHLY = 14;
const DAYS_NAMED = 60;
const DAYS_PARTS = 31;

/** Whether a voucher is a payment on an account in place of a supplier. */
const isOnAccount = ({ kind, status, ct }: Readonly<Voucher>): boolean => kind === 'pay' && status === 'posted' && !ct;

const paymentsOf = groupedBy((voucher: Readonly<Voucher>) => (isOnAccount(voucher) ? [String(voucher.amount)] : []));
const paymentsIn = groupedBy((voucher: Readonly<Voucher>) => (isOnAccount(voucher) ? [ymOf(voucher.date)] : []));

/** Whether a text has the name of a customer or supplier. */
export function mentions(text: string, ct: string): boolean {
  const { ar = '', en = '' } = contact(ct) ?? {};
  const plain = plainName(text);
  return [ar, en].some((name) => !!name && plain.includes(plainName(name)));
}

interface BillsOfMonth {
  bills: readonly Readonly<Bill>[];
  isInMonth: (document: { date: string }) => boolean;
  totals: (bill: Readonly<Bill>) => DocTotals;
}

/** Payments on costs that name the supplier of a bill and come to it together, such as a deposit and the rest. */
function partsFor({ ct, date }: Readonly<Bill>, left: number): readonly Readonly<Voucher>[] {
  const month = ymOf(date);
  const named = [-1, 0, 1]
    .flatMap((months) => paymentsIn(S.vouchers, ymAdd(month, months)))
    .filter(
      (voucher) =>
        voucher.amount < left &&
        Math.abs(daysBetween(voucher.date, date)) <= DAYS_PARTS &&
        mentions(`${voucher.payee ?? ''} ${voucher.memo ?? ''}`, ct) &&
        counterLinesOf(voucher).every(({ acc: code }) => acc(code)?.type === 'expense'),
    );
  return sum(named, ({ amount }) => amount) === left ? named : [];
}

/** The payments that may have booked a bill as a cost, or its deposit, which is what the bill's own payments have left of it. */
function paymentsFor(bill: Readonly<Bill>, left: number, { bills, totals }: BillsOfMonth): Readonly<Voucher>[] {
  const isWhole = left === totals(bill).total;
  const payments = paymentsOf(S.vouchers, String(left));
  const named = payments.filter(({ payee = '', memo = '' }) => mentions(`${payee} ${memo}`, bill.ct));
  const isEqual = (other: Readonly<Bill>): boolean => other !== bill && other.ct === bill.ct && totals(other).total === left;
  const regular = named.length ? [...named, ...bills.filter(isEqual)] : [];
  return (isWhole ? payments : named).filter((voucher) => {
    const isMonthly = regular.some(({ date }) => ymOf(date) !== ymOf(voucher.date));
    const most = !named.includes(voucher) ? DAYS : isMonthly ? DAYS_MONTHLY : DAYS_NAMED;
    // A deposit may be on any cost account.
    const isFor = ({ acc: code }: VoucherLine): boolean =>
      bill.lines.some((line) => line.acc === code) || (!isWhole && acc(code)?.type === 'expense');
    return Math.abs(daysBetween(voucher.date, bill.date)) <= most && counterLinesOf(voucher).some(isFor);
  });
}

/** How the payment gets to the supplier. One that was posted from a bank statement can't be edited. */
const wayOut = ({ no, bankLine }: Readonly<Voucher>): string =>
  bankLine
    ? L(
        `ألغِ السند ${ltr(no)}، فتعود حركته مفتوحة في شاشة البنك: اختر لها «لمورد»، وخصّصها على هذه الفاتورة`,
        `Cancel payment ${no}. Its line is then open again on the bank page: choose "To a supplier" there, and apply it to this bill`,
      )
    : L(
        `افتح السند ${ltr(no)} وعدّله: اختر «إلى مورد» بدل الحساب، وخصّصه على هذه الفاتورة`,
        `Open payment ${no} and edit it: choose "To a supplier" in place of the account, and apply it to this bill`,
      );

/** Purchases that were booked as a cost when they were paid, such as from a bank statement, and again with their bill. */
export function paidAndBilled(books: BillsOfMonth): CloseFinding[] {
  const found = new Set<Readonly<Voucher>>();
  return books.bills.flatMap((bill): CloseFinding[] => {
    if (bill.status !== 'approved' || bill.opening || !books.isInMonth(bill)) return [];
    const left = billBalance(bill);
    if (left <= 0) return [];
    // A bill that was paid has a payment of its own.
    const payment = paymentsFor(bill, left, books).find((voucher) => !found.has(voucher));
    const payments = payment ? [payment] : partsFor(bill, left).filter((voucher) => !found.has(voucher));
    return payments.map((voucher) => {
      found.add(voucher);
      return {
        id: `twice-${voucher.no}`,
        sev: 'bad',
        t: `${L('شراء قد يكون مسجلاً مرتين، بالدفع وبالفاتورة: ', 'Purchase may be entered twice, as a payment and as a bill: ')}${nm(contact(bill.ct))}`,
        d: `${voucher.no} / ${bill.no} · ${fmt(voucher.amount)} ${cur()}. ${wayOut(voucher)}`,
        go: 'payments',
      };
    });
  });
}
