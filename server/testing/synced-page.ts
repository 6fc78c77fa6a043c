import { setImmediate } from 'node:timers/promises';
import type { Changeset } from '../../src/cloud/merging/changesets.rules.ts';
import { createCompanySync, type Host, type VersionedAnswer } from '../../src/cloud/merging/company-sync.rules.ts';
import { createReplica, type Lost } from '../../src/cloud/merging/replica.rules.ts';
import { onKeep } from '../../src/kernel/atomic.ts';
import { type CompanyData, setCURU, setS, type User } from '../../src/kernel/state.ts';
import { COMPANY, type Visitor } from './seed.ts';

/** A request that got no answer. */
class Unreachable extends Error {}

/**
 * Simulates an open page: runs the page's real synchronisation between a copy of the books and the server. Tests can
 * make the network lose requests and answers.
 */
export class SyncedPage {
  books = {} as CompanyData;
  /** The lost changes that the user was told about. */
  lost: Lost[] = [];
  /** Decides what the network loses of the next request. */
  loses: () => 'request' | 'answer' | undefined = () => undefined;
  private saved = {} as CompanyData;
  private sync: ReturnType<typeof createCompanySync> | undefined;
  private readonly host: Host;

  constructor(
    readonly somebody: Visitor,
    readonly user: User,
    readonly company = COMPANY,
  ) {
    onKeep((target) => this.sync?.noteChange(target));
    const replica = createReplica() as unknown as Record<string, (...args: unknown[]) => unknown>;
    this.host = {
      version: 0,
      whole: false,
      tenant: undefined,
      saved: () => this.saved,
      show: (doc) => {
        this.books = doc;
        this.saved = { ...doc };
      },
      // Like a real worker: arguments and results are copied, and the answer comes later.
      replica: (async (method: string, ...args: unknown[]) => {
        const result = structuredClone(replica[method]?.(...structuredClone(args)));
        await setImmediate();
        return result;
      }) as Host['replica'],
      put: (body) => this.request('PUT', '', new TextEncoder().encode(body)),
      get: (since) => this.request('GET', `?since=${since}`),
      isAnswer: (error) => !(error instanceof Unreachable),
      isOver: () => false,
      async inSlices(work) {
        for (;;) {
          const step = work.next();
          if (step.done) return step.value;
          await setImmediate();
        }
      },
      tellLost: (lost) => {
        this.lost = this.lost.concat(lost);
      },
      tellRenumbered() {},
      tellMissing: (missing: Changeset[]) => this.lost.push(...missing.map((changeset) => ({ changeset }))),
    };
  }

  private async request(method: string, query: string, body?: Uint8Array): Promise<VersionedAnswer> {
    const loses = this.loses();
    if (loses === 'request') throw new Unreachable();
    const response = await this.somebody.ask(method, `/api/companies/${this.company}${query}`, body);
    const reply = await response.json();
    if (loses) throw new Unreachable();
    if (response.ok) return reply;
    const { error, latest, news, version = this.host.version, code, refused = [] } = reply;
    if (!latest && !news && response.status !== 413) throw new Error(`${response.status} ${error.en}`);
    return { version, data: latest, news, refusal: { ...error, code, refused } };
  }

  async load(): Promise<this> {
    const { data, version } = await this.request('GET', '');
    this.host.version = version;
    this.saved = data as CompanyData;
    this.books = { ...this.saved };
    this.sync = createCompanySync(this.host, this.saved);
    return this;
  }

  /** Runs operations of the ledger on this page's books and saves them. */
  work<T>(run: () => T): T {
    setS(this.books);
    setCURU(this.user);
    const result = run();
    this.saved = { ...this.books };
    // The next change or upload finishes the snapshot.
    this.sync?.snapshot().next();
    return result;
  }

  /** Uploads local changes and fetches those of others. Returns false if the network has lost something. */
  async exchange(): Promise<boolean> {
    try {
      await this.sync?.put();
      await this.sync?.fetch();
      return true;
    } catch (error) {
      if (error instanceof Unreachable) return false;
      throw error;
    }
  }
}
