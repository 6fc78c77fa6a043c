import type { MemberChange, RecordChange } from '../src/cloud/changesets.rules.ts';
import { cjs } from '../src/cloud/hash.rules.ts';
import { TENANT_MEMBERS } from '../src/cloud/patch.rules.ts';
import { AUDIT_LONGEST } from '../src/ledger/audit.ts';
import { type AnyRecord, keyIn } from '../src/ledger/books.ts';
import { COLLECTIONS } from '../src/ledger/collections.ts';
import type { AuditRecord, CompanyData, CompanySettings } from '../src/ledger/records.ts';
import type { CompanyRow } from './companies.ts';
import { PLACE_OF_MEMBER } from './company-copies.ts';
import type { Queries } from './database.ts';
import type { Judged } from './judging.ts';
import { ITSELF, type StoredBooks } from './stored-books.ts';
import { addToTotals, basisOfTotals, countTotals, inBatches } from './totals.ts';
import { UNEXPLAINED_TOTAL, unexplained } from './trail-rules.ts';

/**
 * How a company document is stored: a row for each record of a list and for each member itself, with the version
 * that wrote it. What is deleted stays as an empty text for a while, so that others learn of it.
 */

/** Number of past versions kept for merging. */
export const REMEMBERED = 2000;
/** Every so many versions, what is older is deleted. */
const TIDIED_EVERY = 64;

interface Place {
  tx: Queries;
  company: string;
  /** The version that the change makes. */
  version: number;
}

async function put({ tx, company, version }: Place, member: string, key: string, value: unknown, place: number): Promise<void> {
  await tx.run`
    INSERT INTO record (company, member, key, place, version, text)
    VALUES (${company}, ${member}, ${key}, ${place}, ${version}, ${cjs(value)})
    ON CONFLICT (company, member, key) DO UPDATE SET place = excluded.place, version = excluded.version, text = excluded.text`;
}

async function change({ tx, company, version }: Place, member: string, key: string, value: unknown): Promise<void> {
  await tx.run`
    UPDATE record SET version = ${version}, text = ${cjs(value)}
    WHERE company = ${company} AND member = ${member} AND key = ${key}`;
}

/** The place after all records of a list. */
async function nextPlace({ tx, company }: Place, member: string): Promise<number> {
  const row = await tx.get<{ last: number | null }>`
    SELECT max(place) AS last FROM record WHERE company = ${company} AND member = ${member} AND place >= 0`;
  return (row?.last ?? -1) + 1;
}

/** Keeps an earlier value of what pages send whole, for those that have changed that version of it. */
async function remember({ tx, company, version }: Place, member: string, key: string, value: unknown): Promise<void> {
  await tx.run`
    INSERT INTO history (company, member, key, until, text) VALUES (${company}, ${member}, ${key}, ${version - 1}, ${cjs(value)})`;
}

async function storeRecords(place: Place, list: string, changes: readonly RecordChange[]): Promise<void> {
  let next = changes.some(({ was }) => !was) ? await nextPlace(place, list) : 0;
  if (!next && changes.some(({ was }) => !was)) await put(place, list, ITSELF, [], PLACE_OF_MEMBER);
  await Promise.all(
    changes.map(async ({ was, is }) => {
      const key = keyIn(list, (is ?? was) as AnyRecord);
      const at = was ? 0 : next++;
      // Accounts travel as one member.
      if (list === 'accounts') await remember(place, list, key, was);
      await (was ? change(place, list, key, is) : put(place, list, key, is, at));
    }),
  );
}

async function storeMember(place: Place, { name, was, is }: MemberChange): Promise<void> {
  await remember(place, name, ITSELF, was);
  await put(place, name, ITSELF, is, PLACE_OF_MEMBER);
}

