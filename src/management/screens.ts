/*
 * Gathers the installers of the management screens in one list and runs them with a single call.
 * Importing a screen's module here does not call its installer; that happens when install() goes
 * through the list.
 */
import { install as budgets } from './budgets/budgets-screen.ts';
import { install as expenseClaims } from './claims/claims-screen.ts';
import { install as costCentres } from './cost-centres/cost-centres-screen.ts';
import { install as boms } from './production/bill-of-materials-screen.ts';
import { install as produceAgain } from './production/produce-again.ts';
import { install as production } from './production/production-screen.ts';
import { install as projectAnalytics } from './projects/project-analytics.ts';
import { install as projectBudget } from './projects/project-budget.ts';
import { install as portfolio } from './projects/project-portfolio.ts';
import { install as projectRevenue } from './projects/project-revenue.ts';
import { install as projectTasks } from './projects/project-tasks.ts';
import { install as projectVariations } from './projects/project-variations.ts';
import { install as projectWorkspace } from './projects/project-workspace.ts';
import { install as timesheets } from './timesheets/timesheets-screen.ts';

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
  produceAgain,
  boms,
  expenseClaims,
];

/**
 * A new screen needs both an import and a place in SCREENS, or its installer isn't called here.
 * They run in list order, and an error in one stops those after it.
 */
export function install(): void {
  for (const add of SCREENS) add();
}
