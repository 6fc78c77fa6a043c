import type { Changeset, MemberChange, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { hashOf, same } from '../../src/cloud/merging/hash.rules.ts';
import { merge3 } from '../../src/cloud/merging/merge.rules.ts';
import type { CompanyPatch } from '../../src/cloud/merging/patch.rules.ts';
import { type AnyRecord, joined, keyIn } from '../../src/ledger/books.ts';
import { collectionOf } from '../../src/ledger/posting/collections.ts';
import type { View } from '../database/company-copies.ts';
import type { Queries } from '../database/database.ts';
import { isKnown } from '../forms/index.ts';
import { badRequest, conflict, notYours } from '../refusals.ts';
import type { Refused } from '../rules/upload-rules.ts';
import { refuse } from './judging.ts';
import { ITSELF, type StoredBooks } from './stored-books.ts';

/** Merges the patch of a page with the changes that others have stored since the page got its version. */

type Records = ReadonlyMap<string, AnyRecord>;

const byKey = (list: string, records: readonly AnyRecord[]): Records =>
  new Map(records.map((record) => [keyIn(list, record), record]));

/** The value of a member in an earlier version of the document. Lists are put together from the rows of their records. */
async function memberAt(tx: Queries, company: string, name: string, version: number): Promise<unknown> {
  const earlier = await tx.all<{ key: string; text: string }>`
    SELECT key, text FROM history WHERE company = ${company} AND member = ${name} AND until >= ${version} ORDER BY until DESC`;
  const present = await tx.all<{ key: string; text: string }>`
    SELECT key, text FROM record WHERE company = ${company} AND member = ${name} AND text <> '' ORDER BY place`;
  const texts = new Map([...present, ...earlier].map(({ key, text }) => [key, text]));
  const itself = texts.get(ITSELF);
  if (itself !== '[]') return itself ? JSON.parse(itself) : undefined;
  texts.delete(ITSELF);
  return JSON.parse(`[${[...texts.values()].filter(Boolean).join(',')}]`);
}

/** Members that a patch must not replace. */
const APART = ['audit', 'seq', 'created', 'v'];

/** The members that a patch sends as a whole, with the values of the version that the page started from. */
export async function basesOf(
  tx: Queries,
  company: string,
  { patch: { keys }, version }: { patch: CompanyPatch; version: number },
): Promise<ReadonlyMap<string, unknown>> {
  const names = new Set(keys.map(({ k }) => k));
  if (names.size < keys.length || APART.some((name) => names.has(name))) throw badRequest();
  refuse(keys.filter(({ k }) => !isKnown(k)).map(({ k }) => ({ c: k, id: '', error: badRequest() })));
  const bases = new Map<string, unknown>();
  // Lists of records with an id are only sent when they are new.
  for (const name of names) if (collectionOf(name)?.key !== 'id') bases.set(name, await memberAt(tx, company, name, version));
  return bases;
}

interface Merged {
  changes: Changeset;
  /** Records that others have changed as well. */
  refused: Refused[];
  /** Whether the page has also sent fields that its user may not see. */
  hasMore: boolean;
}

/** The changed record of a page, with the stored values of the fields that its user may not see. */
function withUnseen(stored: AnyRecord, seen: AnyRecord, sent: AnyRecord): AnyRecord {
  const isSeen = (name: string): boolean => !(name in stored) || same(seen[name], stored[name]);
  return Object.fromEntries([
    ...Object.entries(sent).map(([name, value]) => [name, isSeen(name) ? value : stored[name]]),
    ...Object.entries(stored).filter(([name]) => !(name in sent) && !isSeen(name)),
  ]);
}

/** The changes that a patch makes to the current books. `bases` comes from `basesOf`. */
export function mergePatch(patch: CompanyPatch, books: StoredBooks, bases: ReadonlyMap<string, unknown>, view?: View): Merged {
  const records: RecordChange[] = [];
  const members: MemberChange[] = [];
  const refused: Refused[] = [];
  const known = new Set<string>();
  let hasMore = false;

  for (const { c, id, r, h } of patch.ops) {
    if (collectionOf(c)?.key !== 'id' || known.size === known.add(joined(c, id)).size) throw badRequest();
    const stored = books.find(c as 'sales', id) as AnyRecord | undefined;
    const see = view?.get(c);
    const seen = stored && see ? see(stored) : stored;
    if (stored && !seen) refuse([{ c, id, error: notYours() }]);
    // Somebody else may have made the same change.
    if (same(seen, r)) continue;
    const sent = r as AnyRecord | undefined;
    const after = stored && seen !== stored && sent ? withUnseen(stored, seen as AnyRecord, sent) : sent;
    if (see && after && !same(see(after), r)) hasMore = true;
    if ((seen ? hashOf(seen) : null) !== h) refused.push({ c, id, error: conflict() });
    else if (!same(stored, after)) records.push({ list: c, before: stored, after });
  }

  for (const { k, v } of patch.keys) {
    const collection = collectionOf(k);
    if (collection?.key === 'code') {
      const [base, sent] = [bases.get(k), v].map((list) => byKey(k, (list ?? []) as AnyRecord[])) as [Records, Records];
      for (const code of new Set([...base.keys(), ...sent.keys()])) {
        const [before, mine] = [base.get(code), sent.get(code)];
        const theirs = books.find(k as 'accounts', code) as AnyRecord | undefined;
        if (same(mine, before) || same(mine, theirs)) continue;
        // When two people have opened different accounts with the same code, the second one gets another code later.
        if (same(theirs, before) || !before) records.push({ list: k, before: before && theirs, after: mine });
        else refused.push({ c: k, id: code, error: conflict() });
      }
      continue;
    }
    const theirs = books.member(k);
    // A list of records can only be sent as a whole when it is new and empty.
    if (collection && (v as unknown[] | undefined)?.length) throw badRequest();
    if (collection && (theirs || !v)) continue;
    const { out, conflicts } = merge3<Record<string, unknown>>({ [k]: bases.get(k) }, { [k]: v }, { [k]: theirs });
    if (conflicts) refused.push({ c: k, id: '', error: conflict() });
    else if (!same(out[k], theirs)) members.push({ name: k, before: theirs, after: out[k] });
  }
  return { changes: { records, members, audit: patch.audit, seq: patch.seq }, refused, hasMore };
}
