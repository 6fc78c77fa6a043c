import type { Changeset, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cclone } from '../../src/cloud/merging/hash.rules.ts';
import { TENANT_MEMBERS } from '../../src/cloud/merging/patch.rules.ts';
import { type Kept, tryOut } from '../../src/kernel/atomic.ts';
import { CURU, membersOf, S, setCURU, setS, type User } from '../../src/kernel/state.ts';
import type { AnyRecord } from '../../src/ledger/books.ts';
import { COLLECTIONS, ensureCollections } from '../../src/ledger/posting/collections.ts';
import type { AuditRecord, CompanyData } from '../../src/ledger/records.ts';
import type { Writer } from './rights.ts';

/** Runs the operations of the page on the server and finds out what they have changed. */

type Touched = ReadonlyMap<object, Kept>;

/** The records of a list before it was changed. */
const listBefore = <T>(list: readonly T[], touched: Touched): readonly T[] => {
  const kept = touched.get(list);
  return typeof kept === 'number' ? list.slice(0, kept) : ((kept as readonly T[] | undefined) ?? list);
};

function* partsOf(value: unknown): Generator<object> {
  if (typeof value !== 'object' || value === null) return;
  yield value;
  for (const part of Object.values(value)) yield* partsOf(part);
}

/**
 * Returns a function that tells whether a value has changed. Operations may only have announced a change to a part of it,
 * such as the line of a document.
 */
function changeFinder(books: CompanyData, touched: Touched): (value: unknown) => boolean {
  const loose = new Set(touched.keys());
  const members = Object.values(books);
  for (const member of members) loose.delete(member);
  // All records, and the members that aren't lists.
  const values = ([] as unknown[]).concat(...members);
  const changed = new Set<unknown>(values.filter((value) => loose.delete(value as object)));
  for (const value of changed) for (const part of partsOf(value)) loose.delete(part);
  // Usually, all changed values are known by now, and the books need not be searched.
  if (loose.size) for (const value of values) for (const part of partsOf(value)) if (loose.has(part)) changed.add(value);
  return (value) => changed.has(value);
}

/**
 * The changed records of a list. `after` is a copy; `before` is the record itself, which gets its earlier values back
 * afterwards.
 */
function changedIn(
  name: string,
  list: readonly AnyRecord[],
  touched: Touched,
  isChanged: (value: unknown) => boolean,
): RecordChange[] {
  const old = listBefore(list, touched);
  if (old === list) return list.filter(isChanged).map((before) => ({ list: name, before, after: cclone(before) }));
  const [earlier, present] = [new Set(old), new Set(list)];
  return [
    ...old.filter((record) => !present.has(record)).map((before): RecordChange => ({ list: name, before })),
    ...list
      .filter((record) => !earlier.has(record) || isChanged(record))
      .map((record): RecordChange => ({ list: name, ...(earlier.has(record) && { before: record }), after: cclone(record) })),
  ];
}

/** Runs `work` with the books open. It must only read. */
export function reading<T>(books: CompanyData, work: () => T): T {
  const openBooks = S;
  setS(ensureCollections(books));
  try {
    return work();
  } finally {
    setS(openBooks);
  }
}

/**
 * Runs `work` with the books open. Returns a copy of its result and all changes, and then restores the books, as other
 * requests share them.
 */
export function changesMadeBy<T>(books: CompanyData, { id, username }: Writer, work: () => T): { result: T; changes: Changeset } {
  const [openBooks, user] = [S, CURU];
  const earlier = { ...membersOf(ensureCollections(books)) };
  setS(books);
  setCURU({ id, username, ar: username, en: username } as User);
  try {
    return tryOut(work, (result, touched) => {
      const lists = new Set<string>([...COLLECTIONS.map(({ name }) => name), ...TENANT_MEMBERS, 'audit', 'seq']);
      const members = Object.entries(books).filter(([name]) => !lists.has(name));
      const isChanged = changeFinder(books, touched);
      const trailBefore = new Set<AuditRecord>(listBefore(books.audit, touched));
      return {
        result: cclone(result),
        changes: {
          records: COLLECTIONS.flatMap(({ name }) => changedIn(name, membersOf(books)[name] as AnyRecord[], touched, isChanged)),
          members: members
            .filter(([name, value]) => value !== earlier[name] || isChanged(value))
            .map(([name, value]) => ({ name, before: earlier[name], after: cclone(value) })),
          audit: books.audit.filter((record) => !trailBefore.has(record)),
          seq: { ...books.seq },
        },
      };
    });
  } finally {
    setS(openBooks);
    setCURU(user);
  }
}
