import { install as accounts } from '../shell/accounts.ts';
import { install as backup } from '../shell/backup.ts';
import { install as categories } from '../shell/categories.ts';
import { install as companySettings } from '../shell/company-settings.ts';
import { install as countries } from '../shell/countries.ts';
import { install as dispatch } from '../shell/dispatch.ts';
import { install as employees } from '../shell/employees.ts';
import { install as items } from '../shell/items.ts';
import { install as master } from '../shell/master.ts';
import { install as navigation } from '../shell/navigation.ts';
import { install as projects } from '../shell/projects.ts';
import { install as settings } from '../shell/settings.ts';
import { install as companies } from '../tenancy/companies.ts';
import { install as passwordReset } from '../tenancy/password-reset.ts';
import { install as recovery } from '../tenancy/recovery.ts';
import { install as signIn } from '../tenancy/sign-in.ts';
import { install as support } from '../tenancy/support.ts';
import { install as twoStep } from '../tenancy/two-step.ts';
import { install as userBox } from '../tenancy/user-box.ts';

/**
 * The order of all modules, the only place that decides it: a module further down wraps what those
 * above it define. A new screen is one file with an `install` function and one line here.
 */
export const MODULES: readonly (() => void)[] = [
  dispatch,
  navigation,
  master,
  employees,
  items,
  categories,
  projects,
  accounts,
  settings,
  companySettings,
  countries,
  backup,
  recovery,
  userBox,
  signIn,
  passwordReset,
  support,
  companies,
  twoStep,
];

export function installAll(): void {
  for (const install of MODULES) install();
}
