import { CLOUD } from '../../cloud/state.ts';
import { afterBoot } from '../../cloud/sync/hydration.ts';
import { later } from '../../shell/on-demand.ts';

/** The service desk is loaded before the console of the operator or an accountant opens. Companies' users don't need it. */
export function install(): void {
  const prepare = later(
    () => import('./screens.ts'),
    (desk) => desk.begin(),
  );
  afterBoot.wrap('bookkeeping', (earlier) => async (fresh) => {
    if (CLOUD.kind === 'owner' || CLOUD.kind === 'staff') await prepare();
    return earlier(fresh);
  });
}
