/*
 * Builds the dialog of one payroll run: a line per employee, totals below, and the buttons that
 * its state allows. Every column carries its own total, so the table and its footer come from the
 * same list and stay aligned whichever optional columns appear. Deductions are input boxes while
 * the run is an open draft and the user may change it, and plain amounts otherwise. After a run is
 * prepared or posted, the screen behind is refreshed first and the dialog is then opened through
 * its registered action.
 */
import { type Html, html } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { L, nm } from '../../kernel/texts.ts';
import { localTerms } from '../../ledger/countries.ts';
import { monLabel } from '../../ledger/dates.ts';
import { employee, payrollRun, project, role } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2 } from '../../ledger/money.ts';
import { payrollTotals } from '../../ledger/payroll/payroll.ts';
import { daysDeducted, extraPay, isOpenDraft, payrollOwed, prPaid } from '../../ledger/payroll/payroll-run.ts';
import type { PayLine, PayrollRun } from '../../ledger/records.ts';
import { M, pill } from '../../shell/cells.ts';
import { askPlace, openModal } from '../../shell/dialog.ts';
import { inp } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { guard } from '../../shell/guard.ts';
import { act } from '../../shell/registries.ts';
import { changeInSlices, pause } from '../../shell/slices.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { maySeeSalaries, pendingBanner, request, withdrawBtn } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import { jeLink } from '../lines/lines.ts';
import { VIEW_PANELS, viewFoot } from '../places.ts';
import { runState } from './payroll-list.ts';

/** The view of a payroll run, in which deductions are entered until it is posted. */

/** Columns that modules add to a payroll run, such as the payslip of a line. */
export const PAY_COLUMNS = slot<[run: PayrollRun], TableColumn<PayLine>>();

type Totals = ReturnType<typeof payrollTotals>;

/** A column with its total under it. */
type SummedColumn = TableColumn<PayLine> & { sum?: Html };

/** What the day and penalty deduction of a line is made of. */
function dedTitle(line: PayLine): string {
  // The order here is the order in the tooltip. The labels are looked up at each call, so they
  // follow the current language.
  const parts = [
    [line.proDed, L('أيام خارج الخدمة أو صُرفت في المخالصة', 'Days outside employment or settled')],
    [line.absDed, L('غياب', 'Absence')],
    [line.lateDed, L('تأخير', 'Lateness')],
    [line.lvDed, L('إجازات بدون راتب / مرضية جزئية', 'Unpaid / partly paid leave')],
    [line.pen, L('جزاءات واستقطاعات', 'Penalties & deductions')],
  ] as const;
  // Parts of zero are dropped. With an absence of 200, a lateness of 50 and nothing else, the
  // tooltip names just those two, joined by a dot.
  return parts
    .filter(([amount]) => amount)
    .map(([amount, label]) => `${label}: ${fmt(amount)}`)
    .join(' · ');
}

const employeeCell = (line: PayLine): Html => html`
  ${nm(employee(line.emp))}
  <span class="s">${line.dept === 'project' ? project(line.proj)?.code : L('الإدارة', 'Admin')}</span>
`;

/**
 * These columns stand in every run, whatever the month has brought. The first one holds the word
 * "Total" where the others have their sums.
 */
const contractColumns = (total: Totals): SummedColumn[] => [
  { h: L('الموظف', 'Employee'), f: employeeCell, sum: html`${L('الإجمالي', 'Total')}` },
  { h: L('الأساسي', 'Basic'), n: true, f: (line) => M(line.basic), sum: M(total.basic) },
  { h: L('السكن', 'Housing'), n: true, f: (line) => M(line.housing), sum: M(total.housing) },
  {
    h: L('بدلات أخرى', 'Other allow.'),
    n: true,
    // Two fields share this column, so its footer adds the same two totals and rounds the result,
    // as adding decimal fractions can leave a tiny remainder.
    f: (line) => M(line.transport + line.other),
    sum: M(r2(total.transport + total.other)),
  },
];

