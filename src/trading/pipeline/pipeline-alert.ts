/*
 * Puts one warning on the dashboard that counts the open opportunities whose next date lies before
 * the given day, and leads to the pipeline. Without access to that route the count stays 0, and a
 * count of 0 gives no alert.
 */
import { S } from '../../kernel/state.ts';
import { counted } from '../../kernel/texts.ts';
import { addAlerts, type DashboardAlert } from '../../reports/dashboards/alerts.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { isOverdue } from './leads.ts';

function overdueFollowUps(asOf: string): DashboardAlert | undefined {
  const count = canRoute('pipeline') ? S.leads.filter((record) => isOverdue(record, asOf)).length : 0;
  if (!count) return undefined;
  return {
    s: 'warn',
    ic: 'funnel',
    t: counted(
      count,
      ['متابعة بيع متأخرة', 'متابعتا بيع متأخرتان', '# متابعات بيع متأخرة', '# متابعة بيع متأخرة'],
      ['1 sales follow-up is overdue', '# sales follow-ups are overdue'],
    ),
    d: '',
    go: 'pipeline',
  };
}

export function install(): void {
  addAlerts('sales pipeline', overdueFollowUps);
}
