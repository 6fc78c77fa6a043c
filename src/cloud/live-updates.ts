import { OUTDATED } from '../kernel/atomic.ts';
import { operation } from '../kernel/operation.ts';
import { CO_ID, CURU, OWNER, TEN } from '../kernel/state.ts';
import { closeModal } from '../shell/dialog.ts';
import { render } from '../shell/frame.ts';
import { api } from '../tenancy/server-calls.ts';
import { CKEY, PK, TKEY } from '../tenancy/storage.ts';
import { takeNews } from './company-uploads.ts';
import { CallError, call } from './connection.ts';
import type { Reply } from './contract.ts';
import { syncChip } from './indicator.ts';
import { flush, sessionLost } from './queue.ts';
import { CLOUD, SESSION_LOST, unsaved } from './state.ts';
import { takePlatform, takeStore } from './stores.ts';

/** What others do, brought to this page: it asks for the versions of what is open every few seconds. */

const EVERY_MS = 15_000;

const dialogOpen = (): boolean => !!document.getElementById('ov');

async function askVersions(): Promise<Reply<'GET /api/versions'> | undefined> {
  try {
    const versions = await call('GET /api/versions');
    CLOUD.offline = false;
    return versions;
  } catch (error) {
    if (!(error instanceof CallError && CLOUD.kind)) return undefined;
    if (error.status === 401) sessionLost(error);
    CLOUD.offline = error.offline;
    return undefined;
  } finally {
    syncChip();
  }
}

/** Whether the server holds another version of a store than the page, which has changed nothing in it. */
const isNews = (key: string, version: number | undefined): boolean =>
  version !== undefined && version !== CLOUD.ver.get(key) && !unsaved(key);

/** Notes the version that the page has, and tells later whether its own work has gone on since. */
function watch(key: string): () => boolean {
  const version = CLOUD.ver.get(key);
  return () => unsaved(key) || version !== CLOUD.ver.get(key);
}

async function pollPlatform(): Promise<void> {
  const wentOn = watch(PK);
  const { data, version } = await call('GET /api/platform');
  if (wentOn()) return;
  if (OWNER && dialogOpen()) {
    // The dialog shows what the console has now. Until that can change, the new version is not taken.
    CLOUD.stale = true;
    return;
  }
  takePlatform(data, version);
}

async function pollStore(id: string): Promise<void> {
  const wentOn = watch(TKEY(id));
  const { store, version } = await call('GET /api/tenants/:id/store', undefined, id);
  if (!wentOn()) takeStore(id, store, version);
}

async function pollCompany(id: string): Promise<void> {
  if (dialogOpen()) {
    CLOUD.stale = true;
    return;
  }
  const wentOn = watch(CKEY(id));
  await takeNews(CKEY(id), (await api('GET', `/api/companies/${id}`, undefined, { blob: true })) as Blob, wentOn);
}

async function takeNewVersions(): Promise<void> {
  const versions = await askVersions();
  if (!versions) return;
  try {
    const { plat, stores, companies } = versions;
    // The console counts the users of all subscribers.
    const tenants = Object.keys(stores).filter((id) => (OWNER || id === TEN?.id) && isNews(TKEY(id), stores[id]));
    const shown = isNews(PK, plat) || tenants.length > 0;
    if (isNews(PK, plat)) await pollPlatform();
    for (const id of tenants) await pollStore(id);
    if (shown && (CURU || OWNER)) {
      if (dialogOpen()) CLOUD.stale = true;
      else render();
    }
    if (CO_ID && isNews(CKEY(CO_ID), companies[CO_ID])) await pollCompany(CO_ID);
  } catch (error) {
    console.error(error);
  }
}

/** On a slow network a look takes longer than the pause after it: several at once would only hold each other up. */
let looking = false;

/** One look at what others have done. Never fails. */
export const pollOnce = operation('pollOnce', async (): Promise<void> => {
  if (!CLOUD.kind || CLOUD.busy || SESSION_LOST) return;
  // The own work goes first, also from a page that nobody sees any more; what could not go up tries again.
  if (unsaved()) {
    await flush();
    return;
  }
  if (document.hidden || looking) return;
  looking = true;
  await takeNewVersions().finally(() => {
    looking = false;
  });
});

/** Looks every few seconds, and as soon as the page is seen again or left. Once, when the page starts. */
export function startPolling(): void {
  setInterval(() => pollOnce(), EVERY_MS);
  document.addEventListener('visibilitychange', () => pollOnce());
}

export function install(): void {
  closeModal.wrap('cloud', (earlier) => () => {
    earlier();
    OUTDATED.clear();
    if (!CLOUD.stale) return;
    CLOUD.stale = false;
    setTimeout(() => {
      // Another dialog may have taken its place.
      if (dialogOpen()) CLOUD.stale = true;
      else {
        render();
        pollOnce();
      }
    }, 50);
  });
}
