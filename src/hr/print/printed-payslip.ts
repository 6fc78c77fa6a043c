/*
 * Builds the printed payslip of one employee from an id naming a payroll run and an employee.
 * `payslipForm` finds the run, the employee's line in it and the employee, then lays out the
 * identity boxes, the attendance strip, the pay table and the net pay. Earnings, withheld amounts
 * and the net come from the line as the run stores it. The attendance and leave figures, and the
 * part paid by a settlement, are worked out from the shared state `S` when the form is built, up
 * to the run's date.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { daysBetween, monLabel } from '../../ledger/dates.ts';
import { employee, payrollRun } from '../../ledger/lookups.ts';
import { fmtQ, r2, sum } from '../../ledger/money.ts';
import type { Employee, PayLine, PayrollRun } from '../../ledger/records.ts';
import { bl, boxes, type Form, latin, linesTable, pfBox, wordsBox } from '../../output/forms/form.ts';
import { found, note, numbered } from '../../output/forms/form-parts.ts';
import { cur, M } from '../../shell/cells.ts';
import { attSum } from '../attendance/attendance.rules.ts';
import { hcSum } from '../basics.rules.ts';
import { leavesOf } from '../leave/leave.rules.ts';
import { EARNED, MISSED, type PayslipLine, WITHHELD } from '../pay/payslip-lines.ts';
import { settledPart } from '../pay/salary-days.rules.ts';
import { departmentBox, employeeBox, idBox } from './printed-parts.ts';

/** The payslip of an employee for a month. */

/** An amount of the line with its name. */
type PayPart = readonly [amount: number | undefined, ar: string, en: string];

/**
 * Turns a list of field names with captions into amounts of this line. Fields the line lacks stay
 * undefined here and are dropped in `payTable`.
 */
const partsOf = (line: PayLine, lines: readonly PayslipLine[]): PayPart[] =>
  lines.map(([field, ar, en]) => [line[field], ar, en]);

/**
 * Splits `proDed` in two, so that days already paid with a final settlement don't read as days
 * outside employment. With a `proDed` of 1,000 of which 400 was settled, the rows are 400 and 600,
 * and the total deducted stays the same.
 */
function deductionsOf(line: PayLine, period: string): PayPart[] {
  const settled = settledPart(S, line, period);
  return [
    [settled.amount, `أيام صُرفت في المخالصة النهائية (${settled.days})`, `Days paid with the final settlement (${settled.days})`],
    [r2((line.proDed ?? 0) - settled.amount), 'أيام خارج فترة الخدمة', 'Days outside employment'],
    ...partsOf(line, [...MISSED, ...WITHHELD]),
  ];
}

/** Days of approved leave from the first of the month to the run's date. */
function leaveDays(employeeId: string, { period, date }: Readonly<PayrollRun>): number {
  const first = `${period}-01`;
  // Clips the leave to the span from the first of the month to the run's date; dates in this
  // format sort correctly as text. The added 1 counts both end days: a leave from 2026-07-30 to
  // 2026-08-03 in a run for 2026-08 gives 1 to 3 August, so 3 days. A leave wholly outside the
  // span comes out at zero or below, and the maximum makes that 0.
  return hcSum(leavesOf(S, employeeId), ({ from, to }) =>
    Math.max(0, daysBetween(from > first ? from : first, to < date ? to : date) + 1),
  );
}

/** The month's attendance. Nothing when none was recorded, as in the employee portal, which has no attendance records. */
function attendance(person: Employee, run: Readonly<PayrollRun>): Html | false {
  const month = attSum(S, person, run.period, run.date);
  const figures = [
    ['أيام الحضور', 'Days present', month.present],
    ['أيام الغياب', 'Days absent', month.absent],
    ['دقائق التأخير', 'Late minutes', month.late + month.early],
    ['ساعات إضافية', 'Overtime hours', month.ot],
    ['أيام الإجازات', 'Leave days', leaveDays(person.id, run)],
  ] as const;
  // One figure other than zero is enough to print the whole strip, zeros included. With all five
  // at zero, `some` gives false and that is the result.
  return (
    figures.some(([, , figure]) => figure) &&
    html`<dl class="pf-boxes strip">${figures.map(([ar, en, figure]) => pfBox(bl(ar, en), latin(fmtQ(figure))))}</dl>`
  );
}

/**
 * Earnings and deductions are two independent lists printed side by side, so amounts in the same
 * row have nothing to do with each other.
 */
function payTable(line: PayLine, period: string): Html {
  const total = (parts: readonly PayPart[]): Html => M(sum(parts, ([amount]) => amount));
  // Past the end of the shorter list, two blank cells keep the row at four, so the other list
  // stays in its own columns.
  const cells = (part: PayPart | undefined): Piece[] => (part ? [bl(part[1], part[2]), M(part[0])] : ['', '']);
  // Amounts that are zero or missing get no row, which leaves the totals unchanged. The empty
  // defaults are for the type checker: the mapped array has two entries.
  const [earnings = [], deductions = []] = [partsOf(line, EARNED), deductionsOf(line, period)].map((parts) =>
    parts.filter(([amount]) => amount),
  );
  // The longer list sets the number of rows: 3 earnings and 5 deductions give 5 rows, the last two
  // blank on the earnings side. The minimum of 1 keeps an empty row when there is nothing to list.
  return linesTable(
    [
      ['الاستحقاقات', 'Earnings'],
      ['المبلغ', 'Amount', true],
      ['الاستقطاعات', 'Deductions'],
      ['المبلغ', 'Amount', true],
    ],
    Array.from({ length: Math.max(1, earnings.length, deductions.length) }, (_, row) => [
      ...cells(earnings[row]),
      ...cells(deductions[row]),
    ]),
    [L('إجمالي الاستحقاقات', 'Total earnings'), total(earnings), L('إجمالي الاستقطاعات', 'Total deductions'), total(deductions)],
  );
}

/** The id is that of the run and that of the employee, joined by a vertical bar. */
export function payslipForm(id: string): Form {
  const [runId = '', employeeId = ''] = id.split('|');
  const run = found(payrollRun(runId));
  const line = found(run.lines.find(({ emp }) => emp === employeeId));
  const person = found(employee(employeeId));
  // The net and its wording both use `line.net`, not the difference of the two totals in the
  // table, so figure and words agree with the run.
  return {
    t: ['قسيمة راتب', 'Payslip'],
    ...numbered(run),
    name: `${L('قسيمة راتب', 'Payslip')} ${person.code} ${run.period}`,
    body: html`
      ${boxes(
        employeeBox(person),
        pfBox(bl('الشهر', 'Pay month'), monLabel(run.period, true)),
        idBox(person),
        departmentBox(person),
        pfBox(bl('حساب الراتب', 'Salary account'), person.iban && html`<small>${latin(person.iban)}</small>`),
      )}
      ${attendance(person, run)}
      ${payTable(line, run.period)}
      <div class="pf-tot">
        ${note(
          L(
            'هذه القسيمة صادرة إلكترونياً من نظام ترقل ولا تحتاج إلى توقيع لاعتمادها.',
            'This payslip is issued electronically by Tarqel and is valid without a signature.',
          ),
        )}
        <dl class="pf-sum">
          <div class="grand">
            <dt>${L('صافي الراتب المستحق', 'Net pay')} ${latin(cur())}</dt>
            <dd>${M(line.net)}</dd>
          </div>
        </dl>
      </div>
      ${wordsBox(line.net)}
    `,
    sig: [
      ['الموارد البشرية', 'Human resources'],
      ['المدير المالي', 'Finance manager'],
      ['توقيع الموظف', 'Employee signature'],
    ],
  };
}
