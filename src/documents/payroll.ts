/*
 * Draws the list of payroll runs and the dialog of a single run, and handles the buttons and
 * fields of both. `install` registers the handlers under the names that the markup carries, so a
 * name has to change in both places. Totals aren't stored here: `payrollTotals` works them out for
 * each row, each dialog and each edit. After preparing or posting, the page is refreshed and the
 * run opens through `prview`, while a typed deduction redraws just the amounts beside it.
 */
import { type Html, html } from '../kernel/html.ts';
import { redraw } from '../kernel/morph.ts';
import { slot } from '../kernel/slot.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { monLabel } from '../ledger/dates.ts';
import { employee, payrollRun, project, role } from '../ledger/lookups.ts';
import { fmt, r2 } from '../ledger/money.ts';
import { cancelPayroll, deletePayroll, payrollTotals, postPayroll, preparePayroll } from '../ledger/payroll.ts';
import {
  daysDeducted,
  extraPay,
  isOpenDraft,
  nextPayrollMonth,
  payrollOwed,
  prPaid,
  setDeduction,
} from '../ledger/payroll-run.ts';
import { CENT } from '../ledger/posting.ts';
import type { PayLine, PayrollRun } from '../ledger/records.ts';
import { M, pill } from '../shell/cells.ts';
import { ask, askPlace, openModal } from '../shell/dialog.ts';
import { figure, fld, inp, v } from '../shell/fields.ts';
import { refresh } from '../shell/frame.ts';
import { finish, guard } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { ACT, act, idOf, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { type TableColumn, tbl } from '../shell/tables.ts';
import { gate, maySeeSalaries, pendingBanner, request, withdrawBtn } from '../tenancy/approvals.ts';
import { can } from '../tenancy/rights.ts';
import { jeLink } from './lines.ts';
import { VIEW_PANELS, viewFoot } from './places.ts';

/** Columns that modules add to a payroll run, such as the payslip of a line. */
export const PAY_COLUMNS = slot<[run: PayrollRun], TableColumn<PayLine>>();

/**
 * Only a draft can show as pending. Once a run has another status, that one is shown, even if
 * `pending` is still set.
 */
const stateOf = (run: PayrollRun): string => (run.pending && run.status === 'draft' ? 'pending' : run.status);

function runsList(): ViewResult {
  // The total goes on a copy of each run, so the stored runs don't get it, and sorting the new
  // array leaves `S.payrolls` in its order. Periods are compared as text, the greatest first.
  const rows = S.payrolls.map((run) => ({ ...run, total: payrollTotals(run) })).sort((a, b) => (a.period < b.period ? 1 : -1));
  const paid = (run: (typeof rows)[number]): Html => {
    const sofar = prPaid(run);
    // The margin of 0.01 keeps a rounding remainder from showing as unpaid. With a net of 5000,
    // 4999.995 counts as paid, 3000 as partial and 0 as open. A run with a net of 0 counts as paid
    // at once.
    return sofar >= run.total.net - 0.01 ? pill('paid') : sofar > 0 ? pill('partial') : pill('open');
  };
  // `prnew` reads the month from the field `pr_month`. The payment column stays empty unless the
  // run is posted.
  return {
    body: html`<section class="panel"><header class="ph"><h2>${L('مسيرات الرواتب', 'Payroll runs')}</h2></header><div class="toolbar">${fld(L('شهر', 'Month'), inp('pr_month', nextPayrollMonth(), { type: 'month' }))}<button class="btn primary" data-a="prnew">${L(
      'إعداد المسير',
      'Prepare payroll',
    )}</button></div>${tbl(
      [
        {
          h: L('الشهر', 'Month'),
          f: (run) =>
            html`${monLabel(run.period, true)}${run.no && html`<span class="s"><span class="num">${run.no}</span></span>`}`,
        },
        { h: L('الموظفون', 'Employees'), n: true, f: (run) => run.lines.length },
        { h: L('الإجمالي', 'Gross'), n: true, f: (run) => M(run.total.gross) },
        { h: L('التأمينات (موظف+شركة)', 'GOSI (ee+er)'), n: true, f: (run) => M(run.total.gosiEe + run.total.gosiEr) },
        { h: L('الاستقطاعات', 'Deductions'), n: true, f: (run) => M(run.total.ded) },
        { h: L('صافي الرواتب', 'Net pay'), n: true, f: (run) => html`<b>${M(run.total.net)}</b>` },
        { h: L('السداد', 'Paid'), f: (run) => run.status === 'posted' && paid(run) },
        { h: L('الحالة', 'Status'), f: (run) => pill(stateOf(run)) },
      ],
      rows,
      { click: 'prview' },
    )}</section>`,
    acts: html`<button class="btn" data-a="go" data-r="employees">${ico('id', 16)}<span class="lbl">${L('الموظفون', 'Employees')}</span></button>`,
  };
}

/** What the day and penalty deduction of a line is made of. */
export const dedTitle = (line: PayLine): string =>
  (
    [
      [line.proDed, L('أيام قبل المباشرة / بعد الانتهاء', 'Days outside employment')],
      [line.absDed, L('غياب', 'Absence')],
      [line.lateDed, L('تأخير', 'Lateness')],
      [line.lvDed, L('إجازات بدون راتب / مرضية جزئية', 'Unpaid / partly paid leave')],
      [line.pen, L('جزاءات واستقطاعات', 'Penalties & deductions')],
    ] as const
  )
    .filter(([amount]) => amount)
    .map(([amount, label]) => `${label}: ${fmt(amount)}`)
    .join(' · ');

/**
 * Collects the columns first, each with its own sum, and makes the foot of the table from the same
 * array, so that sums stay under their columns however many are left out. Columns from
 * `PAY_COLUMNS` need no sum.
 */
function runView(id: string): void {
  const run = payrollRun(id);
  // Whether salaries may be seen can depend on the pending request, so that is passed along.
  // Without permission, no dialog opens.
  if (!run || !maySeeSalaries(request(run.pending))) return;
  const total = payrollTotals(run);
  const month = monLabel(run.period, true);
  // Decides whether advances appear as input fields or as plain amounts. The `prded` handler makes
  // the same two checks again.
  const editable = isOpenDraft(run) && can('hr.create');
  const posted = run.status === 'posted';
  const owed = payrollOwed(run, total);
  const columns: (TableColumn<PayLine> & { sum?: Html })[] = [
    {
      h: L('الموظف', 'Employee'),
      f: (line) =>
        html`${nm(employee(line.emp))}<span class="s">${line.dept === 'project' ? project(line.proj)?.code : L('الإدارة', 'Admin')}</span>`,
      sum: html`${L('الإجمالي', 'Total')}`,
    },
    { h: L('الأساسي', 'Basic'), n: true, f: (line) => M(line.basic), sum: M(total.basic) },
    { h: L('السكن', 'Housing'), n: true, f: (line) => M(line.housing), sum: M(total.housing) },
    {
      h: L('بدلات أخرى', 'Other allow.'),
      n: true,
      f: (line) => M(line.transport + line.other),
      sum: M(r2(total.transport + total.other)),
    },
  ];
  // This column and the next appear only if at least one line has such an amount.
  if (run.lines.some((line) => line.ot || line.add))
    columns.push({
      h: L('إضافي ومكافآت', 'OT & extras'),
      n: true,
      f: (line) => M(extraPay(line)),
      sum: M(r2(total.ot + total.add)),
    });
  if (run.lines.some(daysDeducted))
    columns.push({
      h: L('غياب وتأخير وإجازات', 'Absence, late & leave'),
      n: true,
      // Shown as negative, with the parts in the tooltip. In the sum, 200 for absence and 50 for
      // lateness give -250.
      f: (line) => html`<span title="${dedTitle(line)}">${M(-daysDeducted(line))}</span>`,
      sum: M(-r2(total.proDed + total.absDed + total.lateDed + total.lvDed + total.pen)),
    });
  columns.push(
    { h: L('إجمالي المستحق', 'Gross earned'), n: true, f: (line) => M(line.gross), sum: M(total.gross) },
    { h: L('تأمينات الموظف', 'GOSI ee'), n: true, f: (line) => M(line.gosiEe), sum: M(total.gosiEe) },
    { h: L('تأمينات الشركة', 'GOSI er'), n: true, f: (line) => M(line.gosiEr), sum: M(total.gosiEr) },
  );
  if (total.itax) columns.push({ h: L('ضريبة الرواتب', 'Payroll tax'), n: true, f: (line) => M(line.itax), sum: M(total.itax) });
  columns.push(
    {
      h: L('السلف', 'Advances'),
      n: true,
      // A deduction of 0 leaves the field empty. The run and the employee travel in the `on`
      // value, joined by a dot.
      f: (line) =>
        editable ? inp(`prd_${line.emp}`, line.ded || '', { type: 'number', on: `prded:${run.id}.${line.emp}` }) : M(line.ded),
      sum: html`<span id="prdtot">${M(total.ded)}</span>`,
    },
    {
      h: L('الصافي', 'Net'),
      n: true,
      // `prded` finds this cell and the two totals by their ids.
      f: (line) => html`<b id="prn_${line.emp}">${M(line.net)}</b>`,
      sum: html`<span id="prtot">${M(total.net)}</span>`,
    },
    ...PAY_COLUMNS(run),
  );
  // Makes a button that opens a payment voucher with account, amount and memo filled in. Each key
  // of `link` becomes a data attribute: `{ pr: run.id }` gives `data-pr`, which ties the payment
  // to the run.
  const pay = (label: string, account: string, amount: number, link: Record<string, string>, memo: string): Html =>
    html`<button class="btn primary" data-a="newvoucher" data-k="pay" data-acc="${role(account)}" data-amt="${amount}" data-memo="${memo}"${Object.entries(link).map(([name, value]) => html` data-${name}="${value}"`)}>${label}</button>`;
  // The buttons follow the state of the run: posting and deleting for an open draft, payment while
  // more than `CENT` is owed, and cancelling only for a posted run on which nothing has been paid.
  openModal({
    cls: 'wide',
    att: ['payroll', run.id],
    title: html`${L('مسير رواتب', 'Payroll')} ${month} ${pill(stateOf(run))}`,
    body: html`${VIEW_PANELS('payroll', run)}${pendingBanner(run)}${tbl(columns, run.lines, { foot: columns.map((column) => column.sum) })}<p class="hint">${L(
      'إجمالي المستحق = الراتب الثابت + الإضافي والمكافآت − الغياب والتأخير والإجازات بدون راتب والجزاءات. عند الترحيل: من رواتب المشاريع/الإدارة وحصة الشركة في التأمينات إلى الرواتب المستحقة والتأمينات المستحقة وسلف الموظفين.',
      'Gross earned = fixed pay + overtime and extras − absence, lateness, unpaid leave and penalties. On posting: Dr project/admin salaries and employer GOSI; Cr salaries payable, GOSI payable and employee advances.',
    )}</p>${askPlace}`,
    foot: viewFoot(
      'payroll',
      run,
      html`${withdrawBtn(run)}${
        isOpenDraft(run) &&
        html`<button class="btn primary" data-a="prpost" data-id="${run.id}">${L('اعتماد وترحيل', 'Approve & post')}</button><button class="btn danger" data-a="prdel" data-id="${run.id}">${L('حذف المسودة', 'Delete draft')}</button>`
      }${owed.salaries > CENT && pay(L('صرف الرواتب', 'Pay salaries'), 'sal_pay', owed.salaries, { pr: run.id }, `${L('صرف رواتب', 'Salaries for')} ${month}`)}${
        owed.insurance > CENT &&
        pay(
          L('سداد التأمينات', 'Pay GOSI'),
          'gosi_pay',
          owed.insurance,
          { gosi: run.id },
          `${L('اشتراكات التأمينات', 'GOSI contributions')} ${month}`,
        )
      }${posted && !prPaid(run) && html`<button class="btn danger" data-a="prcancelask" data-id="${run.id}">${L('إلغاء المسير', 'Cancel payroll')}</button>`}`,
      jeLink(run.je),
    ),
  });
}

export function install(): void {
  VIEWS.add({ payroll: runsList });
  ON.add({
    prded(field, argument) {
      // Splits at every dot and uses the first two parts, so neither id may contain one.
      const [runId = '', emp = ''] = argument.split('.');
      const run = payrollRun(runId);
      // `ON.add` takes no right, unlike `ACT.add`, so it is checked here, along with the state of
      // the run, which may have changed since the field was drawn.
      if (!run || !isOpenDraft(run) || !can('hr.create')) return;
      const line = guard(() => setDeduction(runId, emp, figure(field.value)));
      // If the deduction was refused, the amounts on screen stay as they were.
      if (!line) return;
      // Has to come after `setDeduction`, or the totals would lack the new amount.
      const total = payrollTotals(run);
      // The input field itself isn't redrawn, so typing in it isn't disturbed.
      redraw(`prn_${emp}`, M(line.net));
      redraw('prdtot', M(total.ded));
      redraw('prtot', M(total.net));
    },
  });
  ACT.add('hr.create', {
    prnew() {
      const run = guard(() => preparePayroll(v('pr_month')), L('تم إعداد المسير كمسودة', 'Payroll prepared as draft'));
      if (!run) return;
      refresh();
      act('prview', { id: run.id });
    },
    prpost(element) {
      const run = payrollRun(idOf(element));
      if (!run) return;
      const description = `${L('مسير رواتب', 'Payroll')} ${monLabel(run.period, true)}`;
      // The net total is the amount put to `gate`. Posting is handed over as a function, so
      // nothing is posted before `gate` calls it.
      if (
        !guard(
          () => gate('payroll', payrollTotals(run).net, description, { ref: run.id }, () => postPayroll(run.id)),
          L('تم ترحيل المسير', 'Payroll posted'),
        )
      )
        return;
      refresh();
      act('prview', { id: run.id });
    },
  });
  // Deleting a draft needs the right to cancel, not the one to create.
  ACT.add('hr.cancel', {
    prdel: (element) => finish(() => deletePayroll(idOf(element)), L('تم الحذف', 'Deleted')),
    // Changes nothing yet: it passes on the action name `prcancel` and the id of the run, for use
    // once the question is confirmed.
    prcancelask: (element) =>
      ask(
        L(
          'سيُعكس قيد الرواتب، ويُعد مسير جديد لهذا الشهر. متابعة؟',
          'The payroll entry will be reversed, and the month needs a new run. Continue?',
        ),
        'prcancel',
        idOf(element),
        L('نعم، ألغِ المسير', 'Yes, cancel'),
      ),
    prcancel: (element) => finish(() => cancelPayroll(idOf(element)), L('تم إلغاء المسير', 'Payroll cancelled')),
  });
  // Needs no right here, because `runView` checks for itself who may see salaries.
  ACT.add(null, {
    prview: (element) => runView(idOf(element)),
  });
}
