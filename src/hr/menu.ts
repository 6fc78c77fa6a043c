/*
 * Registers the routes, menu entries, icons, record sources and counters of human resources when
 * install runs. The screens themselves are loaded by dynamic import when one of the listed routes
 * or actions is first needed, so code added here should not import them directly. The strings tie
 * the parts together: a route name has to be the same in the menu, the permission, the on-demand
 * list and the counter.
 */
import { SRC } from '../documents/entry-source.ts';
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { employee } from '../ledger/lookups.ts';
import { ATT_KIND } from '../output/attachments/attachments.ts';
import { addTab } from '../reports/dashboards/dashboard-tabs.ts';
import { IC } from '../shell/icons.ts';
import { xNav } from '../shell/module-kit.ts';
import { menuTab, navLink, tabBar } from '../shell/navigation.ts';
import { actionsOnDemand, onDemand } from '../shell/on-demand.ts';
import { NAV_COUNTS, type NavItem } from '../shell/registries.ts';
import { addRoute } from '../shell/routes.ts';
import { canRoute, ROUTE_PERM } from '../tenancy/rights.ts';
import './end-of-service/end-of-service-limits.rules.ts';
import './collections.rules.ts';

/** What is there before a screen of human resources is opened: the menu, the dashboard's tab, and the phone's tab bar of users who work here only. */

const LINKS: readonly NavItem[] = [
  ['dash', 'الرئيسية', 'Home', 'dash'],
  ['employees', 'الموظفون', 'People', 'id'],
  ['leaves', 'الإجازات', 'Leaves', 'cal'],
  ['hrreqs', 'الطلبات', 'Requests', 'inbox'],
  ['payroll', 'الرواتب', 'Payroll', 'wallet'],
];

/**
 * Somebody who can open any one of sales, stock or journal keeps the general tab bar.
 */
const worksInHrOnly = (): boolean => canRoute('employees') && !['sales', 'stock', 'journal'].some((route) => canRoute(route));

/**
 * Links to routes the user may not open are left out, so the bar can have fewer entries than
 * LINKS. Only the requests link carries a count.
 */
const hrTabBar = ({ hrreqs }: Record<string, number>): Html => html`
  <nav class="tabbar" aria-label="${L('التنقل السريع', 'Quick navigation')}">
    ${LINKS.filter(([route]) => canRoute(route)).map((item) => navLink(item, 21, item[0] === 'hrreqs' ? hrreqs : 0))}
    ${menuTab()}
  </nav>
`;

/**
 * The module system caches the import, so calling this for several routes loads the screens once.
 */
const screens = (): Promise<typeof import('./screens.ts')> => import('./screens.ts');

export function install(): void {
  // The names given here are how menu entries refer to icons: 'gov' is used by the comply entry
  // below.
  IC['pin'] = 'M12 21c4.3-4 6.5-7.7 6.5-11a6.5 6.5 0 0 0-13 0c0 3.3 2.2 7 6.5 11zM12 7.5a2.5 2.5 0 1 1 0 5 2.5 2.5 0 0 1 0-5z';
  IC['gov'] = 'M3.5 20.5h17M5.5 17.5v-7M9.8 17.5v-7M14.2 17.5v-7M18.5 17.5v-7M3.5 8 12 3.5 20.5 8z';
  addRoute('hr', ['hrdash', 'لوحة الموارد البشرية', 'HR overview', 'dash'], '');
  // The permission is set separately here, whereas the xNav calls take it as their last argument.
  ROUTE_PERM['hrdash'] = 'hr.view';
  // The second argument names another route. Where that route is itself added here, its line comes
  // first: org before leaves, leaves before attendance, attendance before payitems, eos before
  // comply. Keep that order when adding entries.
  xNav('hr', 'employees', ['org', 'الهيكل التنظيمي', 'Organisation', 'org'], 'hr.view');
  xNav('hr', 'org', ['leaves', 'الإجازات', 'Leaves', 'cal'], 'hr.view');
  xNav('hr', 'payroll', ['hrset', 'إعدادات الموارد البشرية', 'HR settings', 'gear'], 'hr.view');
  xNav('hr', 'leaves', ['attendance', 'الحضور والانصراف', 'Attendance', 'clock'], 'hr.view');
  xNav('hr', 'attendance', ['payitems', 'المؤثرات والسلف', 'Pay items & advances', 'coins'], 'hr.view');
  xNav('hr', 'payroll', ['eos', 'نهاية الخدمة', 'End of service', 'exit'], 'hr.view');
  xNav('hr', 'payroll', ['hrreqs', 'طلبات الموظفين', 'Employee requests', 'inbox'], 'hr.view');
  xNav('hr', 'eos', ['comply', 'الامتثال والمواعيد الحكومية', 'Compliance & deadlines', 'gov'], 'hr.view');
  // Covers every route added above, plus employees. A new screen needs its name here as well as
  // its menu entry.
  onDemand(['hrdash', 'employees', 'org', 'leaves', 'attendance', 'payitems', 'hrreqs', 'eos', 'comply', 'hrset'], screens);
  // These actions can be called from outside the HR screens, as the open entries below show, so
  // they too must be able to trigger the loading.
  actionsOnDemand('hr.view', ['hprof', 'hwps', 'hfsview'], screens);
  SRC['eos'] = { ar: 'نهاية الخدمة', en: 'End of service' };
  SRC['settlement'] = {
    ar: 'مخالصة',
    en: 'Settlement',
    open: ['hfsview', 'فتح المخالصة', 'Open settlement'],
    // Gives undefined when no settlement has this id.
    find: (id) => S.settlements.find((settlement) => settlement.id === id),
  };
  ATT_KIND['emp'] = {
    ar: 'ملف موظف',
    en: 'Employee file',
    // An unknown id gives undefined instead of a description with an empty number.
    find(id) {
      const person = employee(id);
      return person && { no: person.code, module: 'hr' };
    },
    open: 'hprof',
  };
  // The key is the route name, which hrTabBar also reads. Only requests in state 'hr' count: three
  // of those and two in state 'mgr' show 3.
  NAV_COUNTS.add('hr', () => ({ hrreqs: S.hrReqs.filter(({ status }) => status === 'hr').length }));
  addTab('hr', () => import('./people-tab.ts'));
  // The choice is made each time the bar is drawn, not once at install, so it follows the rights
  // in force then. Other users get the bar that was there before.
  tabBar.wrap('hr', (earlier) => (counts) => (worksInHrOnly() ? hrTabBar(counts) : earlier(counts)));
}
