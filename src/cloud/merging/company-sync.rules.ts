import { uuid } from '../../kernel/random.ts';
import { completed } from '../../kernel/steps.ts';
import { TErr } from '../../kernel/texts.ts';
import type { CompanyData } from '../../ledger/records.ts';
import type { Renumbering } from './numbers.rules.ts';
import type { Answer, Lost, Replica, Taken } from './replica.rules.ts';
import {
  type Difference,
  difference,
  documentWith,
  EMPTY,
  follow,
  followValues,
  isNothing,
  partsOf,
  type Written,
  writing,
} from './snapshots.rules.ts';

/**
 * Synchronises a company's document: uploads the changes of this page and takes over those of other users.
 * docs/uploads.md explains it with examples.
 */

export interface VersionedAnswer extends Answer {
  version: number;
}

/** What the synchronisation needs from the page. */
export interface Host {
  /** The document as the page saved it last. */
  saved(): CompanyData;
  /** Replaces the page's document. */
  show(doc: CompanyData): void;
  /** The server's version of the document; 0 when the server doesn't have it yet. */
  version: number;
  replica<K extends keyof Replica>(method: K, ...args: Parameters<Replica[K]>): Promise<ReturnType<Replica[K]>>;
  /**
   * Sends an upload. A refusal that brings the server's document is an answer, too; everything else is raised. `tries` tells
   * how often there was no answer since everything was stored last.
   */
  put(body: string, tries: number): Promise<VersionedAnswer>;
  /** Fetches the document, or the changes since a version. */
  get(since: number): Promise<VersionedAnswer>;
  /** Whether the error is an answer of the server. Without an answer, the upload may have arrived or not. */
  isAnswer(error: unknown): boolean;
  /** Whether the session has ended, or the books were loaded again. Answers that arrive later are ignored. */
  isOver(): boolean;
  /** Runs long work in slices, between which the page answers. */
  inSlices<R>(work: Generator<void, R>): Promise<R>;
  /** Sends whole documents instead of single records. */
  readonly whole: boolean;
  readonly tenant: string | undefined;
  /** Tells the user which changes were taken back. `before` is the document that still had them. */
  tellLost(lost: readonly Lost[], before: CompanyData): void;
  tellRenumbered(renumbered: readonly Renumbering[]): void;
  /** Tells the user which records the server no longer has after an older backup was restored. */
  tellMissing(missing: ReturnType<Replica['missing']>, before: CompanyData): void;
}

/**
 * Refused uploads are retried at once, with newer data or with fewer changes, but only so often. That many are enough to
 * find the faulty one among a million changesets.
 */
const ATTEMPTS = 20;

/** Changed records and lists that are remembered. Other companies' records stay in memory that long, too. */
const MOST_CHANGED = 100_000;

let handedOver = 0;

/**
 * Hands a difference over to the replica in parts, between which the page answers. Gives the arguments of the call that
 * needs it: the last part with the number of the others.
 */
function* handOver(call: Host['replica'], whole: Difference): Generator<void, [last: Difference, id: number]> {
  const id = ++handedOver;
  const parts = partsOf(whole);
  let part = parts.next().value as Difference;
  for (const next of parts) {
    // Fails only together with the call that follows.
    call('receive', part, id).catch(() => {});
    part = next;
    yield;
  }
  return [part, id];
}

/** A document that the server has sent, written and handed over to the replica. */
export interface Prepared {
  written: Written;
  start: Parameters<Replica['open']>;
}

/** Prepares the synchronisation of a document in steps, as large ones take a moment. */
export function* preparing(call: Host['replica'], received: CompanyData): Generator<void, Prepared> {
  const written = yield* writing(received);
  return { written, start: yield* handOver(call, difference(EMPTY, written.snapshot)) };
}

