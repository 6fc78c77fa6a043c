import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { daysBetween } from '../../ledger/dates.ts';
import { billBalance } from '../../ledger/documents/bills.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { contact } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import type { Bill, DocTotals, Voucher } from '../../ledger/records.ts';
import { plainName } from '../../output/import/accounts/account-words.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** How many days a payment and a bill may be apart; further when the payment names the supplier, but less than a month. */
const DAYS = 3;
const DAYS_NAMED = 14;

/** Payments on accounts by amount. */
const paymentsOf = groupedBy(({ kind, status, ct, amount }: Readonly<Voucher>) =>
  kind === 'pay' && status === 'posted' && !ct ? [String(amount)] : [],
);

function namesSupplier({ memo = '', payee = '' }: Readonly<Voucher>, { ct }: Readonly<Bill>): boolean {
  const { ar = '', en = '' } = contact(ct) ?? {};
  const text = plainName(`${payee} ${memo}`);
  return [ar, en].some((name) => !!name && text.includes(plainName(name)));
}

/** Whether a payment has already booked the purchase of a bill as a cost. */
function isFor(voucher: Readonly<Voucher>, bill: Readonly<Bill>): boolean {
  const days = Math.abs(daysBetween(voucher.date, bill.date));
  const isOnAccount = counterLinesOf(voucher).some(({ acc }) => bill.lines.some((line) => line.acc === acc));
  return isOnAccount && (days <= DAYS || (days <= DAYS_NAMED && namesSupplier(voucher, bill)));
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

interface BillsOfMonth {
  bills: readonly Readonly<Bill>[];
  isInMonth: (document: { date: string }) => boolean;
  totals: (bill: Readonly<Bill>) => DocTotals;
}

/** Purchases that were booked as a cost when they were paid, such as from a bank statement, and again with their bill. */
export function paidAndBilled({ bills, isInMonth, totals }: BillsOfMonth): CloseFinding[] {
  const found = new Set<Readonly<Voucher>>();
  return bills.flatMap((bill): CloseFinding[] => {
    if (bill.status !== 'approved' || bill.opening || !isInMonth(bill)) return [];
    const { total } = totals(bill);
    const payment = paymentsOf(S.vouchers, String(total)).find((voucher) => !found.has(voucher) && isFor(voucher, bill));
    // A bill that was paid has a payment of its own.
    if (!payment || billBalance(bill) !== total) return [];
    found.add(payment);
    return [
      {
        id: `twice-${payment.no}`,
        sev: 'bad',
        t: `${L('شراء قد يكون مسجلاً مرتين، بالدفع وبالفاتورة: ', 'Purchase may be entered twice, as a payment and as a bill: ')}${nm(contact(bill.ct))}`,
        d: `${payment.no} / ${bill.no} · ${fmt(total)} ${cur()}. ${wayOut(payment)}`,
        go: 'payments',
      },
    ];
  });
}
