import { atomic, keep, onKeep } from '../../kernel/atomic.ts';
import { OWNER, PLAT, type PlatformStore, setPLAT, setTREC, type TenantRecord, TREC } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { byId } from '../../ledger/lookups.ts';
import { renderPlatform } from '../../shell/frame.ts';
import { toast } from '../../shell/messages.ts';
import type { CallOptions } from '../../tenancy/server-calls.ts';
import { PK } from '../../tenancy/storage.ts';
import { savePlat, tenantRec } from '../../tenancy/stores.ts';
import { CallError, call } from '../connection.ts';
import { cjs } from '../merging/hash.rules.ts';
import { merge3 } from '../merging/merge.rules.ts';
import { CLOUD, unsaved } from '../state.ts';
import { countLoss } from './lost-work.ts';

/**
 * The platform store of operators. Its lists grow with every invoice to a subscriber, so an upload holds only the records
 * that the server doesn't have, and answers only those that the page doesn't have.
 */

/** The records that the server has as they are. `keep` takes a record out before it changes. */
let stored = new WeakSet<object>();
/** Changed records, each with a copy of what the server has. */
let changed = new Map<object, object>();

/** Called once, when the page starts. */
export const watchPlatform = (): void =>
  onKeep((target) => {
    if (stored.delete(target)) changed.set(target, { ...target });
  });

/** The store with other lists of records. Accounts of the operator's people are never uploaded. */
const withLists = (store: PlatformStore, choose: <T extends object>(list: readonly T[]) => T[]): PlatformStore => {
  const { tenants, audit, billing } = store;
  const { invoices = [], payments = [] } = billing ?? {};
  return {
    ...store,
    owners: [],
    staff: [],
    tenants: choose(tenants),
    audit: choose(audit),
    ...(billing && { billing: { ...billing, invoices: choose(invoices), payments: choose(payments) } }),
  };
};

const isStored = (record: object): boolean => stored.has(record);

/** What the server has of a record; nothing of a new one. */
const serversOwn = <T extends object>(record: T): T[] =>
  isStored(record) ? [record] : [changed.get(record) as T].filter(Boolean);

/** Adds newer records to a list, or puts them in the place of earlier ones. */
const renewed = <T extends { id: string }>(list: readonly T[], newer: readonly T[]): T[] =>
  newer.length ? [...new Map([...list, ...newer].map((record) => [record.id, record])).values()] : [...list];

/** Replaces the page's platform store with the server's. */
export function takePlatform(store: PlatformStore, version: number): void {
  CLOUD.cache.set(PK, store);
  CLOUD.ver.set(PK, version);
  CLOUD.sent.set(PK, cjs(withLists(store, () => [])));
  stored = new WeakSet();
  changed = new Map();
  withLists(store, (list) => {
    for (const record of list) stored.add(record);
    return [];
  });
  setPLAT(store);
  if (TREC) setTREC(tenantRec(TREC.id) ?? TREC);
}

/** For requests whose answer has the platform store: it leaves out invoices and receipts that the page has already. */
export const platformSince = (): CallOptions => ({ since: CLOUD.ver.get(PK) ?? 0 });

/** Takes the platform store of such an answer. Local changes are dropped. */
export function takePlatformNews(store: PlatformStore, version: number): void {
  const { billing } = store;
  const known = PLAT?.billing && withLists(PLAT, (list) => list.flatMap(serversOwn)).billing;
  const lists = billing &&
    known && {
      invoices: renewed(known.invoices, billing.invoices),
      payments: renewed(known.payments, billing.payments),
    };
  takePlatform(lists ? { ...store, billing: { ...billing, ...lists } } : store, version);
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

/**
 * Repeats the uploaded changes on the server's newer store, field by field. `before` has the same records as they were.
 * Returns whether all changed subscribers are still there.
 */
function repeatFields(before: PlatformStore, { tenants, audit, billing: _, ...settings }: PlatformStore): boolean {
  const store = keep(PLAT as PlatformStore);
  const { tenants: _tenants, audit: _audit, billing: _billing, ...earlier } = before;
  const latest = Object.fromEntries(Object.keys(settings).map((name) => [name, store[name as keyof PlatformStore]]));
  const { owners: _owners, staff: _staff, ...merged } = merge3<Partial<PlatformStore>>(earlier, latest, settings).out;
  Object.assign(store, merged);
  keep(store.audit).push(...audit);
  const present = tenants.filter(({ id }) => tenantRec(id));
  for (const tenant of present) {
    const record = keep(tenantRec(tenant.id) as TenantRecord);
    const { out } = merge3(byId(before.tenants, tenant.id), record, tenant);
    for (const name of Object.keys(record)) if (!(name in out)) Reflect.deleteProperty(record, name);
    Object.assign(record, out);
  }
  savePlat();
  return present.length === tenants.length;
}

/** Marks records as uploaded. The result takes that back, after a failure. */
function markStored(records: readonly object[]): () => void {
  const earlier = new Map(records.map((record) => [record, changed.get(record)]));
  for (const record of records) {
    stored.add(record);
    changed.delete(record);
  }
  return () => {
    for (const [record, before] of earlier) {
      stored.delete(record);
      if (before) changed.set(record, before);
      else changed.delete(record);
    }
  };
}

export async function putPlatform(): Promise<void> {
  if (CLOUD.kind !== 'owner') return;
  const { me } = CLOUD;
  const store = CLOUD.cache.get(PK) as PlatformStore;
  const records: object[] = [];
  const data = withLists(store, (list) => {
    const own = list.filter((record) => !isStored(record));
    records.push(...own);
    return own;
  });
  const rest = cjs(withLists(store, () => []));
  if (!records.length && rest === CLOUD.sent.get(PK)) return;
  const takeBack = markStored(records);
  try {
    const { version } = await call('PUT /api/platform', { data, version: CLOUD.ver.get(PK) ?? 0, partial: true });
    if (me !== CLOUD.me) return;
    CLOUD.ver.set(PK, version);
    CLOUD.sent.set(PK, rest);
  } catch (error) {
    if (me !== CLOUD.me) return;
    takeBack();
    if (!(error instanceof CallError && error.status === 409 && error.data.latest)) throw error;
    const latest = error.data.latest as PlatformStore;
    const before: PlatformStore = {
      ...JSON.parse(CLOUD.sent.get(PK) ?? '{}'),
      tenants: data.tenants.flatMap((tenant) => changed.get(tenant) ?? []),
    };
    CLOUD.dirty.delete(PK);
    takePlatformNews(latest, error.data.version ?? 0);
    if (repeatable) {
      repeatOn(latest, repeatable);
      return;
    }
    if (repeatFields(before, data)) return;
    countLoss();
    toast(
      L(
        'لم يُحفظ آخر تعديل: حذف مشغل آخر هذا المشترك',
        'Your last change was not saved: another operator has deleted this subscriber',
      ),
      true,
    );
    if (OWNER) renderPlatform();
  }
}
