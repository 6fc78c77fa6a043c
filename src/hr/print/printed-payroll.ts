/*
 * Builds the payroll sheet of one run, with a row for each employee and a place to sign.
 * payrollForm first checks the lines for adjustments and tax, because these two columns appear
 * only when some employee has them. The inner function figures then turns both the single lines
 * and the totals into cells, which keeps the total row under the right headings. Adjustment nets
 * the extra pay of a line against its deductions and serves for the check as well as for the cell.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { localTerms } from '../../ledger/countries.ts';
import { monLabel } from '../../ledger/dates.ts';
import { employee, payrollRun } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { payrollTotals } from '../../ledger/payroll/payroll.ts';
import { daysDeducted, extraPay } from '../../ledger/payroll/payroll-run.ts';
import type { PayLine } from '../../ledger/records.ts';
import { bl, boxes, docPeople, type Form, type FormColumn, latin, linesTable, pfBox, wordsBox } from '../../output/forms/form.ts';
import { CANCELLED, DRAFT, found, note, numbered, TOTAL } from '../../output/forms/form-parts.ts';
import { M } from '../../shell/cells.ts';
import { amount } from './printed-parts.ts';

/** The payroll sheet: all pay of a month, with room for the employees to sign. */

/** What the month adds to the pay in the contract, or takes off it. */
const adjustment = (line: Partial<PayLine>): number => r2(extraPay(line) - daysDeducted(line));

/**
 * The employee may not be found, in which case the row stays, with a dash for the name, so that
 * its figures still add up to the total.
 */
function nameCell({ emp }: PayLine): Html {
  const person = employee(emp);
  return html`
    <b>${nm(person) || '—'}</b>
    <small>${latin([person?.code, person?.idNo].filter(Boolean).join(' · '))}</small>
  `;
}

export function payrollForm(id: string): Form {
  const run = found(payrollRun(id));
  const total = payrollTotals(run);
  // Each line is tested by its rounded net adjustment, and zero counts as none. A bonus of 100 and
  // a penalty of 100 for the same person hide the column, but for two different people they show
  // it, though the total is 0.
  const isAdjusted = run.lines.some(adjustment);
  const isTaxed = run.lines.some(({ itax }) => itax);
  const { prepared, approved } = docPeople(run);
  // Gives a list of one or none to spread into a row, so a hidden column leaves no empty cell.
  const adjusted = <T>(part: T): T[] => (isAdjusted ? [part] : []);
  // The order here must match the columns below, and both must use the same two conditions;
  // otherwise amounts would slide under a wrong heading. The type leaves out the employee and the
  // cost dimensions, which a total doesn't have.
  const figures = (line: Omit<PayLine, 'emp' | 'dept' | 'proj' | 'cc'>): Html[] => [
    M(line.basic),
    M(line.housing),
    M(line.transport + line.other),
    ...adjusted(M(adjustment(line))),
    M(line.gross),
    M(line.gosiEe),
    ...(isTaxed ? [M(line.itax)] : []),
    M(line.ded),
    html`<b>${M(line.net)}</b>`,
  ];
  const columns: FormColumn[] = [
    ['#', ''],
    ['الموظف', 'Employee'],
    ['الأساسي', 'Basic', true],
    ['السكن', 'Housing', true],
    ['بدلات', 'Allow.', true],
    ...adjusted<FormColumn>(['إضافي / خصم', 'Adj.', true]),
    ['المستحق', 'Earned', true],
    ['التأمينات', localTerms('GOSI'), true],
    ...(isTaxed ? [['الضريبة', 'Tax', true] as const] : []),
    ['السلف', 'Adv.', true],
    ['الصافي', 'Net', true],
    ['التوقيع', 'Signature'],
  ];
  // The period serves as name while the run has no number. A run that is neither draft nor
  // cancelled gets no stamp.
  return {
    t: ['مسير رواتب', 'Payroll Sheet'],
    ...numbered(run),
    name: run.no || run.period,
    stamp: run.status === 'draft' ? DRAFT() : run.status === 'cancelled' && CANCELLED(),
    body: html`
      ${boxes(
        pfBox(bl('الشهر', 'Month'), monLabel(run.period, true)),
        pfBox(bl('عدد الموظفين', 'Employees'), latin(run.lines.length)),
        pfBox(bl('تكلفة الشركة', 'Company cost'), amount(r2(total.gross + total.gosiEr))),
      )}
      <div class="pf-pay">
        ${linesTable(
          columns,
          run.lines.map((line, i) => [latin(i + 1), nameCell(line), ...figures(line), '']),
          ['', TOTAL(), ...figures(total), ''],
        )}
      </div>
      ${
        isAdjusted &&
        note(html`
          <p>
            ${L(
              'إضافي / خصم: العمل الإضافي والمكافآت ناقص الغياب والتأخير والإجازات بدون راتب والجزاءات.',
              'Adj.: overtime and extras less absence, lateness, unpaid leave and penalties.',
            )}
          </p>
          <p>${L('حصة الشركة في التأمينات: ', localTerms('Employer GOSI: '))}${M(total.gosiEr)}</p>
        `)
      }
      ${wordsBox(total.net)}
    `,
    sig: [
      ['الموارد البشرية', 'HR', prepared],
      ['المحاسب', 'Accountant'],
      ['المدير المالي', 'Finance manager', approved],
      ['المدير العام', 'General manager'],
    ],
  };
}
