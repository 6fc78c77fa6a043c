/*
 * Registers the menu entries, routes, icons and record links of these modules at start-up, while
 * their screens stay unloaded. Everything heavy goes through `screens`, which imports `screens.ts`
 * when a route or action first needs it. The steps in `install` build on each other: a group or
 * entry has to exist before a later `xNav` names it.
 */
import { SRC } from '../documents/entry-source.ts';
import { S } from '../kernel/state.ts';
import { ATT_KIND } from '../output/attachments/attachments.ts';
import { IC } from '../shell/icons.ts';
import { xGroup, xNav } from '../shell/module-kit.ts';
import { actionsOnDemand, onDemand } from '../shell/on-demand.ts';
import type { NavItem } from '../shell/registries.ts';
import { ROUTES } from '../shell/routes.ts';
import { ofRecord, ROUTE_PERM } from '../tenancy/rights.ts';
import './claims/claims.rules.ts';
import './production/production.rules.ts';
import './projects/projects.rules.ts';
import './timesheets/timesheets.rules.ts';

/** The menu entries of budgets, projects, cost centres, production and expense claims. */

const GROUP = ['إدارة المشاريع', 'Projects'] as const;

const screens = (): Promise<typeof import('./screens.ts')> => import('./screens.ts');

export function install(): void {
  IC['target'] = 'M12 3a9 9 0 1 1 0 18 9 9 0 0 1 0-18zM12 7.5a4.5 4.5 0 1 1 0 9 4.5 4.5 0 0 1 0-9zM12 12h.01';
  xNav('gl', 'projects', ['budget', 'الموازنة التقديرية', 'Budgets', 'target'], 'gl.view');
  // Projects move into a group of their own.
  IC['pm'] = 'M4 6.5h16M4 12h11M4 17.5h6';
  IC['scope'] = 'M4 3.5v17h16.5M7.5 16l4-4.5 3 2.5 5-7';
  const projects: readonly NavItem[] = [
    ['projects', 'المشاريع', 'Projects', 'folder'],
    ['projanalytics', 'تحليل المشاريع', 'Project analytics', 'scope'],
  ];
  // Creates the group `pm`, which the calls of `xNav('pm', …)` below depend on.
  xGroup('gl', { g: GROUP, k: 'pm', ic: 'pm' }, projects, 'gl.view');
  // A single project has a route but no menu entry, so its title, group and right are set by hand
  // here.
  ROUTES.set('project', { ar: 'المشروع', en: 'Project', ic: 'folder', g: GROUP, k: 'pm' });
  ROUTE_PERM['project'] = 'gl.view';
  IC['cc'] = 'M11 4.5A8 8 0 1 0 19.5 13H11zM14.5 3.5V9.5h6a6 6 0 0 0-6-6z';
  xNav('pm', 'projanalytics', ['costcentres', 'مراكز التكلفة', 'Cost centres', 'cc'], 'gl.view');
  xNav('pm', 'projects', ['timesheets', 'جداول الساعات', 'Timesheets', 'clock'], 'hr.view');
  IC['factory'] =
    'M3.5 20.5V10.7a.7.7 0 0 1 1.1-.6L9 13v-2.3a.7.7 0 0 1 1.1-.6l4.4 2.9V5a1.5 1.5 0 0 1 1.5-1.5h3A1.5 1.5 0 0 1 20.5 5v15.5zM7.5 17h.01M12 17h.01M16.5 17h.01';
  xNav('inv', 'adjust', ['production', 'أوامر الإنتاج', 'Production orders', 'factory'], 'inv.view');
  xNav('inv', 'production', ['boms', 'قوائم المواد', 'Bills of materials', 'layers'], 'inv.view');
  xNav('hr', 'payroll', ['claims', 'مطالبات المصروفات والعهد', 'Expense claims & custody', 'receipt'], 'hr.view');
  // `find` reads `S` when it is called, so it searches the data of that moment. The action in
  // `open` must be one that is registered, here `poedit` at the end of `install`.
  SRC['mfg'] = {
    ar: 'إنتاج',
    en: 'Production',
    open: ['poedit', 'فتح الأمر', 'Open order'],
    find: (id) => S.prodOrders.find((order) => order.id === id),
  };
  SRC['claim'] = {
    ar: 'مصروفات',
    en: 'Expenses',
    open: ['clmedit', 'فتح المطالبة', 'Open claim'],
    find: (id) => S.claims.find((claim) => claim.id === id),
  };
  ATT_KIND['claim'] = {
    ar: 'مطالبة مصروفات',
    en: 'Expense claim',
    find(id) {
      const claim = S.claims.find((claim) => claim.id === id);
      // Gives undefined when the claim no longer exists.
      return claim && { no: claim.no, module: 'hr' };
    },
    open: 'clmedit',
  };
  // Holds each route set up above, including `project`, which is not in the menu; a new entry has
  // to be added here too to get its screen.
  onDemand(
    ['projects', 'project', 'projanalytics', 'costcentres', 'timesheets', 'budget', 'production', 'boms', 'claims'],
    screens,
  );
  actionsOnDemand('gl.view', ['projcard'], screens);
  // `clmedit` and `poedit` are what the links above open, so they must work before any of these
  // screens has been visited.
  actionsOnDemand(ofRecord.hr, ['clmedit'], screens);
  actionsOnDemand(ofRecord.inv, ['poedit'], screens);
}
