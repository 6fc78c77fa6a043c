import { OUTDATED } from '../kernel/atomic.ts';
import { CO_ID, type CompanyData, S, TEN } from '../kernel/state.ts';
import { render } from '../shell/frame.ts';
import { attach } from '../tenancy/stores.ts';
import { copies } from './ask-copies.ts';
import { cjs } from './hash.rules.ts';
import { textsIn } from './numbers.rules.ts';
import { type CompanyPatch, isRecArr } from './patch.rules.ts';
import { changesOf, follow, followValues, type Pieces, piecesOfDocument } from './pieces.rules.ts';
import { CLOUD, type Copy, keyId } from './state.ts';

/**
 * What the page has made of a company document, beside what the server holds of it. The document is
 * written as text once for an upload; all that follows happens among the copies.
 */

/** The names of a company's copies: the server's, the page's, the one under way to the server, its answer, the two merged. */
export const copyNames = (key: string) => ({
  base: `${key} base`,
  page: `${key} page`,
  sent: `${key} sent`,
  theirs: `${key} theirs`,
  merged: `${key} merged`,
});

function hold(key: string, doc: CompanyData, texts: Pieces, origin: string | undefined): Copy {
  const values = new Map(Object.entries(doc).map(([name, value]) => [name, Array.isArray(value) ? value.slice() : value]));
  const copy: Copy = { doc, texts, values, origin };
  CLOUD.copies.set(key, copy);
  return copy;
}

/** Writes down what the page has made of the document. */
export function write(key: string): Copy {
  const { page, base } = copyNames(key);
  const put = (doc: CompanyData, origin: string | undefined): Copy => {
    const before: Pieces = CLOUD.copies.get(key)?.texts ?? new Map();
    const changes = changesOf(before, piecesOfDocument(doc));
    void copies('write', page, changes);
    return hold(key, doc, follow(before, changes), origin);
  };
  const received = CLOUD.base.get(key);
  if (received) {
    CLOUD.base.delete(key);
    put(received, received.created);
    void copies('name', page, base);
  }
  const held = CLOUD.copies.get(key);
  const doc = CLOUD.cache.get(key) as CompanyData;
  return held?.doc === doc ? held : put(doc, held?.origin);
}

/**
 * Takes the copy `theirs` for the server's. In the page it replaces everything up to the copy `since`.
 * What was done later stays, but for what others have changed as well. When more hangs on that, or builds
 * on what was refused, all of it goes. What is gone is given back.
 */
export async function take(key: string, since: string, refused?: CompanyPatch): Promise<CompanyPatch | undefined> {
  const { base, page, theirs, merged } = copyNames(key);
  const gone = new Set(refused?.ops.flatMap(({ h, id }) => (h === null ? id : [])));
  for (;;) {
    const { doc, texts, values } = write(key);
    const { clash } = await copies('merge', since, page, theirs, merged);
    const { patch: later } = await copies('patch', since, page);
    const fits = (!clash || clash.alone) && !(gone.size && [...textsIn([later.ops, later.keys])].some((text) => gone.has(text)));
    if (!fits) void copies('name', theirs, merged);
    const changes = await copies('changes', page, merged);
    // Work has gone on.
    if (CLOUD.cache.get(key) !== doc) continue;
    void copies('name', theirs, base);
    void copies('name', merged, page);
    const now = Object.fromEntries(followValues(values, changes)) as unknown as CompanyData;
    const cached = { ...now };
    CLOUD.cache.set(key, cached);
    hold(key, cached, follow(texts, changes), now.created);
    applyCompany(keyId(key), now);
    return fits ? clash?.lost : later;
  }
}

/** Puts a document that has come from the server into the open books, when they are that company's. */
function applyCompany(id: string, doc: CompanyData): void {
  if (!TEN || id !== CO_ID) return;
  const before = S;
  attach(doc);
  if (document.getElementById('ov')) {
    for (const name of Object.keys(doc)) noteChanges(before[name as 'sales'], doc[name as 'sales']);
    CLOUD.stale = true;
  } else render();
}

/** Notes the records of a list that have come in changed. */
function noteChanges(was: unknown, is: unknown): void {
  if (was === is || !isRecArr(was) || !isRecArr(is)) return;
  const same = new Set<object>(was);
  const before = new Map(was.map((one) => [one.id, one]));
  for (const one of is) {
    const old = same.has(one) ? undefined : before.get(one.id);
    if (old && (OUTDATED.has(old) || cjs(old) !== cjs(one))) OUTDATED.add(one);
  }
}
