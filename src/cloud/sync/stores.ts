import { TEN, type TenantStore } from '../../kernel/state.ts';
import { render } from '../../shell/frame.ts';
import { keyId, TKEY } from '../../tenancy/storage.ts';
import { CallError, call } from '../connection.ts';
import type { StoreUpload } from '../contract.ts';
import { cclone, cjs } from '../merging/hash.rules.ts';
import { whenFree } from '../notices.ts';
import { CLOUD } from '../state.ts';
import { tellRefused } from './lost-work.ts';

/** The stores of subscribers. They are small: each upload sends everything that the page may change. */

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
