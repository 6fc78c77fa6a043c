import './collections.ts';
import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs, same } from '../../src/cloud/merging/hash.rules.ts';
import { TENANT_MEMBERS } from '../../src/cloud/merging/patch.rules.ts';
import { countedByUser, shortened, surplusOf, TRAIL_TOTAL, withoutSurplus } from '../../src/ledger/audit.ts';
import { type AnyRecord, joined, keyIn } from '../../src/ledger/books.ts';
import { COLLECTIONS } from '../../src/ledger/posting/collections.ts';
import type { CompanyData, CompanySettings, NumberSeq } from '../../src/ledger/records.ts';
import { inBatches } from '../database/batches.ts';
import { PLACE_OF_MEMBER, REMEMBERED } from '../database/company-copies.ts';
import type { Queries } from '../database/database.ts';
import { UNEXPLAINED_TOTAL, unexplained } from '../rules/trail-rules.ts';
import { ITSELF, type StoredBooks } from './stored-books.ts';
import {
  basisOfTotals,
  changedTotals,
  putStagedTotals,
  putTotals,
  replaceTotals,
  stageTotals,
  type Total,
  totalsOf,
} from './totals.ts';

/**
 * Stores company documents: one row for each record of a list and one for each member, with the version that wrote it.
 * Deleted records stay as rows with an empty text for a while, so that open pages learn of the deletion.
 */

/** Older versions are deleted every so many versions. */
const TIDIED_EVERY = 64;

export interface CompanyRow {
  id: string;
  version: number;
  /** When the company was added: another one may have its id later. */
  created: string;
  /** The latest version that replaced the whole document. Earlier changes are not known record by record. */
  replaced: number;
  /** See `basisOfTotals`. */
  totals: string;
}

interface Place {
  tx: Queries;
  company: string;
  /** The new version. */
  version: number;
}

/** A record of a list or, with the key `ITSELF`, a member. */
interface Row {
  member: string;
  key: string;
  place: number;
  value: unknown;
}

/** Stores rows. What was there before keeps its place, also after it was deleted: copies know records by their places. */
async function put({ tx, company, version }: Place, rows: readonly Row[]): Promise<void> {
  await inBatches(
    rows,
    (batch) => tx.run`
      INSERT INTO record (company, member, key, place, version, text)
      VALUES ${batch.map(({ member, key, place, value }) => [company, member, key, place, version, cjs(value)])}
      ON CONFLICT (company, member, key) DO UPDATE SET version = excluded.version, text = excluded.text`,
  );
}

/** The rows that a change writes. New records go to the end of their list. The key of an audit record is its place. */
function rowsOf(books: StoredBooks, { records, members, audit }: Changeset): Row[] {
  const last = new Map<string, number>();
  const newPlace = (list: string): number => {
    const place = (last.get(list) ?? books.lastPlace(list)) + 1;
    last.set(list, place);
    return place;
  };
  const rows: Row[] = [];
  for (const { list, before, after } of records) {
    const place = before ? -1 : newPlace(list);
    if (place === 0) rows.push({ member: list, key: ITSELF, place: PLACE_OF_MEMBER, value: [] });
    rows.push({ member: list, key: keyIn(list, (after ?? before) as AnyRecord), place, value: after });
  }
  for (const { name, after } of members) rows.push({ member: name, key: ITSELF, place: PLACE_OF_MEMBER, value: after });
  for (const record of audit) {
    const place = newPlace('audit');
    rows.push({ member: 'audit', key: String(place), place, value: record });
  }
  return rows;
}

/** Keeps the earlier values of members that pages send as a whole: merging the uploads of other pages needs them. */
async function remember({ tx, company, version }: Place, { records, members }: Changeset): Promise<void> {
  // Accounts are sent as a whole list.
  const accounts = records.filter(({ list }) => list === 'accounts');
  const rows = [
    ...accounts.map(({ list, before, after }) => [list, keyIn(list, (after ?? before) as AnyRecord), before] as const),
    ...members.map(({ name, before }) => [name, ITSELF, before] as const),
  ];
  await inBatches(
    rows.map(([member, key, value]) => [company, member, key, version - 1, cjs(value)]),
    (batch) => tx.run`INSERT INTO history (company, member, key, until, text) VALUES ${batch}`,
  );
}

/** The most bytes of earlier values. Settings with a letterhead have some megabytes, and are kept at every change. */
const LARGEST_HISTORY = 200e6;

