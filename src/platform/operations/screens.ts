/*
 * Gathers the console's late screens in one module, so that a single dynamic import brings them
 * all. The menu draws through the re-exported functions, while `install` registers the handlers
 * which their buttons and rows need.
 */
import { install as jobs } from '../website/job-applications-tab.ts';
import { install as leads } from '../website/website-requests-tab.ts';
import { install as backups } from './backup-panels.ts';
import { install as chat } from './chat-tab.ts';
import { install as errors } from './error-tab.ts';
import { install as visits } from './visits-tab.ts';

/** The screens of `operations-menu.ts`, loaded when the first of them is opened. */

export { jobsTab } from '../website/job-applications-tab.ts';
export { leadsTab } from '../website/website-requests-tab.ts';
export { backupPanels } from './backup-panels.ts';
export { chatTab } from './chat-tab.ts';
export { errorsTab } from './error-tab.ts';
export { visitsTab } from './visits-tab.ts';

/**
 * The tabs draw buttons that name their actions only by key, so a screen drawn without this call
 * would have buttons without handlers.
 */
export function install(): void {
  leads();
  jobs();
  errors();
  visits();
  chat();
  backups();
}