/** `received` is the document that the server has sent; it is empty for a new company. */
export function createCompanySync(
  host: Host,
  received: CompanyData,
  { written, start }: Prepared = completed(preparing(host.replica, received)),
) {
  /** The document of the latest snapshot. */
  let saved = received;
  /** What was changed since. Undefined when it is too much to remember: then everything is written again. */
  let changed: Set<object> | undefined = new Set();
  /** The snapshot that is being written. */
  let unfinished: Generator<void, void> | undefined;
  /** The upload that has no answer yet. */
  let upload: string | undefined;
  /** Tries without an answer. When an upload is split, the count is kept: each part may end the server's process as well. */
  let tries = 0;
  void host.replica('open', ...start);

  function* snapshotSteps(): Generator<void, void> {
    const now = host.saved();
    const next = yield* writing(now, changed && written, changed);
    const changes = yield* handOver(host.replica, difference(written.snapshot, next.snapshot));
    // If this fails, so does the next upload, which reports it.
    host.replica('save', ...changes).catch(() => {});
    saved = now;
    written = next;
    changed = new Set();
  }

  function finishSnapshot(): void {
    if (unfinished) completed(unfinished);
    unfinished = undefined;
  }

  /** Takes a snapshot in steps. It is finished before the next change. */
  function* snapshot(): Generator<void, void> {
    while (!host.isOver()) {
      if (!unfinished && saved === host.saved()) return;
      unfinished ??= snapshotSteps();
      if (unfinished.next().done) unfinished = undefined;
      else yield;
    }
  }

  /** Sends the replica what the page has saved since the last snapshot. */
  function takeSnapshot(): void {
    finishSnapshot();
    if (saved !== host.saved()) completed(snapshotSteps());
  }

  /** Shows the server's document with the remaining local changes on top, including those made during the exchange. */
  async function take(answer: VersionedAnswer, to: 'upload' | 'question'): Promise<Lost[]> {
    await host.inSlices(snapshot());
    if (host.isOver()) return [];
    takeSnapshot();
    let rebased = written;
    let taken: Taken = await host.replica('take', answer, to);
    // Without news, the page keeps its document, and what it has saved meanwhile goes up next.
    const hasNews = !!answer.data || !!answer.news || taken.lost.length > 0;
    let values = written.values;
    for (;;) {
      if (hasNews) values = await host.inSlices(followValues(rebased.values, taken.page));
      await host.inSlices(snapshot());
      if (host.isOver()) return [];
      takeSnapshot();
      // Changes that were saved while the replica was working have to be rebased as well.
      if (written === rebased || !hasNews) break;
      rebased = written;
      taken = await host.replica('rebase');
    }
    upload = undefined;
    void host.replica('adopt');
    host.version = answer.version;
    if (hasNews && !isNothing(written.snapshot, taken.page)) {
      written = { snapshot: follow(written.snapshot, taken.page), values };
      host.show(documentWith(written.values));
      saved = host.saved();
    }
    if (answer.renum?.length) host.tellRenumbered(answer.renum);
    return taken.lost;
  }

  return {
    /** Must be called for every record and list that `keep` releases for a change. */
    noteChange(target: object): void {
      // A snapshot holds the document of one moment.
      finishSnapshot();
      if (changed && changed.add(target).size > MOST_CHANGED) changed = undefined;
    },

    takeSnapshot,

    snapshot,

    /** Uploads all local changes. Takes back those that are refused, and uploads the others again at once. */
    async put(): Promise<void> {
      let lost: Lost[] = [];
      const before = host.saved();
      try {
        for (let attempts = 0; ; ) {
          await host.inSlices(snapshot());
          if (host.isOver()) return;
          takeSnapshot();
          const head = { version: host.version, upload: uuid(), ...(host.tenant && { tenant: host.tenant }) };
          upload ??= await host.replica('upload', head, host.whole);
          if (!upload) tries = 0;
          if (!upload || host.isOver()) return;
          // Without an answer, keep the upload and repeat it unchanged: by its id the server knows whether it has stored it.
          const answer = await host.put(upload, tries).catch((error: unknown) => {
            if (host.isAnswer(error)) upload = undefined;
            else tries++;
            throw error;
          });
          if (host.isOver()) return;
          const taken = await take(answer, 'upload');
          lost = lost.concat(taken);
          const { refusal } = answer;
          attempts = refusal && !taken.length ? attempts + 1 : 0;
          if (refusal && attempts === ATTEMPTS) throw new TErr(refusal.ar, refusal.en);
        }
      } finally {
        if (lost.length) host.tellLost(lost, before);
      }
    },

    /** Fetches the changes of other users. */
    async fetch(): Promise<void> {
      if (upload) return;
      const known = host.version;
      const answer = await host.get(known);
      if (host.isOver()) return;
      const before = host.saved();
      if (answer.data && answer.version < known) host.tellMissing(await host.replica('missing', answer.data), before);
      const lost = await take(answer, 'question');
      if (lost.length) host.tellLost(lost, before);
    },
  };
}

export type CompanySync = ReturnType<typeof createCompanySync>;
