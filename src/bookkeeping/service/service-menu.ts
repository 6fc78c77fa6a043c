import { S, TREC } from '../../kernel/state.ts';
import { later, onDemand } from '../../shell/on-demand.ts';
import { ACT, NAV_COUNTS } from '../../shell/registries.ts';
import { addRoute, ROUTES } from '../../shell/routes.ts';
import { replaceBooks } from '../../shell/settings/backup.ts';
import { hasDecider } from '../../tenancy/approvals/approvals.ts';
import { canRoute, ROUTE_PERM } from '../../tenancy/rights.ts';
import { isClient } from '../clients.rules.ts';
import { bkPlanOf } from '../packages.ts';
import { carriedOver } from '../records/records.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { install as files } from './service-files.ts';
import { bkBadge } from './viewer.ts';

/** The client's way to the bookkeeping service. */

const page = () => import('./service-page.ts');

export function install(): void {
  addRoute(undefined, ['bk', 'خدمة المحاسبة', 'Bookkeeping service', 'brief']);
  ROUTES.set('bk', { ar: 'خدمة إمساك الدفاتر', en: 'Bookkeeping service', ic: 'brief' });
  ROUTE_PERM['bk'] = null;
  canRoute.wrap('bookkeeping', (earlier) => (route) => (route === 'bk' ? !!bkPlanOf(TREC) : earlier(route)));
  NAV_COUNTS.add('bookkeeping', () => (canRoute('bk') ? { bk: bkBadge() } : undefined));
  onDemand(['bk'], page);
  ACT.add(null, {
    bkdocview: later(page, ({ viewDocument }, row) => viewDocument(row)),
    bkfilview: later(page, ({ viewFiling }, row) => viewFiling(row)),
    bkrepview: later(page, ({ viewReport }, row) => viewReport(row)),
  });
  // The accountant can decide requests like an administrator, but isn't in the client's list of users.
  hasDecider.wrap('bookkeeping', (earlier) => (request) => {
    const accountant = TREC && isClient(TREC) && TREC.bkAcct;
    return earlier(request) || (!!accountant && accountant !== request.by);
  });
  // When a client restores a backup or starts new books, the service's records stay as they are.
  replaceBooks.wrap('bookkeeping', (earlier) => (books) => earlier(bkSvc() ? books : carriedOver(S, books)));
  files();
}
