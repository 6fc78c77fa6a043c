/*
 * Serves the session's stores from the in-memory cache, with uploads following later through the
 * queue. A write replaces the cached value and marks its key as dirty; `fetch` and `stored` push
 * the queue out before they go on. Company keys also have a sync object, which takes a snapshot
 * after a save.
 */
import type { CompanyData } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { inSlices } from '../../shell/slices.ts';
import type { Edition } from '../../tenancy/edition.ts';
import { CKEY, keyKind, PK } from '../../tenancy/storage.ts';
import { CallError } from '../connection.ts';
import type { Stub } from '../contract.ts';
import { cclone } from '../merging/hash.rules.ts';
import { CLOUD, unsaved } from '../state.ts';
import { syncOf, takeNews } from './company-sync.ts';
import { loadCompany } from './hydration.ts';
import { losses } from './lost-work.ts';
import { flushNow, schedFlush } from './queue.ts';

/** The stores of the session, kept in memory. Every write schedules an upload. */

const isLoaded = (key: string): boolean => {
  const doc = CLOUD.cache.get(key) as CompanyData | Stub | undefined;
  return !!doc && !('_stub' in doc);
};

export const storage: Edition['storage'] = {
  get: (key) => cclone(CLOUD.cache.get(key) ?? null),
  // Hands out the cached object itself, so a change to it would alter the cache without queueing
  // an upload.
  look: (key) => CLOUD.cache.get(key) ?? null,
  set(key, value) {
    if (keyKind(key) === 'company') {
      const sync = syncOf(key);
      CLOUD.cache.set(key, { ...(value as object) });
      // One snapshot per save, taken after the screen is drawn.
      setTimeout(() => {
        // The company may have been dropped or opened anew before the timer runs; its old sync
        // object is then left alone.
        if (CLOUD.open.get(key) === sync) void inSlices(sync.snapshot());
      });
    } else if (key === PK) CLOUD.cache.set(key, value);
    else CLOUD.cache.set(key, cclone(value));
    if (!CLOUD.kind) return;
    CLOUD.dirty.add(key);
    schedFlush();
  },
  drop(key) {
    const { cache, ver, sent, open, dirty, failed } = CLOUD;
    for (const known of [cache, ver, sent, open, dirty, failed]) known.delete(key);
  },
  books({ id }) {
    const key = CKEY(id);
    if (!isLoaded(key))
      fail('لم تُحمّل دفاتر هذه الشركة بعد. حاول مرة أخرى', 'The books of this company are not loaded yet. Try again');
    syncOf(key);
    return { ...(CLOUD.cache.get(key) as CompanyData) };
  },
  async fetch(id) {
    const key = CKEY(id);
    await flushNow();
    // What could not be uploaded exists only here, so the loaded books stay instead of being
    // replaced.
    if (unsaved(key)) return;
    try {
      if (CLOUD.open.has(key)) {
        await takeNews(key);
        return;
      }
      await loadCompany(id);
    } catch (error) {
      // Offline, continue with the books that are loaded.
      if (!(error instanceof CallError && error.offline && isLoaded(key))) throw error;
    }
  },
  allWritten: () => true,
  async stored() {
    // `losses` is a live import: comparing it afterwards reveals losses counted during the
    // uploads, which an empty queue would hide.
    const before = losses;
    // Thousands of documents take longer than `flushNow` waits.
    do await flushNow();
    while (unsaved() && CLOUD.busy);
    return !unsaved() && losses === before;
  },
};
