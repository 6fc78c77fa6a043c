import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { daysBetween, ymAdd, ymOf } from '../../ledger/dates.ts';
import { billBalance, withheldTax } from '../../ledger/documents/bills.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { acc, accLabel, contact, role } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { Bill, DocTotals, Voucher, VoucherLine } from '../../ledger/records.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';
import { isKeptFee } from './fees-billed.ts';
import { searchBySupplier } from './named-suppliers.ts';

/** How many days a payment and a bill may be apart; further when the payment names the supplier, unless it returns each month. */
const DAYS_UNNAMED = 3;
const DAYS_MONTHLY = 14;
const DAYS_NAMED = 60;
const DAYS_PARTS = 31;
/** Among more payments than these, some have the amount of a bill by chance: then the supplier's whole name has to be there. */
const FEW = 4;
/** Equal payments are counted over three months. When there are many, as for fuel, only those that name the supplier are compared. */
const DAYS_EQUAL = 45;

/** Whether a voucher is a payment on an account in place of a supplier. */
const isOnAccount = (voucher: Readonly<Voucher>): boolean =>
  voucher.kind === 'pay' && voucher.status === 'posted' && !voucher.ct && !isKeptFee(voucher);

const paymentsOf = groupedBy((voucher: Readonly<Voucher>) => (isOnAccount(voucher) ? [String(voucher.amount)] : []));
const paymentsIn = groupedBy((voucher: Readonly<Voucher>) => (isOnAccount(voucher) ? [ymOf(voucher.date)] : []));

type Payment = Readonly<Voucher>;

interface Month {
  month: string;
  bySupplier: ReadonlyMap<string, readonly Readonly<Bill>[]>;
  isInMonth: (document: { date: string }) => boolean;
  totals: (bill: Readonly<Bill>) => DocTotals;
}

/** An unpaid bill with what its own payments have left of it. */
interface Unpaid {
  bill: Readonly<Bill>;
  left: number;
  isWhole: boolean;
}

/** Whether a payment of the amount that is left may have booked a bill as a cost, or its deposit. */
function isFor(voucher: Payment, { bill, isWhole }: Unpaid, days: number): boolean {
  // A deposit may be on any cost account.
  const isCost = ({ acc: code }: VoucherLine): boolean =>
    bill.lines.some((line) => line.acc === code) || (!isWhole && acc(code)?.type === 'expense');
  return Math.abs(daysBetween(voucher.date, bill.date)) <= days && counterLinesOf(voucher).some(isCost);
}

/** Payments on costs that come to a bill together, such as a deposit and the rest. */
function partsFor({ bill, left }: Unpaid, named: readonly Payment[]): readonly Payment[] {
  const parts = named.filter(
    (voucher) =>
      voucher.amount < left &&
      Math.abs(daysBetween(voucher.date, bill.date)) <= DAYS_PARTS &&
      counterLinesOf(voucher).every(({ acc: code }) => acc(code)?.type === 'expense'),
  );
  return sum(parts, ({ amount }) => amount) === left ? parts : [];
}

/**
 * How the payment gets to the supplier. One that was posted from a bank statement can't be edited, and in a locked month its line can't be
 * posted again.
 */
