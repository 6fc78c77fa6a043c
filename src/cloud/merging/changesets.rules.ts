import { listOf, membersOf } from '../../kernel/state.ts';
import { shortened } from '../../ledger/audit.ts';
import { type AnyRecord, keyIn } from '../../ledger/books.ts';
import { nextFree } from '../../ledger/numbers.ts';
import { documentOf, isReversal } from '../../ledger/posting/reversal.ts';
import type { AuditRecord, CompanyData, NumberSeq } from '../../ledger/records.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import { cjs, same } from './hash.rules.ts';
import { isRecord, largest, latestChange, merge3 } from './merge.rules.ts';
import { isRecArr, TENANT_MEMBERS } from './patch.rules.ts';

/** A record that was changed: without `before` it is new, without `after` it was deleted. */
export interface RecordChange {
  list: string;
  before?: AnyRecord | undefined;
  after?: AnyRecord | undefined;
}

/** A changed member of the document that isn't a list of records. */
export interface MemberChange {
  name: string;
  before?: unknown;
  after?: unknown;
}

/**
 * Local changes that belong together, such as an invoice with its entry and stock moves. They are uploaded together,
 * and when one of them is refused, all of them are taken back.
 */
export interface Changeset {
  records: RecordChange[];
  members: MemberChange[];
  audit: AuditRecord[];
  /** The counters of document numbers, when one of the records got a number. */
  seq: NumberSeq;
}

export const keyOf = ({ list, before, after }: RecordChange): string => keyIn(list, (after ?? before) as AnyRecord);

/** Identifies a record among those of all lists. */
export const recordKey = (change: RecordChange): string => `${change.list} ${keyOf(change)}`;

/** Whether the records of a list have a key. An empty or missing list counts as such. */
const isKeyed = (name: string, list: unknown): boolean =>
  list === undefined || (Array.isArray(list) && (!list.length || name === 'accounts' || isRecArr(list)));

/** The changes between two states of a document, split into the smallest changesets. */
export function changesetsBetween(earlier: CompanyData, later: CompanyData): Changeset[] {
  const [before, after] = [membersOf(earlier), membersOf(later)];
  const records: RecordChange[] = [];
  const members: Changeset['members'] = [];
  for (const name of new Set([...Object.keys(before), ...Object.keys(after)])) {
    if (name === 'seq' || name === 'audit' || TENANT_MEMBERS.includes(name)) continue;
    if (isKeyed(name, before[name]) && isKeyed(name, after[name]))
      for (const change of changedRecords(name, earlier, later)) records.push(change);
    else if (!same(before[name], after[name])) members.push({ name, before: before[name], after: after[name] });
  }
  const sets = connected(records).map((own): Changeset => ({ records: own, members: [], audit: [], seq: {} }));
  if (members.length) sets.push({ records: [], members, audit: [], seq: {} });
  addAudit(sets, newAudit(earlier, later));
  for (const set of sets) if (set.records.some(isNumbered)) set.seq = later.seq;
  return sets;
}

function changedRecords(list: string, earlier: CompanyData, later: CompanyData): RecordChange[] {
  const index = (doc: CompanyData) => new Map(listOf<AnyRecord>(doc, list).map((record) => [keyIn(list, record), record]));
  const [before, after] = [index(earlier), index(later)];
  return [...new Set([...before.keys(), ...after.keys()])]
    .map((key): RecordChange => ({ list, before: before.get(key), after: after.get(key) }))
    .filter((change) => !same(change.before, change.after));
}

const isNumbered = ({ before, after }: RecordChange): boolean => !!after?.['no'] && after['no'] !== before?.['no'];

/** All texts in a value, including member names: allocations are stored by the id of the invoice. */
function* textsIn(value: unknown): Generator<string> {
  if (typeof value === 'string') {
    yield value;
    if (isReversal(value)) yield documentOf(value);
  } else if (value && typeof value === 'object')
    for (const [name, part] of Object.entries(value)) {
      yield name;
      yield* textsIn(part);
    }
}

/**
 * Groups changes of records that refer to each other. The groups come in the order in which they were posted, because
 * they can be uploaded one after the other: goods must be received before they are delivered.
 */
