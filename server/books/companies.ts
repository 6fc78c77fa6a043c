import '../../src/ledger/rules/rules.ts';
import type { BootstrapReply, CompanyReply, CompanyUpload } from '../../src/cloud/contract.ts';
import type { Changeset, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs, docHashOfTexts, isCompared, same } from '../../src/cloud/merging/hash.rules.ts';
import type { Renumbering } from '../../src/cloud/merging/numbers.rules.ts';
import { nowISO } from '../../src/kernel/clock.ts';
import { oneAtATime } from '../../src/kernel/one-at-a-time.ts';
import { slot } from '../../src/kernel/slot.ts';
import { listOf, type User } from '../../src/kernel/state.ts';
import { booksOf, type ListName } from '../../src/ledger/books.ts';
import type { AuditRecord, CompanyData, CompanySettings, StockMove } from '../../src/ledger/records.ts';
import { tooLargeBooks } from '../../src/ledger/rules/size-rules.ts';
import { JsonText } from '../base/json.ts';
import { createQueue } from '../base/queue.ts';
import { transactionFor } from '../base/transactions.ts';
import {
  type Copy,
  createCopies,
  documentOf,
  LargeBooks,
  listIn,
  parseRecords,
  REMEMBERED,
  sharedDocumentOf,
  textsOf,
  textsOfMembers,
  type View,
} from '../database/company-copies.ts';
import type { Database, Queries } from '../database/database.ts';
import { checkLists, misshapenIn, withKnownMembers } from '../forms/index.ts';
import { conflict, notYours, Refusal, refusalOf } from '../refusals.ts';
import { changesMadeBy, reading } from '../rules/own-changes.ts';
import { permittedBooks, rightsOf, type Writer } from '../rules/rights.ts';
import { guardDocument, SERVICE_MEMBERS } from '../rules/service-guard.ts';
import { continuedTrail } from '../rules/trail-rules.ts';
import { viewOf } from '../rules/views.ts';
import type { AppOptions } from '../settings.ts';
import { platformChanged } from '../stores.ts';
import { newsSince, seenNews } from './company-news.ts';
import { type Judged, judgeOwn, judgeUpload, newSettings, refuse } from './judging.ts';
import { basesOf, mergePatch } from './patches.ts';
import {
  type Adapted,
  type CompanyRow,
  stageChanges,
  stageDocument,
  storeChanges,
  storeStaged,
  updateTotals,
} from './record-rows.ts';
import { checkSpaceForBooks, SPACE } from './space.ts';
import { ITSELF, StoredBooks } from './stored-books.ts';
import { basisOfTotals, totalsOf } from './totals.ts';

/**
 * Reads and changes company documents; nothing else does. To check a change, only the records that it concerns are
 * loaded, not the whole books.
 */

interface Change {
  id: string;
  changes: readonly RecordChange[];
}

/** A stored upload. */
interface Stored {
  /** Whether the page has the new document already. */
  isSame: boolean;
  version: number;
  renum: Renumbering[];
}

const otherBooks = (): Refusal =>
  new Refusal(
    409,
    'بدأت الشركة دفاتر جديدة أو استُعيدت نسخة احتياطية، فلا يُحفظ عمل على الدفاتر السابقة',
    'The company has begun new books or restored a backup, so work on the former books is not saved',
    { code: 'replaced' },
  );

/** What the trail tells of something that was done. */
type Act = Pick<AuditRecord, 'act' | 'what' | 'ref'>;

const recordsOf = (user: string, acts: readonly Act[]): AuditRecord[] => acts.map((act) => ({ at: nowISO(), user, ...act }));

type Documents = Pick<BootstrapReply, 'companies' | 'companyVer'>;

/** A starting page gets documents as long as they have no more characters together. */
const MOST_AT_START = 20e6;