function wayOut(voucher: Readonly<Voucher>, bill: Readonly<Bill>): string {
  const { no, date, bankLine } = voucher;
  if (date <= S.settings.lockDate) {
    const day = openDate(bill.date);
    const [owed, cost] = [role('ap'), counterLinesOf(voucher)[0]?.acc ?? ''].map(accLabel);
    return L(
      `إن كان الدفع عن هذه الفاتورة فأدخل بمبلغه قيد يومية بتاريخ ${ltr(day)} لأن شهر السند ${ltr(no)} مقفل: ${owed} مدين باسم المورد، و${cost} دائن. ثم افتح الفاتورة واضغط «اخصمه من هذه الفاتورة»`,
      `If the payment was for this bill, enter a journal entry for its amount, dated ${day}, as the month of ${no} is locked: debit ${owed} with the supplier, credit ${cost}. Then open the bill and press "Set it against this document"`,
    );
  }
  return bankLine
    ? L(
        `إن كان الدفع عن هذه الفاتورة فألغِ السند ${ltr(no)}، فتعود حركته مفتوحة في شاشة البنك: اختر لها «لمورد»، وخصّصها على هذه الفاتورة`,
        `If the payment was for this bill, cancel ${no}. Its line is then open again on the bank page: choose "To a supplier" there, and apply it to this bill`,
      )
    : L(
        `إن كان الدفع عن هذه الفاتورة فافتح السند ${ltr(no)} وعدّله: اختر «إلى مورد» بدل الحساب، وخصّصه على هذه الفاتورة`,
        `If the payment was for this bill, open ${no} and edit it: choose "To a supplier" in place of the account, and apply it to this bill`,
      );
}

/** Purchases that were booked as a cost when they were paid, such as from a bank statement, and again with their bill. */
export function paidAndBilled({ month, bySupplier, isInMonth, totals }: Month): CloseFinding[] {
  const search = searchBySupplier();
  const payments = [-1, 0, 1].flatMap((months) => paymentsIn(S.vouchers, ymAdd(month, months)));
  const found = new Set<Payment>();
  const isNew = (voucher: Payment): boolean => !found.has(voucher);
  /** What the supplier gets after withheld tax. */
  const payable = (bill: Readonly<Bill>): number => r2(totals(bill).total - withheldTax(bill, totals(bill).net));

  return [...bySupplier].flatMap(([ct, bills]) => {
    const unpaid = bills.flatMap((bill): Unpaid[] => {
      // A bill that was paid has a payment of its own.
      const left = bill.status === 'approved' && !bill.opening && isInMonth(bill) ? billBalance(bill) : 0;
      return left > 0 ? [{ bill, left, isWhole: left === payable(bill) }] : [];
    });
    if (!unpaid.length) return [];
    const nearby = search(payments, ct);
    return unpaid.flatMap((each): CloseFinding[] => {
      const { bill, left, isWhole } = each;
      const equal = paymentsOf(S.vouchers, String(left));
      const [surely = [], perhaps = []] = search(equal, ct, true).map((named, way) => {
        const near = nearby[way] ?? [];
        if (way > 0 && near.length > FEW) return [];
        const equalBills = named.length ? bills.filter((other) => other !== bill && payable(other) === left) : [];
        const isMonthly = new Set([...named, ...equalBills].map(({ date }) => ymOf(date))).size > 1;
        const days = isMonthly ? DAYS_MONTHLY : DAYS_NAMED;
        const payment = named.find((voucher) => isNew(voucher) && isFor(voucher, each, days));
        return payment ? [payment] : partsFor(each, near).filter(isNew);
      });
      const onAccount = isWhole ? equal.filter((voucher) => isFor(voucher, each, DAYS_EQUAL)) : [];
      const unnamed =
        onAccount.length > FEW ? [] : onAccount.filter((voucher) => isNew(voucher) && isFor(voucher, each, DAYS_UNNAMED));
      const twice = [surely, perhaps, unnamed.slice(0, 1)].find((some) => some.length) ?? [];
      return twice.map((voucher) => {
        found.add(voucher);
        return {
          id: `twice-${voucher.no}`,
          sev: twice === surely ? 'bad' : 'warn',
          t: `${L('شراء قد يكون مسجلاً مرتين، بالدفع وبالفاتورة: ', 'Purchase may be entered twice, as a payment and as a bill: ')}${nm(contact(ct))}`,
          d: `${voucher.no} / ${bill.no} · ${fmt(voucher.amount)} ${cur()}. ${wayOut(voucher, bill)}`,
          go: 'payments',
        };
      });
    });
  });
}
