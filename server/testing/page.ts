import { randomUUID } from 'node:crypto';
import type { CompanyReply, CompanyUpload, Failure, RefusedRecord } from '../../src/cloud/contract.ts';
import { cclone, docHash } from '../../src/cloud/merging/hash.rules.ts';
import type { Renumbering } from '../../src/cloud/merging/numbers.rules.ts';
import { buildPatch } from '../../src/cloud/merging/patch.rules.ts';
import { type CompanyData, S, setCURU, setS, type User } from '../../src/kernel/state.ts';
import { COMPANY, type Visitor } from './seed.ts';

/** Simulates a page with an open company, for tests and benchmarks: works on a copy of the books and uploads the changes. */
export class Page {
  base = {} as CompanyData;
  books = {} as CompanyData;
  version = 0;
  /** The lists of the subscriber that open books have, too. They are not part of the company's document. */
  shared: Partial<Pick<CompanyData, 'users' | 'roles' | 'approvalRules'>> = {};
  constructor(
    readonly somebody: Visitor,
    readonly user: User,
    readonly company = COMPANY,
  ) {}
  async load(): Promise<this> {
    const { data, version } = await this.somebody.call('GET /api/companies/:id', undefined, this.company);
    Object.assign(this, { base: data, books: cclone(data), version });
    return this;
  }
  /** Runs operations of the ledger on this page's copy. */
  work<T>(run: () => T): T {
    setS(Object.assign(this.books, this.shared));
    setCURU(this.user);
    try {
      return run();
    } finally {
      for (const name of Object.keys(this.shared)) Reflect.deleteProperty(this.books, name);
    }
  }
  /** The upload with all changes since the last answer. */
  upload(): CompanyUpload {
    const { base, books, version } = this;
    return { version, books: base.created, patch: buildPatch(base, books), expectHash: docHash(books), upload: randomUUID() };
  }
  /** Uploads the changes. The server's document then replaces the copy, also after a refusal. */
  async send(upload = this.upload()): Promise<[status: number, text?: string]> {
    const openBooks = S;
    // A server of its own has no company open.
    setS(null);
    const answer = await this.somebody.ask('PUT', `/api/companies/${this.company}`, upload).finally(() => setS(openBooks));
    const reply: CompanyReply & Failure = await answer.json();
    this.base = reply.data ?? (reply.latest as CompanyData | undefined) ?? cclone(this.books);
    this.books = cclone(this.base);
    this.version = reply.version ?? this.version;
    this.renum = reply.renum ?? [];
    this.refused = reply.refused ?? [];
    return reply.error ? [answer.status, reply.error.en] : [answer.status];
  }
  renum: Renumbering[] = [];
  refused: RefusedRecord[] = [];
}
