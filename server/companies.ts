import './collections.ts';
import { getHeapStatistics } from 'node:v8';
import type { CompanyReply, CompanyUpload } from '../src/cloud/contract.ts';
import { cjs, docHashOfTexts } from '../src/cloud/hash.rules.ts';
import { type Renumbering, renumber } from '../src/cloud/numbers.rules.ts';
import { applyPatch, isRecArr, TENANT_MEMBERS } from '../src/cloud/patch.rules.ts';
import { closed, piecesOf, textOf, textOfDocument, textsOfDocument } from '../src/cloud/pieces.rules.ts';
import { nowISO } from '../src/kernel/clock.ts';
import { slot } from '../src/kernel/slot.ts';
import { checkBooks, type Fault, newFaults } from '../src/ledger/check-books.ts';
import { ensureCollections } from '../src/ledger/collections.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { checkForm } from './company-form.ts';
import type { Database, Queries } from './database.ts';
import { JsonText } from './json.ts';
import { Refusal, refusalOf } from './refusals.ts';
import { platformChanged } from './stores.ts';
import { checkChange, keyOf, type Writer } from './upload-rules.ts';

/**
 * Company documents. They are stored in pieces and kept in memory while they are in use, never changed
 * in place: a change makes a new document that shares everything else with the old one.
 */

type Members = Record<string, unknown>;

interface Held {
  version: number;
  /** When the company was entered: its id may have been that of a deleted one. */
  created: string;
  doc: CompanyData;
  /** The texts of each member's pieces. */
  pieces: Map<string, string[]>;
  faults: readonly Fault[];
}

/** Characters of documents that are kept in memory. With its records a document takes five bytes a character: a quarter of what there is. */
const MEMORY = Math.max(40e6, getHeapStatistics().heap_size_limit / 20);
/** So many versions back, changes can still be merged. */
const REMEMBERED = 2000;

/** Whether patches carry the member as a whole, so that merging needs to know what it was. */
const travelsWhole = (name: string, value: unknown): boolean => name !== 'audit' && name !== 'seq' && !isRecArr(value);

/** The new document with the old one's own objects wherever nothing has changed, so that changes are plain to see. */
function sharing(before: Members, after: Members): Members {
  const shared = (was: unknown, is: unknown): unknown => (was === is || cjs(was) === cjs(is) ? was : is);
  const list = (was: readonly unknown[], is: readonly unknown[]): unknown[] => {
    const known = new Set(was);
    if (is.every((one) => known.has(one))) return is as unknown[];
    const byKey = new Map(was.map((one) => [keyOf(one), one]));
    return is.map((one) => (known.has(one) ? one : shared(byKey.get(keyOf(one)), one)));
  };
  return Object.fromEntries(
    Object.entries(after)
      .filter(([name, value]) => value !== undefined && !TENANT_MEMBERS.includes(name))
      .map(([name, is]) => {
        const was = before[name];
        if (was === is) return [name, was];
        return [name, Array.isArray(was) && Array.isArray(is) ? list(was, is) : shared(was, is)];
      }),
  );
}

/** A change that was stored, once its transaction is committed. */
interface Written extends Pick<Held, 'version' | 'pieces' | 'doc'> {
  renum: Renumbering[];
}

