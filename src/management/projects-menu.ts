import { IC } from '../shell/icons.ts';
import type { NavItem } from '../shell/registries.ts';
import { addRoute, NAV, ROUTES } from '../shell/routes.ts';
import { ROUTE_PERM } from '../tenancy/rights.ts';

const GROUP = ['إدارة المشاريع', 'Projects'] as const;

/** The menu group of the project screens. Projects move there from the accounting group. */
export function install(): void {
  IC['pm'] = 'M4 6.5h16M4 12h11M4 17.5h6';
  NAV.splice(
    NAV.findIndex(({ k }) => k === 'an'),
    0,
    { g: GROUP, k: 'pm', ic: 'pm', items: [] },
  );
  IC['scope'] = 'M4 3.5v17h16.5M7.5 16l4-4.5 3 2.5 5-7';
  const screens: readonly NavItem[] = [
    ['projects', 'المشاريع', 'Projects', 'folder'],
    ['projanalytics', 'تحليل المشاريع', 'Project analytics', 'scope'],
  ];
  for (const screen of screens) {
    addRoute('pm', screen);
    ROUTE_PERM[screen[0]] = 'gl.view';
  }
  ROUTES.set('project', { ar: 'المشروع', en: 'Project', ic: 'folder', g: GROUP, k: 'pm' });
  ROUTE_PERM['project'] = 'gl.view';
}
