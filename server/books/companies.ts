import '../../src/ledger/rules/rules.ts';
import type { BootstrapReply } from '../../src/cloud/contract.ts';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { nowISO } from '../../src/kernel/clock.ts';
import { listOf, type User } from '../../src/kernel/state.ts';
import type { AuditRecord, CompanyData } from '../../src/ledger/records.ts';
import { documentOf, LargeBooks } from '../database/company-copies.ts';
import type { Database, Queries } from '../database/database.ts';
import { checkLists } from '../forms/index.ts';
import { changesMadeBy, reading } from '../rules/own-changes.ts';
import type { Writer } from '../rules/rights.ts';
import type { AppOptions } from '../settings.ts';
import { judgeOwn } from './judging.ts';
import { storeChanges } from './record-rows.ts';
import { SPACE } from './space.ts';
import { createStoredCompanies, dataOf, membersOf, stage, type Viewer } from './stored-companies.ts';
import { createUploads } from './upload-tries.ts';

/**
 * Reads and changes company documents; nothing else does. To check a change, only the records that it concerns are
 * loaded, not the whole books.
 */

/** What the trail tells of something that was done. */
type Act = Pick<AuditRecord, 'act' | 'what' | 'ref'>;

const recordsOf = (user: string, acts: readonly Act[]): AuditRecord[] => acts.map((act) => ({ at: nowISO(), user, ...act }));

type Documents = Pick<BootstrapReply, 'companies' | 'companyVer'>;

/** A starting page gets documents as long as they have no more characters together. */
const MOST_AT_START = 20e6;

function ignoreLarge(error: unknown): undefined {
  if (!(error instanceof LargeBooks)) throw error;
}

/** `space` is the most that the books of a subscriber may have together. Only a helper reads large books. */
export function createCompanies(db: Database, { space = SPACE, isHelper }: Pick<AppOptions, 'space' | 'isHelper'> = {}) {
  checkLists();
  const companies = createStoredCompanies(db, space, isHelper);
  const { copies, stored, prepared, read, readWithin, storedBooks, transaction, lock, present, store, replace, checkTotals } =
    companies;

  /** `showsOther` makes open pages fetch the books anew, as some users see more or less of them now. */
  async function writeNote(tx: Queries, id: string, audit: AuditRecord[], showsOther = false): Promise<void> {
    const row = await lock(tx, id);
    const judged = await judgeOwn(storedBooks(tx, id, true), { records: [], members: [], audit, seq: {} });
    await storeChanges(tx, row, judged, false);
    if (showsOther) await tx.run`UPDATE company SET replaced = version WHERE id = ${id}`;
  }

  return {
    ...createUploads(db, companies, space),
    stored,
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
