import { call } from '../cloud/connection.ts';
import type { Endpoints, Reply } from '../cloud/contract.ts';
import { whenFree } from '../cloud/notices.ts';
import { CLOUD, SESSION_LOST } from '../cloud/state.ts';
import { pollOnce } from '../cloud/sync/live-updates.ts';
import { nowMs } from '../kernel/clock.ts';
import { type Html, html } from '../kernel/html.ts';
import { OWNER } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { refresh } from '../shell/frame.ts';
import { tell } from '../shell/messages.ts';

/** Lists that the operator's console loads when it draws them. */

const LISTS = {
  leads: 'GET /api/owner/leads',
  jobs: 'GET /api/owner/jobs',
  errs: 'GET /api/owner/errors',
  notices: 'GET /api/owner/notices',
} as const satisfies Record<string, keyof Endpoints>;
type List = keyof typeof LISTS;

export const loading = (): Html => html`<div class="empty" role="status">${L('جارٍ التحميل…', 'Loading…')}</div>`;

const underWay = new Set<List>();
const loadedAt = new Map<List, number>();
const REFRESH_MS = 20_000;

const isStale = (list: List): boolean => nowMs() - (loadedAt.get(list) ?? 0) > REFRESH_MS;

async function load(list: List, failed: (error: unknown) => void = () => {}): Promise<void> {
  if (underWay.has(list)) return;
  underWay.add(list);
  const { me } = CLOUD;
  try {
    const rows = await call(LISTS[list]);
    // Somebody else may have signed in meanwhile.
    if (CLOUD.me !== me) return;
    loadedAt.set(list, nowMs());
    if (JSON.stringify(rows) === JSON.stringify(CLOUD[list])) return;
    Object.assign(CLOUD, { [list]: rows });
    // Tabs that aren't open count their rows, too.
    if (OWNER) whenFree(refresh);
  } catch (error) {
    failed(error);
  } finally {
    underWay.delete(list);
  }
}

/** The rows of a list, if they are there. Missing and old ones are requested, and the console is drawn again when they come. */
export function rowsOf<L extends List>(list: L, failed = tell): Reply<(typeof LISTS)[L]> | null {
  if (!CLOUD[list]) void load(list, failed);
  else if (isStale(list)) void load(list);
  return CLOUD[list] as Reply<(typeof LISTS)[L]> | null;
}

/** "Refresh": the next drawing loads the list again. */
export const reload = (list: List) => (): void => {
  CLOUD[list] = null;
  refresh();
};

export const refreshButton = (action: string): Html =>
  html`<button class="btn sm" data-a="${action}">${L('تحديث', 'Refresh')}</button>`;

/** Keeps the lists up to date that the console has loaded. */
export function install(): void {
  pollOnce.wrap('console lists', (earlier) => async () => {
    await earlier();
    if (!OWNER || SESSION_LOST || document.hidden) return;
    for (const list of Object.keys(LISTS) as List[]) if (CLOUD[list] && isStale(list)) void load(list);
  });
}
