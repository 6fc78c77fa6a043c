/*
 * Lays out a feasibility study as one sheet. The figures are calculated once, and both the
 * headings and the rows are built from that result, so numbers and headings match by position. An
 * empty row separates the yearly projection from the indicators, which fill just the first column
 * after the label.
 */
import { L } from '../../kernel/texts.ts';
import { r2 } from '../../ledger/money.ts';
import type { SheetRow, SheetSpec } from '../../output/workbooks/workbook.ts';
import type { FeasibilityStudy } from './studies.rules.ts';
import { fsCalc, type StudyYear } from './study-figures.ts';
import { yearHeadings } from './study-statements.ts';

/** A study as a workbook: the projection year by year, then the indicators. */
export function studySheet(study: Readonly<FeasibilityStudy>): SheetSpec {
  const figures = fsCalc(study);
  const { Y, npv, irr, mirr, payback, dpayback, pi, r } = figures;
  // Callers pass costs, tax and spending negated, so outflows show with the opposite sign to their
  // stored figure. Each cell is rounded on its own.
  const line = (name: string, of: (year: StudyYear) => number): SheetRow => ({ cells: [name, ...Y.map((year) => r2(of(year)))] });
  // An undefined indicator leaves its cell blank, since 0 would read as a result. Factor 100 turns
  // a rate into a percentage: 0.125 becomes 12.5.
  const indicator = (name: string, value: number | undefined, factor = 1): SheetRow => ({
    cells: [name, value === undefined ? '' : r2(value * factor)],
  });
  // In the file name, each run of whitespace becomes one hyphen and the name is cut to 40
  // characters. An empty name becomes "study".
  return {
    title: L('دراسة جدوى: ', 'Feasibility study: ') + study.name,
    file: `feasibility-${(study.name || 'study').replace(/\s+/g, '-').slice(0, 40)}`,
    cols: [{ h: L('البند', 'Line'), t: 'text' }, ...yearHeadings(study, figures).map((h) => ({ h, t: 'money' as const }))],
    rows: [
      line(L('الإيرادات', 'Revenue'), ({ rev }) => rev),
      line(L('التكاليف المتغيرة', 'Variable costs'), (year) => -year.var),
      line(L('التكاليف الثابتة', 'Fixed costs'), ({ fixed }) => -fixed),
      line('EBITDA', ({ ebitda }) => ebitda),
      line(L('الإهلاك', 'Depreciation'), ({ dep }) => -dep),
      line(L('الفوائد', 'Interest'), (year) => -year.int),
      line(L('الضريبة', 'Tax'), ({ tax }) => -tax),
      line(L('صافي الربح', 'Net profit'), ({ ni }) => ni),
      line(L('الاستثمار الرأسمالي', 'Capital spending'), ({ capex }) => -capex),
      line(L('التغير في رأس المال العامل', 'Change in working capital'), ({ dwc }) => -dwc),
      line(L('القيمة المتبقية', 'Residual value'), ({ resid }) => resid),
      line(L('التدفق النقدي الحر', 'Free cash flow'), ({ fcf }) => fcf),
      { cells: [''] },
      indicator('NPV', npv),
      indicator('IRR %', irr, 100),
      indicator('MIRR %', mirr, 100),
      indicator(L('فترة الاسترداد', 'Payback (yrs)'), payback),
      indicator(L('الاسترداد المخصوم', 'Discounted payback'), dpayback),
      indicator(L('مؤشر الربحية', 'Profitability index'), pi),
      indicator(L('معدل الخصم %', 'Discount rate %'), r, 100),
    ],
  };
}
