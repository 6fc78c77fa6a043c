import { optional } from '../../kernel/operation.ts';
import { errMsg, L } from '../../kernel/texts.ts';
import { toast } from '../../shell/messages.ts';
import { keyKind } from '../../tenancy/storage.ts';
import { CallError } from '../connection.ts';
import { syncChip } from '../indicator.ts';
import { CLOUD, hasUnsent, unsaved } from '../state.ts';
import { putCompany } from './company-sync.ts';
import { putPlatform } from './platform.ts';
import { putStore } from './stores.ts';

/** The upload queue: uploads stores with local changes one after the other, and keeps those that failed. */

/** Called when the server answers that the session has ended. */
export const sessionLost = optional<[error: CallError], void>('sessionLost');

const UPLOADS = { plat: putPlatform, store: putStore, company: putCompany };

/** Schedules an upload pass. Each further change restarts the wait. */
export function schedFlush(ms = 500): void {
  clearTimeout(CLOUD.timer);
  CLOUD.timer = setTimeout(flush, ms);
  syncChip();
}

/** Uploads all stores with changes, including those whose upload failed before. Returns false when a retry would fail as well. */
export async function flush(): Promise<boolean> {
  if (CLOUD.busy || !CLOUD.kind) return false;
  const { dirty, failed } = CLOUD;
  for (const key of failed) dirty.add(key);
  failed.clear();
  CLOUD.busy = true;
  syncChip();
  // A sign-out starts a new queue: the results of these uploads are then ignored.
  const isOver = (): boolean => dirty !== CLOUD.dirty;
  let reachable = true;
  for (const key of dirty) {
    dirty.delete(key);
    CLOUD.going = key;
    try {
      await UPLOADS[keyKind(key)](key);
    } catch (error) {
      reachable = isOver() || keepFailed(key, error);
    }
    if (!reachable || isOver()) break;
  }
  CLOUD.busy = false;
  if (!isOver()) CLOUD.going = null;
  if (!unsaved()) Object.assign(CLOUD, { offline: false, err: null });
  syncChip();
  if (CLOUD.dirty.size && (reachable || isOver())) schedFlush(300);
  return reachable;
}

/** Keeps a store whose upload failed for a later pass. Returns whether uploads of other stores can still succeed. */
function keepFailed(key: string, error: unknown): boolean {
  if (error instanceof CallError && (error.offline || error.status === 401 || error.gated)) {
    CLOUD.dirty.add(key);
    CLOUD.offline = error.offline;
    if (error.offline) schedFlush(5000);
    else CLOUD.err = errMsg(error);
    if (error.status === 401) sessionLost(error);
    return false;
  }
  console.error(error);
  CLOUD.failed.add(key);
  // A fault of the server, such as a full disk, may be mended while nobody changes anything here.
  if (error instanceof CallError && (error.status ?? 0) >= 500) schedFlush(60_000);
  const reason = errMsg(error);
  // Only a new reason is shown as a message; the indicator keeps showing that something is not saved.
  if (CLOUD.err !== reason) toast(L('تعذر الحفظ: ', 'Could not save: ') + reason, true);
  CLOUD.err = reason;
  return true;
}

/** Uploads all changes now. Never fails: what can't be uploaded stays in the queue. */
export async function flushNow(): Promise<void> {
  clearTimeout(CLOUD.timer);
  for (let step = 0; step < 20 && unsaved(); step++) {
    if (CLOUD.busy) await new Promise((done) => setTimeout(done, 150));
    else if (!(await flush())) return;
    if (CLOUD.offline || CLOUD.err) return;
  }
}

/** Called once, when the page starts: the browser asks before it leaves a page with unsaved changes. */
export function watchLeaving(): void {
  addEventListener('beforeunload', (event) => {
    if (hasUnsent()) event.preventDefault();
  });
  addEventListener('online', () => {
    CLOUD.offline = false;
    schedFlush(0);
  });
}
