/*
 * Lays out the projected income statement and cash flows of a study with a column for each year,
 * and draws two charts from the same figures. Row builders pick one number per year from the
 * calculated years, and a shared table renderer matches them to the headings by position.
 * Headings, values and years must therefore keep the same order, with year 0 first. The tables can
 * be had without the charts, which suits printing.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { r2 } from '../../ledger/money.ts';
import { M } from '../../shell/cells.ts';
import { type ChartSeries, chCard, comboChart, lg } from '../../shell/charts.ts';
import { tbl } from '../../shell/tables/tables.ts';
import type { FeasibilityStudy } from './studies.rules.ts';
import { fsCalc, fsN, type StudyFigures, type StudyYear } from './study-figures.ts';

/** The projected statements of a study, year by year. */

interface StatementRow {
  name: string;
  /** One figure for each year. */
  values: readonly number[];
  /** A result, with a rule above it. */
  total?: boolean;
  /** Year 0 has no such figure. */
  operating?: boolean;
  /** Green from zero on. */
  toned?: boolean;
}

/** The headings of the years: year 0, then calendar years. */
export const yearHeadings = ({ start }: Readonly<FeasibilityStudy>, { Y }: StudyFigures): string[] =>
  Y.map(({ y }) => (y === 0 ? L('سنة 0', 'Year 0') : String((fsN(start) || 1) + y - 1)));

/**
 * Sums up to and including each year: −100, 30, 50 becomes −100, −70, −20.
 */
const running = (values: readonly number[]): number[] => {
  let total = 0;
  return values.map((value) => {
    total += value;
    return total;
  });
};

/**
 * The column index `y` selects the value of each row, so index 0 is year 0. There, rows marked
 * `operating` stay blank instead of showing a zero, and a missing value in other cells counts as
 * 0. Toned rows turn green from 0 upwards.
 */
const statement = (title: string, headings: readonly string[], rows: readonly StatementRow[]): Html => html`
  <section class="panel pinned">
    <header class="ph">
      <h2>${title}</h2>
    </header>
    ${tbl(
      [
        { h: L('البند', 'Line'), f: ({ name }) => name },
        ...headings.map((h, y) => ({
          h,
          n: true,
          f: ({ values, operating, toned }: StatementRow) => {
            const value = values[y] ?? 0;
            if (operating && y === 0) return '';
            return toned && value >= 0 ? html`<span class="good">${M(value, 0)}</span>` : M(value, 0);
          },
        })),
      ],
      rows,
      { grid: true, rowCls: ({ total }) => (total ? 'tot' : '') },
    )}
  </section>
`;

function incomeRows({ Y }: StudyFigures): StatementRow[] {
  // Marks every income row as operating, since the income statement begins with the first
  // operating year.
  const row = (name: string, of: (year: StudyYear) => number, total = false): StatementRow => ({
    name,
    values: Y.map(of),
    total,
    operating: true,
  });
  // Costs are negated so that they read as deductions from revenue. `var` is a reserved word and
  // can't be a destructured name, hence `year.var`.
  return [
    row(L('الإيرادات', 'Revenue'), ({ rev }) => rev),
    row(L('التكاليف المتغيرة', 'Variable costs'), (year) => -year.var),
    row(L('التكاليف الثابتة', 'Fixed costs'), ({ fixed }) => -fixed),
    row('EBITDA', ({ ebitda }) => ebitda, true),
    row(L('الإهلاك', 'Depreciation'), ({ dep }) => -dep),
    row(L('ربح التشغيل', 'Operating profit'), ({ ebit }) => ebit),
    row(L('الفوائد', 'Interest'), (year) => -year.int),
    row(L('الضريبة', 'Tax'), ({ tax }) => -tax),
    row(L('صافي الربح', 'Net profit'), ({ ni }) => ni, true),
  ];
}

/**
 * Unlike the income rows, these show year 0, where spending before operations appears. `study`
 * must be the one from which the figures were calculated, as the tax rate and the loan are read
 * from it directly.
 */
