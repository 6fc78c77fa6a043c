/*
 * Registers one dashboard alert for open government obligations, worded by counted to fit the
 * number. Users who can't open the compliance screen get none, since the alert leads there.
 */
import { counted, L, ltr } from '../../kernel/texts.ts';
import { addAlerts, type DashboardAlert } from '../../reports/dashboards/alerts.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { gvObligations } from './obligations.ts';

/** Government obligations that are overdue or due within two weeks, as one alert. */
function obligationsAlert(asOf: string): DashboardAlert | undefined {
  if (!canRoute('comply')) return undefined;
  // The list still holds settled obligations and those of the kind "doc", so both are dropped
  // before anything is counted.
  const open = gvObligations(asOf, 14).filter(({ done, kind }) => !done && kind !== 'doc');
  if (!open.length) return undefined;
  const overdue = open.filter(({ left }) => left < 0).length;
  // The title counts only the overdue ones as soon as there is one, but the details name the first
  // three of all open ones. With 2 overdue out of 5, the title says 2 and three are listed.
  return {
    s: overdue ? 'bad' : 'warn',
    ic: 'gov',
    t: overdue
      ? counted(
          overdue,
          ['التزام حكومي متأخر', 'التزامان حكوميان متأخران', '# التزامات حكومية متأخرة', '# التزاماً حكومياً متأخراً'],
          ['1 government obligation overdue', '# government obligations overdue'],
        )
      : counted(
          open.length,
          [
            'التزام حكومي خلال 14 يوماً',
            'التزامان حكوميان خلال 14 يوماً',
            '# التزامات حكومية خلال 14 يوماً',
            '# التزاماً حكومياً خلال 14 يوماً',
          ],
          ['1 government obligation within 14 days', '# government obligations within 14 days'],
        ),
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
