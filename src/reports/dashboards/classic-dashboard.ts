/*
 * Builds a one-page picture of the company for the period in the given context: a main figure,
 * cells beside it and a body of panels. `readLedger` is called once and its figures are handed to
 * the main figure, the cells and several panels, so these agree with each other. Open receivables
 * and the period's sales are also worked out once and passed on, while the project panel asks the
 * ledger itself. Nothing here changes records. `install` must have run before the dashboard screen
 * can draw this page, because the screen finds it through `DX`.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { signed } from '../../ledger/balances/balances.ts';
import { projectMap } from '../../ledger/balances/projects.ts';
import { taxOffice } from '../../ledger/countries.ts';
import { ymOf } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { empActiveIn } from '../../ledger/payroll/payroll.ts';
import { withoutOpening } from '../../ledger/posting/opening-documents.ts';
import { M } from '../../shell/cells.ts';
import { comboChart, hbars, largestParts, lg } from '../../shell/charts.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type AgingRow, aging, overdueIn, owing } from '../periods.ts';
import { costMethod } from '../reports/stock-reports.ts';
import { alertsList } from './alerts.ts';
import { dxDocs, isWithin } from './centre-documents.ts';
import type { DashContext } from './dashboard-context.ts';
import { type DashTabResult, DX } from './dashboard-tabs.ts';
import { dxExpenses } from './expense-split.ts';
import { cashPanel, cells, hero, type OverviewFigures, profitBars, quickFigures, readLedger, vatPayable } from './overview.ts';
import { hasMoved, projectTable } from './project-table.ts';
import { customerSales } from './sales-tab.ts';
import { agesBlock, alertsBlock, asOf, dxEmpty, dxMini, dxNum, dxPanel } from './stage.ts';

/** The classic dashboard: key figures, charts and alerts. It stands in for the overview when that fails. */

function revenuePanel(figures: OverviewFigures, { labels }: DashContext): Html {
  // The legend and the chart take names and colours from the same series, so they cannot drift
  // apart. When no series holds a value other than zero, the empty notice replaces a flat chart.
  const series = profitBars(figures);
  return dxPanel(
    L('الإيرادات مقابل المصروفات', 'Revenue vs expenses'),
    series.map(({ name, color }) => lg(name, color)),
    false,
    series.some(({ data }) => data.some(Boolean)) ? comboChart(labels, series) : dxEmpty(),
  );
}

/**
 * The age block covers all rows, but the table shows only the first five in the order received, so
 * its totals need not add up to the ages above. `overdueIn` takes a list, hence the single row is
 * wrapped in one.
 */
const receivablesPanel = (rows: readonly AgingRow[], { to }: DashContext): Html =>
  dxPanel(
    L('أعمار ذمم العملاء', 'Receivables aging'),
    asOf(to),
    false,
    html`
      ${agesBlock(rows)}
      ${tbl(
        [
          { h: L('العميل', 'Customer'), f: ({ ct }) => nm(contact(ct)) },
          { h: L('غير مستحق', 'Not due'), n: true, f: ({ cur }) => M(cur, 0) },
          { h: L('متأخر', 'Overdue'), n: true, f: (row) => M(overdueIn([row]), 0) },
          { h: L('الإجمالي', 'Total'), n: true, f: ({ total }) => html`<b>${M(total, 0)}</b>` },
        ],
        rows.slice(0, 5),
        { emptyT: L('لا توجد ذمم عملاء مفتوحة', 'No open receivables') },
      )}
    `,
  );

/**
 * Only the dates are passed on, so the chosen cost centre does not narrow this panel.
 */
function projectsPanel({ from, to }: DashContext): Html {
  const earned = projectMap({ from, to });
  // Projects that the map does not hold are dropped here, which also assures `projectTable` of a
  // `now` in each row. The rows keep the order of `S.projects`.
  const rows = S.projects.flatMap((project) => {
    const now = earned.get(project.id);
    return now ? [{ id: project.id, project, now }] : [];
  });
  return dxPanel(
    L('ربحية المشاريع', 'Project profitability'),
    L('للفترة المختارة', 'Selected period'),
    false,
    projectTable(rows.filter(hasMoved)),
  );
}

