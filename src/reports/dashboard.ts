import { type Html, html } from '../kernel/html.ts';
import { S, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { type BalanceMap, balMaps, profitFor, signed } from '../ledger/balances.ts';
import { taxOffice } from '../ledger/countries.ts';
import { daysBetween, monLabel, todayISO, ymOf } from '../ledger/dates.ts';
import { docTotals } from '../ledger/lines.ts';
import { contact } from '../ledger/lookups.ts';
import { r2, sum } from '../ledger/money.ts';
import { empActiveIn, payrollTotals } from '../ledger/payroll.ts';
import { CENT } from '../ledger/posting.ts';
import { projectMap } from '../ledger/projects.ts';
import { D, kpis, M } from '../shell/cells.ts';
import { type BarRow, barChart, chCard, hbars, lg, lineChart } from '../shell/charts.ts';
import { ico } from '../shell/icons.ts';
import { VIEWS, type ViewResult } from '../shell/registries.ts';
import { tbl } from '../shell/tables.ts';
import { alertsList } from './alerts.ts';
import {
  aging,
  agingSum,
  billBalAsOf,
  mEnd,
  monthPeriod,
  monthsBetween,
  monthsUpTo,
  type Period,
  periodRange,
  priorPeriod,
  settledAsOf,
} from './periods.ts';
import { type DayFigures, dayFigures, rb } from './snapshot.ts';
import { agesBlock, alertsBlock, cell, customDates, delta, hero, periodSeg, stage } from './stage.ts';
import { costMethod } from './stock-reports.ts';

/** The first screen: how the company stands, and what needs attention. */

/** At least so many months are drawn. */
const MONTHS = 6;

interface Books {
  period: BalanceMap;
  prior: BalanceMap;
  /** At the end of the period. */
  end: BalanceMap;
  months: { name: string; map: BalanceMap; end: BalanceMap }[];
}

/** All balances of the screen, from one walk over the journal. */
function read(period: Period): Books {
  const { from, to } = period;
  const within = monthsBetween(from, to);
  const months = within.length < MONTHS ? monthsUpTo(to, MONTHS) : within;
  const [own, prior, end, ...monthly] = balMaps([
    period,
    priorPeriod(period),
    { to },
    ...months.flatMap((month) => [monthPeriod(month, to), { to: mEnd(month, to) }]),
  ]);
  return {
    period: own,
    prior,
    end,
    months: months.map((month, i) => ({
      name: monLabel(month),
      map: monthly[2 * i] as BalanceMap,
      end: monthly[2 * i + 1] as BalanceMap,
    })),
  };
}

/** The largest expenses, the others in one. */
function expenses(map: BalanceMap): BarRow[] {
  const rows = S.accounts
    .filter((one) => one.type === 'expense' && one.postable)
    .map((one) => ({ k: nm(one), v: signed(one.code, map.get(one.code)) }))
    .filter(({ v }) => v > 0)
    .sort((a, b) => b.v - a.v);
  const rest = rows.slice(6);
  return rest.length ? [...rows.slice(0, 6), { k: L('أخرى', 'Other'), v: sum(rest, ({ v }) => v) }] : rows;
}

const dated = <T extends { date: string }>(list: readonly T[], { from, to }: Period): T[] =>
  list.filter((one) => one.date >= from && one.date <= to);

/** The customers who bought most, before VAT; what they owed to the system before is no sale. */
function topCustomers(period: Period): BarRow[] {
  const bought = new Map<string, number>();
  for (const d of dated(S.sales, period))
    if (d.status === 'issued' && !d.opening)
      bought.set(d.ct, r2((bought.get(d.ct) ?? 0) + (d.kind === 'cn' ? -1 : 1) * docTotals(d).net));
  return [...bought]
    .sort(([, a], [, b]) => b - a)
    .slice(0, 5)
    .map(([id, v]) => ({ k: nm(contact(id)), v, go: 'customers' }));
}

function projects(period: Period): Html {
  const earned = projectMap(period);
  const rows = S.projects.flatMap((one) => {
    const own = earned.get(one.id);
    return own && (own.rev || own.cost) ? [{ ...one, ...own }] : [];
  });
  return tbl(
    [
      {
        h: L('المشروع', 'Project'),
        f: (one) => html`
          <b>${nm(one)}</b>
          ${one.ct && html`<span class="s">${nm(contact(one.ct))}</span>`}
        `,
      },
      { h: L('الإيراد', 'Revenue'), n: true, f: (one) => M(one.rev, 0) },
      { h: L('التكلفة', 'Cost'), n: true, f: (one) => M(one.cost, 0) },
      {
        h: L('الهامش', 'Margin'),
        n: true,
        f: (one) => html`
          ${M(one.margin, 0)}
          <span class="s"><span class="num">${one.rev ? `${Math.round((one.margin / one.rev) * 100)}%` : '—'}</span></span>
        `,
      },
    ],
    rows,
    { click: 'projcard', emptyT: L('لا توجد حركة على المشاريع', 'No project activity') },
  );
}

/** Sales with VAT, as the days of collection count them. */
const WITH_VAT = 1.15;

function glance(period: Period, { ca, cl, ar, fa }: DayFigures, revenue: number): Html {
  const runs = dated(S.payrolls, period).filter((run) => run.status === 'posted');
  const issued = dated(S.sales, period).filter((d) => d.kind === 'inv' && d.status === 'issued');
  const days = daysBetween(period.from, period.to) + 1;
  const count = (figure: string | number): Html => html`<span class="num">${figure}</span>`;
  return kpis([
    [L('صافي الأصول الثابتة', 'Fixed assets (net)'), M(fa, 0)],
    [
      L('رواتب الفترة', 'Payroll in period'),
      M(
        sum(runs, (run) => payrollTotals(run).gross),
        0,
      ),
    ],
    [L('الموظفون النشطون', 'Active employees'), count(S.employees.filter((one) => empActiveIn(one, ymOf(period.to))).length)],
    [L('فواتير صادرة', 'Invoices issued'), count(issued.length)],
    [L('نسبة التداول', 'Current ratio'), cl ? count((ca / cl).toFixed(2)) : '—'],
    [
      L('متوسط فترة التحصيل', 'Days sales outstanding'),
      revenue ? html`${count(Math.round((ar / (revenue * WITH_VAT)) * days))} ${L('يوم', 'days')}` : '—',
    ],
  ]);
}

const nothingYet = (): Html => html`
  <div class="empty">
    <b>${L('هنا ستظهر إيراداتك ومصروفاتك', 'Your revenue and expenses will show here')}</b>
    ${L('شهراً بشهر، من أول فاتورة تصدرها.', 'Month by month, from the first invoice you issue.')}
    <button class="btn" data-a="newsale">${ico('plus', 16)}${L('فاتورة مبيعات', 'New invoice')}</button>
  </div>
`;

function dashboard(): ViewResult {
  const asOf = UI.dash.anchor || todayISO();
  const period = periodRange(UI.dash.per, asOf);
  const { to } = period;
  const books = read(period);
  const [now, before] = [profitFor(books.period), profitFor(books.prior)];
  const end = dayFigures(books.end);
  const monthly = books.months.map(({ map }) => profitFor(map));
  const ends = books.months.map((month) => dayFigures(month.end));
  const vat = r2(rb('vat_out', books.end) - rb('vat_in', books.end) + rb('vat_pay', books.end));
  const settled = settledAsOf(to);
  const owed = aging('ar', to, settled);
  const overdue = r2(agingSum(owed, 'total') - agingSum(owed, 'cur'));
  const margin = now.rev ? Math.round((now.net / now.rev) * 1000) / 10 : 0;
  const asOfEnd = html`${L('كما في', 'as of')} ${D(to)}`;
  const labels = books.months.map(({ name }) => name);
  const [revenue, expense, cash] = [L('الإيرادات', 'Revenue'), L('المصروفات', 'Expenses'), ends.map((one) => one.cash)];
  const moved = monthly.some(({ rev, exp }) => rev || exp);
  const change = delta(now.net, before.net);

  return {
    acts: html`
      <button class="btn" data-a="go" data-r="reports">
        ${ico('chart', 16)}
        <span class="lbl">${L('التقارير', 'Reports')}</span>
      </button>
      <button class="btn primary" data-a="newsale">
        ${ico('plus', 16)}
        <span class="lbl">${L('فاتورة مبيعات', 'New invoice')}</span>
      </button>
    `,
    body: html`
      ${stage(
        html`
          ${periodSeg()}
          ${customDates(period)}
          <span class="sp"></span>
          <small>${L('تُحسب كل الأرقام من القيود المرحّلة', 'All figures are computed from posted entries')}</small>
        `,
        hero(
          {
            ic: 'trend',
            name: L('صافي الربح', 'Net profit'),
            amount: now.net,
            detail: html`
              <span>
                <span class="num">${margin}%</span> ${L('هامش', 'margin')}
                ${change && html` · ${change}`}
              </span>
            `,
            months: monthly.map(({ net }) => net),
          },
          period,
        ),
        [
          cell({
            ic: 'in',
            name: revenue,
            amount: now.rev,
            detail: delta(now.rev, before.rev),
            months: monthly.map(({ rev }) => rev),
          }),
          cell({
            ic: 'out',
            name: L('المصروفات والتكاليف', 'Expenses & costs'),
            amount: now.exp,
            detail: delta(now.exp, before.exp, true),
            months: monthly.map(({ exp }) => exp),
          }),
          cell({
            ic: 'wallet',
            name: L('النقدية والبنوك', 'Cash & bank'),
            amount: end.cash,
            detail: asOfEnd,
            months: cash,
          }),
          cell({
            ic: 'users',
            name: L('ذمم العملاء', 'Receivables'),
            amount: end.ar,
            detail:
              overdue > 0
                ? html`<span class="worse">${L('متأخر', 'Overdue')} ${M(overdue, 0)}</span>`
                : L('لا توجد متأخرات', 'Nothing overdue'),
            months: ends.map(({ ar }) => ar),
          }),
          cell({
            ic: 'truck',
            name: L('ذمم الموردين', 'Payables'),
            amount: end.ap,
            detail: html`
              ${L('فواتير مفتوحة', 'Open bills')} <span class="num">${S.bills.filter((d) => billBalAsOf(d, to, settled) > CENT).length}</span>
            `,
            months: ends.map(({ ap }) => ap),
          }),
          cell({
            ic: 'box',
            name: L('قيمة المخزون', 'Inventory value'),
            amount: end.inv,
            detail: costMethod(),
            months: ends.map(({ inv }) => inv),
          }),
          cell({
            ic: 'percent',
            name: L('ضريبة القيمة المضافة المستحقة', 'VAT payable'),
            amount: vat,
            detail: L('صافي الالتزام للهيئة', `Net position with ${taxOffice()}`),
          }),
        ],
      )}
      <div class="cols main-side">
        ${chCard(
          L('الإيرادات مقابل المصروفات', 'Revenue vs expenses'),
          html`${lg(revenue, 'var(--rev)')} ${lg(expense, 'var(--exp)')}`,
          moved
            ? barChart(labels, [
                { name: revenue, color: 'var(--rev)', data: monthly.map(({ rev }) => rev) },
                { name: expense, color: 'var(--exp)', data: monthly.map(({ exp }) => exp) },
              ])
            : nothingYet(),
        )}
        ${alertsBlock(alertsList(asOf))}
      </div>
      <div class="cols g3">
        ${chCard(
          L('رصيد النقدية', 'Cash balance'),
          L('نهاية كل شهر', 'Month end'),
          cash.some(Boolean) ? lineChart(labels, cash, { h: 380, label: L('رصيد النقدية', 'Cash balance') }) : hbars([]),
        )}
        ${chCard(L('توزيع المصروفات', 'Where the money went'), '', hbars(expenses(books.period), 'var(--exp)'))}
        ${chCard(L('أكبر العملاء', 'Top customers'), L('صافي المبيعات', 'Net sales'), hbars(topCustomers(period)))}
      </div>
      <div class="cols">
        ${chCard(
          L('أعمار ذمم العملاء', 'Receivables aging'),
          asOfEnd,
          html`
            ${agesBlock(owed)}
            ${
              owed.length > 0 &&
              tbl(
                [
                  { h: L('العميل', 'Customer'), f: ({ ct }) => nm(contact(ct)) },
                  { h: L('غير مستحق', 'Not due'), n: true, f: (row) => M(row.cur, 0) },
                  { h: L('متأخر', 'Overdue'), n: true, f: (row) => M(r2(row.total - row.cur), 0) },
                  { h: L('الإجمالي', 'Total'), n: true, f: (row) => html`<b>${M(row.total, 0)}</b>` },
                ],
                owed.slice(0, 5),
              )
            }
          `,
        )}
        ${chCard(L('ربحية المشاريع', 'Project profitability'), L('للفترة المختارة', 'Selected period'), projects(period))}
      </div>
      ${chCard(L('مؤشرات سريعة', 'At a glance'), '', glance(period, end, now.rev))}
    `,
  };
}

export function install(): void {
  VIEWS.add({ dash: dashboard });
}