function connected(changes: readonly RecordChange[]): RecordChange[][] {
  const groups = new Map(changes.map((change) => [keyOf(change), [change]]));
  const groupOf = (change: RecordChange): RecordChange[] => groups.get(keyOf(change)) as RecordChange[];
  for (const change of changes)
    for (const text of textsIn([change.before, change.after])) {
      const other = groups.get(text);
      if (!other || other === groupOf(change)) continue;
      const [small, large] = [groupOf(change), other].sort((a, b) => a.length - b.length) as [RecordChange[], RecordChange[]];
      for (const moved of small) {
        large.push(moved);
        groups.set(keyOf(moved), large);
      }
    }
  const ordered = new Map([...groups.values()].map((group) => [group, { posted: -1, own: [] as RecordChange[] }]));
  for (const [place, change] of changes.entries()) {
    const group = ordered.get(groupOf(change)) as { posted: number; own: RecordChange[] };
    group.own.push(change);
    if (change.list === 'entries') group.posted = place;
  }
  return [...ordered.values()].sort((a, b) => a.posted - b.posted).map(({ own }) => own);
}

/** Whether the change adds a customer, an account or other master data. */
const addsMaster = ({ list, before }: RecordChange): boolean => !before && (list === 'accounts' || Object.hasOwn(NAMED, list));

/**
 * New master data of a refused changeset that later changesets use, such as an account that was opened for its first
 * entry. `isRefused` tells which records the server doesn't want.
 */
export function stillNeeded(
  { records }: Changeset,
  later: readonly Changeset[],
  isRefused: (change: RecordChange) => boolean,
): RecordChange[] {
  const taken = new Set(records.filter((change) => !addsMaster(change) || isRefused(change)).map(keyOf));
  const free = records.filter(
    (change) => !taken.has(keyOf(change)) && ![...textsIn(change.after)].some((text) => taken.has(text)),
  );
  if (!free.length) return [];
  const used = new Set(later.flatMap((changeset) => [...textsIn(changeset.records.map(({ after }) => after))]));
  return free.some((change) => used.has(keyOf(change))) ? free : [];
}

function newAudit(earlier: CompanyData, later: CompanyData): AuditRecord[] {
  const known = new Set((earlier.audit ?? []).map(cjs));
  return (later.audit ?? []).filter((entry) => !known.has(cjs(entry)));
}

/** Adds each audit record to the changeset of the record it names. The others get a changeset of their own. */
function addAudit(sets: Changeset[], audit: readonly AuditRecord[]): void {
  const byName = new Map<unknown, Changeset>();
  for (const set of sets)
    for (const { before, after } of set.records)
      for (const record of [before, after])
        for (const field of ['id', 'code', 'no']) if (record?.[field]) byName.set(record[field], set);
  const others: AuditRecord[] = [];
  for (const entry of audit)
    (byName.get(entry.ref) ?? (sets.length === 1 ? sets[0] : undefined))?.audit.push(entry) ?? others.push(entry);
  if (others.length) sets.push({ records: [], members: [], audit: others, seq: {} });
}

interface Rebased {
  doc: CompanyData;
  /** The changesets without conflicts, now based on the newer document. */
  changesets: Changeset[];
  /** The changesets that were not applied, as other users have changed the same. Settings and budgets are applied in part. */
  conflicts: Changeset[];
}

/** Whether a record is merged field by field. `now` is the record in the newer document. */
export type Merges = (change: RecordChange, now: AnyRecord | undefined) => boolean;

/**
 * Applies local changesets to a newer document. A record that both sides changed is a conflict, unless its fields can
 * be merged.
 */
