import { call } from '../cloud/connection.ts';
import type { Endpoints, Reply } from '../cloud/contract.ts';
import { CLOUD } from '../cloud/state.ts';
import { type Html, html } from '../kernel/html.ts';
import { OWNER, UI } from '../kernel/state.ts';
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

async function load(list: List, tab: string, failed: (error: unknown) => void): Promise<void> {
  if (underWay.has(list)) return;
  underWay.add(list);
  const { me } = CLOUD;
  try {
    const rows = await call(LISTS[list]);
    // Somebody else may have signed in meanwhile.
    if (CLOUD.me !== me) return;
    Object.assign(CLOUD, { [list]: rows });
    if (OWNER && UI.pt === tab) refresh();
  } catch (error) {
    failed(error);
  } finally {
    underWay.delete(list);
  }
}

/** The rows of a list, if they are there; else they are requested, and the tab is drawn again when they come. */
export function rowsOf<L extends List>(list: L, tab: string, failed = tell): Reply<(typeof LISTS)[L]> | null {
  if (!CLOUD[list]) void load(list, tab, failed);
  return CLOUD[list] as Reply<(typeof LISTS)[L]> | null;
}

/** "Refresh": the next drawing loads the list again. */
export const reload = (list: List) => (): void => {
  CLOUD[list] = null;
  refresh();
};

export const refreshButton = (action: string): Html =>
  html`<button class="btn sm" data-a="${action}">${L('تحديث', 'Refresh')}</button>`;