/** What the month has added and taken off; the columns are there only when something has. */
function monthColumns(lines: readonly PayLine[], total: Totals): SummedColumn[] {
  // The same function serves a line and the totals, which works because the totals have the fields
  // of a line under the same names.
  const extras: SummedColumn = {
    h: L('إضافي ومكافآت', 'OT & extras'),
    n: true,
    f: (line) => M(extraPay(line)),
    sum: M(extraPay(total)),
  };
  // The amount is negated for display, so a deduction of 250 reads as minus 250. The tooltip lists
  // its parts as positive amounts.
  const days: SummedColumn = {
    h: L('غياب وتأخير وإجازات', 'Absence, late & leave'),
    n: true,
    f: (line) => html`<span title="${dedTitle(line)}">${M(-daysDeducted(line))}</span>`,
    sum: M(-daysDeducted(total)),
  };
  // The lines decide whether a column appears, so one employee with overtime is enough to show it
  // for everyone. The function is handed to some() directly, and zero counts as nothing.
  return [...(lines.some(extraPay) ? [extras] : []), ...(lines.some(daysDeducted) ? [days] : [])];
}

function payColumns(run: Readonly<PayrollRun>, total: Totals): SummedColumn[] {
  // Both conditions are needed: a user with the right sees plain amounts once the run is no longer
  // an open draft, and a user without it sees them in a draft too.
  const editable = isOpenDraft(run) && can('hr.create');
  // A deduction of 0 gives an empty box, so there is no zero to erase before typing. The text
  // after "prded:" is the run id, a dot and the employee id, which deductionChanged splits again;
  // change both places together.
  const deduction = (line: PayLine): Html =>
    editable ? inp(`prd_${line.emp}`, line.ded || '', { type: 'number', on: `prded:${run.id}.${line.emp}` }) : M(line.ded);
  // Unlike the monthly columns, this one depends on the total: it is left out when the run has no
  // payroll tax at all.
  const tax: SummedColumn = {
    h: L('ضريبة الرواتب', 'Payroll tax'),
    n: true,
    f: (line) => M(line.itax),
    sum: M(total.itax),
  };
  return [
    { h: L('إجمالي المستحق', 'Gross earned'), n: true, f: (line) => M(line.gross), sum: M(total.gross) },
    { h: L('تأمينات الموظف', localTerms('GOSI ee')), n: true, f: (line) => M(line.gosiEe), sum: M(total.gosiEe) },
    { h: L('تأمينات الشركة', localTerms('GOSI er')), n: true, f: (line) => M(line.gosiEr), sum: M(total.gosiEr) },
    ...(total.itax ? [tax] : []),
    { h: L('السلف', 'Advances'), n: true, f: deduction, sum: html`<span id="prdtot">${M(total.ded)}</span>` },
    {
      h: L('الصافي', 'Net'),
      n: true,
      // The id is made from the employee, so an employee may have only one line in a run. A second
      // line would repeat the id, and the redraw after a typed deduction could not tell them
      // apart.
      f: (line) => html`<b id="prn_${line.emp}">${M(line.net)}</b>`,
      sum: html`<span id="prtot">${M(total.net)}</span>`,
    },
  ];
}

const postButton = (id: string): Html => html`
  <button class="btn primary" data-a="prpost" data-id="${id}">${L('اعتماد وترحيل', 'Approve & post')}</button>
`;

const deleteButton = (id: string): Html => html`
  <button class="btn danger" data-a="prdel" data-id="${id}">${L('حذف المسودة', 'Delete draft')}</button>
`;

/**
 * This button only asks. The run is cancelled by the action that the question's answer triggers.
 */
const cancelButton = (id: string): Html => html`
  <button class="btn danger" data-a="prcancelask" data-id="${id}">${L('إلغاء المسير', 'Cancel payroll')}</button>
`;

/** Opens a payment on a liability account; the link tells the run what it has paid. */
const payButton = (label: string, account: string, amount: number, link: Html, memo: string): Html => html`
  <button
    class="btn primary"
    data-a="newvoucher"
    data-k="pay"
    data-acc="${role(account)}"
    data-amt="${amount}"
    data-memo="${memo}"
    ${link}
  >${label}</button>
`;

/**
 * Offers a payment for each of the two liabilities that still has more than half a unit open. The
 * amount is what is left, not what the run began with: after 4,000 of 10,000 in salaries has been
 * paid, the button proposes 6,000.
 */
