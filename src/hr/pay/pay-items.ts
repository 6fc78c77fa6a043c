/*
 * Adds and deletes the entries that change what an employee is paid in one month, and tells how an
 * entry stands to that month's payroll. Adding and deleting run as operations on the shared state
 * `S` and leave an audit entry. `runOf` finds the month's run, passing over cancelled ones, and
 * `hasItem` decides whether that run took the entry in. An entry added while the run is a draft is
 * paid only after a recalculation, which the message in `GATE.msg` asks for.
 */
import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, GATE, S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { isMonth } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import type { PayItem } from '../records.rules.ts';
import type { Label } from '../tables.rules.ts';
import { hasItem } from './payroll-gaps.rules.ts';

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

/** The payroll run of a month. */
const runOf = (period: string): Readonly<PayrollRun> | undefined =>
  S.payrolls.find((run) => run.status !== 'cancelled' && run.period === period);

/** Whether the item is in a posted payroll and can't change any more. */
export function piLocked(item: PayItem): boolean {
  const run = runOf(item.period);
  // Without a run for the month, `run?.status` is undefined and the item stays free to change.
  return run?.status === 'posted' && hasItem(run, item);
}

/** The payroll run of the month when it was prepared without the item. */
export function missedBy(item: PayItem): Readonly<PayrollRun> | undefined {
  const run = runOf(item.period);
  // Drafts and posted runs both come back, so a caller has to look at `status` itself, as
  // `missedPill` does.
  return run && !hasItem(run, item) ? run : undefined;
}

export type PayItemInput = Pick<PayItem, 'emp' | 'period' | 'kind' | 'type' | 'amount' | 'note'>;

export const addPayItem = operation('addPayItem', (input: PayItemInput): PayItem => {
  const person = employee(input.emp) ?? fail('اختر الموظف', 'Choose the employee');
  if (!isMonth(input.period)) fail('اختر الشهر', 'Choose the month');
  const amount = r2(input.amount);
  // The negated test also refuses NaN, which `amount <= 0` would let through.
  if (!(amount > 0)) fail('المبلغ يجب أن يكون أكبر من صفر', 'Amount must be greater than zero');
  const run = runOf(input.period);
  // A posted run without a line for this employee doesn't refuse the item; the message below then
  // says that it won't be paid.
  if (run?.status === 'posted' && run.lines.some(({ emp }) => emp === input.emp))
    fail('مسير هذا الشهر مرحّل للموظف', "This month's payroll is already posted for the employee");

  // The spread comes first, so the checked `amount` replaces the one from the input.
  const item: PayItem = { ...input, id: uid(), amount, by: CURU?.username ?? '' };
  keep(S.payItems).push(item);
  audit('create', 'pay item', `${item.period} ${person.code}`);
  if (run)
    GATE.msg =
      run.status === 'posted'
        ? L(
            'تمت الإضافة، لكن البند لن يُدفع لأن مسير هذا الشهر مرحّل: احذفه وأضفه إلى الشهر التالي',
            "Added, but the item won't be paid, as this month's payroll is already posted: delete it and add it to the next month",
          )
        : L(
            'تمت الإضافة. مسير هذا الشهر مُعد من قبل: أعد احتسابه ليشمل البند',
            "Added. This month's payroll is already prepared: recalculate it to include the item",
          );
  return item;
});

export const deletePayItem = operation('deletePayItem', (id: string): void => {
  const item = S.payItems.find((item) => item.id === id);
  // An unknown id, such as one already deleted, ends here without an error or an audit entry.
  if (!item) return;
  // An item that a posted run left out passes this check and can be deleted.
  if (piLocked(item)) fail('البند داخل مسير مرحّل', 'The item is in a posted payroll');

  keep(S.payItems).splice(S.payItems.indexOf(item), 1);
  audit('delete', 'pay item', item.period);
});