export function createCompanies(db: Database) {
  const memory = new Map<string, Held>();
  /** Rules of modules for what somebody made of a document: they refuse by raising. */
  const checks = slot<[id: string, before: CompanyData, after: CompanyData, writer: Writer], void>();
  /** Told of every change that has been stored. */
  const stored = slot<[id: string, before: CompanyData, after: CompanyData], void>();

  function keepInMemory(id: string, held: Held): Held {
    memory.delete(id);
    memory.set(id, held);
    const sizeOf = ({ pieces }: Held): number => [...pieces.values()].flat().reduce((sum, text) => sum + text.length, 0);
    let total = [...memory.values()].reduce((sum, one) => sum + sizeOf(one), 0);
    for (const [oldest, one] of memory) {
      if (total <= MEMORY || oldest === id) break;
      memory.delete(oldest);
      total -= sizeOf(one);
    }
    return held;
  }

  /** Version and pieces in one statement, so that they belong together. */
  async function readPieces(queries: Queries, id: string): Promise<Pick<Held, 'version' | 'created' | 'pieces'>> {
    const pieces = new Map<string, string[]>();
    const rows = await queries.all<{ version: number; created: string; member: string | null; text: string }>`
      SELECT company.version, created, member, text FROM company LEFT JOIN piece ON piece.company = company.id
      WHERE company.id = ${id} ORDER BY member, n`;
    for (const { member, text } of rows) {
      if (member === null) continue;
      const texts = pieces.get(member);
      if (texts) texts.push(text);
      else pieces.set(member, [text]);
    }
    return { version: rows[0]?.version ?? 0, created: rows[0]?.created ?? '', pieces };
  }

  /** The copy in memory, when it is the one that is stored. */
  async function latestInMemory(queries: Queries, id: string): Promise<Held | undefined> {
    const held = memory.get(id);
    const row = held && (await queries.get<Held>`SELECT version, created FROM company WHERE id = ${id}`);
    return row && held.version === row.version && held.created === row.created ? held : undefined;
  }

  async function load(queries: Queries, id: string): Promise<Held> {
    const held = await latestInMemory(queries, id);
    if (held) return keepInMemory(id, held);
    const { pieces, ...head } = await readPieces(queries, id);
    const doc = JSON.parse(textOfDocument(pieces)) as CompanyData;
    const loaded = { ...head, doc, pieces, faults: pieces.size ? faultsOf(doc) : [] };
    queries.afterCommit(() => keepInMemory(id, loaded));
    return loaded;
  }

  /** What is unsound in a document, which may lack lists that came later. */
  const faultsOf = (doc: CompanyData): Fault[] => checkBooks(ensureCollections({ ...doc }));

  /** The value that a member had in a version. */
  async function valueAt(tx: Queries, id: string, member: string, version: number, { doc }: Held): Promise<unknown> {
    const found = await tx.get<{ text: string }>`
      SELECT text FROM earlier WHERE doc = ${id} AND member = ${member} AND until >= ${version} ORDER BY until LIMIT 1`;
    if (!found) return (doc as unknown as Members)[member];
    return found.text ? JSON.parse(found.text) : undefined;
  }

  /**
   * The one way in which a company document changes, whoever changes it. It tells what is wrong, or stores
   * the new document; numbers that are taken are changed.
   */
  async function write(tx: Queries, id: string, next: CompanyData, writer: Writer, uploadId = ''): Promise<Written> {
    await tx.lock(id);
    const held = await load(tx, id);
    const wanted = sharing(held.doc as unknown as Members, next as unknown as Members) as unknown as CompanyData;
    checkForm(held.doc, wanted);
    const allowed = checkChange(held.doc, wanted, writer);
    checks(id, held.doc, allowed, writer);
    const { doc, renum } = renumber(held.doc, allowed);
    const faults = faultsOf(doc);
    const [fault] = newFaults(held.faults, faults);
    if (fault) throw new Refusal(422, fault.ar, fault.en);
    // Nothing below refuses.
    const version = held.version + 1;
    const pieces = new Map<string, string[]>();
    const [was, is] = [held.doc, doc] as unknown as [Members, Members];
    for (const name of new Set([...Object.keys(was), ...Object.keys(is)])) {
      const old = held.pieces.get(name) ?? [];
      const texts = name in is ? (was[name] === is[name] ? old : piecesOf(is[name], was[name], old)) : [];
      if (texts.length) pieces.set(name, texts);
      if (texts === old) continue;
      await storePieces(tx, id, name, texts, old);
      if (travelsWhole(name, was[name]))
        await tx.run`INSERT INTO earlier (doc, member, until, text) VALUES (${id}, ${name}, ${held.version}, ${textOf(old)})`;
    }
    await tx.run`DELETE FROM earlier WHERE doc = ${id} AND until < ${version - REMEMBERED}`;
    if (uploadId)
      await tx.run`INSERT INTO upload (company, id, version, renum) VALUES (${id}, ${uploadId}, ${version}, ${cjs(renum)})`;
    await tx.run`DELETE FROM upload WHERE company = ${id} AND version < ${version - REMEMBERED}`;
    await tx.run`UPDATE company SET version = ${version} WHERE id = ${id}`;
    await takeNames(tx, id, doc, writer);
    tx.afterCommit(() => {
      keepInMemory(id, { version, created: held.created, doc, pieces, faults });
      try {
        stored(id, held.doc, doc);
      } catch (error) {
        // What follows from a change does not undo it.
        console.error(error);
      }
    });
    return { version, pieces, doc, renum };
  }

  /** The list of companies shows the names that the companies have. */
  async function takeNames(tx: Queries, id: string, { settings }: CompanyData, { support }: Writer): Promise<void> {
    const { ar, en } = settings.company;
    const changed = await tx.run`
      UPDATE company SET
        ar = CASE WHEN ${ar || ''} = '' THEN ar ELSE ${ar || ''} END,
        en = CASE WHEN ${en || ''} = '' THEN en ELSE ${en || ''} END
      WHERE id = ${id} AND (${ar || ''} NOT IN ('', ar) OR ${en || ''} NOT IN ('', en))`;
    // The operator's page changes its own copy and sends it.
    if (changed && !support) await platformChanged(tx);
  }

  async function storePieces(
    tx: Queries,
    id: string,
    name: string,
    texts: readonly string[],
    old: readonly string[],
  ): Promise<void> {
    for (const [n, text] of texts.entries())
      if (text !== old[n])
        await tx.run`INSERT INTO piece (company, member, n, text) VALUES (${id}, ${name}, ${n}, ${text})
          ON CONFLICT (company, member, n) DO UPDATE SET text = excluded.text`;
    if (texts.length < old.length)
      await tx.run`DELETE FROM piece WHERE company = ${id} AND member = ${name} AND n >= ${texts.length}`;
  }

  const textAsDocument = ({ pieces }: Pick<Held, 'pieces'>): CompanyData =>
    new JsonText(textsOfDocument(pieces)) as unknown as CompanyData;

  /** What a page made of its copy. A refusal carries the copy that holds. */
  async function upload(tx: Queries, id: string, sent: CompanyUpload, writer: Writer): Promise<CompanyReply> {
    await tx.lock(id);
    const done =
      sent.upload && (await tx.get<{ renum: string }>`SELECT renum FROM upload WHERE company = ${id} AND id = ${sent.upload}`);
    const held = await load(tx, id);
    if (done) return { version: held.version, data: textAsDocument(held), renum: JSON.parse(done.renum) };
    try {
      const next = 'patch' in sent ? await patched(tx, id, held, sent) : sent.version === held.version ? sent.data : undefined;
      if (!next)
        throw new Refusal(
          409,
          'عدّل مستخدم آخر نفس البيانات في نفس الوقت',
          'Another user changed the same data at the same time',
          { code: 'conflict' },
        );
      const { doc, renum, ...now } = await write(tx, id, next, { ...writer, whole: 'data' in sent }, sent.upload);
      const same =
        'patch' in sent
          ? docHashOfTexts([...now.pieces].map(([name, texts]) => [name, closed(texts)])) === sent.expectHash
          : cjs(doc) === cjs(sent.data);
      return same ? { version: now.version } : { version: now.version, data: textAsDocument(now), renum };
    } catch (error) {
      if (!held.version) throw error;
      throw refusalOf(error, { latest: textAsDocument(held), version: held.version }) ?? error;
    }
  }

  async function patched(
    tx: Queries,
    id: string,
    held: Held,
    sent: Extract<CompanyUpload, { patch: unknown }>,
  ): Promise<CompanyData | undefined> {
    if (sent.version > held.version || sent.version < held.version - REMEMBERED) return undefined;
    const earlier = new Map<string, unknown>();
    for (const { k } of sent.patch.keys) earlier.set(k, await valueAt(tx, id, k, sent.version, held));
    return applyPatch(held.doc, sent.patch, (member) => earlier.get(member));
  }

  return {
    checks,
    stored,
    upload,
    write,
    /** The document to read. Nobody changes it in place: `write` takes another one. */
    read: async (id: string): Promise<CompanyData> => (await load(db, id)).doc,
    /** The document as it is stored. Sending it takes no more than its text. */
    document: async (id: string): Promise<{ data: CompanyData; version: number }> => {
      const held = (await latestInMemory(db, id)) ?? (await readPieces(db, id));
      return { data: textAsDocument(held), version: held.version };
    },
    /** Enters a company without books; the first write brings them. */
    async enter(tx: Queries, id: string, tenant: string): Promise<void> {
      await tx.run`INSERT INTO company (id, tenant, ar, en, created, place) VALUES (${id}, ${tenant}, '', '', ${nowISO()},
        (SELECT coalesce(max(place), 0) + 1 FROM company WHERE tenant = ${tenant}))`;
    },
  };
}

export type Companies = ReturnType<typeof createCompanies>;
