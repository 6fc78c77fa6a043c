import type { CompanyReply, CompanyUpload } from '../../src/cloud/contract.ts';
import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { cjs, docHashOfTexts, isCompared, same } from '../../src/cloud/merging/hash.rules.ts';
import type { Renumbering } from '../../src/cloud/merging/numbers.rules.ts';
import { slot } from '../../src/kernel/slot.ts';
import { listOf } from '../../src/kernel/state.ts';
import type { ListName } from '../../src/ledger/books.ts';
import type { AuditRecord } from '../../src/ledger/records.ts';
import { createQueue } from '../base/queue.ts';
import { REMEMBERED, textsOfMembers } from '../database/company-copies.ts';
import type { Database, Queries } from '../database/database.ts';
import { conflict, notYours, Refusal, refusalOf } from '../refusals.ts';
import { permittedBooks, rightsOf, type Writer } from '../rules/rights.ts';
import { guardDocument, SERVICE_MEMBERS } from '../rules/service-guard.ts';
import { continuedTrail } from '../rules/trail-rules.ts';
import { viewOf } from '../rules/views.ts';
import { type Judged, judgeUpload, refuse } from './judging.ts';
import { basesOf, mergePatch } from './patches.ts';
import { type CompanyRow, stageChanges } from './record-rows.ts';
import { checkSpaceForBooks } from './space.ts';
import type { StoredBooks } from './stored-books.ts';
import { type Change, DoFirst, membersOf, type StoredCompanies, stage, type Viewer } from './stored-companies.ts';

/**
 * Stores the uploads of pages. Nobody else can save to the company during a transaction, so what takes long is done before
 * it. The order of a try:
 *
 * 1. Early check (`checkEarly`): a large patch is merged and checked.
 * 2. Staging: whole documents and very large patches are written into temporary tables.
 * 3. Transaction (`storeUpload`): stores the upload. When somebody else has changed the company since the early check, the
 *    patch is checked again, a very large one in the next try.
 * 4. `DoFirst`: when the transaction turns out to need something else that takes long, such as the totals, it is rolled
 *    back, the work is done, and the next try begins.
 * 5. The last try leaves out the early check and does everything in its transaction: however much others save, it ends.
 */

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

export function createUploads(db: Database, companies: StoredCompanies, space: number) {
  const { copies, prepared, storedBooks, booksBefore, transaction, rowOf, lock, present, store, replace, checkTotals } =
    companies;

  /** Rules of modules for uploads. They throw to refuse one. */
  const checks = slot<[change: Change & { tx: Queries }], Promise<void>>();

  /**
   * Large uploads to a company take turns. Each that is stored makes the early checks of all others outdated, and in the end
   * they would be checked within their transactions.
   */
  const largeTurn = createQueue({ atOnce: 1000, perLane: 1, waiting: 1000 });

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

  /** Checks a large upload before its transaction: within it, nobody else could save. */
  async function checkEarly(
    id: string,
    sent: CompanyUpload,
    admit: (tx: Queries) => Promise<Writer>,
  ): Promise<EarlyCheck | undefined> {
    if (!('patch' in sent) || isQuick(sent)) return undefined;
    const [writer, row] = await Promise.all([admit(db), rowOf(db, id)]);
    if (!row?.version) return undefined;
    const [outcome] = await Promise.allSettled([checkPatch(db, id, sent, writer, booksBefore(id))]);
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

  return {
    checks,
    /**
     * Stores the upload of a page. `admit` returns its writer, and enters the company when it is new. A refusal includes the
     * server's document, or what is new in it.
     */
    upload(id: string, sent: CompanyUpload, admit: (tx: Queries) => Promise<Writer>): Promise<CompanyReply> {
      const store = (): Promise<CompanyReply> => prepared((isLast) => tryUpload(id, sent, admit, isLast));
      return 'data' in sent || isQuick(sent) ? store() : largeTurn(id, store);
    },
  };
}