/** Drops earlier values that take too much of the disk. Pages of these versions then get the whole document. */
async function shortenHistory({ tx, company, version }: Place): Promise<void> {
  const history = await tx.get<{ size: number | null }>`
    SELECT sum(octet_length(text)) AS size FROM history WHERE company = ${company}`;
  if ((history?.size ?? 0) <= LARGEST_HISTORY) return;
  await tx.run`DELETE FROM history WHERE company = ${company}`;
  await tx.run`UPDATE company SET replaced = ${version} WHERE id = ${company}`;
}

/** Deletes the oldest records of users from the audit trail. */
async function shortenTrail({ tx, company, version }: Place, surplus: Written['surplus']): Promise<void> {
  for (const [user, count] of surplus)
    await tx.run`
      UPDATE record SET version = ${version}, text = '' WHERE company = ${company} AND member = 'audit' AND place IN (
        SELECT place FROM record WHERE company = ${company} AND member = 'audit' AND place >= 0
          AND replace(text, ${`"user":${cjs(user)}`}, '') <> text
        ORDER BY place LIMIT ${count})`;
}

/** The totals and rows that a change writes. */
export interface Written {
  totals: Total[];
  rows: Row[];
  /** How many records of each user leave the audit trail, which is full. */
  surplus: ReadonlyMap<string, number>;
}

/** Finds room for the new records of the audit trail. Of very many by one user, some are not stored at all. */
function roomInTrail(books: StoredBooks, { audit }: Changeset) {
  const stored = books.sums(TRAIL_TOTAL);
  const surplus = surplusOf(countedByUser(audit, new Map(stored)));
  const former = new Map([...surplus].map(([user, count]) => [user, Math.min(count, stored.get(user) ?? 0)]));
  const unstored = new Map([...surplus].map(([user, count]) => [user, count - (former.get(user) ?? 0)]));
  const kept = withoutSurplus(audit, unstored);
  const added = countedByUser(kept);
  const totals = [...new Set([...added.keys(), ...former.keys()])].map(
    (user): Total => [TRAIL_TOTAL, user, (added.get(user) ?? 0) - (former.get(user) ?? 0)],
  );
  return { audit: kept, surplus: former, totals };
}

export function asStored(books: StoredBooks, changes: Changeset, seq: NumberSeq): Written {
  const surplus = unexplained(changes);
  const trail = roomInTrail(books, changes);
  const more: Total[] = [...trail.totals, ...(surplus ? [[UNEXPLAINED_TOTAL, ...surplus] as const] : [])];
  const rows = rowsOf(books, { ...changes, audit: trail.audit });
  if (!same(books.member('seq'), seq)) rows.push({ member: 'seq', key: ITSELF, place: PLACE_OF_MEMBER, value: seq });
  return {
    totals: changedTotals(books, changes.records, more),
    // The row of a new list can be there twice: from its first record, and from the list itself.
    rows: [...new Map(rows.map((row) => [joined(row.member, row.key), row])).values()],
    surplus: trail.surplus,
  };
}

/** Stores checked changes as the next version of the document. `isStaged` says that `stageChanges` has written them. */
export async function storeChanges(
  tx: Queries,
  row: CompanyRow,
  { changes, written: { totals, rows, surplus } }: { changes: Changeset; written: Written },
  isStaged: boolean,
): Promise<void> {
  const [company, version] = [row.id, row.version + 1];
  const place = { tx, company, version };
  await Promise.all([
    ...(isStaged ? [putStaged(place)] : [putTotals(tx, company, totals), put(place, rows)]),
    remember(place, changes),
    shortenTrail(place, surplus),
    tx.run`UPDATE company SET version = ${version} WHERE id = ${company}`,
  ]);
  if (version % TIDIED_EVERY === 0) {
    const oldest = version - REMEMBERED;
    await tx.run`DELETE FROM record WHERE company = ${company} AND text = '' AND version < ${oldest}`;
    await tx.run`DELETE FROM history WHERE company = ${company} AND until < ${oldest}`;
    await tx.run`DELETE FROM upload WHERE company = ${company} AND version < ${oldest}`;
    await shortenHistory(place);
  }
}

/** Whether a member of a company document is a list of records, each with a row of its own. */
export const isList = (member: string): boolean => member === 'audit' || COLLECTIONS.some(({ name }) => name === member);

/** The rows of a member; of a list, those of its records from a place on. */
function rowsOfMember(member: string, value: unknown, from = 0): Row[] {
  const itself = { member, key: ITSELF, place: PLACE_OF_MEMBER, value };
  if (!isList(member)) return [itself];
  const rows = (value as readonly AnyRecord[]).map((record, n) => ({
    member,
    key: member === 'audit' ? String(from + n) : keyIn(member, record),
    place: from + n,
    value: record,
  }));
  return from ? rows : [{ ...itself, value: [] }, ...rows];
}

/**
 * Starts a new document in place of the stored one, as its next version. The returned function stores a member; lists can
 * be passed in parts. The totals are counted with the next upload, unless the caller counts them.
 */
