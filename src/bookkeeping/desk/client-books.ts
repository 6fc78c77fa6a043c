import { completeCompany } from '../../cloud/sync/hydration.ts';
import { flushNow } from '../../cloud/sync/queue.ts';
import { html } from '../../kernel/html.ts';
import { CURU, STAFF, TREC, UI } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { go } from '../../shell/frame.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT } from '../../shell/registries.ts';
import { EDITION } from '../../tenancy/edition.ts';
import { roleOf } from '../../tenancy/rights.ts';
import { enterTenant } from '../../tenancy/sign-in.ts';
import { tenantRec } from '../../tenancy/stores.ts';
import { activeAdmin, openAsSupport, supportChip } from '../../tenancy/support.ts';
import { footRole } from '../../tenancy/user-box.ts';
import { bkPlanOf } from '../packages.ts';
import { bkSvc } from '../service-mode.ts';
import { BKD } from './desk-figures.ts';

/** Service mode: the operator or an accountant works in a client's books. */

/** Opens a client's books on the service page: those of one company, or those that the administrator opened last. */
async function openClient(tenantId: string, companyId: string): Promise<void> {
  await EDITION.subscribers.fetch(tenantId);
  if (companyId) await completeCompany(companyId);
  const tenant = tenantRec(tenantId);
  if (!tenant) return;
  const admin = activeAdmin(tenantId) ?? fail('لا يوجد مدير نظام نشط لدى العميل', 'The client has no active administrator');
  openAsSupport(tenant, admin, 'bookkeeping', companyId);
  go('bk');
}

/** Choices on the service page that belong to the client who was open before. */
const FILTERS = ['bkym', 'bkd', 'bkf'];

export function install(): void {
  ACT.add(null, {
    bkopen: (button) => attempt(button, () => openClient(button.dataset['t'] ?? '', button.dataset['c'] ?? '')),
  });
  ACT.wrap('supexit', 'bookkeeping', (earlier) => async (button, event) => {
    // The server computes the figures of the desk: it needs the last changes first.
    await flushNow();
    BKD.at = 0;
    return earlier(button, event);
  });
  enterTenant.wrap('bookkeeping', (earlier) => (...call) => {
    UI.tab['bk'] = 'home';
    for (const filter of FILTERS) delete UI.f[filter];
    earlier(...call);
  });
  supportChip.wrap('bookkeeping', (earlier) => () => {
    if (!bkSvc() || !bkPlanOf(TREC)) return earlier();
    return html`
      <span class="svc">
        ${ico('brief', 15)}
        <span>${L('خدمة الدفاتر · ', 'Bookkeeping · ')}${nm(TREC)}</span>
        <button class="btn sm" data-a="supexit">
          ${STAFF ? L('مكتب الخدمة', 'Service desk') : L('عودة للمنصة', 'Back to platform')}
        </button>
      </span>
    `;
  });
  footRole.wrap(
    'bookkeeping',
    (earlier) => () => (CURU?._svc && roleOf() ? L('محاسب الخدمة · ترقل', 'Service accountant · Tarqel') : earlier()),
  );
}
