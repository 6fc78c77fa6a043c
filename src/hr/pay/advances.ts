import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { ensureEmpAccounts } from '../../ledger/chart.ts';
import { isMonth, todayISO } from '../../ledger/dates.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { employee, voucher } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import type { Employee, Voucher } from '../../ledger/records.ts';
import './advance-limits.rules.ts';
import * as HC from '../hc.rules.ts';
import type { Loan } from '../records.rules.ts';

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

export const cancelLoan = operation('cancelLoan', (id: string): void => {
  const loan = unpaid(id);

  keep(loan).status = 'cancelled';
  audit('cancel', 'advance', loan.no);
});

/** Pays an advance out of a cash or bank account, to the employee's own advance account. */
export const payOutLoan = operation('payOutLoan', (id: string, method: string, date: string): Voucher => {
  const loan = unpaid(id);
  const person = employee(loan.emp) ?? fail('الموظف غير موجود', 'Employee not found');

  return atomic(() => {
    const paid = postVoucher({
      kind: 'pay',
      date,
      method,
      amount: loan.amount,
      counterAcc: ensureEmpAccounts(S, person).adv ?? '',
      memo: `${L('صرف سلفة ', 'Advance ')}${loan.no} · ${nm(person)}`,
      loan: id,
    });
    Object.assign(keep(loan), { disb: paid.id, disbDate: paid.date });
    audit('pay', 'advance', loan.no);
    return paid;
  });
});

/** An advance whose payment is cancelled can be paid out again, unless part of it has been recovered. */
function cancelPayout(loan: Readonly<Loan>, cancel: () => void): void {
  if ((HC.loansLeft(S, loan.emp).get(loan.id) ?? 0) < loan.amount)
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

export function install(): void {
  cancelVoucher.wrap('advances', (earlier) => (id, date) => {
    const loan = advance(voucher(id)?.loan);
    if (loan?.disb === id) cancelPayout(loan, () => earlier(id, date));
    else earlier(id, date);
  });
}
