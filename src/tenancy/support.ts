import { type Html, html, NONE } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { OWNER, type PlatformOwner, STAFF, SUPPORT, setOWNER, type TenantRecord, TREC, UI, type User } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { closeModal } from '../shell/dialog.ts';
import { render } from '../shell/frame.ts';
import { subBanner } from '../shell/navigation.ts';
import { ACT } from '../shell/registries.ts';
import { enterTenant } from './sign-in.ts';
import { closeBooks, pAudit, save, savePlat, setOwnerSession, setSession, setStaffSession, tenantStore } from './stores.ts';
import { svcWho } from './support-identity.ts';

/** Support mode: one of the operator's people works inside a subscriber's companies. */

/** The user in whose place the operator's people open a subscriber's companies. */
export const activeAdmin = (tenantId: string): User | undefined =>
  tenantStore(tenantId).users.find((user) => user.role === 'admin' && user.active !== false);

/** Returns somebody from a subscriber's books to the console. Without anybody, the session is over. */
function toConsole(person: PlatformOwner | undefined, isAccountant: boolean): void {
  setSession(null);
  closeBooks();
  if (person) (isAccountant ? setStaffSession : setOwnerSession)(person);
  UI.fresh = true;
}

/** Opens a subscriber's books from the console, which stays when they can't be opened. `act` names it in the operator's log. */
export function openAsSupport(tenant: TenantRecord, admin: User, act: string, companyId?: string): void {
  const isAccountant = !OWNER;
  const person = (OWNER ?? STAFF) as PlatformOwner;
  setOWNER(null);
  try {
    enterTenant(tenant, admin, person.id, companyId);
  } catch (error) {
    toConsole(person, isAccountant);
    render();
    throw error;
  }
  closeModal();
  pAudit(act, tenant.code);
  savePlat();
}

/** The status in the top bar, and the way back. */
export const supportChip = operation('supportChip', (): Html => {
  const [text, back] = TREC?.internal
    ? [L('حسابات شركتي', 'My company books'), L('لوحة المنصة', 'Platform console')]
    : [L('وضع الدعم الفني', 'Support mode'), L('عودة للمنصة', 'Back to platform')];
  return html`
    <span class="chip">${text}</span>
    <button class="btn sm" data-a="supexit">${back}</button>
  `;
});

export function install(): void {
  subBanner.wrap('tenancy', () => () => (SUPPORT ? supportChip() : NONE));
  ACT.add(null, {
    supexit() {
      const isAccountant = !!STAFF;
      const code = TREC?.code;
      save();
      toConsole(svcWho(), isAccountant);
      // Log it under the operator's name, not that of the subscriber's user.
      if (code && !isAccountant) pAudit('support-exit', code);
      savePlat();
      render();
    },
  });
}
