/*
 * Creates, deletes, changes and loads the operator's customers through server calls, and puts the
 * replies into the page's stores. Methods whose reply carries platform news upload the local
 * changes first. Adding and removing put or drop the customer's stores only after the server has
 * answered, so a refused call leaves them in place.
 */
import { oneAtATime } from '../kernel/one-at-a-time.ts';
import { PLAT, type PlatformStore } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import type { Edition } from '../tenancy/edition.ts';
import { defaultRoles, defaultRules, rulesOff } from '../tenancy/roles.rules.ts';
import { CKEY, PK, TKEY } from '../tenancy/storage.ts';
import { nextPlatCode } from '../tenancy/stores.ts';
import { call } from './connection.ts';
import { unsaved } from './state.ts';
import { hydCompany, supportHydrate } from './sync/hydration.ts';
import { changePlatform, platformSince, takePlatformNews } from './sync/platform.ts';
import { flushNow } from './sync/queue.ts';
import { storage } from './sync/storage.ts';
import { hydStore, takeStore } from './sync/stores.ts';

/** The operator's customers on the server. */

/** Uploads the page's changes. Call it before requests whose reply replaces the page's platform store. */
export async function sendFirst(): Promise<void> {
  await flushNow();
  // The flush can end with the platform store still unsaved, so this is checked afterwards. The
  // check looks at that store alone.
  if (unsaved(PK))
    fail(
      'لم تصل آخر تغييراتك إلى الخادم بعد. حاول بعد قليل',
      'Your last changes have not reached the server yet. Try again in a moment',
    );
}

/** Changes to the platform store are uploaded one at a time. */
const inTurn = oneAtATime();

export const subscribers: Edition['subscribers'] = {
  async add(record, admin, company) {
    await sendFirst();
    // The code is drawn from a copy of the counters, which goes to the server with the record. A
    // failed call thus uses up no number in PLAT.
    const seq = { ...(PLAT as PlatformStore).seq };
    const tenant = { ...record, code: nextPlatCode(seq) };
    const subscriber = { tenant, admin, company, roles: defaultRoles(), approvalRules: defaultRules(), seq };
    const reply = await call('POST /api/owner/tenants', subscriber, '', platformSince());
    takePlatformNews(reply.plat, reply.platVersion);
    hydStore(record.id, reply.store, reply.storeVersion);
    // The page already has the document it uploaded, so only the version is taken from the reply.
    for (const { id } of record.companies) hydCompany(id, company, reply.companyVersion);
    return undefined;
  },

  async remove({ id, companies }) {
    await sendFirst();
    const { plat, platVersion } = await call('DELETE /api/owner/tenants/:id', undefined, id, platformSince());
    takePlatformNews(plat, platVersion);
    for (const key of [TKEY(id), ...companies.map((company) => CKEY(company.id))]) storage.drop(key);
  },

  async addBooks(record, company) {
    await sendFirst();
    const books = { tid: record.id, cid: record.companies[0]?.id ?? '' };
    const admin = { linkOwner: true } as const;
    const ownBooks = { tenant: record, admin, company, roles: defaultRoles(), approvalRules: rulesOff(), billing: { books } };
    const reply = await call('POST /api/owner/tenants', ownBooks, '', platformSince());
    takePlatformNews(reply.plat, reply.platVersion);
    hydStore(record.id, reply.store, reply.storeVersion);
    for (const { id } of record.companies) hydCompany(id, company, reply.companyVersion);
  },

  change: (work) =>
    inTurn(async () => {
      // Inside the turn, so that the flush and its check come after the previous change has
      // finished.
      await sendFirst();
      return changePlatform(work, flushNow);
    }),

  fetch: supportHydrate,

  async fetchUsers(id) {
    const { store, version } = await call('GET /api/tenants/:id/store', undefined, id);
    // Checked after the reply, as the user may have edited the store during the request. The
    // fetched copy is then ignored.
    if (!unsaved(TKEY(id))) takeStore(id, store, version);
  },

  activeUsers: ({ users = 0 }) => users,
};
