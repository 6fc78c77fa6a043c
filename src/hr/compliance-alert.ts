/*
 * Registers a dashboard alert that sums up the open government obligations and leads to their
 * screen.
 */
import { L, ltr } from '../kernel/texts.ts';
import { addAlerts, type DashboardAlert } from '../reports/alerts.ts';
import { canRoute } from '../tenancy/rights.ts';
import { gvObligations } from './obligations.ts';

/** Government obligations that are overdue or due within two weeks, as one alert. */
function obligationsAlert(asOf: string): DashboardAlert | undefined {
  if (!canRoute('comply')) return undefined;
  // Obligations of the kind "doc" are left out here, and a negative left means that the due date
  // has passed.
  const open = gvObligations(asOf, 14).filter(({ done, kind }) => !done && kind !== 'doc');
  if (!open.length) return undefined;
  // One overdue obligation is enough to turn the whole alert from a warning to bad.
  const overdue = open.filter(({ left }) => left < 0).length;
  return {
    s: overdue ? 'bad' : 'warn',
    ic: 'gov',
    t: overdue
      ? L(`${overdue} التزامات حكومية متأخرة`, `${overdue} government obligations overdue`)
      : L(`${open.length} التزامات حكومية خلال 14 يوماً`, `${open.length} government obligations within 14 days`),
    d: open
      .slice(0, 3)
      .map(({ t, due }) => `${t} · ${ltr(due)}`)
      .join(L('، ', ', ')),
    go: 'comply',
  };
}

export function install(): void {
  addAlerts('compliance', obligationsAlert);
}
