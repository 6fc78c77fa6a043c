/*
 * Works out an employee's net monthly pay in Egypt and what the employee costs the company.
 * Insurance comes first, because the employee's share is taken off before the tax is computed; the
 * employer's share only adds to the cost.
 */
import { ctyP } from '../../src/ledger/countries.ts';
import { egyptianTax } from '../../src/ledger/payroll/income-tax.ts';
import { insuredWage } from '../../src/ledger/payroll/social-insurance.ts';
import { type Outcome, shown } from './outcome.ts';

export interface EgyptianSalary {
  gross: number;
  /** The gross salary when missing. */
  insuranceWage?: number | undefined;
  isInsured: boolean;
}

export function egyptianSalary({ gross, insuranceWage = gross, isInsured }: EgyptianSalary): Outcome {
  const { ss } = ctyP('EG');
  // The insured wage is kept within its limits. Without insurance it is 0, so both shares vanish
  // and the whole gross is taxed.
  const wage = isInsured ? insuredWage(Math.max(0, insuranceWage), ss) : 0;
  const employee = (wage * ss.ee) / 100;
  const employer = (wage * ss.er) / 100;
  // The tax is computed on twelve equal months and divided back to one.
  const tax = egyptianTax((gross - employee) * 12) / 12;
  return {
    figure: shown(gross - employee - tax),
    caption: 'جنيه صافي شهرياً',
    rows: [
      ['الأجر التأميني', shown(wage)],
      [`حصة الموظف في التأمينات ${ss.ee}%`, shown(employee)],
      ['ضريبة كسب العمل', shown(tax)],
      [`حصة صاحب العمل ${ss.er}%`, shown(employer)],
      ['تكلفة الموظف على الشركة', shown(gross + employer)],
    ],
  };
}
