/*
 * Puts the studies in the menu and registers the page of a single study, leaving the screen to a
 * dynamic import. The rules are imported at once, so their collection is registered without the
 * screen.
 */
import { xNav } from '../../shell/module-kit.ts';
import { onDemand } from '../../shell/on-demand.ts';
import { ROUTES } from '../../shell/routes.ts';
import { ROUTE_PERM } from '../../tenancy/rights.ts';
import './studies.rules.ts';

/** The menu entry of the feasibility studies. */
export function install(): void {
  xNav('pm', 'costcentres', ['feasibility', 'دراسات الجدوى', 'Feasibility studies', 'trend'], 'gl.view');
  const { g = ['', ''], k = 'pm' } = ROUTES.get('feasibility') ?? {};
  ROUTES.set('fstudy', { ar: 'دراسة جدوى', en: 'Feasibility study', ic: 'trend', g, k });
  ROUTE_PERM['fstudy'] = 'gl.view';
  onDemand(['feasibility', 'fstudy'], () => import('./studies-screen.ts'));
}
