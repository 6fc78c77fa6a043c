/*
 * Hooks the employee portal into start-up, drawing, polling and the account list by wrapping the
 * shell's functions. An employee's boot takes its own path through hydrate and afterBoot, while
 * other kinds go on to the earlier functions. ESS.on decides at each call whether the portal or
 * the ordinary frame is drawn.
 */
import { CLOUD } from '../../cloud/state.ts';
import { afterBoot, hydrate } from '../../cloud/sync/hydration.ts';
import { pollOnce } from '../../cloud/sync/live-updates.ts';
import { PLAT, TEN } from '../../kernel/state.ts';
import { render } from '../../shell/frame.ts';
import { later } from '../../shell/on-demand.ts';
import { allAccounts } from '../../tenancy/accounts.ts';
import { tenantStore } from '../../tenancy/stores.ts';
import { ESS, showView } from './portal-session.ts';

/** Opens the employee portal, whose code is loaded then, when an employee signs in. */

let draw = (): void => {};

const begin = later(
  () => import('./portal-screen.ts'),
  (portal) => {
    // Until this assignment draw does nothing, so it comes before portal.begin().
    draw = portal.renderEss;
    portal.begin();
  },
);

export function install(): void {
  hydrate.wrap('portal', (earlier) => (boot) => {
    ESS.on = false;
    if (boot.kind !== 'emp') {
      earlier(boot);
      return;
    }
    // An employee gets no stores.
    Object.assign(CLOUD, { kind: boot.kind, me: boot.me });
    showView(boot.ess);
  });
  afterBoot.wrap('portal', (earlier) => async (fresh) => {
    await (CLOUD.kind === 'emp' ? begin() : earlier(fresh));
  });
  render.wrap('portal', (earlier) => () => (ESS.on ? draw() : earlier()));
  pollOnce.wrap('portal', (earlier) => async () => (ESS.on ? undefined : earlier()));
  allAccounts.wrap('portal', (earlier) => () => [
    ...earlier(),
    ...(PLAT?.tenants ?? []).flatMap((t) => {
      // The open tenant's accounts come from TEN itself, the others' from their stores.
      const store = TEN?.id === t.id ? TEN : tenantStore(t.id);
      return (store.ess ?? []).map((u) => ({ kind: 'emp' as const, u, t, store }));
    }),
  ]);
}
