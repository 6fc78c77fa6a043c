import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { hashOf } from '../../src/cloud/merging/hash.rules.ts';
import { listOf } from '../../src/kernel/state.ts';
import { type AnyRecord, BookIndex, type Change, SUMS } from '../../src/ledger/books.ts';
import { COLLECTIONS } from '../../src/ledger/posting/collections.ts';
import type { CompanyData, CompanySettings } from '../../src/ledger/records.ts';
import { inBatches } from '../database/batches.ts';
import type { Queries } from '../database/database.ts';
import type { StoredBooks } from './stored-books.ts';

/** The totals of `SUMS`, which rules read. They are stored for each company and updated with every change. */

/** Increase it when a function that the sums call gives other results: all stored totals are then recalculated. */
const VERSION = 2;

/**
 * The hash of the definitions of all sums. It is the same as long as the server runs, as modules only add sums when
 * they load.
 */
let definitions = '';

function hashOfDefinitions(): string {
  const sources = [...SUMS].map(([name, parts]) => [
    name,
    typeof parts === 'function' ? String(parts) : Object.entries(parts).map(([list, part]) => [list, String(part)]),
  ]);
  return hashOf([VERSION, sources]);
}

/** A hash of everything but the records that totals depend on: the definitions of the sums, the currency and the tax rates. */
export function basisOfTotals({ currency, taxes }: CompanySettings): string {
  definitions ||= hashOfDefinitions();
  return hashOf([definitions, currency, taxes]);
}

export type Total = readonly [name: string, key: string, amount: number];

export async function putTotals(tx: Queries, company: string, totals: readonly Total[]): Promise<void> {
  // Amounts have few decimals: rounding removes the errors of adding floating-point numbers.
  const rows = totals.map(([name, key, amount]) => [company, name, key, Math.round(amount * 1e6) / 1e6] as const);
  const isZero = ([, , , amount]: (typeof rows)[number]): boolean => !amount;
  await inBatches(
    rows.filter((row) => !isZero(row)),
    (batch) => tx.run`
      INSERT INTO total (company, name, key, amount) VALUES ${batch}
      ON CONFLICT (company, name, key) DO UPDATE SET amount = excluded.amount`,
  );
  await inBatches(
    rows.filter(isZero).map(([, name, key]) => [name, key]),
    (batch) => tx.run`DELETE FROM total WHERE company = ${company} AND (name, key) IN (VALUES ${batch})`,
  );
}

/** The new values of the totals that change with the records. `more` has further differences, which don't come from records. */
export function changedTotals(books: StoredBooks, records: readonly RecordChange[], more: readonly Total[]): Total[] {
  const index = new BookIndex();
  for (const record of records) index.change(record as Change, books.settings);
  const differences = [...index.totals(), ...more];
  return differences.map(([name, key, amount]) => [name, key, books.sum(name, key) + amount]);
}

/** All totals of a document. */
export function totalsOf(doc: CompanyData): Total[] {
  const index = new BookIndex();
  for (const { name } of COLLECTIONS)
    for (const after of listOf<AnyRecord>(doc, name)) index.change({ list: name, after } as unknown as Change, doc.settings);
  return [...index.totals()];
}

/** Recalculates all totals of a company from its document. */
export async function countTotals(tx: Queries, company: string, doc: CompanyData): Promise<void> {
  await tx.run`DELETE FROM total WHERE company = ${company}`;
  await putTotals(tx, company, totalsOf(doc));
  await tx.run`UPDATE company SET totals = ${basisOfTotals(doc.settings)} WHERE id = ${company}`;
}
