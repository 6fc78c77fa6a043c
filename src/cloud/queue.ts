import { optional } from '../kernel/operation.ts';
import { errMsg, L } from '../kernel/texts.ts';
import { toast } from '../shell/messages.ts';
import { putCompany } from './company-uploads.ts';
import { CallError } from './connection.ts';
import { syncChip } from './indicator.ts';
import { CLOUD, keyKind, unsaved } from './state.ts';
import { putPlatform, putStore } from './stores.ts';

/** What the page has changed, on its way to the server: store after store, none forgotten. */

/** What happens when the server knows no session any more. */
export const sessionLost = optional<[error: CallError], void>('sessionLost');

const UPLOADS = { plat: putPlatform, store: putStore, company: putCompany, other: async () => {} };

/** Uploads what has changed, after a while: every further change begins it anew. */
export function schedFlush(ms = 500): void {
  clearTimeout(CLOUD.timer);
  CLOUD.timer = setTimeout(flush, ms);
  syncChip();
}

/** One upload pass. Tells whether another one may get further. */
export async function flush(): Promise<boolean> {
  if (CLOUD.busy || !CLOUD.kind) return false;
  const { dirty, failed } = CLOUD;
  for (const key of failed) dirty.add(key);
  failed.clear();
  CLOUD.busy = true;
  syncChip();
  let goesOn = true;
  for (const key of dirty) {
    dirty.delete(key);
    CLOUD.going = key;
    goesOn = await UPLOADS[keyKind(key)](key).then(
      () => true,
      // Of a session that is over nothing more is said.
      (error) => dirty === CLOUD.dirty && notUploaded(key, error),
    );
    if (!goesOn || dirty !== CLOUD.dirty) break;
  }
  const same = dirty === CLOUD.dirty;
  CLOUD.busy = false;
  if (same) CLOUD.going = null;
  if (!unsaved()) Object.assign(CLOUD, { offline: false, err: null });
  syncChip();
  if (CLOUD.dirty.size && (goesOn || !same)) schedFlush(300);
  return goesOn;
}

/** Keeps in mind what has not gone up. Tells whether other uploads may succeed. */
function notUploaded(key: string, error: unknown): boolean {
  if (error instanceof CallError && (error.offline || error.status === 401)) {
    CLOUD.dirty.add(key);
    CLOUD.offline = error.offline;
    if (error.offline) schedFlush(5000);
    else sessionLost(error);
    return false;
  }
  // The gate that opens asks for what is missing.
  if (error instanceof CallError && error.data.code === 'mfa_required') {
    CLOUD.dirty.add(key);
    return false;
  }
  console.error(error);
  CLOUD.failed.add(key);
  const reason = errMsg(error);
  // Said once: the indicator goes on saying it.
  if (CLOUD.err !== reason) toast(L('تعذر الحفظ: ', 'Could not save: ') + reason, true);
  CLOUD.err = reason;
  return true;
}

/** Uploads what has changed without a wait. It never fails: what could not go up is still there afterwards. */
export async function flushNow(): Promise<void> {
  clearTimeout(CLOUD.timer);
  for (let step = 0; step < 20 && unsaved(); step++) {
    if (CLOUD.busy) await new Promise((done) => setTimeout(done, 150));
    else if (!(await flush())) return;
    if (CLOUD.offline || CLOUD.err) return;
  }
}

/** Once, when the page starts: nobody leaves with work that has not gone up unasked. */
export function watchLeaving(): void {
  addEventListener('beforeunload', (event) => {
    if (unsaved()) event.preventDefault();
  });
  addEventListener('online', () => {
    CLOUD.offline = false;
    schedFlush(0);
  });
}
