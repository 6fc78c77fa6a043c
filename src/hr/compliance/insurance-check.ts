/*
 * Rebuilds the contributory wage of each payroll line from the settings, compares the employee
 * share that was charged with the expected one, and puts the outcome into rows with at most one
 * remark. The same rows feed the workbook, which adds a total line. The amount on the insurer's
 * invoice is stored on the run separately and does not affect the rows. Rates, base and cap come
 * from the current settings, so a later change of them can alter the remarks on an older run.
 */
import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { CC, localTerms } from '../../ledger/countries.ts';
import { monLabel } from '../../ledger/dates.ts';
import { employee, payrollRun } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { gosiNewAdd } from '../../ledger/payroll/payroll.ts';
import type { Employee, PayLine, PayrollRun } from '../../ledger/records.ts';
import type { SheetTable } from '../../output/workbooks/workbook.ts';
import { number } from '../basics.rules.ts';
import './obligations.rules.ts';

/** Compares the social insurance of a payroll with the insurer's rates and its invoice. */

export interface GosiReconLine {
  /** The employee. */
  id: string;
  /** Whether the employee is a national of the company's country. */
  sa: boolean;
  /** The contributory wage. */
  base: number;
  /**
   * True when the wage exceeded the cap, in which case `base` holds the cap and not the wage.
   */
  capped: boolean;
  /**
   * The employee's share as charged in the payroll line, not recalculated.
   */
  ee: number;
  er: number;
  /**
   * The remark to show, empty when nothing stands out.
   */
  flag: string;
}

/** The lowest contributory wage of Saudi employees. */
const SAUDI_FLOOR = 1500;
/**
 * The largest difference, in currency, that is still put down to rounding.
 */
const TOLERANCE = 0.05;

/**
 * With basic 1000, housing 500, transport 100 and other 50, the base is 1650 for `gross`, 1000 for
 * `basic` and 1500 for any other setting.
 */
function uncappedWage({ basic, housing, transport, other }: PayLine): number {
  const { base } = S.settings.gosi;
  if (base === 'gross') return r2(basic + housing + transport + other);
  return base === 'basic' ? basic : r2(basic + housing);
}

/**
 * The first remark that applies wins, so a wage under the floor hides a deviating share.
 */
function flagOf(line: Omit<GosiReconLine, 'flag'>, person: Employee | undefined, period: string): string {
  const { sa, base, ee, er } = line;
  // Only an explicit false means not insured; an unset value, or an employee who is not found,
  // counts as insured.
  const isInsured = person?.gosi !== false;
  if (sa && isInsured && CC() === 'SA' && base < SAUDI_FLOOR)
    return L('الأجر الخاضع أقل من 1,500', 'Contributory wage under 1,500');
  if (!isInsured && (ee || er)) return L('غير مسجل ومحسوب عليه اشتراك', 'Not registered but charged');
  // Non-nationals have an expected share of 0, so a charge above the tolerance is flagged. With a
  // rate of 10 and a base of 6000 the expected share is 600: 590 is flagged, 600.02 is not.
  const rate = person && sa && isInsured ? S.settings.gosi.saudiEe + gosiNewAdd(person, period) : 0;
  return Math.abs(ee - r2((base * rate) / 100)) > TOLERANCE
    ? L('حصة الموظف تختلف عن النسبة', 'Employee share differs from the rate')
    : '';
}

export const gvGosiRows = ({ lines, period }: Readonly<PayrollRun>): GosiReconLine[] =>
  lines.map((line) => {
    const person = employee(line.emp);
    const { cap } = S.settings.gosi;
    const wage = uncappedWage(line);
    // A cap of 0 means no limit. With a cap of 10000, a wage of 12000 gives a base of 10000, while
    // exactly 10000 is not marked as capped.
    const capped = cap > 0 && wage > cap;
    const row = {
      id: line.emp,
      sa: person?.nat === CC(),
      base: capped ? cap : wage,
      capped,
      ee: number(line.gosiEe),
      er: number(line.gosiEr),
    };
    return { ...row, flag: flagOf(row, person, period) };
  });

/** Stores the amount on the insurer's invoice; an empty text removes it. */
export const saveInvoiceAmount = operation('saveInvoiceAmount', (id: string, typed: string): void => {
  const run = payrollRun(id) ?? fail('المسير غير موجود', 'Payroll not found');
  const amount = Number(typed);
  // `Number('')` is 0, so the text itself has to be tested: a typed 0 is stored as 0, an empty
  // text as null. NaN fails the comparison, and infinity the second test.
  if (typed && !(amount >= 0 && Number.isFinite(amount))) fail('أدخل مبلغاً صحيحاً', 'Enter a valid amount');

  keep(run).gosiInv = typed ? r2(amount) : null;
  audit('edit', 'payroll', `${run.no} GOSI invoice ${typed}`);
});

export const nationalityKind = ({ sa }: GosiReconLine): string => (sa ? L('مواطن', 'National') : L('غير مواطن', 'Non-national'));

/** The reconciliation as a workbook. */
export function insuranceSheet(run: Readonly<PayrollRun>): SheetTable & { file: string } {
  const rows = gvGosiRows(run);
  // Body and total line both take their four amounts from here, in the order of the money columns
  // below. A further amount needs a new index in `totals` and a new column.
  const amounts = ({ base, ee, er }: GosiReconLine): number[] => [base, ee, er, r2(ee + er)];
  const totals = [0, 1, 2, 3].map((column) => sum(rows, (row) => amounts(row)[column]));
  return {
    title: `${L('مطابقة التأمينات الاجتماعية', localTerms('GOSI reconciliation'))} · ${monLabel(run.period, true)}`,
    sub: run.no,
    file: `${localTerms('GOSI')} ${run.period}`,
    cols: [
      { h: L('الرقم الوظيفي', 'Emp. no.'), t: 'text' },
      { h: L('رقم الهوية / الإقامة', localTerms('ID / Iqama')), t: 'text' },
      { h: L('الاسم', 'Name'), t: 'text' },
      { h: L('الجنسية', 'Nationality'), t: 'text' },
      { h: L('الأجر الخاضع', 'Contributory wage'), t: 'money' },
      { h: L('حصة الموظف', 'Employee'), t: 'money' },
      { h: L('حصة الشركة', 'Employer'), t: 'money' },
      { h: L('الإجمالي', 'Total'), t: 'money' },
      { h: L('ملاحظة', 'Note'), t: 'text' },
    ],
    rows: [
      ...rows.map((row) => {
        const person = employee(row.id);
        // Four texts, four amounts and the remark match the nine columns by position. An employee
        // who is not found leaves code and identity number blank.
        return { cells: [person?.code ?? '', person?.idNo ?? '', nm(person), nationalityKind(row), ...amounts(row), row.flag] };
      }),
      { style: 'foot', cells: [L('الإجمالي', 'Total'), '', '', '', ...totals, ''] },
    ],
  };
}
