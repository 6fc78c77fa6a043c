import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { hashOf } from '../../src/cloud/merging/hash.rules.ts';
import { listOf } from '../../src/kernel/state.ts';
import { type AnyRecord, BookIndex, type Change, differenceOf, SUMS } from '../../src/ledger/books.ts';
import { COLLECTIONS } from '../../src/ledger/posting/collections.ts';
import type { CompanyData, CompanySettings } from '../../src/ledger/records.ts';
import { inBatches, nextTurn } from '../database/batches.ts';
import type { Queries } from '../database/database.ts';
import { hashOfRules } from './rules-hash.ts';
import type { StoredBooks } from './stored-books.ts';

/** The totals of `SUMS`, which rules read. They are stored for each company and updated with every change. */

/** Set by the build, which has no sources to read. */
declare const __RULES__: string | undefined;
const RULES = typeof __RULES__ === 'undefined' ? hashOfRules() : __RULES__;

/**
 * A hash of everything but the records that totals depend on: the rules, the currency and the tax rates. Totals with another
 * one are counted again, so no change of a calculation leaves old totals behind.
 */
export const basisOfTotals = ({ currency, taxes }: CompanySettings): string => hashOf([RULES, currency, taxes]);

export type Total = readonly [name: string, key: string, amount: number];

/** Amounts have few decimals: rounding removes the errors of adding floating-point numbers. */
const rounded = (amount: number): number => Math.round(amount * 1e6) / 1e6;

export async function putTotals(tx: Queries, company: string, totals: readonly Total[]): Promise<void> {
  const rows = totals.map(([name, key, amount]) => [company, name, key, rounded(amount)] as const);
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

/** Writes totals into the temporary table from which `putStagedTotals` copies them. */
export async function stageTotals(own: Queries, totals: readonly Total[]): Promise<void> {
  const rows = totals.map(([name, key, amount]) => [name, key, rounded(amount)] as const);
  await inBatches(rows, (batch) => own.run`INSERT INTO staged_total (name, key, amount) VALUES ${batch}`);
}

export async function putStagedTotals(tx: Queries, company: string): Promise<void> {
  await tx.run`
    INSERT INTO total (company, name, key, amount)
    SELECT ${company}, name, key, amount FROM staged_total WHERE amount <> 0
    ON CONFLICT (company, name, key) DO UPDATE SET amount = excluded.amount`;
  await tx.run`
    DELETE FROM total
    WHERE company = ${company} AND (name, key) IN (SELECT name, key FROM staged_total WHERE amount = 0)`;
}

/** The new values of the totals that change with the records. `more` has further differences, which don't come from records. */
export function changedTotals(books: StoredBooks, records: readonly RecordChange[], more: readonly Total[]): Total[] {
  const differences = [...differenceOf(records as Change[], books.settings).totals(), ...more];
  return differences.map(([name, key, amount]) => [name, key, books.sum(name, key) + amount]);
}

/** Records that are counted at once. A company with 10,000 entries takes a second, in which others get their turn. */
const COUNTED = 100;

/** Counts the totals of a document. */
export async function totalsOf(doc: CompanyData): Promise<Total[]> {
  const index = new BookIndex();
  for (const list of ['audit', ...COLLECTIONS.map(({ name }) => name)]) {
    for (const [n, after] of listOf<AnyRecord>(doc, list).entries()) {
      index.change({ list, after } as unknown as Change, doc.settings);
      if (n % COUNTED === COUNTED - 1) await nextTurn();
    }
  }
  return [...index.totals()];
}

/** Stores the staged totals in place of those of all sums. */
export async function replaceTotals(tx: Queries, company: string, settings: CompanySettings): Promise<void> {
  await tx.run`DELETE FROM total WHERE company = ${company} AND name IN (VALUES ${[...SUMS.keys()].map((name) => [name])})`;
  await putStagedTotals(tx, company);
  await tx.run`UPDATE company SET totals = ${basisOfTotals(settings)} WHERE id = ${company}`;
}
