/*
 * Builds a company with two employees on one posted payroll and checks the payslip that the portal
 * prints for one of them. essView cuts the full books down to that employee's view, showView
 * replaces S with small books made from it, and the form for run p1 and employee e1 is then built
 * from those.
 */
import { expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { buildForm } from '../../output/forms/form.ts';
import { install as payrollForms } from '../print/payroll-forms.ts';
import { showView } from './portal-session.ts';
import { essView } from './portal-view.rules.ts';

payrollForms();

test("the portal prints the payslip from the employee's own data, in the company's currency", () => {
  openCompany((d) => {
    d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', iban: 'KW81CBKU0000000000001234560101' });
    const line = { emp: 'e1', basic: 510, gosiEe: 9.5, gross: 510, net: 500.5 };
    const others = { emp: 'e2', basic: 777, gross: 777, net: 777 };
    const run = { id: 'p1', no: 'PR-00001', period: '2026-06', date: '2026-06-30', status: 'posted', lines: [others, line] };
    d.payrolls.push(run as PayrollRun);
    d.settings.currency = 'KWD';
    Object.assign(d.settings.company, { city: 'الكويت', cityEn: 'Kuwait City' });
  });
  showView(essView(S, 'e1'));
  const printed = buildForm('payslip', 'p1|e1')?.markup.text;
  for (const text of ['500.500', 'KWD', '•••• 0101', 'Kuwait City']) expect(printed).toContain(text);
  // 777 is the colleague's pay and CBKU sits in the masked part of the IBAN.
  expect(printed + JSON.stringify(S)).not.toMatch(/777|CBKU|Riyadh/);
});
