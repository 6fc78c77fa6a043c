import { OUTDATED } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { CO_ID, CURU, OWNER, TEN } from '../../kernel/state.ts';
import { closeModal } from '../../shell/dialog.ts';
import { render } from '../../shell/frame.ts';
import { CKEY, PK, TKEY } from '../../tenancy/storage.ts';
import { CallError, call } from '../connection.ts';
import type { Reply } from '../contract.ts';
import { syncChip } from '../indicator.ts';
import { dialogOpen, whenFree } from '../notices.ts';
import { CLOUD, SESSION_LOST, unsaved } from '../state.ts';
import { takeNews } from './company-sync.ts';
import { platformSince, takePlatformNews } from './platform.ts';
import { flush, sessionLost } from './queue.ts';
import { takeStore } from './stores.ts';

/** Polling: asks the server every few seconds for the versions of the page's stores and fetches the newer ones. */

const EVERY_MS = 15_000;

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

/** Whether the server has another version of a store, and the page has no unsaved changes to it. */
const isNews = (key: string, version: number | undefined): boolean =>
  version !== undefined && version !== CLOUD.ver.get(key) && !unsaved(key);

async function pollPlatform(): Promise<void> {
  const known = CLOUD.ver.get(PK);
  const { data, version } = await call('GET /api/platform', undefined, '', platformSince());
  if (unsaved(PK) || known !== CLOUD.ver.get(PK)) return;
  // An open dialog of the console uses the data that it was opened with: poll again when it is closed.
  if (OWNER && dialogOpen()) whenFree(pollOnce);
  else takePlatformNews(data, version);
}

async function pollStore(id: string): Promise<void> {
  // An open dialog may show a user or role. The server merges its changes with those of others by the version known here.
  if (dialogOpen()) {
    whenFree(pollOnce);
    return;
  }
  const known = CLOUD.ver.get(TKEY(id));
  const { store, version } = await call('GET /api/tenants/:id/store', undefined, id);
  if (!unsaved(TKEY(id)) && known === CLOUD.ver.get(TKEY(id))) takeStore(id, store, version);
}

async function fetchNewVersions(): Promise<void> {
  const versions = await askVersions();
  if (!versions) return;
  try {
    const { plat, stores, companies } = versions;
    const tenant = TEN && isNews(TKEY(TEN.id), stores[TEN.id]) ? TEN.id : '';
    const isShown = isNews(PK, plat) || !!tenant;
    if (isNews(PK, plat)) await pollPlatform();
    if (tenant) await pollStore(tenant);
    if (isShown && (CURU || OWNER)) whenFree(render);
    if (!CO_ID || !isNews(CKEY(CO_ID), companies[CO_ID])) return;
    if (dialogOpen()) whenFree(pollOnce);
    else await takeNews(CKEY(CO_ID));
  } catch (error) {
    console.error(error);
  }
}

/** On a slow network, a poll can take longer than the interval. Only one runs at a time. */
let polling = false;

/** One poll. Never fails. */
export const pollOnce = operation('pollOnce', async (): Promise<void> => {
  // After a lost session, uploading what is unsaved asks for the password again.
  if (!CLOUD.kind || CLOUD.busy || (SESSION_LOST && (!unsaved() || dialogOpen()))) return;
  // Upload local changes first, also from a hidden page. If one store can't be saved, the others still get their news.
  if (unsaved() && !(await flush())) return;
  if (document.hidden || polling) return;
  polling = true;
  await fetchNewVersions().finally(() => {
    polling = false;
  });
});

/** Called once, when the page starts. Polls also when the page is shown again or left. */
export function startPolling(): void {
  setInterval(() => pollOnce(), EVERY_MS);
  document.addEventListener('visibilitychange', () => pollOnce());
}

export function install(): void {
  closeModal.wrap('live updates', (earlier) => () => {
    earlier();
    OUTDATED.clear();
  });
}
