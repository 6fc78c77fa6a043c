/*
 * Builds the human resources tab of the dashboard from the ledger state and the context's day and
 * cost centre. The employees active on that day, narrowed to the cost centre, feed the headcount,
 * national share, monthly cost, end-of-service accrual and the two breakdowns. Payroll history,
 * leave, alerts, requests, drafts and advances are taken for the whole company. The tab only reads
 * state and returns its parts; install has to run before the dashboard can find it under its key.
 */
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { counted, daysText, L, nm } from '../kernel/texts.ts';
import { monLabel } from '../ledger/dates.ts';
import { project } from '../ledger/lookups.ts';
import { sum } from '../ledger/money.ts';
import { empActiveIn } from '../ledger/payroll/payroll.ts';
import type { Employee } from '../ledger/records.ts';
import type { DashContext } from '../reports/dashboards/dashboard-context.ts';
import { type DashTabResult, DX } from '../reports/dashboards/dashboard-tabs.ts';
import { dxPal } from '../reports/dashboards/expense-split.ts';
import { asOf, dxEmpty, dxNum, dxPanel } from '../reports/dashboards/stage.ts';
import { M } from '../shell/cells.ts';
import { barChart, donut, hbars } from '../shell/charts.ts';
import { nationality } from '../shell/master-data/nationalities.ts';
import { dept } from './basics.rules.ts';
import { countBy, leavesAround, payrollCosts } from './dashboard.rules.ts';
import { alertsTable, leavesTable, monthlyCost, nationalShare, openAdvances, shareName } from './dashboard-screen.ts';
import { eosb } from './end-of-service/end-of-service.rules.ts';
import { activeEmps, HS, hrAlerts } from './module-kit.ts';

/** Who works here, what it costs, and what human resources have to see to. */

/** The employees of the chosen cost centre: their own, else that of their project. */
const employeesOf = (employees: readonly Employee[], cc: string): Employee[] =>
  employees.filter((employee) => !cc || (employee.cc || project(employee.proj)?.cc) === cc);

/**
 * Counts requests by their exact status, across all employees. The tab asks for those that wait
 * with human resources and those still with managers.
 */
const requests = (state: string): number => S.hrReqs.filter(({ status }) => status === state).length;

/**
 * Bars of the payroll cost by month. Labels and values are both mapped from the same list, so they
 * stay aligned by position. With no months, or with a cost of zero in all of them, the empty state
 * takes the place of the chart.
 */
function costPanel(months: ReturnType<typeof payrollCosts>, { link }: DashContext): Html {
  const title = L('تكلفة الرواتب الشهرية', 'Monthly payroll cost');
  const series = { name: L('تكلفة الرواتب', 'Payroll cost'), color: 'var(--c3)', data: months.map(({ cost }) => cost) };
  return dxPanel(
    title,
    L('الإجمالي مع حصة الشركة في التأمينات', 'Gross plus employer insurance'),
    link('pay'),
    months.some(({ cost }) => cost)
      ? barChart(
          months.map(({ month }) => monLabel(month)),
          [series],
          { label: title },
        )
      : dxEmpty(),
  );
}