/** Adds to the audit trail, which keeps the newest records. */
async function storeTrail(place: Place, records: readonly AuditRecord[]): Promise<void> {
  if (!records.length) return;
  const first = await nextPlace(place, 'audit');
  await Promise.all(records.map((record, n) => put(place, 'audit', String(first + n), record, first + n)));
  const { tx, company, version } = place;
  await tx.run`
    UPDATE record SET version = ${version}, text = ''
    WHERE company = ${company} AND member = 'audit' AND place >= 0 AND place < ${first + records.length - AUDIT_LONGEST} AND text <> ''`;
}

/** Stores judged changes as the next version of the document. */
export async function storeChanges(tx: Queries, row: CompanyRow, books: StoredBooks, { changes, seq }: Judged): Promise<number> {
  const [company, version] = [row.id, row.version + 1];
  const place = { tx, company, version };
  const surplus = unexplained(changes);
  await addToTotals(tx, company, books, changes.records, surplus ? [[UNEXPLAINED_TOTAL, ...surplus]] : []);
  for (const list of new Set(changes.records.map((record) => record.list)))
    await storeRecords(
      place,
      list,
      changes.records.filter((record) => record.list === list),
    );
  for (const member of changes.members) await storeMember(place, member);
  const counters = await books.ask(() => books.member('seq'));
  if (cjs(counters) !== cjs(seq)) await put(place, 'seq', ITSELF, seq, PLACE_OF_MEMBER);
  await storeTrail(place, changes.audit);
  await tx.run`UPDATE company SET version = ${version} WHERE id = ${company}`;
  if (version % TIDIED_EVERY === 0) {
    const oldest = version - REMEMBERED;
    await tx.run`DELETE FROM record WHERE company = ${company} AND text = '' AND version < ${oldest}`;
    await tx.run`DELETE FROM history WHERE company = ${company} AND until < ${oldest}`;
    await tx.run`DELETE FROM upload WHERE company = ${company} AND version < ${oldest}`;
  }
  return version;
}

const isList = (member: string): boolean => member === 'audit' || COLLECTIONS.some(({ name }) => name === member);

async function storeList(place: Place, member: string, records: readonly AnyRecord[]): Promise<void> {
  await put(place, member, ITSELF, [], PLACE_OF_MEMBER);
  await inBatches(records, (record, at) =>
    put(place, member, member === 'audit' ? String(at) : keyIn(member, record), record, at),
  );
}

/** Puts a whole document in the place of what is stored, as the next version. */
export async function storeDocument(tx: Queries, { id: company, version }: CompanyRow, doc: CompanyData): Promise<void> {
  const place = { tx, company, version: version + 1 };
  await tx.run`DELETE FROM record WHERE company = ${company}`;
  await tx.run`DELETE FROM history WHERE company = ${company}`;
  for (const [name, value] of Object.entries(doc)) {
    if (value === undefined || TENANT_MEMBERS.includes(name)) continue;
    if (isList(name)) await storeList(place, name, value as AnyRecord[]);
    else await put(place, name, ITSELF, value, PLACE_OF_MEMBER);
  }
  await countTotals(tx, company, doc);
  await tx.run`UPDATE company SET version = ${version + 1}, replaced = ${version + 1} WHERE id = ${company}`;
}

/**
 * Counts the totals of a company anew when they rest on something that has changed: the definitions of a new
 * release, the currency, a tax rate. Lists that an earlier release stored as one value get rows for their records.
 */
export async function updateTotals(
  tx: Queries,
  { id: company, version, totals }: CompanyRow,
  settings: CompanySettings,
  read: () => Promise<CompanyData>,
): Promise<void> {
  if (totals === basisOfTotals(settings)) return;
  const rows = await tx.all<{ member: string; text: string }>`
    SELECT member, text FROM record WHERE company = ${company} AND key = '' AND text LIKE '[{%'`;
  for (const { member, text } of rows)
    if (isList(member)) await storeList({ tx, company, version: version + 1 }, member, JSON.parse(text));
  await countTotals(tx, company, await read());
}
