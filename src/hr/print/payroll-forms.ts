import { FORMS } from '../../output/forms/form.ts';
import { payrollForm } from './printed-payroll.ts';
import { payslipForm } from './printed-payslip.ts';

/** The printed forms of a payroll run, which its view offers as well. */
export function install(): void {
  FORMS.add({ payroll: payrollForm, payslip: payslipForm });
}
