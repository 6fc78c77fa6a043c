/*
 * Measures how long the dashboard view takes to redraw with a large company, the alerts and the
 * cash forecast panel in place.
 */
import { dxCashFc } from '../../extensions/cash-forecast/cash-forecast-panel.ts';
import { setClock } from '../../kernel/clock.ts';
import { setS } from '../../kernel/state.ts';
import { bigCompany } from '../../ledger/testing/big-company.ts';
import { redrawing } from '../testing.ts';
import { install as alerts } from './alerts.ts';
import { install as screen } from './dashboard-screen.ts';
import { OVERVIEW_PANELS } from './overview.ts';

/** Drawing the dashboard of a large company. */
export default async function dashboard(): Promise<Record<string, number>> {
  alerts();
  screen();
  OVERVIEW_PANELS.add('cash forecast', dxCashFc);
  setS(bigCompany());
  // A fixed clock keeps the period, and so the work measured, the same on each run.
  setClock(() => Date.parse('2026-06-30T12:00:00Z'));
  const time = await redrawing('dash');
  setClock();
  return { dashboard: time };
}
