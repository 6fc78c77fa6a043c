import { randomUUID } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import type { CompanyReply, CompanyUpload, Failure } from '../src/cloud/contract.ts';
import { cclone, docHash } from '../src/cloud/hash.rules.ts';
import type { Renumbering } from '../src/cloud/numbers.rules.ts';
import { buildPatch } from '../src/cloud/patch.rules.ts';
import { type CompanyData, setCURU, setS, type User } from '../src/kernel/state.ts';
import { type AppOptions, createApp } from './app.ts';
import { COMPANY, fill, type SignIn, visitor } from './seed.ts';

type Visitor = ReturnType<typeof visitor>;

/** What the tests of the server share: a server with the demonstration in a folder that goes with the tests. */
export async function demo(options: Partial<AppOptions> = {}) {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  const open = () => createApp({ data, twoStepOptional: true, hashCost: 2, ...options });
  let app = open();
  afterAll(() => {
    app.close();
    rmSync(data, { recursive: true });
  });
  const people = await fill(app);
  const running = { request: (...call: Parameters<typeof app.request>) => app.request(...call) };
  const signIn = (role: string): SignIn => people.find((one) => one.role === role) as SignIn;
  return {
    data,
    visitor: () => visitor(running),
    /** Somebody with this role, signed in. */
    async as(role: string) {
      const somebody = visitor(running);
      await somebody.signIn(signIn(role));
      return somebody;
    },
    signIn,
    /** The server stops and is started again. */
    restart(): void {
      app.close();
      app = open();
    },
    /** The mails that have gone out, the last one first. */
    mails: (): string[] =>
      (existsSync(join(data, 'outbox')) ? readdirSync(join(data, 'outbox')) : [])
        .sort()
        .reverse()
        .map((name) => readable(readFileSync(join(data, 'outbox', name), 'latin1'))),
  };
}

/** The text of a mail without its encoding, as far as it is Latin. */
const readable = (mail: string): string =>
  mail.replace(/=\r?\n/g, '').replace(/=([0-9A-F]{2})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));

/** Status and English text of an answer. */
export async function told(response: Promise<Response>): Promise<[status: number, text?: string]> {
  const answer = await response;
  const { error } = await answer.json();
  return error ? [answer.status, error.en] : [answer.status];
}

/** Somebody's page with the company open: works on a copy of the books and sends what it made of them. */
export class Page {
  base = {} as CompanyData;
  books = {} as CompanyData;
  version = 0;
  constructor(
    readonly somebody: Visitor,
    readonly user: User,
  ) {}
  async load(): Promise<this> {
    const { data, version } = await this.somebody.call('GET /api/companies/:id', undefined, COMPANY);
    Object.assign(this, { base: data, books: cclone(data), version });
    return this;
  }
  /** Runs operations of the ledger on this page's copy. */
  work<T>(run: () => T): T {
    setS(this.books);
    setCURU(this.user);
    return run();
  }
  /** What is sent for everything that was done since the last answer. */
  upload(): CompanyUpload {
    const { base, books, version } = this;
    return { version, patch: buildPatch(base, books), expectHash: docHash(books), upload: randomUUID() };
  }
  /** Sends the changes. What the server holds takes the place of the copy, also after a refusal. */
  async send(upload = this.upload()): Promise<[status: number, text?: string]> {
    const answer = await this.somebody.ask('PUT', `/api/companies/${COMPANY}`, upload);
    const reply: CompanyReply & Failure = await answer.json();
    this.base = reply.data ?? (reply.latest as CompanyData | undefined) ?? cclone(this.books);
    this.books = cclone(this.base);
    this.version = reply.version ?? this.version;
    this.renum = reply.renum ?? [];
    return reply.error ? [answer.status, reply.error.en] : [answer.status];
  }
  renum: Renumbering[] = [];
}
