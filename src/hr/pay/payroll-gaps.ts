import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { todayISO } from '../../ledger/dates.ts';
import { accLabel, employee, openBooks, role } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { isOpenDraft } from '../../ledger/payroll/payroll-run.ts';
import { advanceAccount } from '../../ledger/posting/payroll-entry.ts';
import type { PayLine, PayrollRun } from '../../ledger/records.ts';
import { empNm } from '../module-kit.ts';
import { own } from '../tables.rules.ts';
import { loansLeft } from './pay.rules.ts';
import { PI_T } from './pay-items.ts';
import { payrollGaps } from './payroll-gaps.rules.ts';

/** How many pay items, advances and employees are named. */
const NAMED = 5;

const listed = (names: readonly string[]): string =>
  names.slice(0, NAMED).join(L('، ', ', ')) + (names.length > NAMED ? ' …' : '');

/**
 * What employees owe without instalments, so that a draft doesn't deduct it: advances that were paid by an ordinary voucher,
 * also on the account of all employees, and social insurance of months without pay.
 */
export function undeductedText(run: Readonly<PayrollRun>): string {
  if (!isOpenDraft(run)) return '';
  const [balances, left] = [balMap(), loansLeft(S)];
  const balanceOf = (id: string, kind: 'adv' | 'cur'): number => {
    const account = employee(id)?.accs?.[kind] ?? '';
    return signed(account, balances.get(account));
  };
  const inInstalments = (id: string): number => sum(S.loans, ({ id: loan, emp, disb }) => emp === id && disb && left.get(loan));
  const named = (owedOn: (line: PayLine) => number): string =>
    listed(
      run.lines.flatMap((line) => {
        const owed = owedOn(line);
        return owed > halfUnit() ? `${empNm(line.emp)} ${ltr(fmt(owed))}` : [];
      }),
    );
  const advances = named(({ emp, ded }) => {
    const held = ded ? 0 : balanceOf(emp, 'adv');
    return held > halfUnit() ? r2(held - inInstalments(emp)) : 0;
  });
  const debts = named(({ emp }) => -balanceOf(emp, 'cur'));
  const general = role('emp_adv');
  const deducted = sum(run.lines, ({ emp, ded }) => advanceAccount(emp, openBooks) === general && ded);
  const unassigned = r2(signed(general, balances.get(general)) - deducted);
  const parts = [
    unassigned > halfUnit() &&
      L(
        `على الحساب العام ${accLabel(general)} سلف بمبلغ ${ltr(fmt(unassigned))} لا يستقطعها أي مسير. لاستقطاعها انقلها إلى حساب سلفة الموظف بقيد يومية.`,
        `The general account ${accLabel(general)} holds advances of ${fmt(unassigned)}, which no payroll deducts. To deduct them, move them to the employee's own advance account with a journal entry.`,
      ),
    advances &&
      L(
        `سلف بلا أقساط: ${advances}. أدخل ما يُستقطع منها هذا الشهر في عمود «السلف».`,
        `Advances without instalments: ${advances}. Enter what to deduct this month in the column "Advances".`,
      ),
    debts &&
      L(
        `على الموظفين للشركة في حساباتهم الجارية: ${debts}. لاستقطاعه انقله إلى حساب السلفة بقيد يومية.`,
        `Employees owe on their current accounts: ${debts}. To deduct it, move it to the advance account with a journal entry.`,
      ),
  ];
  return parts.filter(Boolean).join(' ');
}

/** What a payroll draft leaves out of the month; empty when it is complete. */
export function gapsText(run: Readonly<PayrollRun> | undefined): string {
  if (run?.status !== 'draft') return '';
  const { items, loans, deleted, partMonth, changed, missing: absent, settlements } = payrollGaps(S, run, todayISO());
  const missing = [
    ...absent.map((id) => `${L('راتب', 'the salary of')} ${empNm(id)}`),
    ...items.map(({ emp, type, amount }) => `${nm(own(PI_T, type) ?? PI_T['other'])} ${ltr(fmt(amount))} (${empNm(emp)})`),
    ...loans.map(({ emp, no }) => `${L('قسط السلفة', 'instalment of advance')} ${ltr(no)} (${empNm(emp)})`),
  ];
  const parts = [
    missing.length && `${L('لا يشمل المسير: ', 'The payroll leaves out: ')}${listed(missing)}.`,
    deleted && L('يشمل المسير بنوداً حُذفت بعد إعداده.', 'The payroll includes pay items that were deleted since.'),
    changed.length &&
      L(
        `تغيّر الراتب أو الحضور أو الإجازات بعد إعداد المسير: ${listed(changed.map(empNm))}.`,
        `Salary, attendance or leave has changed since the payroll was prepared: ${listed(changed.map(empNm))}.`,
      ),
    ...partMonth.map((id) =>
      L(
        `المسير يدفع شهراً كاملاً لـ ${empNm(id)}، وخدمته لا تغطي إلا جزءاً منه.`,
        `The payroll pays ${empNm(id)} for the whole month, of which only a part is employment.`,
      ),
    ),
    ...settlements.map(({ emp, no }) =>
      L(
        `أيام راتب ${empNm(emp)} مدفوعة أيضاً في المخالصة ${ltr(no)}.`,
        `Salary days of ${empNm(emp)} are also paid in settlement ${ltr(no)}.`,
      ),
    ),
  ];
  return parts.filter(Boolean).join(' ');
}
