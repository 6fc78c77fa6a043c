import { L, nm } from '../../kernel/texts.ts';
import { ctyP, localTerms } from '../../ledger/countries.ts';
import { monLabel } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { daysDeducted, extraPay } from '../../ledger/payroll/payroll-run.ts';
import { payable } from '../../ledger/posting/payroll-entry.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import type { SheetRow, SheetTable } from '../../output/workbooks/workbook.ts';
import { HS } from '../module-kit.ts';
import { own } from '../tables.rules.ts';

/** The salary file that banks and the ministry take for wage protection. */

/** The Saudi banks by the bank code in an IBAN: the short code that the file uses, and the name. */
const SA_BANKS: Readonly<Record<string, readonly [code: string, ar: string]>> = {
  '05': ['INMA', 'مصرف الإنماء'],
  '10': ['NCBK', 'البنك الأهلي السعودي'],
  '15': ['ALBI', 'بنك البلاد'],
  '20': ['RIBL', 'بنك الرياض'],
  '30': ['ARNB', 'البنك العربي الوطني'],
  '45': ['SABB', 'البنك السعودي الأول'],
  '50': ['ALBI', 'بنك البلاد'],
  '55': ['BSFR', 'البنك السعودي الفرنسي'],
  '60': ['BJAZ', 'بنك الجزيرة'],
  '65': ['SIBC', 'البنك السعودي للاستثمار'],
  '76': ['GULF', 'بنك الخليج الدولي'],
  '80': ['RJHI', 'مصرف الراجحي'],
  '90': ['GULF', 'بنك الخليج الدولي'],
};

/** The bank of a Saudi IBAN; foreign ones have other codes in the same place. */
export const saudiBank = (iban: string): (typeof SA_BANKS)[string] | undefined =>
  iban.startsWith('SA') ? own(SA_BANKS, iban.slice(4, 6)) : undefined;

const AMOUNTS = 5;

/** What the file is called: a list for the bank where there is no wage protection. */
export const wageFileName = (): string =>
  ctyP().wps ? L('ملف حماية الأجور', 'WPS file') : L('كشف تحويل الرواتب', 'Salary transfer list');

/** The file of a posted run, and the employees who lack an ID number or an IBAN. */
export function wageFile(run: Readonly<PayrollRun>): { sheet: SheetTable & { file: string }; missing: string[] } {
  const missing: string[] = [];
  const rows = run.lines.map((line) => {
    const person = employee(line.emp);
    const iban = (person?.iban ?? '').replace(/\s/g, '').toUpperCase();
    if (!person?.idNo || !iban) missing.push(nm(person));
    const amounts = [
      line.basic,
      line.housing,
      line.transport + line.other + extraPay(line),
      line.gosiEe + line.ded + daysDeducted(line),
      payable(line),
    ].map(r2);
    const bank = saudiBank(iban)?.[0] ?? '';
    return { texts: [person?.code ?? '', person?.idNo ?? '', nm(person), bank, iban], amounts };
  });
  const totals = Array.from({ length: AMOUNTS }, (_, column) => sum(rows, ({ amounts }) => amounts[column]));
  const total: SheetRow = { style: 'foot', cells: [L('الإجمالي', 'Total'), '', '', '', '', ...totals] };
  const { mol } = HS();
  const sub = [
    mol && L('رقم المنشأة ', 'Establishment no. ') + mol,
    run.no,
    L('عدد الموظفين ', 'Employees ') + String(rows.length),
  ];
  const sheet: SheetTable & { file: string } = {
    title: `${ctyP().wps ? L('ملف حماية الأجور', 'Wage Protection (WPS) file') : wageFileName()} · ${monLabel(run.period, true)}`,
    sub: sub.filter(Boolean).join('   ·   '),
    file: `${ctyP().wps ? 'WPS' : 'Salaries'} ${run.period}`,
    cols: [
      { h: L('الرقم الوظيفي', 'Emp. no.'), t: 'text' },
      { h: L('رقم الهوية / الإقامة', localTerms('ID / Iqama')), t: 'text' },
      { h: L('الاسم', 'Name'), t: 'text' },
      { h: L('رمز البنك', 'Bank'), t: 'text' },
      { h: 'IBAN', t: 'text' },
      { h: L('الأساسي', 'Basic'), t: 'money' },
      { h: L('السكن', 'Housing'), t: 'money' },
      { h: L('بدلات أخرى', 'Other earnings'), t: 'money' },
      { h: L('الاستقطاعات', 'Deductions'), t: 'money' },
      { h: L('الصافي', 'Net'), t: 'money' },
    ],
    rows: [...rows.map(({ texts, amounts }): SheetRow => ({ cells: [...texts, ...amounts] })), total],
  };
  return { sheet, missing };
}
