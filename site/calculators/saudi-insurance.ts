/*
 * Works out the monthly social insurance of an employee in Saudi Arabia, split between employee
 * and employer. The nationality picks the two rates, the limited wage is multiplied by each, and
 * the results also give the net pay and the total cost.
 */
import { ctyP } from '../../src/ledger/countries.ts';
import { insuredWage, newSchemePoints } from '../../src/ledger/payroll/social-insurance.ts';
import { type Outcome, shown } from './outcome.ts';

export interface SaudiInsurance {
  basic: number;
  housing: number;
  other: number;
  isSaudi: boolean;
  /** The month of a contribution under the new scheme; empty under the old one. */
  newSchemeMonth: string;
}

export function saudiInsurance({ basic, housing, other, isSaudi, newSchemeMonth }: SaudiInsurance): Outcome {
  const { ss } = ctyP('SA');
  const points = newSchemePoints(newSchemeMonth);
  // The points of the new scheme go on both shares of a national: 9.75% becomes 10.75%. For others
  // the month has no effect.
  const [employeeRate, employerRate] = isSaudi ? [ss.ee + points, ss.er + points] : [ss.otherEe ?? 0, ss.other];
  // Other allowances stay out of the insured wage but count in the gross below.
  const wage = insuredWage(basic + housing, ss);
  const [employee, employer] = [(wage * employeeRate) / 100, (wage * employerRate) / 100];
  const gross = basic + housing + other;
  return {
    figure: shown(employee + employer),
    caption: 'إجمالي الاشتراك الشهري',
    rows: [
      ['الأجر الخاضع', shown(wage)],
      [`حصة الموظف (${employeeRate}%)`, shown(employee)],
      [`حصة المنشأة (${employerRate}%)`, shown(employer)],
      ['صافي الراتب بعد الاشتراك', shown(gross - employee)],
      ['تكلفة الموظف على المنشأة', shown(gross + employer)],
    ],
  };
}
