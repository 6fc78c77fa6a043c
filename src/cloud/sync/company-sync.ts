import { OUTDATED, onKeep } from '../../kernel/atomic.ts';
import { oneAtATime } from '../../kernel/one-at-a-time.ts';
import { CO_ID, type CompanyData, S, TEN, TREC } from '../../kernel/state.ts';
import { closeModal } from '../../shell/dialog.ts';
import { render } from '../../shell/frame.ts';
import { inSlices, pause } from '../../shell/slices.ts';
import { api } from '../../tenancy/server-calls.ts';
import { keyId } from '../../tenancy/storage.ts';
import { attach } from '../../tenancy/stores.ts';
import { CallError, ofServer } from '../connection.ts';
import type { CompanyReply, Stub } from '../contract.ts';
import {
  type CompanySync,
  createCompanySync,
  type Prepared,
  preparing,
  type VersionedAnswer,
} from '../merging/company-sync.rules.ts';
import { cjs } from '../merging/hash.rules.ts';
import { type IdRecord, isRecArr } from '../merging/patch.rules.ts';
import { dialogOpen, whenFree } from '../notices.ts';
import { CLOUD } from '../state.ts';
import { tellLost, tellMissing, tellRenumbered, tellReplaced } from './lost-work.ts';
import { replica } from './replicas.ts';

/** The synchronisation of the companies that this page has opened or changed. */

/** Called once, when the page starts: only what `keep` releases for a change is compared and uploaded. */
export const watchChanges = (): void =>
  onKeep((target) => {
    for (const sync of CLOUD.open.values()) sync.noteChange(target);
  });

/** Exchanges with the server run one at a time. */
const inTurn = oneAtATime();

const address = (key: string): string => `/api/companies/${encodeURIComponent(keyId(key))}`;

/** Prepares the synchronisation of large books that were just loaded, so that opening them doesn't hold up the page. */
export async function prepareSync(key: string): Promise<void> {
  const { cache } = CLOUD;
  const received = cache.get(key) as CompanyData;
  const prepared = await inSlices(preparing((method, ...args) => replica(key, method, ...args), received));
  if (cache === CLOUD.cache && cache.get(key) === received) syncOf(key, prepared);
  await pause();
}

/** The synchronisation of a company. It starts with the document that the server has sent, if any. */
export function syncOf(key: string, prepared?: Prepared): CompanySync {
  const { open } = CLOUD;
  const known = open.get(key);
  if (known) return known;
  const received = CLOUD.cache.get(key) as CompanyData | Stub | undefined;
  const sync: CompanySync = createCompanySync(
    {
      saved: () => CLOUD.cache.get(key) as CompanyData,
      show(doc) {
        CLOUD.cache.set(key, { ...doc });
        applyCompany(keyId(key), doc);
      },
      get version() {
        return CLOUD.ver.get(key) ?? 0;
      },
      set version(version) {
        CLOUD.ver.set(key, version);
      },
      replica: (method, ...args) => replica(key, method, ...args),
      put: (body, tries) => put(key, body, tries),
      get: async (since) => ofServer(await api('GET', `${address(key)}?since=${since}`)) as CompanyReply,
      isAnswer: (error) => error instanceof CallError && error.isAnswer,
      isOver: () => open !== CLOUD.open || open.get(key) !== sync,
      inSlices,
      get whole() {
        return !CLOUD.patchMode;
      },
      get tenant() {
        return TREC?.id;
      },
      tellLost,
      tellMissing,
      tellRenumbered,
    },
    received && !('_stub' in received) ? received : ({} as CompanyData),
    prepared,
  );
  open.set(key, sync);
  return sync;
}

/** Longer uploads are compressed: mobile networks are slow, and servers and proxies limit the size of a request. */
const LONG = 400_000;

/** Characters that are encoded at once: whole books would hold up the page. */
const PART = 4e6;

async function compressed(text: string): Promise<Blob> {
  const parts: Blob[] = [];
  for (let at = 0, end = 0; at < text.length; at = end) {
    end = at + PART;
    // Keeps both halves of a character such as an emoji together.
    if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end--;
    parts.push(new Blob([text.slice(at, end)]));
    await pause();
  }
  return new Response(new Blob(parts).stream().pipeThrough(new CompressionStream('gzip'))).blob();
}

async function put(key: string, body: string, tries: number): Promise<VersionedAnswer> {
  // Safari can compress since 16.4.
  const isLong = body.length > LONG && 'CompressionStream' in globalThis;
  const headers = {
    'Content-Type': 'application/json',
    ...(isLong && { 'Content-Encoding': 'gzip' }),
    // The upload may have ended the server's process each time, so it gets a process of its own.
    ...(tries > 1 && { 'X-Tarqel-Tries': String(tries) }),
  };
  try {
    const sent = isLong ? await compressed(body) : body;
    return ofServer(await api('PUT', address(key), sent, { raw: true, headers })) as CompanyReply;
  } catch (error) {
    if (!(error instanceof CallError)) throw error;
    const { latest, news, version = CLOUD.ver.get(key) ?? 0, code, refused = [] } = error.data;
    // An upload that is too large or that the server can't read is refused without the server's document.
    const isRefused = latest || news || (version && [413, 422].includes(error.status ?? 0));
    if (!isRefused) throw error;
    const { ar, en } = error;
    return { version, data: latest as CompanyData | undefined, news, refusal: { ar, en, code, refused } };
  }
}

/** Uploads the local changes of a company. */
export const putCompany = (key: string): Promise<void> => inTurn(() => CLOUD.open.get(key)?.put());

/** Fetches the changes of other users to a company. */
export const takeNews = (key: string): Promise<void> => inTurn(() => CLOUD.open.get(key)?.fetch());

/** Shows a document from the server if it belongs to the open company. */
function applyCompany(id: string, doc: CompanyData): void {
  if (!TEN || id !== CO_ID) return;
  const before = S;
  attach(doc);
  if (before.created !== doc.created) {
    tellReplaced(dialogOpen());
    // An open dialog shows records of the replaced books.
    closeModal();
  }
  if (dialogOpen()) for (const name of Object.keys(doc)) markOutdated(before[name as 'sales'], doc[name as 'sales']);
  whenFree(render);
}

type Numbered = IdRecord & { no?: string };

/** Only the server changes the number of a document, so a new number is not a change of another user. */
const isRenumbered = (old: Numbered, record: Numbered): boolean => !!old.no && old.no !== record.no;

/** Marks the records that others have changed while a dialog is open, as it still shows their old values. */
function markOutdated(before: unknown, after: unknown): void {
  if (before === after || !isRecArr(before) || !isRecArr(after)) return;
  const shown = new Set<object>(before);
  const byId = new Map(before.map((record) => [record.id, record]));
  for (const record of after) {
    const old = shown.has(record) ? undefined : byId.get(record.id);
    if (old && (OUTDATED.has(old) || (cjs(old) !== cjs(record) && !isRenumbered(old, record)))) OUTDATED.add(record);
  }
}
