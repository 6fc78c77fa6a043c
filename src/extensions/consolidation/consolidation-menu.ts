/*
 * Adds the consolidation to the menu and loads its screen on demand; the key consol must be the
 * same here and in the view that the screen registers.
 */
import { IC } from '../../shell/icons.ts';
import { xNav } from '../../shell/module-kit.ts';
import { onDemand } from '../../shell/on-demand.ts';
import './consolidation.rules.ts';

/** The menu entry of the consolidation. */
export function install(): void {
  IC['group'] = 'M9 3.5h6v5H9zM3 15.5h6v5H3zM15 15.5h6v5h-6zM12 8.5V12M6 15.5V12h12v3.5';
  xNav('an', 'reports', ['consol', 'القوائم الموحدة للمجموعة', 'Group consolidation', 'group'], 'reports.view');
  onDemand(['consol'], () => import('./consolidation-screen.ts'));
}
