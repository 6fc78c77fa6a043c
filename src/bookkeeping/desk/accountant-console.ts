/*
 * Draws the desk that an accountant sees while no client is open, and keeps it current. Both hang
 * on wrapped functions: renderDesk draws the tabs, and pollOnce either refreshes the desk or, with
 * books open, runs the usual poll and then checks whether the client is still this accountant's.
 * Books of clients given to somebody else are dropped from storage, judged by the list of
 * subscribers in PLAT.
 */
import { CallError, call } from '../../cloud/connection.ts';
import { dialogOpen } from '../../cloud/notices.ts';
import { CLOUD, SESSION_LOST, unsaved } from '../../cloud/state.ts';
import { pollOnce } from '../../cloud/sync/live-updates.ts';
import { takePlatform } from '../../cloud/sync/platform.ts';
import { flush, sessionLost } from '../../cloud/sync/queue.ts';
import { type Html, html } from '../../kernel/html.ts';
import { CURU, OWNER, PLAT, type PlatformOwner, STAFF, TREC, UI } from '../../kernel/state.ts';
import { isolated, L, nm } from '../../kernel/texts.ts';
import { fact } from '../../shell/cells.ts';
import { closeModal } from '../../shell/dialog.ts';
import { render, renderDesk } from '../../shell/frame.ts';
import { toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { type ConsoleTab, drawConsole } from '../../tenancy/console.ts';
import { EDITION } from '../../tenancy/edition.ts';
import type {} from '../../tenancy/records.ts';
import { CKEY, keyKind, TKEY } from '../../tenancy/storage.ts';
import { setStaffSession, tenantRec } from '../../tenancy/stores.ts';
import { bkDeskLoad, isStale } from './desk-figures.ts';
import { deskBody } from './desk-screen.ts';

/** The page of an accountant who has no client open. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The tab of the accountants' console. */
    dt?: string;
  }
}

function ownAccount(): Html {
  const me = STAFF as PlatformOwner;
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('حسابي', 'My account')}</h2>
        <span class="sp"></span>
        <button class="btn sm" data-a="mypw">${L('تغيير كلمة المرور', 'Change password')}</button>
      </header>
      <dl class="facts">
        ${fact(L('الاسم', 'Name'), nm(me))}
        ${fact(L('اسم المستخدم', 'Username'), html`<span class="num">${me.username}</span>`)}
        ${fact(L('البريد', 'Email'), html`<span class="num">${me.email}</span>`)}
      </dl>
    </section>
  `;
}

const TABS: readonly ConsoleTab[] = [
  { id: 'clients', label: () => L('عملائي', 'My clients'), body: deskBody },
  { id: 'me', label: () => L('حسابي', 'My account'), body: ownAccount },
];

function drawDesk(): void {
  const me = STAFF as PlatformOwner;
  drawConsole({
    title: L('مكتب خدمة الدفاتر', 'Bookkeeping service desk'),
    tabs: TABS,
    current: UI.dt ?? '',
    action: 'dtab',
    who: nm(me),
  });
}

/** Forgets the books of clients who have been given to somebody else. Tells whether that loses changes. */
function forgetFormerClients(): boolean {
  // The keys that may stay: one for each subscriber in the list and one for each of its companies.
  const served = new Set(
    PLAT?.tenants.flatMap(({ id, companies }) => [TKEY(id), ...companies.map((company) => CKEY(company.id))]),
  );
  const former = [...CLOUD.cache.keys()].filter((key) => ['store', 'company'].includes(keyKind(key)) && !served.has(key));
  // Has to be asked before the keys are dropped.
  const isLoss = former.some(unsaved);
  for (const key of former) EDITION.storage.drop(key);
  return isLoss;
}

/** Closes the open books when the client has been given to somebody else. */
function leaveFormerClient(): void {
  if (!STAFF || !TREC || tenantRec(TREC.id)) return;
  // The name and the loss are settled while the client's session is still open; setStaffSession
  // then ends it.
  const name = isolated(nm(TREC));
  const lost = forgetFormerClients() ? L('. لم تُحفظ آخر تغييراتك', '. Your last changes were not saved') : '';
  closeModal();
  setStaffSession(STAFF);
  UI.fresh = true;
  render();
  toast(L(`لم تعد مسؤولاً عن دفاتر ${name}`, `You no longer keep the books of ${name}`) + lost, true);
}

/** Brings the list of clients and their figures up to date. */
async function pollDesk(): Promise<void> {
  // An open dialog is left undisturbed, and figures that are still fresh are not fetched again.
  if (SESSION_LOST || document.hidden || dialogOpen() || !isStale()) return;
  // The server computes the figures, so pending changes go out before the list and the figures are
  // fetched.
  if (unsaved()) await flush();
  try {
    const { data, version } = await call('GET /api/platform');
    takePlatform(data, version);
    forgetFormerClients();
  } catch (error) {
    // Only a lost sign-in ends the poll here; after another error the figures are still loaded.
    if (error instanceof CallError && error.status === 401) {
      sessionLost(error);
      return;
    }
  }
  await bkDeskLoad();
}

export function install(): void {
  renderDesk.wrap('bookkeeping', () => drawDesk);
  ACT.add(null, {
    dtab(button) {
      UI.dt = button.dataset['v'] ?? '';
      render();
    },
  });
  pollOnce.wrap('bookkeeping', (earlier) => async () => {
    // Without a client open, the desk poll takes the place of the earlier one.
    if (STAFF && !CURU) return pollDesk();
    if (OWNER && UI.pt === 'bkdesk' && isStale()) void bkDeskLoad();
    await earlier();
    // Comes after the earlier poll, so that it judges by the list of clients which that poll may
    // have brought.
    leaveFormerClient();
  });
}
