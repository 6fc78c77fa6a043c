/*
 * Builds the HR overview from the records of the open company. The view reads today's date, the
 * active employees, the leaves around today and the document alerts once, then hands these lists
 * to the tiles, the cost panel and the tables, so that their figures agree. Nothing is stored:
 * each drawing works the figures out again. Rows in the two tables carry the employee's id,
 * because a click on them opens the employee file. Several of the helpers are exported for use
 * outside this screen.
 */
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { daysText, L, ltr, nm } from '../kernel/texts.ts';
import { CC } from '../ledger/countries.ts';
import { monLabel, todayISO } from '../ledger/dates.ts';
import { sum } from '../ledger/money.ts';
import { calcPayLine } from '../ledger/payroll/payroll.ts';
import type { Employee } from '../ledger/records.ts';
import { D, kpis, M } from '../shell/cells.ts';
import { chCard, donut, hbars, lineChart } from '../shell/charts.ts';
import { newButton } from '../shell/master-data/master.ts';
import { nationality } from '../shell/master-data/nationalities.ts';
import { VIEWS, type ViewResult } from '../shell/registries.ts';
import { tbl } from '../shell/tables/tables.ts';
import { dept } from './basics.rules.ts';
import { countBy, leavesAround, payrollCosts } from './dashboard.rules.ts';
import { eosb } from './end-of-service/end-of-service.rules.ts';
import { activeEmps, documentName, type ExpiryRow, empCell, expPill, HS, hrAlerts, ltName } from './module-kit.ts';
import { loansLeft } from './pay/pay.rules.ts';
import type { Leave } from './records.rules.ts';

/** The HR overview. */

/** The share of employees with the nationality of the company's country, in percent. */
export function nationalShare(employees: readonly Employee[]): string {
  // `nat` holds a country code, so it compares directly with that of the company.
  const nationals = employees.filter(({ nat }) => nat === CC()).length;
  // Without the check for an empty list, 0 / 0 would show as NaN%. With 3 nationals among 8
  // employees, 37.5 rounds to 38%.
  return ltr(`${employees.length ? Math.round((100 * nationals) / employees.length) : 0}%`);
}

export const shareName = (): string => L('التوطين', CC() === 'SA' ? 'Saudisation' : 'Nationalisation');

/** What the employees cost in a usual month: gross pay and the employer's insurance. */
export const monthlyCost = (employees: readonly Employee[]): number =>
  sum(employees, (employee) => {
    // Worked out from the employee's present pay data, not from posted payrolls as in the chart,
    // so a raise shows here before the next run is posted.
    const { gross, gosiEr } = calcPayLine(employee);
    return gross + gosiEr;
  });

/** What employees still owe of their advances. */
export function openAdvances(): number {
  // The remaining amounts are fetched once, by loan id, so the sum below only looks them up. A
  // loan that was not paid out, or was cancelled, counts as 0.
  const left = loansLeft(S);
  return sum(S.loans, ({ id, disb, status }) => (disb && status !== 'cancelled' ? left.get(id) : 0));
}

function tiles(employees: readonly Employee[], leaves: { now: Leave[]; next: Leave[] }, alerts: number): Html {
  // Counts the requests in one state over the whole company, not only those of the employees
  // passed in.
  const waiting = (state: string): number => S.hrReqs.filter(({ status }) => status === state).length;
  // `alertDays` serves the caption only. The count comes from the caller, which has already picked
  // the alerts.
  const { alertDays } = HS();
  return kpis([
    [
      L('الموظفون النشطون', 'Active employees'),
      M(employees.length, 0),
      `${CC() === 'SA' ? L('السعوديون', 'Saudis') : L('المواطنون', 'Nationals')} ${nationalShare(employees)}`,
      'employees',
    ],
    [
      L('في إجازة اليوم', 'On leave today'),
      M(leaves.now.length, 0),
      `${L('خلال 30 يوماً: ', 'Next 30 days: ')}${leaves.next.length}`,
      'leaves',
    ],
    [
      L('طلبات بانتظار الموارد البشرية', 'Requests awaiting HR'),
      M(waiting('hr'), 0),
      `${L('لدى المديرين: ', 'With managers: ')}${waiting('mgr')}`,
      'hrreqs',
    ],
    [
      L('مستندات قاربت الانتهاء', 'Documents expiring'),
      M(alerts, 0),
      L('منتهية أو خلال ', 'Expired or within ') + daysText(alertDays, true),
    ],
  ]);
}

