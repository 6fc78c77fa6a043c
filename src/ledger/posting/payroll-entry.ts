import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import type { LineInput, PayLine, PayrollRun } from '../records.ts';
import { gather } from './entry-lines.ts';

/** The system roles of the accounts on which salaries are a cost. */
export const SALARY_COSTS: readonly string[] = ['pay_admin', 'pay_proj'];

/** The salary payable for a line. Employees whose deductions exceed their pay owe the difference instead. */
export const payable = ({ net }: Pick<PayLine, 'net'>): number => Math.max(0, net);

/** The account that an employee's deductions pay back. */
export const advanceAccount = (id: string, books: Books): string =>
  books.find('accounts', books.find('employees', id)?.accs?.adv ?? '')?.code ?? role('emp_adv', books);

/** The entry lines of a payroll run. */
export function payrollLines({ lines }: Readonly<PayrollRun>, books: Books): LineInput[] {
  const employer = sum(lines, (line) => line.gosiEr);
  const insured = r2(sum(lines, (line) => line.gosiEe) + employer);
  const tax = sum(lines, (line) => line.itax);
  const salaries = lines.map((line) => ({
    acc: role(line.dept === 'project' ? 'pay_proj' : 'pay_admin', books),
    dr: line.gross,
    proj: line.proj,
    cc: line.cc,
  }));
  const owing = lines
    .filter(({ net }) => net < 0)
    .map(({ emp, net }) => ({ acc: books.find('employees', emp)?.accs?.cur ?? '', dr: -net }));
  const deductions = lines.filter((line) => line.ded).map((line) => ({ acc: advanceAccount(line.emp, books), cr: line.ded }));
  return [
    ...gather(salaries),
    ...(employer ? [{ acc: role('gosi_exp', books), dr: employer }] : []),
    { acc: role('sal_pay', books), cr: sum(lines, payable) },
    ...owing,
    ...(insured ? [{ acc: role('gosi_pay', books), cr: insured }] : []),
    ...(tax ? [{ acc: role('itax_pay', books), cr: tax }] : []),
    ...gather(deductions),
  ];
}
