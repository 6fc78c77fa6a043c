/*
 * Connects the buttons and fields of payroll runs to the ledger operations behind them. The
 * actions are registered in groups by right: one for opening a run, one for preparing and posting,
 * one for deleting and cancelling. Changes go through a guard, and the dialog is shown again only
 * when the guard gives something back. Deductions take another path: they are saved while the
 * dialog stays open, and only the figures that depend on them are redrawn.
 */
import { redraw } from '../../kernel/morph.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { payrollRun } from '../../ledger/lookups.ts';
import {
  cancelPayroll,
  checkPayroll,
  deletePayroll,
  payrollTotals,
  postPayroll,
  preparingPayroll,
} from '../../ledger/payroll/payroll.ts';
import { setDeduction } from '../../ledger/payroll/payroll-run.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { ask } from '../../shell/dialog.ts';
import { figure, v } from '../../shell/fields.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ACT, type Field, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import { toOpen } from '../places.ts';
import { runsList } from './payroll-list.ts';
import { changeRun, runView, showRun } from './payroll-view.ts';

/** What can be done with payroll runs. */

function prepareRun(button: HTMLElement): Promise<void> {
  // The month is read once, at the click. The work is calculated in slices, so a later change of
  // the field must not reach a calculation that is already under way.
  const month = v('pr_month');
  return changeRun(button, () => preparingPayroll(month), L('تم إعداد المسير كمسودة', 'Payroll prepared as draft'));
}

/** Posts a run, or files the request for it. */
async function postRun(id: string): Promise<void> {
  const run = payrollRun(id);
  if (!run) return;
  const description = `${L('مسير رواتب', 'Payroll')} ${monLabel(run.period, true)}`;
  // The check stands before the gate, so it also runs when the gate only files a request. The gate
  // gets the posting as a callback and decides whether it runs now.
  const post = () => {
    // Not only when somebody approves it.
    checkPayroll(run);
    return gate('payrolls', run, description, () => postPayroll(id));
  };
  // A filed request counts as success here too, and the dialog is then drawn again with its new
  // state. When the guard gives nothing back, the dialog stays as it is.
  if (guard(post, L('تم ترحيل المسير', 'Payroll posted'))) await showRun(id);
}

/** A run of a locked month is reversed on the first open day, but a new one would belong to the month itself. */
function cancelQuestion({ period, date }: Readonly<PayrollRun>): string {
  const { lockDate } = S.settings;
  // Both dates are compared as text. A run dated on the lock date itself counts as locked, since
  // only a later date passes.
  if (date > lockDate)
    return L(
      'سيُعكس قيد الرواتب، ويُعد مسير جديد لهذا الشهر. متابعة؟',
      'The payroll entry will be reversed, and the month needs a new run. Continue?',
    );
  return L(
    `${monLabel(period, true)} ضمن الفترة المقفلة حتى ${ltr(lockDate)}: يمكن إلغاء المسير، لكن لا يُرحّل مسير جديد لهذا الشهر قبل فتح الفترة من الإعدادات. متابعة؟`,
    `${monLabel(period, true)} is in the period locked through ${lockDate}: the payroll can be cancelled, but not run again before the period is unlocked in Settings. Continue?`,
  );
}

/** A deduction is saved as it is typed, and the pay follows. */
function deductionChanged(field: Field, argument: string): void {
  // The argument is the run's id and the employee's id joined by a dot, as the deduction column
  // writes it. Neither id may contain a dot, or the split would cut it short.
  const [runId = '', employee = ''] = argument.split('.');
  const run = payrollRun(runId);
  // ON.add takes no right, unlike ACT.add, so the right to change a run is checked here.
  if (!run || !can('hr.create')) return;
  const line = guard(() => setDeduction(runId, employee, figure(field.value)));
  if (!line) return;
  // The totals are taken after the deduction is set, from the run that was looked up before. This
  // relies on setDeduction writing to that same record.
  const total = payrollTotals(run);
  // The ids must match those that the pay columns give to the net cell and the two totals. The
  // input is left out of the redraw, so typing isn't disturbed.
  redraw(`prn_${employee}`, M(line.net));
  redraw('prdtot', M(total.ded));
  redraw('prtot', M(total.net));
}

export function install(): void {
  VIEWS.add({ payroll: runsList });
  ON.add({ prded: deductionChanged });
  // Opening has its own group because its right depends on the run: the lookup lets toOpen find
  // the request that waits on it.
  ACT.add(toOpen('hr.view', payrollRun), {
    prview: (element) => runView(idOf(element)),
  });
  ACT.add('hr.create', {
    prnew: prepareRun,
    prpost: (element) => postRun(idOf(element)),
  });
  // Cancelling takes two steps: prcancelask puts the question, and its "yes" triggers prcancel
  // with the same run id. Deleting a draft happens at once.
  ACT.add('hr.cancel', {
    prdel: (element) => finish(() => deletePayroll(idOf(element)), L('تم الحذف', 'Deleted')),
    prcancelask(element) {
      const run = payrollRun(idOf(element));
      if (run) ask(cancelQuestion(run), 'prcancel', run.id, L('نعم، ألغِ المسير', 'Yes, cancel'));
    },
    prcancel: (element) => finish(() => cancelPayroll(idOf(element)), L('تم إلغاء المسير', 'Payroll cancelled')),
  });
}
