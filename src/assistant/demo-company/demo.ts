import { buildDemo } from '../../shell/settings/backup.ts';

/** The demo company is built by code that the page loads when somebody asks for it. */
export function install(): void {
  buildDemo.wrap('demo', () => async () => (await import('./demo-company.rules.ts')).demoCompany());
}