export function rebase(theirs: CompanyData, changesets: readonly Changeset[], merges: Merges): Rebased {
  const doc = { ...membersOf(theirs) };
  const lists = new Map<string, Map<string, AnyRecord>>();
  const indexOf = (name: string): Map<string, AnyRecord> => {
    const index = lists.get(name) ?? new Map(listOf<AnyRecord>(theirs, name).map((record) => [keyIn(name, record), record]));
    lists.set(name, index);
    return index;
  };
  const audit = [...listOf<AuditRecord>(theirs, 'audit')];
  const rebased: Changeset[] = [];
  const conflicts: Changeset[] = [];
  for (const set of changesets) {
    const records = set.records.map((change): RecordChange | undefined => {
      const now = indexOf(change.list).get(keyOf(change));
      if (same(now, change.before) || same(now, change.after)) return { ...change, before: now };
      // Both sides can only add the same record when its id is fixed, as in imported lists.
      const isCommon = !!now && addsMaster(change);
      const merged = merges(change, now) && (mergeFields(change.before, change.after, now) ?? (isCommon ? now : undefined));
      return merged ? { ...change, before: now, after: merged } : undefined;
    });
    const clashes: MemberChange[] = [];
    const members = set.members.flatMap((change) => {
      const { name, before, after } = change;
      const { out, conflicts: count } = merge3<Record<string, unknown>>(
        { [name]: before },
        { [name]: after },
        { [name]: doc[name] },
      );
      if (count) clashes.push(change);
      return same(doc[name], out[name]) ? [] : { name, before: doc[name], after: out[name] };
    });
    if (!records.every((change) => change !== undefined) || (clashes.length && !members.length)) {
      conflicts.push(set);
      continue;
    }
    if (clashes.length) conflicts.push({ ...set, members: clashes, audit: [] });
    for (const [n, { list, after }] of records.entries()) {
      const key = keyOf(set.records[n] as RecordChange);
      if (after) indexOf(list).set(key, after);
      else indexOf(list).delete(key);
    }
    for (const { name, after } of members) doc[name] = after;
    for (const record of set.audit) audit.push(record);
    doc['seq'] = largest((doc['seq'] ?? {}) as NumberSeq, set.seq);
    // Leave out changes that the newer document already has.
    rebased.push({ ...set, records: records.filter(({ before, after }) => !same(before, after)), members });
  }
  if (rebased.length) doc['audit'] = shortened(audit);
  for (const [name, index] of lists) doc[name] = [...index.values()];
  for (const name of Object.keys(doc)) if (doc[name] === undefined) delete doc[name];
  return { doc: doc as unknown as CompanyData, changesets: rebased, conflicts };
}

type Fields = Readonly<Record<string, unknown>>;

/** Whether a user has chosen how a bank line enters the books. Matching lines again replaces only other suggestions. */
const isChosen = (suggestion: unknown): boolean => isRecord(suggestion) && suggestion['src'] === 'user';

/** The fields of a value, or the records of a list by their ids. Other values have no parts. */
function partsOf(value: unknown): Fields | undefined {
  if (isRecArr(value)) return Object.fromEntries(value.map((record) => [record.id, record]));
  return isRecord(value) ? value : undefined;
}

/**
 * Merges the changes of both sides to a record; undefined when they changed the same field. Nested fields are merged,
 * too: different people edit the days of an attendance month or the tasks of a project. Both sides may have created the
 * month, so `before` can be missing.
 */
function mergeFields(before: Fields = {}, after: Fields | undefined, theirs: Fields | undefined): AnyRecord | undefined {
  if (!after || !theirs) return undefined;
  const merged: Record<string, unknown> = { ...theirs };
  for (const name of Object.keys({ ...before, ...after })) {
    const [earlier, mine, other] = [before[name], after[name], theirs[name]];
    if (same(earlier, mine)) continue;
    if (name === 'sug' && isChosen(other) && !isChosen(mine)) continue;
    if (same(other, earlier) || same(other, mine) || name === 'sug') {
      if (name in after) merged[name] = mine;
      else delete merged[name];
      continue;
    }
    const both = latestChange(name, mine, other) ?? mergeFields(partsOf(earlier), partsOf(mine), partsOf(other));
    if (!both) return undefined;
    merged[name] = Array.isArray(mine) ? renumbered(Object.values(both) as AnyRecord[], earlier, other) : both;
  }
  return merged as AnyRecord;
}

/** Both sides may have added a record with the same number, such as a variation of a project: mine gets the next free one. */
function renumbered(records: readonly AnyRecord[], earlier: unknown, theirs: unknown): AnyRecord[] {
  const isIn = (list: unknown, { id }: AnyRecord): boolean => Object.hasOwn(partsOf(list) ?? {}, String(id));
  const added = records.filter((record) => !isIn(earlier, record));
  const theirNumbers = new Set(added.filter((record) => isIn(theirs, record)).map(({ no }) => no));
  const taken = new Set(records.map(({ no }) => no));
  const isTaken = (record: AnyRecord): boolean =>
    !!record['no'] && theirNumbers.has(record['no']) && added.includes(record) && !isIn(theirs, record);
  return records.map((record) => {
    if (!isTaken(record)) return record;
    const { code: no } = nextFree(String(record['no']), (code) => !taken.has(code));
    taken.add(no);
    return { ...record, no };
  });
}
