/*
 * Records and deletes pay items for one employee and one month, and tells whether a month is
 * closed to such changes. Adding and deleting both ask piLocked first, so an item that a posted
 * payroll may have used stays as it was. Input is checked before S.payItems is touched, and an
 * audit entry follows each change.
 */
import { keep } from '../kernel/atomic.ts';
import { operation } from '../kernel/operation.ts';
import { uid } from '../kernel/random.ts';
import { CURU, S } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { employee } from '../ledger/lookups.ts';
import { r2 } from '../ledger/money.ts';
import type { PayItem } from './records.rules.ts';
import type { Label } from './tables.rules.ts';

/** Pay items change one month's pay: bonuses, commissions, penalties. */

/** Only a label: `kind` decides whether an item is added or deducted. */
export const PI_T: Readonly<Record<string, Label>> = {
  bonus: { ar: 'مكافأة', en: 'Bonus' },
  commission: { ar: 'عمولة', en: 'Commission' },
  ot: { ar: 'عمل إضافي', en: 'Overtime' },
  allowance: { ar: 'بدل إضافي', en: 'Extra allowance' },
  penalty: { ar: 'جزاء', en: 'Penalty' },
  absence: { ar: 'خصم غياب', en: 'Absence deduction' },
  other: { ar: 'أخرى', en: 'Other' },
};

/**
 * Takes four digits, a hyphen and a month from 01 to 12: "2026-09" passes, "2026-9" and "2026-13"
 * don't.
 */
export const isMonth = (text: string): boolean => /^\d{4}-(0[1-9]|1[0-2])$/.test(text);

/** Whether the month's payroll is posted for the employee: its items can't change any more. */
export const piLocked = ({ emp, period }: Pick<PayItem, 'emp' | 'period'>): boolean =>
  S.payrolls.some((run) => run.status === 'posted' && run.period === period && run.lines.some((line) => line.emp === emp));

export type PayItemInput = Pick<PayItem, 'emp' | 'period' | 'kind' | 'type' | 'amount' | 'note'>;

export const addPayItem = operation('addPayItem', (input: PayItemInput): PayItem => {
  const person = employee(input.emp) ?? fail('اختر الموظف', 'Choose the employee');
  if (!isMonth(input.period)) fail('اختر الشهر', 'Choose the month');
  const amount = r2(input.amount);
  // Written as a negated test so that NaN is refused too. The check comes after rounding, so an
  // amount that rounds to zero is also refused.
  if (!(amount > 0)) fail('المبلغ يجب أن يكون أكبر من صفر', 'Amount must be greater than zero');
  if (piLocked(input)) fail('مسير هذا الشهر مرحّل للموظف', "This month's payroll is already posted for the employee");

  // The spread comes first, so the rounded amount replaces the one in the input.
  const item: PayItem = { ...input, id: uid(), amount, by: CURU?.username ?? '' };
  keep(S.payItems).push(item);
  audit('create', 'pay item', `${item.period} ${person.code}`);
  return item;
});

export const deletePayItem = operation('deletePayItem', (id: string): void => {
  const item = S.payItems.find((item) => item.id === id);
  // An unknown id ends quietly, without an audit entry.
  if (!item) return;
  if (piLocked(item)) fail('البند داخل مسير مرحّل', 'The item is in a posted payroll');

  keep(S.payItems).splice(S.payItems.indexOf(item), 1);
  audit('delete', 'pay item', item.period);
});
