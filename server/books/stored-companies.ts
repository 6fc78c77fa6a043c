import type { CompanyReply } from '../../src/cloud/contract.ts';
import type { RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { same } from '../../src/cloud/merging/hash.rules.ts';
import { oneAtATime } from '../../src/kernel/one-at-a-time.ts';
import { slot } from '../../src/kernel/slot.ts';
import { booksOf } from '../../src/ledger/books.ts';
import type { CompanyData, CompanySettings, StockMove } from '../../src/ledger/records.ts';
import { tooLargeBooks } from '../../src/ledger/rules/size-rules.ts';
import { JsonText } from '../base/json.ts';
import { transactionFor } from '../base/transactions.ts';
import {
  type Copy,
  createCopies,
  documentOf,
  listIn,
  parseRecords,
  sharedDocumentOf,
  textsOf,
  type View,
} from '../database/company-copies.ts';
import type { Database, Queries } from '../database/database.ts';
import { misshapenIn, withKnownMembers } from '../forms/index.ts';
import { Refusal } from '../refusals.ts';
import type { Writer } from '../rules/rights.ts';
import type { AppOptions } from '../settings.ts';
import { platformChanged } from '../stores.ts';
import { newsSince, seenNews } from './company-news.ts';
import { type Judged, newSettings, refuse } from './judging.ts';
import {
  type Adapted,
  type CompanyRow,
  stageChanges,
  stageDocument,
  storeChanges,
  storeStaged,
  updateTotals,
} from './record-rows.ts';
import { checkSpaceForBooks } from './space.ts';
import { ITSELF, StoredBooks } from './stored-books.ts';
import { basisOfTotals, totalsOf } from './totals.ts';

/** Reads the documents of companies from the database and stores their next versions, for `companies.ts` and `upload-tries.ts`. */

export interface Change {
  id: string;
  changes: readonly RecordChange[];
}

/** Looks up what the user of a request sees. */
export type Viewer = () => Promise<View | undefined>;

/** The document as part of a reply. */
export async function dataOf(copy: Copy, view: View | undefined): Promise<CompanyData> {
  if (view) await parseRecords(copy, view);
  return new JsonText(textsOf(copy, view)) as unknown as CompanyData;
}

/** Only these members of a document. */
export async function membersOf(queries: Queries, id: string, names: readonly string[]): Promise<CompanyData> {
  const rows = await queries.all<{ member: string; key: string; text: string }>`
    SELECT member, key, text FROM record
    WHERE company = ${id} AND member IN (VALUES ${names.map((name) => [name])}) AND text <> '' ORDER BY place`;
  const members: Record<string, unknown> = {};
  for (const { member, key, text } of rows) {
    const list = members[member];
    if (key !== ITSELF && Array.isArray(list)) list.push(JSON.parse(text));
    else members[member] = JSON.parse(text);
  }
  return members as unknown as CompanyData;
}

/**
 * Thrown within a transaction, where nobody else could save, when something has to be done that takes long: it is done
 * first, and the transaction begins again.
 */
export class DoFirst extends Error {
  readonly work: () => Promise<unknown>;
  constructor(work: () => Promise<unknown>) {
    super('The transaction needs something that takes long');
    this.work = work;
  }
}

/** How often a transaction begins. The last one does everything itself, so that nobody is kept from saving by others. */
const TRIES = 3;

/** Checks whole books and stages them. The former audit trail may go on in place of theirs. */
export async function stage(own: Queries, data: CompanyData): Promise<void> {
  const { audit: _audit, ...others } = data;
  refuse(misshapenIn(others as CompanyData));
  const wrong = tooLargeBooks(booksOf(data));
  if (wrong) throw new Refusal(422, wrong.ar, wrong.en);
  await stageDocument(own, withKnownMembers(data));
}

export function createStoredCompanies(db: Database, space: number, isHelper: AppOptions['isHelper']) {
  const copies = createCopies(isHelper);
  /**
   * Called for every change, within the transaction that stores it: writes through `tx` are committed or rolled back
   * together with it. To read the changed books, await `written` first.
   */
  const stored = slot<[change: Change & { version: number; tx: Queries; written: Promise<void> }], Promise<void>>();

  /** When several requests need the same work first, it is done for one of them, and the others find it done. */
  const inOrder = oneAtATime();
  async function prepared<T>(run: (isLast: boolean) => Promise<T>, tries = TRIES): Promise<T> {
    try {
      return await run(tries === 1);
    } catch (error) {
      if (!(error instanceof DoFirst)) throw error;
      await inOrder(error.work);
      return prepared(run, tries - 1);
    }
  }

  const parsedCopy = async (id: string, list?: string): Promise<Copy> => parseRecords(await copies.read(db, id, list));
  const read = async (id: string): Promise<CompanyData> => sharedDocumentOf(await parsedCopy(id));
  async function readWithin(tx: Queries, id: string, isLast: boolean, list?: string): Promise<Copy> {
    const copy = await copies.readWithin(tx, id, isLast, list);
    if (!copy) throw new DoFirst(() => parsedCopy(id, list));
    return copy;
  }
  const movesIn = async (copy: Promise<Copy>): Promise<StockMove[]> => listIn(await copy, 'moves') as StockMove[];
  /** The books within a transaction. */
  const storedBooks = (tx: Queries, id: string, isLast: boolean): StoredBooks =>
    new StoredBooks(tx, id, () => movesIn(readWithin(tx, id, isLast, 'moves')));
  /** The books before a transaction. */
  const booksBefore = (id: string): StoredBooks => new StoredBooks(db, id, () => movesIn(parsedCopy(id, 'moves')));

  /** The subscriber of each company, which never changes. */
  const subscribers = new Map<string, string>();
  async function transaction<T>(id: string, ...work: Parameters<typeof db.atomic<T>>): Promise<T> {
    const known = subscribers.get(id) ?? (await db.get<{ tenant: string }>`SELECT tenant FROM company WHERE id = ${id}`)?.tenant;
    if (known) subscribers.set(id, known);
    return transactionFor(db, known ?? id, ...work);
  }

  const rowOf = (queries: Queries, id: string): Promise<CompanyRow | undefined> =>
    queries.get<CompanyRow>`SELECT id, version, created, replaced, totals FROM company WHERE id = ${id}`;

  async function lock(tx: Queries, id: string): Promise<CompanyRow> {
    const [, row] = await Promise.all([tx.lock(id), rowOf(tx, id)]);
    return row as CompanyRow;
  }

  /**
   * The current document. If the page names its version, it gets only the changes since then, as far as they are kept. `viewer`
   * is asked after reading: a new role may show more of the version that was read.
   */
  async function present(id: string, since: number | undefined, viewer: Viewer): Promise<Omit<CompanyReply, 'renum'>> {
    const latest = since !== undefined && (await newsSince(db, id, since));
    if (latest) return { ...latest, news: seenNews(latest.news, await viewer()) };
    const copy = await copies.read(db, id);
    return { data: await dataOf(copy, await viewer()), version: copy.version };
  }

  /** Copies the company's names from its settings to the list of companies. */
  async function takeNames(tx: Queries, id: string, { company }: CompanySettings, { operator }: Writer): Promise<void> {
    const [ar, en] = [company.ar || '', company.en || ''];
    const changed = await tx.run`
      UPDATE company SET ar = CASE WHEN ${ar} = '' THEN ar ELSE ${ar} END, en = CASE WHEN ${en} = '' THEN en ELSE ${en} END
      WHERE id = ${id} AND (${ar} NOT IN ('', ar) OR ${en} NOT IN ('', en))`;
    // The operator's page updates the names in its own store and uploads that.
    if (changed && !operator) await platformChanged(tx);
  }

  /** Stores checked changes as the next version. */
  async function store(tx: Queries, row: CompanyRow, judged: Judged, writer: Writer, isStaged = false): Promise<void> {
    const settings = newSettings(judged.changes);
    const written = storeChanges(tx, row, judged, isStaged);
    await Promise.all([
      written,
      settings && takeNames(tx, row.id, settings, writer),
      ...stored({ id: row.id, changes: judged.changes.records, version: row.version + 1, tx, written }),
    ]);
  }

  /** Replaces the whole books by the staged ones: for a new company, a restored backup or a fresh start. */
  async function replace(tx: Queries, row: CompanyRow, adapted: Adapted, writer: Writer): Promise<number> {
    refuse(misshapenIn({ audit: adapted.audit } as CompanyData));
    await checkSpaceForBooks(tx, row.id, space);
    await storeStaged(tx, row, adapted);
    await takeNames(tx, row.id, adapted.settings, writer);
    return row.version + 1;
  }

  /** Brings the totals up to date while others can save. If somebody does, it has no effect. */
  async function recount(id: string): Promise<void> {
    const row = await rowOf(db, id);
    const { settings } = await membersOf(db, id, ['settings']);
    if (!row || row.totals === basisOfTotals(settings)) return;
    const totals = await totalsOf(await read(id));
    await transaction(
      id,
      async (tx) => {
        if (same(row, await lock(tx, id))) await updateTotals(tx, row, settings);
      },
      (own) => stageChanges(own, { totals, rows: [] }),
    );
  }

  /** Counts totals again whose basis has changed. During an update, servers of two releases change it in turns. */
  async function checkTotals(tx: Queries, row: CompanyRow, settings: CompanySettings, isLast: boolean): Promise<void> {
    if (row.totals === basisOfTotals(settings)) return;
    if (!isLast) throw new DoFirst(() => recount(row.id));
    const totals = await totalsOf(documentOf(await readWithin(tx, row.id, isLast)));
    await stageChanges(tx, { totals, rows: [] });
    await updateTotals(tx, row, settings);
  }

  return {
    copies,
    stored,
    prepared,
    read,
    readWithin,
    storedBooks,
    booksBefore,
    transaction,
    rowOf,
    lock,
    present,
    store,
    replace,
    checkTotals,
  };
}
export type StoredCompanies = ReturnType<typeof createStoredCompanies>;
