import { atomic } from '../../kernel/atomic.ts';
import { OWNER, PLAT, type PlatformStore, setPLAT, setTREC, TEN, type TenantStore, TREC } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { render, renderPlatform } from '../../shell/frame.ts';
import { toast } from '../../shell/messages.ts';
import { PK, TKEY } from '../../tenancy/storage.ts';
import { savePlat, tenantRec } from '../../tenancy/stores.ts';
import { CallError, call } from '../connection.ts';
import type { StoreUpload } from '../contract.ts';
import { cclone, cjs } from '../merging/hash.rules.ts';
import { whenFree } from '../notices.ts';
import { CLOUD, keyId, unsaved } from '../state.ts';
import { countLoss, tellRefused } from './lost-work.ts';

/** The platform store and the stores of subscribers. They are small: each upload sends everything that the page may change. */

/** The platform store without the accounts of the operator's people, which are never uploaded. */
const platformUpload = (store: PlatformStore): PlatformStore => ({ ...store, owners: [], staff: [] });

/** The part of a subscriber's store that a page may change. Only the server has passwords and recovery codes. */
const storePayload = ({ roles, approvalRules, users }: TenantStore): StoreUpload => ({
  roles,
  approvalRules,
  users: users.map(({ id, ar, en, email, role, active, companies = [], lastCo = '' }) => ({
    id,
    ar,
    en,
    email,
    role,
    active: active !== false,
    companies,
    lastCo,
  })),
});

/** Replaces the page's platform store with the server's. */
export function takePlatform(store: PlatformStore, version: number): void {
  CLOUD.cache.set(PK, store);
  CLOUD.ver.set(PK, version);
  CLOUD.sent.set(PK, cjs(platformUpload(store)));
  setPLAT(cclone(store));
  if (TREC) setTREC(tenantRec(TREC.id) ?? TREC);
}

/** Puts a subscriber's store from the server into the cache. */
export function hydStore(id: string, store: TenantStore, version = 0): void {
  const key = TKEY(id);
  CLOUD.cache.set(key, store);
  CLOUD.ver.set(key, version);
  CLOUD.sent.set(key, cjs(storePayload(store)));
}

/** Like `hydStore`, and updates the open store. Its lists are changed in place, as the open books share them. */
export function takeStore(id: string, store: TenantStore, version: number): void {
  hydStore(id, store, version);
  if (TEN?.id !== id) return;
  const { roles, approvalRules, users, ...rest } = cclone(store);
  Object.assign(TEN, rest);
  TEN.roles.splice(0, TEN.roles.length, ...roles);
  TEN.approvalRules.splice(0, TEN.approvalRules.length, ...approvalRules);
  for (const user of users) {
    const known = TEN.users.find(({ id: userId }) => userId === user.id);
    if (known) Object.assign(known, user);
    else TEN.users.push(user);
  }
}

/** A change of `changePlatform` that is being uploaded. */
interface Repeatable {
  /** The audit record of the change, as text. When the server's store has it, the change has arrived. */
  logged: string | undefined;
  run: () => void;
}
let repeatable: Repeatable | undefined;

/** See `Edition`. Call it for one change at a time, after the page's other changes to the store were uploaded. */
export async function changePlatform<T>(work: () => T, upload: () => Promise<void>): Promise<T> {
  const { me } = CLOUD;
  let done = (): T => fail('انتهت الجلسة قبل الحفظ', 'The session ended before the change was saved');
  const run = (): void => {
    const last = PLAT?.audit.at(-1);
    const result = atomic(work);
    savePlat();
    const record = PLAT?.audit.at(-1);
    repeatable = { logged: record === last ? undefined : cjs(record), run: repeat };
    done = () => result;
  };
  const repeat = (): void => {
    try {
      run();
    } catch (error) {
      done = () => {
        throw error;
      };
    }
  };
  run();
  try {
    // Offline, the change stays in the queue, and the caller waits until it is uploaded.
    for (await upload(); unsaved(PK) && me === CLOUD.me; await upload()) await new Promise((next) => setTimeout(next, 1000));
  } finally {
    repeatable = undefined;
  }
  return done();
}

/** Repeats the change on the server's newer store, unless it is already there because only the answer was lost. */
function repeatOn({ audit }: PlatformStore, { logged, run }: Repeatable): void {
  if (!logged || !audit.some((record) => cjs(record) === logged)) run();
}

export async function putPlatform(): Promise<void> {
  if (CLOUD.kind !== 'owner') return;
  const { me } = CLOUD;
  const data = platformUpload(CLOUD.cache.get(PK) as PlatformStore);
  const text = cjs(data);
  if (text === CLOUD.sent.get(PK)) return;
  try {
    const { version } = await call('PUT /api/platform', { data, version: CLOUD.ver.get(PK) ?? 0 });
    if (me !== CLOUD.me) return;
    CLOUD.ver.set(PK, version);
    CLOUD.sent.set(PK, text);
  } catch (error) {
    if (!(error instanceof CallError && error.status === 409 && error.data.latest)) throw error;
    if (me !== CLOUD.me) return;
    const latest = error.data.latest as PlatformStore;
    CLOUD.dirty.delete(PK);
    takePlatform(latest, error.data.version ?? 0);
    if (repeatable) {
      repeatOn(latest, repeatable);
      return;
    }
    countLoss();
    toast(
      L(
        'تم تحديث بيانات المنصة من جلسة أخرى. راجع آخر تعديل وأعد تنفيذه إن لزم',
        'Platform data was updated from another session. Review and redo your last change if needed',
      ),
      true,
    );
    if (OWNER) renderPlatform();
  }
}

export async function putStore(key: string): Promise<void> {
  const { me } = CLOUD;
  const payload = storePayload(CLOUD.cache.get(key) as TenantStore);
  if (cjs(payload) === CLOUD.sent.get(key)) return;
  const id = keyId(key);
  try {
    const reply = await call('PUT /api/tenants/:id/store', { ...payload, version: CLOUD.ver.get(key) ?? 0 }, id);
    // Changes made during the upload are based on the old version and are uploaded with it.
    if (me !== CLOUD.me || CLOUD.dirty.has(key)) return;
    takeStore(id, reply.store, reply.version);
    // Other users have changed users or roles as well: show that.
    if (CLOUD.sent.get(key) !== cjs(payload)) whenFree(render);
  } catch (error) {
    if (!(error instanceof CallError && error.data.latest)) throw error;
    if (me !== CLOUD.me) return;
    CLOUD.dirty.delete(key);
    takeStore(id, error.data.latest as TenantStore, error.data.version ?? 0);
    tellRefused(error);
  }
}
