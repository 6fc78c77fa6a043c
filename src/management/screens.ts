import { install as boms } from './boms.ts';
import { install as budgets } from './budgets.ts';
import { install as expenseClaims } from './claims.ts';
import { install as costCentres } from './cost-centre-screen.ts';
import { install as production } from './production.ts';
import { install as projectAnalytics } from './project-analytics.ts';
import { install as projectBudget } from './project-budget.ts';
import { install as portfolio } from './project-portfolio.ts';
import { install as projectRevenue } from './project-revenue.ts';
import { install as projectTasks } from './project-tasks.ts';
import { install as projectVariations } from './project-variations.ts';
import { install as projectWorkspace } from './project-workspace.ts';
import { install as timesheets } from './timesheets.ts';

/** The screens of budgets, projects, cost centres, timesheets, production and expense claims. */
const SCREENS: readonly (() => void)[] = [
  budgets,
  portfolio,
  projectWorkspace,
  projectBudget,
  projectTasks,
  projectVariations,
  projectRevenue,
  projectAnalytics,
  costCentres,
  timesheets,
  production,
  boms,
  expenseClaims,
];

export function install(): void {
  for (const add of SCREENS) add();
}
