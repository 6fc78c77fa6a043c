import { uuid } from '../kernel/random.ts';
import { type CompanyData, TREC } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { toast } from '../shell/messages.ts';
import { api } from '../tenancy/server-calls.ts';
import { copies } from './ask-copies.ts';
import { copyNames, take, write } from './company-copies.ts';
import { CallError } from './connection.ts';
import type { Stub } from './contract.ts';
import type { Renumbering } from './numbers.rules.ts';
import type { CompanyPatch } from './patch.rules.ts';
import { changesOf, piecesOfDocument } from './pieces.rules.ts';
import { tellGone, tellRefusal } from './refusals.ts';
import { CLOUD, keyId, type Upload } from './state.ts';

/** Company documents on their way to the server and back. */

/** So often in a row another upload may get there first before the next try waits. */
const TRIES = 3;

/** One after the other: an upload with its answer, the news of others. */
let last: Promise<unknown> = Promise.resolve();
function inTurn(run: () => Promise<void>): Promise<void> {
  const turn = last.then(run);
  last = turn.catch(() => {});
  return turn;
}

/** Uploads what the page has made of a company document, and takes in what others have made of it. */
export const putCompany = (key: string): Promise<void> =>
  inTurn(async () => {
    const held = CLOUD.cache.get(key) as CompanyData | Stub | undefined;
    if (!held || '_stub' in held) {
      console.warn(`There is no document to upload: ${key}`);
      return;
    }
    for (let tries = 1; ; tries++) {
      const beaten = await exchange(key);
      if (!beaten) return;
      if (tries === TRIES) throw beaten;
    }
  });

/** One upload and its answer. Gives the refusal when the same can be tried again on top of what others have done. */
async function exchange(key: string): Promise<CallError | undefined> {
  const { me, uploads } = CLOUD;
  const upload = uploads.get(key) ?? (await prepare(key));
  if (!upload || me !== CLOUD.me) return undefined;
  uploads.set(key, upload);
  const answer = await send(key, upload).catch((error: unknown) => {
    const answered = error instanceof CallError && error.status && (error.status < 500 || error.data.code === 'internal');
    // Nobody knows whether the upload has arrived.
    if (!answered) throw error;
    uploads.delete(key);
    if (!error.data.latest) throw error;
    return error;
  });
  if (me !== CLOUD.me) return undefined;
  return answer instanceof CallError ? refused(key, upload, answer) : accepted(key, upload, answer);
}

/** The upload of what the page has made of the document; none when there is nothing to send. */
async function prepare(key: string): Promise<Upload | undefined> {
  const { base, page, sent } = copyNames(key);
  const { doc, origin } = write(key);
  void copies('name', page, sent);
  const { patch, expectHash } = await copies('patch', base, sent);
  const version = CLOUD.ver.get(key) ?? 0;
  const replaced = !version || origin !== doc.created || CLOUD.forceReplace.has(key);
  if (!replaced && !patch.ops.length && !patch.keys.length && !patch.audit.length) return undefined;
  const head = { version, upload: uuid() };
  if (CLOUD.patchMode && !replaced) return { doc, patch, body: { ...head, patch, expectHash } };
  return { doc, patch, body: await copies('whole', sent, { ...head, ...(TREC && { tenant: TREC.id }) }) };
}

const send = (key: string, { body }: Upload): Promise<Blob | CallError> =>
  api('PUT', `/api/companies/${encodeURIComponent(keyId(key))}`, body, {
    blob: true,
    ...(body instanceof Blob && { raw: true, headers: { 'Content-Type': 'application/json' } }),
  }) as Promise<Blob>;

async function accepted(key: string, { doc }: Upload, answer: Blob): Promise<undefined> {
  const { base, sent, theirs } = copyNames(key);
  const { version, changed, renum = [] } = await copies('reply', theirs, answer);
  CLOUD.uploads.delete(key);
  CLOUD.forceReplace.delete(key);
  // What was done since goes with the next upload.
  if (CLOUD.cache.get(key) !== doc) CLOUD.dirty.add(key);
  const lost = changed && (await take(key, sent));
  if (!changed) {
    void copies('name', sent, base);
    Object.assign(CLOUD.copies.get(key) ?? {}, { origin: doc.created });
  }
  CLOUD.ver.set(key, version);
  if (lost) tellRefusal([lost]);
  renumNote(renum);
}

/** What the server's copy `theirs` has lost when its version has gone back: a backup was restored. */
async function goneWith(key: string, version: number): Promise<CompanyPatch | undefined> {
  const { base, theirs } = copyNames(key);
  return version < (CLOUD.ver.get(key) ?? 0) ? (await copies('patch', theirs, base)).patch : undefined;
}

/** The server has not taken the upload and says what it holds. */
async function refused(key: string, { patch }: Upload, error: CallError): Promise<CallError | undefined> {
  const { base, page, sent, theirs, merged } = copyNames(key);
  const { latest, version = 0 } = error.data;
  void copies('write', theirs, changesOf(new Map(), piecesOfDocument(latest as object)));
  const gone = await goneWith(key, version);
  write(key);
  const { clash, back } = await copies('merge', base, page, theirs, merged);
  const together =
    // Other refusals are worth a second try when what was missing has come back.
    (error.data.code === 'conflict' || back) &&
    (!clash || (clash.alone && !CLOUD.forceReplace.has(key))) &&
    // Where the server gives numbers again, two of the same do no harm.
    (CLOUD.patchMode || !(await copies('numberTwice', merged)));
  const lost = await (together ? take(key, base) : take(key, sent, patch));
  CLOUD.ver.set(key, version);
  if (gone) tellGone(gone);
  if (together) {
    if (lost) tellRefusal([lost]);
    return error;
  }
  CLOUD.forceReplace.delete(key);
  tellRefusal([patch, ...(lost ? [lost] : [])], error);
  return undefined;
}

/** Takes in what others have made of a document, unless the page's own work has gone on: that goes up and is merged there. */
export const takeNews = (key: string, answer: Blob, wentOn: () => boolean): Promise<void> =>
  inTurn(async () => {
    const { me } = CLOUD;
    const { page, sent, theirs } = copyNames(key);
    if (wentOn()) return;
    write(key);
    void copies('name', page, sent);
    const { version } = await copies('reply', theirs, answer);
    if (me !== CLOUD.me) return;
    const gone = await goneWith(key, version);
    const lost = await take(key, sent);
    CLOUD.ver.set(key, version);
    if (gone) tellGone(gone);
    if (lost) tellRefusal([lost]);
  });

/** Tells about documents that have got other numbers. */
function renumNote(renumbered: readonly Renumbering[]): void {
  if (!renumbered.length) return;
  const list = renumbered.map(({ from, to }) => `${from} → ${to}`).join(L('، ', ', '));
  toast(L('أعطى الخادم أرقاماً جديدة بسبب إصدار متزامن: ', 'The server renumbered documents issued at the same time: ') + list);
}