function cashRows(study: Readonly<FeasibilityStudy>, { Y, r }: StudyFigures): StatementRow[] {
  const row = (name: string, of: (year: StudyYear) => number, total = false): StatementRow => ({
    name,
    values: Y.map(of),
    total,
  });
  const taxRate = fsN(study.tax) / 100;
  // Tax is taken only from a positive operating profit: at 20%, 200 becomes 160, while −50 stays
  // −50. It is worked out here before interest, so it can differ from the tax line of the income
  // statement. Discounting leaves year 0 unchanged; at a rate of 0.1, a flow of 121 in year 2
  // becomes 100. The two loan rows appear only when a loan is entered.
  return [
    row(L('ربح التشغيل بعد الضريبة', 'Operating profit after tax'), ({ ebit }) => ebit - Math.max(0, ebit) * taxRate),
    row(L('+ الإهلاك', '+ Depreciation'), ({ dep }) => dep),
    row(L('− الاستثمار الرأسمالي', '− Capital spending'), ({ capex }) => -capex),
    row(L('− التغير في رأس المال العامل', '− Change in working capital'), ({ dwc }) => -dwc),
    row(L('+ القيمة المتبقية', '+ Residual value'), ({ resid }) => resid),
    row(L('التدفق النقدي الحر للمشروع', 'Project free cash flow'), ({ fcf }) => fcf, true),
    row(L('التدفق المخصوم', 'Discounted cash flow'), ({ fcf, y }) => fcf / (1 + r) ** y),
    { name: L('التدفق التراكمي', 'Cumulative cash flow'), values: running(Y.map(({ fcf }) => fcf)), toned: true },
    ...(fsN(study.loan)
      ? [
          row(L('سداد أصل القرض', 'Loan principal repaid'), ({ prin }) => -prin),
          row(L('التدفق المتاح للملاك', 'Cash flow to equity'), ({ fcfe }) => fcfe, true),
        ]
      : []),
  ];
}

/** The income statement and the cash flows, without charts. */
export function statementTables(study: Readonly<FeasibilityStudy>, figures: StudyFigures): Html {
  // Both tables share these headings. A start of 2026 gives year 0, 2026, 2027 and so on; a start
  // that counts as 0 is replaced by 1, so the years read 1, 2, 3.
  const headings = yearHeadings(study, figures);
  return html`
    ${statement(L('قائمة الدخل التقديرية', 'Projected income statement'), headings, incomeRows(figures))}
    ${statement(L('التدفقات النقدية التقديرية', 'Projected cash flows'), headings, cashRows(study, figures))}
  `;
}

function chart(title: string, headings: readonly string[], bars: readonly ChartSeries[], line: ChartSeries): Html {
  // Built from the series themselves, so names and colours in the legend match the chart.
  const legend = [...bars.map(({ name, color }) => lg(name, color)), lg(line.name, line.color, true)];
  return chCard(title, legend, comboChart(headings, bars, line, { w: 1100, h: 300 }), 'span3');
}

export function fsStatements(study: Readonly<FeasibilityStudy>): Html {
  const figures = fsCalc(study);
  const headings = yearHeadings(study, figures);
  const flows = figures.Y.map(({ fcf }) => fcf);
  // Year 0 has no operating figures and is left out of the second chart. Its headings are cut in
  // the same way below; cutting only one of them would shift the labels by a year.
  const operating = figures.Y.slice(1);
  // Rounds only what is plotted. The cumulative line is summed from unrounded flows first, so
  // rounding doesn't build up.
  const series = (name: string, color: string, values: readonly number[]): ChartSeries => ({ name, color, data: values.map(r2) });
  return html`
    ${statementTables(study, figures)}
    <div class="charts">
      ${chart(
        L('التدفق النقدي الحر والتراكمي', 'Free cash flow and cumulative'),
        headings,
        [series(L('التدفق السنوي', 'Annual'), 'var(--c3)', flows)],
        series(L('التراكمي', 'Cumulative'), 'var(--c4)', running(flows)),
      )}
      ${chart(
        L('الإيرادات والتكاليف وصافي الربح', 'Revenue, costs and net profit'),
        headings.slice(1),
        [
          series(
            L('الإيرادات', 'Revenue'),
            'var(--rev)',
            operating.map(({ rev }) => rev),
          ),
          series(
            L('التكاليف', 'Costs'),
            'var(--exp)',
            operating.map((year) => year.var + year.fixed),
          ),
        ],
        series(
          L('صافي الربح', 'Net profit'),
          'var(--c3)',
          operating.map(({ ni }) => ni),
        ),
      )}
    </div>
  `;
}
