import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { addTab } from '../reports/dashboard-tabs.ts';
import { navLink, tabBar } from '../shell/navigation.ts';
import { NAV_COUNTS, type NavItem } from '../shell/registries.ts';
import { canRoute } from '../tenancy/rights.ts';

/** Counts in the menu, the dashboard's tab, and the phone's tab bar of users who work in human resources only. */

const LINKS: readonly NavItem[] = [
  ['dash', 'الرئيسية', 'Home', 'dash'],
  ['employees', 'الموظفون', 'People', 'id'],
  ['leaves', 'الإجازات', 'Leaves', 'cal'],
  ['hrreqs', 'الطلبات', 'Requests', 'inbox'],
  ['payroll', 'الرواتب', 'Payroll', 'wallet'],
];

const worksInHrOnly = (): boolean => canRoute('employees') && !['sales', 'stock', 'journal'].some((route) => canRoute(route));

const hrTabBar = ({ hrreqs }: Record<string, number>): Html => html`
  <nav class="tabbar" aria-label="${L('التنقل السريع', 'Quick navigation')}">
    ${LINKS.filter(([route]) => canRoute(route)).map((item) => navLink(item, 21, item[0] === 'hrreqs' ? hrreqs : 0))}
  </nav>
`;

export function install(): void {
  NAV_COUNTS.add('hr', () => ({ hrreqs: S.hrReqs.filter(({ status }) => status === 'hr').length }));
  addTab('hr', () => import('./people-tab.ts'));
  tabBar.wrap('hr', (earlier) => (counts) => (worksInHrOnly() ? hrTabBar(counts) : earlier(counts)));
}
