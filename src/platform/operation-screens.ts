/*
 * Bundles six screens of the operator's console, so that one import brings the functions that draw
 * them and one install sets them all up.
 */
import { install as backups } from './backup-panels.ts';
import { install as chat } from './chat-tab.ts';
import { install as errors } from './error-tab.ts';
import { install as jobs } from './job-applications.ts';
import { install as visits } from './visits-tab.ts';
import { install as leads } from './website-requests.ts';

/** The screens of `operations.ts`, loaded when the first of them is opened. */

export { backupPanels } from './backup-panels.ts';
export { chatTab } from './chat-tab.ts';
export { errorsTab } from './error-tab.ts';
export { jobsTab } from './job-applications.ts';
export { visitsTab } from './visits-tab.ts';
export { leadsTab } from './website-requests.ts';

/**
 * Without its call here, a screen would be drawn but its buttons, such as "Back up now", would
 * have no handlers.
 */
export function install(): void {
  leads();
  jobs();
  errors();
  visits();
  chat();
  backups();
}