function costPanel(employees: readonly Employee[], today: string): Html {
  // A month without a posted payroll has a cost of 0. When all twelve are 0, an empty bar list
  // takes the place of a flat line.
  const months = payrollCosts(S, today);
  const title = L('تكلفة الرواتب الشهرية', 'Monthly payroll cost');
  // The awards are reckoned as if the service of each employee ended today with the reason `end`,
  // so the figure moves from day to day without any posting.
  const awards = sum(employees, (employee) => eosb(S, employee, today, 'end').amount);
  return chCard(
    title,
    L('الإجمالي مع حصة الشركة في التأمينات', 'Gross plus employer insurance'),
    html`
      ${
        months.some(({ cost }) => cost)
          ? lineChart(
              months.map(({ month }) => monLabel(month)),
              months.map(({ cost }) => cost),
              { label: title },
            )
          : hbars([])
      }
      ${kpis([
        [L('التكلفة الشهرية الحالية', 'Current monthly cost'), M(monthlyCost(employees), 0)],
        [L('مكافآت نهاية الخدمة المستحقة', 'Accrued end of service'), M(awards, 0)],
        [L('سلف قائمة', 'Outstanding advances'), M(openAdvances(), 0)],
      ])}
    `,
  );
}

/**
 * The spread comes first and `id` after it, so the employee's id wins over any `id` in the alert.
 * Both `empCell` and the `hprof` click depend on that.
 */
export const alertsTable = (alerts: readonly ExpiryRow[]): Html =>
  tbl(
    [
      { h: L('الموظف', 'Employee'), f: ({ id }) => empCell(id) },
      {
        h: L('المستند', 'Document'),
        f: ({ k, no }) => html`
          ${documentName(k)}
          ${no && html`<span class="s num">${no}</span>`}
        `,
      },
      { h: L('الانتهاء', 'Expiry'), f: ({ exp }) => D(exp) },
      { h: L('الحالة', 'Status'), f: ({ left }) => expPill(left) },
    ],
    alerts.map((alert) => ({ ...alert, id: alert.e.id })),
    { click: 'hprof', emptyT: L('لا توجد مستندات تنتهي قريباً', 'Nothing expiring soon') },
  );

/**
 * Here `id` becomes the employee instead of the leave, for the same reason as in `alertsTable`.
 * Code that needs the leave itself can't find it through the row's `id`.
 */
export const leavesTable = (leaves: readonly Leave[], none = L('لا توجد إجازات', 'No leaves')): Html =>
  tbl(
    [
      { h: L('الموظف', 'Employee'), f: ({ id }) => empCell(id) },
      { h: L('النوع', 'Type'), f: ({ type }) => ltName(type) },
      { h: L('من', 'From'), f: ({ from }) => D(from) },
      { h: L('إلى', 'To'), f: ({ to }) => D(to) },
    ],
    leaves.map((leave) => ({ ...leave, id: leave.emp })),
    { click: 'hprof', emptyT: none },
  );

function dashboardView(): ViewResult {
  const today = todayISO();
  const employees = activeEmps(today);
  // The panel below puts the current leaves before the coming ones and then cuts at 10. With 8
  // current and 5 coming, the last 3 of the coming ones drop out, while the tiles still count all
  // 13.
  const leaves = leavesAround(S, today);
  // The tile and the tag show the full number of alerts; the table takes only the first 12.
  const alerts = hrAlerts(today);
  // Employees without a known nationality or department are gathered under a name of their own, so
  // the groups still add up to the headcount.
  const nationalities = countBy(employees, ({ nat }) => nationality(nat) || '—');
  const departments = countBy(employees, ({ deptId }) => nm(dept(S, deptId)) || L('غير موزعين', 'Unassigned'));
  return {
    acts: newButton('employee', L('موظف جديد', 'New employee')),
    body: html`
      ${tiles(employees, leaves, alerts.length)}
      <div class="cols main-side">
        ${costPanel(employees, today)}
        ${chCard(
          L('الجنسيات', 'Nationalities'),
          `${CC() === 'SA' ? L('السعودة', 'Saudisation') : L('التوطين', 'Nationalisation')} ${nationalShare(employees)}`,
          donut(nationalities, L('الموظفون', 'Staff')),
        )}
      </div>
      <div class="cols">
        ${chCard(
          L('تنبيهات المستندات والعقود', 'Document & contract alerts'),
          html`<span class="tag">${alerts.length}</span>`,
          alertsTable(alerts.slice(0, 12)),
        )}
        <div class="pile">
          ${chCard(L('الموظفون حسب الإدارة', 'Headcount by department'), '', hbars(departments))}
          ${chCard(
            L('الإجازات الحالية والقادمة', 'On leave now & upcoming'),
            '',
            leavesTable([...leaves.now, ...leaves.next].slice(0, 10)),
          )}
        </div>
      </div>
    `,
  };
}

export function install(): void {
  VIEWS.add({ hrdash: dashboardView });
}