export function peopleTab(context: DashContext): DashTabResult {
  const { asOf: day, cc, rt, list } = context;
  // The day is applied first and the cost centre second. An empty cost centre lets everyone
  // through; otherwise an employee's own cost centre wins over the project's, so someone with cost
  // centre south on a project of north counts for south alone.
  const employees = employeesOf(activeEmps(day), cc);
  // The months of this list also set the points of the headcount curve below, so both histories
  // cover the same span.
  const costs = payrollCosts(S, day);
  const leaves = leavesAround(S, day);
  const alerts = hrAlerts(day);
  const drafts = S.payrolls.filter(({ status }) => status === 'draft').length;
  // Employees without a known nationality are grouped under a dash and those without a department
  // under a caption of their own. Nobody drops out, so the groups add up to the headcount.
  const nationalities = countBy(employees, ({ nat }) => nationality(nat) || '—');
  const departments = countBy(employees, ({ deptId }) => nm(dept(S, deptId)) || L('بدون إدارة', 'Unassigned'));
  // Big figures and their curves measure different things. The headcount is that of one day, while
  // its curve counts whoever worked at some time in the month: someone who left on 14 July is in
  // July's point but not in the headcount of 15 July. The cost cell shows the cost of the present
  // employees, its curve the payroll costs, without months of zero. The tables are cut to six and
  // eight rows while the counts beside them stay complete; running leave comes first, so upcoming
  // leave is cut first.
  return {
    hero: {
      k: L('الموظفون على رأس العمل', 'Active employees'),
      v: dxNum(employees.length),
      chips: [
        html`${shareName()} ${dxNum(nationalShare(employees))}`,
        drafts > 0 &&
          counted(
            drafts,
            ['مسير واحد بانتظار الاعتماد', 'مسيران بانتظار الاعتماد', '# مسيرات بانتظار الاعتماد', '# مسيراً بانتظار الاعتماد'],
            ['1 payroll awaiting approval', '# payrolls awaiting approval'],
          ),
      ],
      note: asOf(day),
      s: costs.map(({ month }) => S.employees.filter((employee) => empActiveIn(employee, month)).length),
      attr: rt('employees'),
    },
    cells: [
      {
        ic: 'wallet',
        k: L('تكلفة الرواتب الشهرية', 'Monthly payroll cost'),
        v: M(monthlyCost(employees), 0),
        d: L('مع حصة الشركة في التأمينات', 'incl. employer insurance'),
        s: costs.map(({ cost }) => cost).filter((cost) => cost > 0),
        attr: rt('payroll'),
      },
      {
        ic: 'cal',
        k: L('في إجازة اليوم', 'On leave today'),
        v: dxNum(leaves.now.length),
        d: html`${L('قادمة خلال 30 يوماً:', 'Next 30 days:')} ${dxNum(leaves.next.length)}`,
        attr: rt('leaves'),
      },
      {
        ic: 'inbox',
        k: L('طلبات بانتظار الموارد البشرية', 'Requests awaiting HR'),
        v: dxNum(requests('hr')),
        d: html`${L('عند المديرين:', 'With managers:')} ${dxNum(requests('mgr'))}`,
        attr: rt('hrreqs'),
      },
      {
        ic: 'id',
        k: L('مستندات تنتهي قريباً', 'Documents expiring'),
        v: dxNum(alerts.length),
        d: L('منتهية أو خلال ', 'expired or within ') + daysText(HS().alertDays, true),
      },
      {
        ic: 'exit',
        k: L('مخصص نهاية الخدمة', 'End-of-service accrual'),
        v: M(
          sum(employees, (employee) => eosb(S, employee, day, 'end').amount),
          0,
        ),
        d: L('المستحق حتى اليوم', 'accrued to date'),
        attr: rt('eos'),
      },
      {
        ic: 'coins',
        k: L('السلف القائمة', 'Outstanding advances'),
        v: M(openAdvances(), 0),
        d: L('تُخصم بالأقساط من المسير', 'repaid through payroll'),
      },
    ],
    body: html`
      <div class="cols main-side">
        ${costPanel(costs, context)}
        ${dxPanel(
          L('الجنسيات', 'Nationalities'),
          html`${shareName()} ${dxNum(nationalShare(employees))}`,
          false,
          nationalities.length ? donut(dxPal(nationalities), L('الموظفون', 'Staff')) : dxEmpty(),
        )}
      </div>
      <div class="cols">
        ${dxPanel(
          L('الموظفون حسب الإدارة', 'Headcount by department'),
          '',
          list('org', L('الهيكل التنظيمي', 'Org structure')),
          hbars(departments),
        )}
        ${dxPanel(
          L('في إجازة الآن والقادمة', 'On leave now and upcoming'),
          '',
          list('leaves', L('الإجازات', 'Leave')),
          leavesTable([...leaves.now, ...leaves.next].slice(0, 6), L('لا توجد إجازات', 'No leave booked')),
        )}
      </div>
      ${dxPanel(
        L('تنبيهات المستندات والعقود', 'Document and contract alerts'),
        html`<span class="tag">${alerts.length}</span>`,
        false,
        alertsTable(alerts.slice(0, 8)),
      )}
    `,
  };
}

export function install(): void {
  // The function itself is stored, not a result, so the figures are worked out anew at each call.
  DX['hr'] = peopleTab;
}
