import type { PayAdjustments } from '../../ledger/records.ts';

/** The amounts of a payslip in their order, for the portal and the printed form. */

type Field = keyof PayAdjustments | 'basic' | 'housing' | 'transport' | 'other' | 'gosiEe' | 'itax' | 'ded';

/** The field of a payroll line with its name. */
export type PayslipLine = readonly [field: Field, ar: string, en: string];

export const EARNED: readonly PayslipLine[] = [
  ['basic', 'الراتب الأساسي', 'Basic salary'],
  ['housing', 'بدل السكن', 'Housing allowance'],
  ['transport', 'بدل النقل', 'Transport allowance'],
  ['other', 'بدلات أخرى', 'Other allowances'],
  ['ot', 'العمل الإضافي', 'Overtime'],
  ['add', 'مكافآت وبدلات متغيرة', 'Bonuses & extras'],
];

/** Besides days outside employment, which the printed form tells from those paid with a final settlement. */
export const MISSED: readonly PayslipLine[] = [
  ['absDed', 'الغياب', 'Absence'],
  ['lateDed', 'التأخير والانصراف المبكر', 'Lateness & early leave'],
  ['lvDed', 'إجازات بدون راتب', 'Unpaid leave'],
  ['pen', 'جزاءات واستقطاعات', 'Penalties & deductions'],
];

export const WITHHELD: readonly PayslipLine[] = [
  ['gosiEe', 'التأمينات الاجتماعية', 'Social insurance (employee share)'],
  ['itax', 'ضريبة الدخل على الراتب', 'Income tax'],
  ['ded', 'أقساط السلف', 'Advance instalments'],
];