function payButtons(run: Readonly<PayrollRun>): Html {
  const { salaries, insurance } = payrollOwed(run);
  const month = monLabel(run.period, true);
  const salariesMemo = `${L('صرف رواتب', 'Salaries for')} ${month}`;
  const insuranceMemo = `${L('اشتراكات التأمينات', localTerms('GOSI contributions'))} ${month}`;
  // The two links use different attributes, so a payment of insurance is not counted against the
  // salaries of the same run.
  const salariesLink = html`data-pr="${run.id}"`;
  const insuranceLink = html`data-gosi="${run.id}"`;
  return html`
    ${salaries > halfUnit() && payButton(L('صرف الرواتب', 'Pay salaries'), 'sal_pay', salaries, salariesLink, salariesMemo)}
    ${
      insurance > halfUnit() &&
      payButton(L('سداد التأمينات', localTerms('Pay GOSI')), 'gosi_pay', insurance, insuranceLink, insuranceMemo)
    }
  `;
}

const postingHint = (): Html => html`
  <p class="hint">
    ${L(
      'إجمالي المستحق = الراتب الثابت + الإضافي والمكافآت − الغياب والتأخير والإجازات بدون راتب والجزاءات. عند الترحيل: من رواتب المشاريع/الإدارة وحصة الشركة في التأمينات إلى الرواتب المستحقة والتأمينات المستحقة وسلف الموظفين.',
      localTerms(
        'Gross earned = fixed pay + overtime and extras − absence, lateness, unpaid leave and penalties. On posting: Dr project/admin salaries and employer GOSI; Cr salaries payable, GOSI payable and employee advances.',
      ),
    )}
  </p>
`;

export function runView(id: string): void {
  const run = payrollRun(id);
  // The request that waits on the run is passed to the salary check, so the answer can depend on
  // it. A user who may not see salaries gets no dialog at all.
  if (!run || !maySeeSalaries(request(run.pending))) return;
  const total = payrollTotals(run);
  // The order of this array is the order on screen. Columns added by modules come last, and one
  // that has no sum leaves its place in the footer empty.
  const columns: SummedColumn[] = [
    ...contractColumns(total),
    ...monthColumns(run.lines, total),
    ...payColumns(run, total),
    ...PAY_COLUMNS(run),
  ];
  const buttons = html`
    ${withdrawBtn(run)}
    ${isOpenDraft(run) && postButton(id)}
    ${payButtons(run)}
  `;
  // At most one way back is offered. An open draft can be deleted; a posted run can be cancelled
  // as long as prPaid finds nothing paid on it; in other cases the footer gets no such button.
  const undo = isOpenDraft(run) ? deleteButton(id) : run.status === 'posted' && !prPaid(run) && cancelButton(id);
  openModal({
    cls: 'wide',
    att: ['payroll', id],
    title: html`${L('مسير رواتب', 'Payroll')} ${monLabel(run.period, true)} ${pill(runState(run))}`,
    body: html`
      ${VIEW_PANELS('payroll', run)}
      ${pendingBanner(run)}
      ${tbl(columns, run.lines, { foot: columns.map((column) => column.sum) })}
      ${postingHint()}
      ${askPlace}
    `,
    foot: viewFoot('payroll', run, buttons, jeLink(run.je), undo),
  });
}

/** Calculates a run for thousands of employees in slices, and shows it. */
export async function changeRun(button: HTMLElement, work: () => Generator<void, PayrollRun>, done: string): Promise<void> {
  // The result is set inside the callback and read after the await. If the guard refuses the
  // change, it stays undefined and no dialog opens.
  let run: PayrollRun | undefined;
  await changeInSlices(button, work, (change) => {
    run = guard(change, done);
  });
  if (run) await showRun(run.id);
}

/** Shows a run that has changed. Drawing it waits for the next moment, as it can have thousands of employees. */
export async function showRun(id: string): Promise<void> {
  // The screen behind is drawn before the dialog. The pause then gives the browser a chance to
  // paint it before the large table is built.
  refresh();
  await pause();
  act('prview', { id });
}
