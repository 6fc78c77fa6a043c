/*
 * Enters six form builders in the shared `FORMS` registry.
 */
import { FORMS } from '../output/form.ts';
import { advanceForm } from './printed-advance.ts';
import { leaveForm } from './printed-leave.ts';
import { letterForm } from './printed-letter.ts';
import { payrollForm } from './printed-payroll.ts';
import { payslipForm } from './printed-payslip.ts';
import { settlementForm } from './printed-settlement.ts';

/** Registers the printed forms of human resources. */
export function install(): void {
  // Callers ask for a form by these keys, as the letter dialog does with `letter`, so renaming one
  // means changing its callers too.
  FORMS.add({
    payroll: payrollForm,
    payslip: payslipForm,
    settlement: settlementForm,
    leave: leaveForm,
    loan: advanceForm,
    letter: letterForm,
  });
}
