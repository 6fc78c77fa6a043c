import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { ensureEmpAccounts } from '../../ledger/chart.ts';
import { isMonth, todayISO } from '../../ledger/dates.ts';
import { cancelVoucher, editVoucher, postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { employee, openBooks, voucher } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import type { Employee, Voucher } from '../../ledger/records.ts';
import type { ApprovalRequest } from '../../tenancy/approvals/requests.rules.ts';
import '../../tenancy/approvals/requests.rules.ts';
import type { Loan } from '../records.rules.ts';
import { overRepaid, overRepaidText } from './advance-limits.rules.ts';
import { loansLeft } from './pay.rules.ts';

/** Advances to employees: recorded, paid out, then recovered by payrolls and the final settlement. */

const MOST_INSTALMENTS = 24;

export const advance = (id: string | undefined): Readonly<Loan> | undefined => S.loans.find((loan) => loan.id === id);

/** Records an advance. Nothing is posted until it is paid out. */
export const newLoan = operation(
  'newLoan',
  (person: Employee, amount: number, months: number, start: string, note: string = '', request: string = ''): Loan => {
    const rounded = r2(amount);
    if (!(rounded > 0)) fail('أدخل مبلغ السلفة', 'Enter the advance amount');
    if (!(months >= 1 && months <= MOST_INSTALMENTS)) fail('عدد الأقساط من 1 إلى 24', 'Instalments must be between 1 and 24');
    if (!isMonth(start)) fail('حدد شهر أول قسط', 'Choose the first instalment month');

    const loan: Loan = {
      id: uid(),
      no: nextNo('ln'),
      emp: person.id,
      amount: rounded,
      months,
      start,
      note,
      date: todayISO(),
      status: 'open',
      req: request,
      by: CURU?.username ?? '',
    };
    keep(S.loans).push(loan);
    audit('create', 'advance', `${loan.no} ${person.code}`);
    return loan;
  },
);

/** Finds an advance. Refuses one that is paid out or cancelled. */
function unpaid(id: string): Readonly<Loan> {
  const loan = advance(id) ?? fail('السلفة غير موجودة', 'Advance not found');
  if (loan.status === 'cancelled') fail('السلفة ملغاة', 'The advance is cancelled');
  if (loan.disb) fail('صُرفت السلفة من قبل', 'The advance is already paid out');
  return loan;
}

/** The request that waits to pay out the advance. */
export const payoutRequest = (id: string): ApprovalRequest | undefined =>
  S.requests.find(({ status, payload }) => status === 'pending' && (payload as Partial<Voucher> | null)?.loan === id);

/** Finds an advance that can be paid out or cancelled. Refuses one whose payment waits for an approval, too. */
function payable(id: string): Readonly<Loan> {
  const request = payoutRequest(id);
  if (request)
    fail(`صرف السلفة بانتظار الاعتماد بالطلب ${request.no}`, `The payment of this advance is awaiting approval as ${request.no}`);
  return unpaid(id);
}

export const cancelLoan = operation('cancelLoan', (id: string): void => {
  const loan = payable(id);

  keep(loan).status = 'cancelled';
  audit('cancel', 'advance', loan.no);
});

/** The payment of an advance out of a cash or bank account, to the employee's own advance account. */
export function payoutOf(id: string, method: string, date: string): VoucherInput {
  const { no, emp, amount } = payable(id);
  const person = employee(emp) ?? fail('الموظف غير موجود', 'Employee not found');
  const counterAcc = ensureEmpAccounts(S, person).adv ?? '';
  return { kind: 'pay', date, method, amount, counterAcc, memo: `${L('صرف سلفة ', 'Advance ')}${no} · ${nm(person)}`, loan: id };
}

export const payOutLoan = operation(
  'payOutLoan',
  (id: string, method: string, date: string): Voucher => atomic(() => postVoucher(payoutOf(id, method, date))),
);

/** Posts the payment of an advance, at once or when it is approved. */
function postPayout(loan: Readonly<Loan>, post: () => Voucher): Voucher {
  return atomic(() => {
    const paid = post();
    Object.assign(keep(loan), { disb: paid.id, disbDate: paid.date });
    audit('pay', 'advance', loan.no);
    return paid;
  });
}

/** An advance whose payment is cancelled can be paid out again, unless part of it has been recovered. */
function cancelPayout(loan: Readonly<Loan>, cancel: () => void): void {
  if ((loansLeft(S, loan.emp).get(loan.id) ?? 0) < loan.amount)
    fail(
      `استُرد جزء من السلفة ${loan.no}. ألغِ المسير أو المخالصة أو سند السداد أولاً`,
      `Part of advance ${loan.no} has been recovered. Cancel the payroll, settlement or repayment first`,
    );

  atomic(() => {
    cancel();
    const record = keep(loan);
    delete record.disb;
    delete record.disbDate;
  });
}

/** Changes a voucher, unless employees would then have repaid more than their advances. */
function withinAdvances<T>(voucher: VoucherInput | undefined, change: () => T): T {
  const accounts = voucher ? counterLinesOf(voucher).map(({ acc }) => acc) : [];
  const earlier = accounts.map((code) => overRepaid(code, openBooks));
  return atomic(() => {
    const changed = change();
    for (const [n, code] of accounts.entries()) {
      const by = overRepaid(code, openBooks);
      if (by <= (earlier[n] ?? 0)) continue;
      const { ar, en } = overRepaidText(code, by, openBooks);
      fail(ar, en);
    }
    return changed;
  });
}

export function install(): void {
  postVoucher.wrap('advances', (earlier) => (input) => {
    const post = (): Voucher => withinAdvances(input, () => earlier(input));
    return input.loan ? postPayout(unpaid(input.loan), post) : post();
  });
  editVoucher.wrap('advances', (earlier) => (id, input) => withinAdvances(voucher(id), () => earlier(id, input)));
  cancelVoucher.wrap('advances', (earlier) => (id, date) => {
    const posted = voucher(id);
    const loan = advance(posted?.loan);
    const cancel = (): void => withinAdvances(posted, () => earlier(id, date));
    if (loan?.disb === id) cancelPayout(loan, cancel);
    else cancel();
  });
}