export async function startDocument(
  tx: Queries,
  { id: company, version }: Pick<CompanyRow, 'id' | 'version'>,
): Promise<(member: string, value: unknown) => Promise<void>> {
  const place = { tx, company, version: version + 1 };
  await tx.run`DELETE FROM record WHERE company = ${company}`;
  await tx.run`DELETE FROM history WHERE company = ${company}`;
  await tx.run`DELETE FROM total WHERE company = ${company}`;
  await tx.run`UPDATE company SET version = ${version + 1}, replaced = ${version + 1}, totals = '' WHERE id = ${company}`;

  const lengths = new Map<string, number>();
  return async (member, value) => {
    if (TENANT_MEMBERS.includes(member)) return;
    const from = lengths.get(member) ?? 0;
    if (isList(member)) lengths.set(member, from + (value as readonly AnyRecord[]).length);
    await put(place, rowsOfMember(member, value, from));
  };
}

/** What replacing the books may change in them. */
export type Adapted = Pick<CompanyData, 'settings' | 'audit'>;

/**
 * Large changes and whole documents are first written into temporary tables: to copy these to the others takes a fraction
 * of the time. They stay until the connection closes or stages something else.
 */
async function createStage(own: Queries): Promise<void> {
  await own.run`DROP TABLE IF EXISTS staged_record`;
  await own.run`DROP TABLE IF EXISTS staged_total`;
  await own.run`CREATE TEMP TABLE staged_record (member TEXT, key TEXT, place INTEGER, text TEXT)`;
  await own.run`CREATE TEMP TABLE staged_total (name TEXT, key TEXT, amount DOUBLE PRECISION)`;
}

const stageRows = (own: Queries, rows: readonly Row[]): Promise<void> =>
  inBatches(
    rows,
    (batch) => own.run`
      INSERT INTO staged_record (member, key, place, text)
      VALUES ${batch.map(({ member, key, place, value }) => [member, key, place, cjs(value)])}`,
  );

async function putStaged({ tx, company, version }: Place): Promise<void> {
  // `WHERE true` tells SQLite that a join doesn't go on with ON CONFLICT.
  await tx.run`
    INSERT INTO record (company, member, key, place, version, text)
    SELECT ${company}, member, key, place, CAST(${version} AS INTEGER), text FROM staged_record WHERE true
    ON CONFLICT (company, member, key) DO UPDATE SET version = excluded.version, text = excluded.text`;
  await putStagedTotals(tx, company);
}

export async function stageChanges(own: Queries, { totals, rows }: Pick<Written, 'totals' | 'rows'>): Promise<void> {
  await createStage(own);
  await stageRows(own, rows);
  await stageTotals(own, totals);
}

/** Stages a document, all but what `storeStaged` adds. */
export async function stageDocument(own: Queries, doc: CompanyData): Promise<void> {
  await createStage(own);
  for (const [name, value] of Object.entries(doc))
    if (value !== undefined && !['settings', 'audit', ...TENANT_MEMBERS].includes(name))
      await stageRows(own, rowsOfMember(name, value));
  await stageTotals(own, await totalsOf({ ...doc, audit: [] }));
}

/** Replaces the whole stored document by the staged one, as its next version. */
export async function storeStaged(
  tx: Queries,
  row: Pick<CompanyRow, 'id' | 'version'>,
  { settings, audit }: Adapted,
): Promise<void> {
  const add = await startDocument(tx, row);
  await putStaged({ tx, company: row.id, version: row.version + 1 });
  await add('settings', settings);
  const trail = shortened(audit);
  await add('audit', trail);
  const counts = [...countedByUser(trail)].map(([user, count]): Total => [TRAIL_TOTAL, user, count]);
  await putTotals(tx, row.id, counts);
  await tx.run`UPDATE company SET totals = ${basisOfTotals(settings)} WHERE id = ${row.id}`;
}

/**
 * Stores the staged totals in place of the former ones. Also splits lists that an earlier release stored as a single value.
 */
export async function updateTotals(tx: Queries, { id: company, version }: CompanyRow, settings: CompanySettings): Promise<void> {
  const rows = await tx.all<{ member: string; text: string }>`
    SELECT member, text FROM record WHERE company = ${company} AND key = '' AND text LIKE '[{%'`;
  const lists = rows.filter(({ member }) => isList(member));
  for (const { member, text } of lists) await put({ tx, company, version: version + 1 }, rowsOfMember(member, JSON.parse(text)));
  if (lists.length) await tx.run`UPDATE company SET version = ${version + 1} WHERE id = ${company}`;
  await replaceTotals(tx, company, settings);
}
