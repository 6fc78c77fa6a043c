/*
 * Serves the edition's storage from the CLOUD cache: reads stay in memory, while a write marks its
 * store as dirty and schedules an upload. Books are fetched from the server only after waiting
 * changes have been flushed.
 */
import { CO_ID, type CompanyData } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { booksReplaced } from '../shell/backup.ts';
import type { Edition } from '../tenancy/edition.ts';
import { CKEY } from '../tenancy/storage.ts';
import { CallError, call } from './connection.ts';
import type { Stub } from './contract.ts';
import { cclone } from './hash.rules.ts';
import { hydCompany } from './hydration.ts';
import { flushNow, schedFlush } from './queue.ts';
import { refusals } from './refusals.ts';
import { CLOUD, keyKind, unsaved } from './state.ts';

/** The stores of the session in memory; what is written goes up by itself. */

const isLoaded = (id: string): boolean => {
  // An entry with _stub counts as not loaded, just like a missing one.
  const doc = CLOUD.cache.get(CKEY(id)) as CompanyData | Stub | undefined;
  return !!doc && !('_stub' in doc);
};

export const storage: Edition['storage'] = {
  get: (key) => cclone(CLOUD.cache.get(key) ?? null),
  // Hands out the cached object itself; changing it would alter the store without marking it for
  // upload.
  look: (key) => CLOUD.cache.get(key) ?? null,
  set(key, value) {
    // Books are large: they are written down when they are uploaded, once for all changes until then.
    CLOUD.cache.set(key, keyKind(key) === 'company' ? { ...(value as object) } : cclone(value));
    // With nobody signed in, the value stays in memory only.
    if (!CLOUD.kind) return;
    // A set keeps the first position of a key that is added again, so repeated writes don't move a
    // store back.
    CLOUD.dirty.add(key);
    schedFlush();
  },
  drop(key) {
    const { cache, ver, sent, base, copies, uploads, dirty, failed, forceReplace } = CLOUD;
    for (const known of [cache, ver, sent, base, copies, uploads, dirty, failed, forceReplace]) known.delete(key);
  },
  books({ id }) {
    if (!isLoaded(id))
      fail('لم تُحمّل دفاتر هذه الشركة بعد. حاول مرة أخرى', 'The books of this company are not loaded yet. Try again');
    return cclone(CLOUD.cache.get(CKEY(id))) as CompanyData;
  },
  async fetch(id) {
    const key = CKEY(id);
    await flushNow();
    if (unsaved(key)) return;
    try {
      const { data, version } = await call('GET /api/companies/:id', undefined, id);
      // Checked again, as the user may have changed the books during the request, and the reply
      // would overwrite that.
      if (!unsaved(key)) hydCompany(id, data, version);
    } catch (error) {
      // Without a connection the page goes on with the books that it has.
      if (!(error instanceof CallError && error.offline && isLoaded(id))) throw error;
    }
  },
  allWritten: () => true,
  async stored() {
    // The imported binding is live, so the comparison below notices a refusal during this flush.
    const before = refusals;
    await flushNow();
    return !unsaved() && refusals === before;
  },
};

export const install = (): void => {
  booksReplaced.wrap('cloud', () => () => {
    CLOUD.forceReplace.add(CKEY(CO_ID));
  });
};
