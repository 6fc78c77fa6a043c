import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { hashOf } from '../../src/cloud/merging/hash.rules.ts';
import { listOf } from '../../src/kernel/state.ts';
import { type AnyRecord, BookIndex, type Change, differenceOf, readerOf, SUMS } from '../../src/ledger/books.ts';
import { COLLECTIONS } from '../../src/ledger/posting/collections.ts';
import type { CompanyData, CompanySettings } from '../../src/ledger/records.ts';
import { inBatches, nextTurn } from '../database/batches.ts';
import type { Queries } from '../database/database.ts';
import type { StoredBooks } from './stored-books.ts';

/** The totals of `SUMS`, which rules read. They are stored for each company and updated with every change. */

/**
 * Sums that call a function which gives other results than before: add or increase their number, and their stored totals
 * are recalculated. All others keep theirs, so that two releases don't recalculate them in turns during an update.
 */
const VERSIONS: Readonly<Record<string, number>> = { 'order made twice': 3 };
const FIRST_VERSION = 2;

/** The source of a function without the numbers that bundlers add to names, which differ between releases. */
const sourceOf = (part: unknown): string => String(part).replace(/\$\d+\b/g, '');

let hashes: readonly { name: string; hash: string }[] | undefined;

/** A hash for each sum. They are the same as long as the server runs, as modules only add sums when they load. */
function hashesOfSums(): NonNullable<typeof hashes> {
  hashes ??= [...SUMS]
    .map(([name, parts]) => {
      const sources =
        typeof parts === 'function' ? sourceOf(parts) : Object.entries(parts).map(([list, part]) => [list, sourceOf(part)]);
      return { name, hash: hashOf([VERSIONS[name] ?? FIRST_VERSION, name, sources]) };
    })
    .toSorted((a, b) => (a.name < b.name ? -1 : 1));
  return hashes;
}

const hashOfSettings = ({ currency, taxes }: CompanySettings): string => hashOf([currency, taxes]);

/** Hashes of everything but the records that totals depend on: the currency and the tax rates, then each sum. */
export const basisOfTotals = (settings: CompanySettings): string =>
  [hashOfSettings(settings), ...hashesOfSums().map(({ hash }) => hash)].join(' ');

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

/** The totals of a document for some sums. */
export async function totalsOf(doc: CompanyData, sums: readonly string[]): Promise<Total[]> {
  const index = new BookIndex();
  for (const list of ['audit', ...COLLECTIONS.map(({ name }) => name)]) {
    if (!sums.some((sum) => readerOf(SUMS.get(sum) ?? {}, list))) continue;
    for (const [n, after] of listOf<AnyRecord>(doc, list).entries()) {
      index.change({ list, after } as unknown as Change, doc.settings);
      if (n % COUNTED === COUNTED - 1) await nextTurn();
    }
  }
  return [...index.totals()].filter(([name]) => sums.includes(name));
}

/** Counts the totals again whose stored basis is not that of now: another release, currency or tax rate. */
export async function outdatedTotals(
  stored: string,
  settings: CompanySettings,
  read: () => Promise<CompanyData>,
): Promise<{ sums: string[]; totals: Total[] }> {
  const known = new Set(stored.split(' '));
  const isKnown = known.has(hashOfSettings(settings));
  const sums = hashesOfSums()
    .filter(({ hash }) => !isKnown || !known.has(hash))
    .map(({ name }) => name);
  return { sums, totals: sums.length ? await totalsOf(await read(), sums) : [] };
}

/** Stores the staged totals in place of those of some sums. */
export async function replaceTotals(
  tx: Queries,
  company: string,
  sums: readonly string[],
  settings: CompanySettings,
): Promise<void> {
  for (const sum of sums) await tx.run`DELETE FROM total WHERE company = ${company} AND name = ${sum}`;
  await putStagedTotals(tx, company);
  await tx.run`UPDATE company SET totals = ${basisOfTotals(settings)} WHERE id = ${company}`;
}
