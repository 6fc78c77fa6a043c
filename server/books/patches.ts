import type { Changeset, MemberChange, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { hashOf, same } from '../../src/cloud/merging/hash.rules.ts';
import { merge3 } from '../../src/cloud/merging/merge.rules.ts';
import type { CompanyPatch } from '../../src/cloud/merging/patch.rules.ts';
import { type AnyRecord, joined, keyIn } from '../../src/ledger/books.ts';
import { collectionOf } from '../../src/ledger/posting/collections.ts';
import type { Queries } from '../database/database.ts';
import { badRequest, conflict } from '../refusals.ts';
import type { Refused } from '../rules/upload-rules.ts';
import { ITSELF, type StoredBooks } from './stored-books.ts';

/** How the patch of a page is put on top of what others have stored since the page got its copy. */

type Records = ReadonlyMap<string, AnyRecord>;

const byKey = (list: string, records: readonly AnyRecord[]): Records =>
  new Map(records.map((record) => [keyIn(list, record), record]));

/** The value that a member had in an earlier version of the document. Lists with records of their own rows are put together again. */
export async function memberAt(tx: Queries, company: string, name: string, version: number): Promise<unknown> {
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

/** Members that a patch never changes as a whole. */
const APART = ['audit', 'seq', 'created', 'v'];

interface Merged {
  changes: Changeset;
  /** What others have changed as well. */
  refused: Refused[];
}

/** What the patch changes in the present books. `bases` has the members that it sends whole as the page once got them. */
export function mergePatch(patch: CompanyPatch, books: StoredBooks, bases: ReadonlyMap<string, unknown>): Merged {
  const records: RecordChange[] = [];
  const members: MemberChange[] = [];
  const refused: Refused[] = [];
  const seen = new Set<string>();

  for (const { c, id, r, h } of patch.ops) {
    if (collectionOf(c)?.key !== 'id' || seen.size === seen.add(joined(c, id)).size) throw badRequest();
    const held = books.find(c as 'sales', id) as AnyRecord | undefined;
    // The same change comes twice when both sides have made it.
    if (same(held, r)) continue;
    if ((held ? hashOf(held) : null) === h) records.push({ list: c, before: held, after: r as AnyRecord | undefined });
    else refused.push({ c, id, error: conflict() });
  }

  for (const { k, v } of patch.keys) {
    if (APART.includes(k)) throw badRequest();
    const collection = collectionOf(k);
    if (collection?.key === 'code') {
      const [base, sent] = [bases.get(k), v].map((list) => byKey(k, (list ?? []) as AnyRecord[])) as [Records, Records];
      for (const code of new Set([...base.keys(), ...sent.keys()])) {
        const [before, mine] = [base.get(code), sent.get(code)];
        const theirs = books.find(k as 'accounts', code) as AnyRecord | undefined;
        if (same(mine, before) || same(mine, theirs)) continue;
        // Two have opened different accounts under one code: the second gets another one.
        if (same(theirs, before) || !before) records.push({ list: k, before: before && theirs, after: mine });
        else refused.push({ c: k, id: code, error: conflict() });
      }
      continue;
    }
    const theirs = books.member(k);
    // A list of records is only named to enter an empty one.
    if (collection && (v as unknown[] | undefined)?.length) throw badRequest();
    if (collection && (theirs || !v)) continue;
    const { out, conflicts } = merge3<Record<string, unknown>>({ [k]: bases.get(k) }, { [k]: v }, { [k]: theirs });
    if (conflicts) refused.push({ c: k, id: '', error: conflict() });
    else if (!same(out[k], theirs)) members.push({ name: k, before: theirs, after: out[k] });
  }
  return { changes: { records, members, audit: patch.audit, seq: patch.seq }, refused };
}