/** The book value of the fixed assets: the other non-current assets are on other accounts. */
function fixedAssets({ endMap }: OverviewFigures): number {
  // Asset categories may share an account. The set counts such an account once, where a plain list
  // would add its balance again for each category.
  const accounts = new Set(S.assetCats.flatMap(({ assetAcc, accAcc }) => [assetAcc, accAcc]));
  // Accumulated depreciation lowers the sum through its sign: 50 on the asset account and 10
  // credited to the depreciation account give 40.
  return sum([...accounts], (code) => signed(code, endMap.get(code)));
}

function glancePanel(figures: OverviewFigures, context: DashContext): Html {
  const { payroll, invoices, current, days } = quickFigures(figures, context);
  // The head count goes by the month of the period's last day, not by the whole period.
  const staff = S.employees.filter((employee) => empActiveIn(employee, ymOf(context.to)));
  return dxPanel(
    L('مؤشرات سريعة', 'At a glance'),
    '',
    false,
    html`
      <dl class="figs few">
        ${dxMini(L('صافي الأصول الثابتة', 'Fixed assets (net)'), M(fixedAssets(figures), 0))}
        ${dxMini(L('رواتب الفترة', 'Payroll in period'), payroll)}
        ${dxMini(L('الموظفون النشطون', 'Active employees'), dxNum(staff.length))}
        ${dxMini(L('فواتير صادرة', 'Invoices issued'), invoices)}
        ${dxMini(L('نسبة التداول', 'Current ratio'), current)}
        ${dxMini(L('متوسط فترة التحصيل', 'Days sales outstanding'), days)}
      </dl>
    `,
  );
}

/**
 * Balances are taken at `to`, the end of the period, whereas the alerts go by `asOf`.
 */
function classicDashboard(context: DashContext): DashTabResult {
  const figures = readLedger(context);
  const receivables = owing(aging('ar', context.to));
  // Opening documents are removed before the lines are narrowed to the cost centre, so they do not
  // count as sales of the period. The receivables above are asked for by date alone and stay those
  // of the whole company.
  const sales = dxDocs(withoutOpening(S.sales.filter((sale) => sale.status === 'issued' && isWithin(context)(sale))), context);
  return {
    hero: hero(figures, context),
    cells: [
      ...cells(figures, receivables, context, costMethod()),
      {
        ic: 'percent',
        k: L('ضريبة القيمة المضافة المستحقة', 'VAT payable'),
        v: M(vatPayable(figures), 0),
        d: L(`صافي الالتزام ${taxOffice()}`, `Net position with ${taxOffice()}`),
      },
    ],
    body: html`
      <p class="hint">${L('تُحسب كل الأرقام من القيود المرحّلة', 'All figures are computed from posted entries')}</p>
      <div class="cols main-side">${revenuePanel(figures, context)}${alertsBlock(alertsList(context.asOf))}</div>
      <div class="cols g3">
        ${cashPanel(figures, context)}
        ${dxPanel(
          L('توزيع المصروفات', 'Where the money went'),
          '',
          false,
          hbars(largestParts(dxExpenses(context, 'acc', figures.map)), 'var(--exp)'),
        )}
        ${dxPanel(
          L('أكبر العملاء', 'Top customers'),
          L('صافي المبيعات', 'Net sales'),
          false,
          hbars(
            customerSales(sales)
              .slice(0, 5)
              .map((row) => ({ ...row, go: 'customers' })),
            'var(--rev)',
          ),
        )}
      </div>
      <div class="cols">${receivablesPanel(receivables, context)}${projectsPanel(context)}</div>
      ${glancePanel(figures, context)}
    `,
  };
}

export function install(): void {
  // `DX_TABS` has no entry with this id, so registering it adds no button to the tab strip. The
  // screen looks it up by this key when the overview throws.
  DX['classic'] = classicDashboard;
}
