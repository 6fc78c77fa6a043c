/*
 * Connects cost centres, budgets and projects to the dashboards through their registries, so the
 * dashboards need not import them; the projects tab is loaded on demand.
 */
import { UI } from '../kernel/state.ts';
import { dashboardCentres } from '../reports/dashboards/dashboard-context.ts';
import { addTab } from '../reports/dashboards/dashboard-tabs.ts';
import { OVERVIEW_PANELS } from '../reports/dashboards/overview.ts';
import { go } from '../shell/frame.ts';
import { ACT } from '../shell/registries.ts';
import { dxBudget } from './budgets/budget-panel.ts';
import { activeCentres } from './cost-centres/cost-centres.ts';

/** What cost centres, budgets and projects add to the dashboards. */

export function install(): void {
  dashboardCentres.wrap('cost centres', () => activeCentres);
  OVERVIEW_PANELS.add('budget', dxBudget);
  addTab('proj', () => import('./projects/projects-tab.ts'));
  ACT.add(null, {
    dxbudget({ dataset }) {
      // Both are set before `go`, so the budget screen does not start from what an earlier visit
      // left.
      UI.f['bgcc'] = dataset['cc'] ?? '';
      delete UI.tab['bgt'];
      go('budget');
    },
  });
}