/** Only these members of a document. */
async function membersOf(queries: Queries, id: string, names: readonly string[]): Promise<CompanyData> {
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

type PatchUpload = Extract<CompanyUpload, { patch: unknown }>;

/** Requests everything that an upload certainly needs, so that it is loaded at once. Returns the origin of the books. */
function firstAsked(books: StoredBooks, sent: CompanyUpload, isChecked: boolean): unknown {
  if ('patch' in sent && !isChecked) for (const { c, id } of sent.patch.ops) books.find(c as ListName, id);
  books.member('settings');
  books.member('seq');
  return books.member('created');
}

/** Changes that may be stored. */
interface Checked extends Judged {
  /** The changes as the page has sent them. */
  merged: Changeset;
  /** Whether the page has also sent what it doesn't see, which stays as it is. */
  hasMore: boolean;
}

/** What checking an upload has come to. It holds as long as the company and the rights of the writer stay as they were. */
interface EarlyCheck {
  state: string;
  outcome: PromiseSettledResult<Checked>;
  /** Whether there are so many records that they are also staged before the transaction. */
  isLarge: boolean;
}

/** What a transaction needs to store a patch. */
interface PatchTry {
  sent: PatchUpload;
  writer: Writer;
  early: EarlyCheck | undefined;
  isLast: boolean;
}

const stateOf = (row: CompanyRow, writer: Writer): string => cjs([row, writer]);

/** Uploads with more records or longer text, or with whole members such as settings with a logo, are checked before their transaction. */
const FEW = 20;
const SHORT = 100_000;

const isQuick = ({ patch }: PatchUpload): boolean =>
  patch.ops.length <= FEW && !patch.keys.length && JSON.stringify(patch).length <= SHORT;

/** Those with more records are staged before it, too. */
const MANY = 1000;
/** The most records of an upload: also when they are staged, others wait for some microseconds for each. */
const MOST_RECORDS = 100_000;

const tooManyRecords = (): Refusal =>
  new Refusal(413, 'لا يُحفظ أكثر من 100,000 سجل دفعة واحدة', 'No more than 100,000 records can be saved at once');

/** Accounts are sent as a whole list. */
const recordsIn = ({ patch: { ops, keys } }: PatchUpload): number =>
  keys.reduce((count, { v }) => count + (Array.isArray(v) ? v.length : 0), ops.length);

/**
 * Thrown within a transaction, where nobody else could save, when something has to be done that takes long: it is done
 * first, and the transaction begins again.
 */
class DoFirst extends Error {
  readonly work: () => Promise<unknown>;
  constructor(work: () => Promise<unknown>) {
    super('The transaction needs something that takes long');
    this.work = work;
  }
}

/** How often a transaction begins. The last one does everything itself, so that nobody is kept from saving by others. */
const TRIES = 3;

/** Looks up what the user of a request sees. */
type Viewer = () => Promise<View | undefined>;

/** The document as part of a reply. */
async function dataOf(copy: Copy, view: View | undefined): Promise<CompanyData> {
  if (view) await parseRecords(copy, view);
  return new JsonText(textsOf(copy, view)) as unknown as CompanyData;
}

function ignoreLarge(error: unknown): undefined {
  if (!(error instanceof LargeBooks)) throw error;
}

/** Checks whole books and stages them. The former audit trail may go on in place of theirs. */
async function stage(own: Queries, data: CompanyData): Promise<void> {
  const { audit: _audit, ...others } = data;
  refuse(misshapenIn(others as CompanyData));
  const wrong = tooLargeBooks(booksOf(data));
  if (wrong) throw new Refusal(422, wrong.ar, wrong.en);
  await stageDocument(own, withKnownMembers(data));
}

/** Remembers a stored upload: a page that got no answer sends it again. */
async function noteUpload(
  tx: Queries,
  id: string,
  { upload }: CompanyUpload,
  version: number,
  renum: readonly Renumbering[] = [],
): Promise<void> {
  if (upload) await tx.run`INSERT INTO upload (company, id, version, renum) VALUES (${id}, ${upload}, ${version}, ${cjs(renum)})`;
}

/** `space` is the most that the books of a subscriber may have together. Only a helper reads large books. */
export function createCompanies(db: Database, { space = SPACE, isHelper }: Pick<AppOptions, 'space' | 'isHelper'> = {}) {
  checkLists();
  const copies = createCopies(isHelper);
  /** Rules of modules for uploads. They throw to refuse one. */
  const checks = slot<[change: Change & { tx: Queries }], Promise<void>>();
  /**
   * Called for every change, within the transaction that stores it: writes through `tx` are committed or rolled back
   * together with it. To read the changed books, await `written` first.
   */
  const stored = slot<[change: Change & { version: number; tx: Queries; written: Promise<void> }], Promise<void>>();

  /**
   * Large uploads to a company take turns. Each that is stored makes the early checks of all others outdated, and in the end
   * they would be checked within their transactions.
   */
  const largeTurn = createQueue({ atOnce: 1000, perLane: 1, waiting: 1000 });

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

  async function checkPatch(
    queries: Queries,
    id: string,
    sent: PatchUpload,
    writer: Writer,
    books: StoredBooks,
  ): Promise<Checked> {
    const bases = await basesOf(queries, id, sent);
    const merged = await books.ask(() => mergePatch(sent.patch, books, bases, viewOf(writer)));
    refuse(merged.refused, 'conflict');
    return { ...merged, ...(await judgeUpload(books, merged.changes, writer)), merged: merged.changes };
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

  /** Checks a large upload before its transaction: within it, nobody else could save. */
  async function checkEarly(
    id: string,
    sent: CompanyUpload,
    admit: (tx: Queries) => Promise<Writer>,
  ): Promise<EarlyCheck | undefined> {
    if (!('patch' in sent) || isQuick(sent)) return undefined;
    const [writer, row] = await Promise.all([admit(db), rowOf(db, id)]);
    if (!row?.version) return undefined;
    const [outcome] = await Promise.allSettled([
      checkPatch(db, id, sent, writer, new StoredBooks(db, id, () => movesIn(parsedCopy(id, 'moves')))),
    ]);
    return { state: stateOf(row, writer), outcome, isLarge: recordsIn(sent) > MANY };
  }

  async function uploadPatch(
    tx: Queries,
    row: CompanyRow,
    present: StoredBooks,
    { sent, writer, early, isLast }: PatchTry,
  ): Promise<Stored> {
    const { id } = row;
    const known = Math.max(row.replaced, row.version - REMEMBERED);
    if (sent.version > row.version || (sent.patch.keys.length && sent.version < known)) throw conflict();
    await checkTotals(tx, row, await present.ask(() => present.settings), isLast);

    const outcome = early && early.state === stateOf(row, writer) ? early.outcome : undefined;
    if (outcome?.status === 'rejected') throw outcome.reason;
    // Somebody else has changed the company since: the next try checks and stages the changes again.
    if (!outcome && early?.isLarge) throw new DoFirst(async () => {});
    // The last try may have changed the rows of lists since `present` was loaded.
    const books = isLast ? storedBooks(tx, id, isLast) : present;
    const checked = outcome?.value ?? (await checkPatch(tx, id, sent, writer, books));
    const { merged, hasMore, changes, renum } = checked;
    await Promise.all(checks({ id, changes: changes.records, tx }));

    const version = row.version + 1;
    await Promise.all([
      changes.records.some(({ before }) => !before) && checkSpaceForBooks(tx, id, space),
      noteUpload(tx, id, sent, version, renum),
      store(tx, row, checked, writer, !!outcome && early?.isLarge),
    ]);
    return { isSame: row.version === sent.version && changes === merged && !hasMore, version, renum };
  }

  async function uploadDocument(
    tx: Queries,
    row: CompanyRow,
    sent: Extract<CompanyUpload, { data: unknown }>,
    origin: unknown,
    writer: Writer,
  ): Promise<Stored> {
    if (row.version && !rightsOf(writer).can('setup.manage')) throw notYours();
    // The version only matters while the books are the same: new books replace any version.
    if (row.version !== sent.version && sent.data.created === origin) throw conflict();
    guardDocument(await membersOf(tx, row.id, SERVICE_MEMBERS), sent.data, writer);
    const { settings } = permittedBooks(await membersOf(tx, row.id, ['settings']), sent.data, rightsOf(writer));
    const trail = listOf<AuditRecord>(sent.data, 'audit');
    const former = listOf<AuditRecord>(await membersOf(tx, row.id, ['audit']), 'audit');
    const audit = row.version ? continuedTrail(former, trail, writer) : trail;
    const version = await replace(tx, row, { settings, audit }, writer);
    await noteUpload(tx, row.id, sent, version);
    return { isSame: settings === sent.data.settings && same(audit, trail), version, renum: [] };
  }

  /** Whether a page still has the same document as the server, which is rarely compared. Others may have changed it since. */
  async function agrees(id: string, version: number, sent: CompanyUpload, viewer: Viewer): Promise<boolean> {
    if (!('patch' in sent) || !isCompared(version)) return true;
    const copy = await copies.read(db, id);
    return copy.version > version || docHashOfTexts(textsOfMembers(copy, await viewer())) === sent.expectHash;
  }

  async function tryUpload(
    id: string,
    sent: CompanyUpload,
    admit: (tx: Queries) => Promise<Writer>,
    isLast: boolean,
  ): Promise<CompanyReply> {
    if ('patch' in sent && recordsIn(sent) > MOST_RECORDS) throw tooManyRecords();
    const since = sent.news && sent.version;
    // The answer needs the whole books, or the upload can't be repeated. Another process may have to read large ones, and then
    // does everything, so nothing may be stored yet.
    if ('patch' in sent && (!sent.upload || isCompared(sent.version + 1))) {
      await admit(db);
      await copies.read(db, id);
    }
    const early = isLast ? undefined : await checkEarly(id, sent, admit);
    const viewer: Viewer = async () => viewOf(await admit(db));
    let mayRead = false;

    async function storeUpload(tx: Queries): Promise<Stored> {
      const books = storedBooks(tx, id, isLast);
      const admitted = admit(tx);
      // It may enter the company.
      if ('data' in sent) await admitted;
      const [writer, row, done, origin] = await Promise.all([
        admitted,
        lock(tx, id),
        tx.get<{ version: number; renum: string }>`
          SELECT version, renum FROM upload WHERE company = ${id} AND id = ${sent.upload ?? ''}`,
        books.ask(() => firstAsked(books, sent, !!early)),
      ]);
      mayRead = !!row.version;
      if (done) return { isSame: false, version: done.version, renum: JSON.parse(done.renum) };
      // Pages of an earlier release don't send `books`.
      const isFormer = sent.books === undefined ? sent.version < row.replaced : sent.books !== origin;
      if (row.version && isFormer) throw otherBooks();
      return 'patch' in sent
        ? uploadPatch(tx, row, books, { sent, writer, early, isLast })
        : uploadDocument(tx, row, sent, origin, writer);
    }

    // What is large is staged before the transaction and read after it: within it, nobody else could save.
    let staging: ((own: Queries) => Promise<void>) | undefined;
    if ('data' in sent) staging = (own) => stage(own, sent.data);
    else if (early?.isLarge && early.outcome.status === 'fulfilled') {
      const { written } = early.outcome.value;
      staging = (own) => stageChanges(own, written);
    }
    try {
      const { isSame, version, renum } = await transaction(id, storeUpload, staging);
      if (isSame && (await agrees(id, version, sent, viewer))) return { version };
      return { ...(await present(id, isSame ? undefined : since, viewer)), ...(renum.length && { renum }) };
    } catch (error) {
      if (!mayRead || !refusalOf(error)) throw error;
      const { data, ...rest } = await present(id, since, viewer);
      throw refusalOf(error, { ...rest, ...(data && { latest: data }) });
    }
  }

  /** `showsOther` makes open pages fetch the books anew, as some users see more or less of them now. */
  async function writeNote(tx: Queries, id: string, audit: AuditRecord[], showsOther = false): Promise<void> {
    const row = await lock(tx, id);
    const judged = await judgeOwn(storedBooks(tx, id, true), { records: [], members: [], audit, seq: {} });
    await storeChanges(tx, row, judged, false);
    if (showsOther) await tx.run`UPDATE company SET replaced = version WHERE id = ${id}`;
  }

  return {
    checks,
    stored,
    /**
     * Stores the upload of a page. `admit` returns its writer, and enters the company when it is new. A refusal includes the
     * server's document, or what is new in it.
     */
    upload(id: string, sent: CompanyUpload, admit: (tx: Queries) => Promise<Writer>): Promise<CompanyReply> {
      const store = (): Promise<CompanyReply> => prepared((isLast) => tryUpload(id, sent, admit, isLast));
      return 'data' in sent || isQuick(sent) ? store() : largeTurn(id, store);
    },
    /** Stores the first books of a company. */
    async begin(tx: Queries, id: string, data: CompanyData, writer: Writer): Promise<number> {
      await stage(tx, data);
      return replace(tx, await lock(tx, id), { ...data, audit: listOf<AuditRecord>(data, 'audit') }, writer);
    },
    /** The whole document, read-only: it is shared. Use `change` for changes. */
    read,
    members: (id: string, names: readonly string[]): Promise<CompanyData> => membersOf(db, id, names),
    /** Runs operations that only read, with the books open, and returns their result. */
    ask: async <T>(id: string, work: () => T): Promise<T> => reading(await read(id), work),
    /**
     * The documents with which a user's page starts, first the one that it opens. Large books would hold it up, so it
     * fetches those when it opens them.
     */
    async documents(companies: readonly { id: string }[], user: User | undefined, viewer?: Viewer): Promise<Documents> {
      const allowed = companies.filter(({ id }) => !user?.companies?.length || user.companies.includes(id));
      const first = allowed.find(({ id }) => id === user?.lastCo) ?? allowed[0];
      const ids = new Set([...(first ? [first] : []), ...companies].map(({ id }) => id));
      const reply: Documents = { companies: {}, companyVer: {} };
      let size = 0;
      for (const id of ids) {
        reply.companies[id] = { _stub: true };
        if (size > MOST_AT_START) continue;
        const copy = await copies.read(db, id).catch(ignoreLarge);
        size += copy?.size ?? Number.POSITIVE_INFINITY;
        if (!copy || size > MOST_AT_START) continue;
        reply.companies[id] = await dataOf(copy, await viewer?.());
        reply.companyVer[id] = copy.version;
      }
      return reply;
    },
    present,

    /**
     * For changes that the server makes itself. `work` runs the same operations as a page, with the books open. Stores
     * their changes and returns a copy of the result.
     */
    change: <T>(id: string, writer: Writer, work: () => T): Promise<T> =>
      prepared(async (isLast) => {
        // Reading large books takes a while, and within the transaction nobody else could save.
        await read(id);
        return transaction(id, async (tx) => {
          const row = await lock(tx, id);
          const doc = documentOf(await readWithin(tx, id, isLast));
          await checkTotals(tx, row, doc.settings, isLast);
          const { result, changes } = changesMadeBy(doc, writer, work);
          await store(tx, row, await judgeOwn(storedBooks(tx, id, isLast), changes), writer);
          return result;
        });
      }),

    /** Records in a company's trail what somebody has done besides its books. */
    note: (tx: Queries, id: string, user: string, ...acts: Act[]): Promise<void> => writeNote(tx, id, recordsOf(user, acts)),
    /**
     * The same for all companies of a subscriber, when its users, roles or approval rules have changed. The caller has
     * changed the version of its store, and calls `writeNotes` after the transaction.
     */
    async noteInAll(tx: Queries, tenant: string, user: string, acts: readonly Act[], showsOther = false): Promise<void> {
      await tx.run`INSERT INTO trail_note (company, version, audit, shows_other)
        SELECT company.id, tenant.version, ${cjs(recordsOf(user, acts))}, CAST(${showsOther ? 1 : 0} AS INTEGER)
        FROM company JOIN tenant ON tenant.id = tenant WHERE tenant = ${tenant} AND company.version > 0`;
    },
    /** Writes these records, each company in a transaction of its own: others can save in between. */
    async writeNotes(tenant = ''): Promise<void> {
      const notes = await db.all<{ company: string; version: number; audit: string; shows_other: 0 | 1 }>`
        SELECT trail_note.* FROM trail_note JOIN company ON company.id = company
        WHERE ${tenant} IN ('', tenant) ORDER BY trail_note.version, company`;
      for (const { company, version, audit, shows_other } of notes)
        await transaction(company, async (tx) => {
          await tx.lock(company);
          // Another server may have written it.
          if (await tx.run`DELETE FROM trail_note WHERE company = ${company} AND version = ${version}`)
            await writeNote(tx, company, JSON.parse(audit), shows_other === 1);
        });
    },

    /** Adds a company without books; `begin` then stores them. */
    async enter(tx: Queries, id: string, tenant: string): Promise<void> {
      await tx.run`INSERT INTO company (id, tenant, ar, en, created, place) VALUES (${id}, ${tenant}, '', '', ${nowISO()},
        (SELECT coalesce(max(place), 0) + 1 FROM company WHERE tenant = ${tenant}))`;
    },
  };
}

declare module '../endpoint.ts' {
  interface Server {
    companies: ReturnType<typeof createCompanies>;
  }
}
