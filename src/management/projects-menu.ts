/*
 * Sets up the project entry in the menu: two icon paths, a group with the project list and the
 * analytics screen, and the route of a single project, which shares the group and key without
 * being a menu entry itself.
 */
import { IC } from '../shell/icons.ts';
import { xGroup } from '../shell/module-kit.ts';
import type { NavItem } from '../shell/registries.ts';
import { ROUTES } from '../shell/routes.ts';
import { ROUTE_PERM } from '../tenancy/rights.ts';

const GROUP = ['إدارة المشاريع', 'Projects'] as const;

/** The menu group of the project screens. Projects move there from the accounting group. */
export function install(): void {
  IC['pm'] = 'M4 6.5h16M4 12h11M4 17.5h6';
  IC['scope'] = 'M4 3.5v17h16.5M7.5 16l4-4.5 3 2.5 5-7';
  const screens: readonly NavItem[] = [
    ['projects', 'المشاريع', 'Projects', 'folder'],
    ['projanalytics', 'تحليل المشاريع', 'Project analytics', 'scope'],
  ];
  xGroup('gl', { g: GROUP, k: 'pm', ic: 'pm' }, screens, 'gl.view');
  ROUTES.set('project', { ar: 'المشروع', en: 'Project', ic: 'folder', g: GROUP, k: 'pm' });
  // The route isn't among the screens handed to xGroup, so its permission is set separately.
  ROUTE_PERM['project'] = 'gl.view';
}
