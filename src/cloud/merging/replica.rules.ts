import { listOf } from '../../kernel/state.ts';
import { type AnyRecord, booksOf } from '../../ledger/books.ts';
import type { CompanyData } from '../../ledger/records.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import type { RefusedRecord } from '../contract.ts';
import { type Changeset, changesetsBetween, type Merges, type RecordChange, rebase, recordKey } from './changesets.rules.ts';
import { cjs, docHashOfTexts } from './hash.rules.ts';
import { type Renumbering, recode, renumber } from './numbers.rules.ts';
import { applyNews, buildPatch, type CompanyNews } from './patch.rules.ts';
import {
  type Difference,
  difference,
  differing,
  documentOf,
  EMPTY,
  follow,
  type Snapshot,
  snapshotOf,
  textOf,
  textsOf,
} from './snapshots.rules.ts';

/** What the server says about a company's document. */
export interface Answer {
  /** Its document; without it and without news, the page's own is the same. */
  data?: CompanyData | undefined;
  /** What has changed since the version that the page named. */
  news?: CompanyNews | undefined;
  renum?: readonly Renumbering[] | undefined;
  /** Set when an upload was refused: why, and which records. */
  refusal?: { ar: string; en: string; code?: string | undefined; refused: readonly RefusedRecord[] };
}

/** Local changes that didn't stand. Without a reason, others had changed the same. */
export interface Lost {
  changeset: Changeset;
  reason?: { ar: string; en: string };
}

export interface Taken {
  /** What the page's document becomes. */
  page: Difference;
  lost: Lost[];
}

/** Whether the record can be posted or approved: then the whole of it is decided on, and its fields are not merged. */
function hasState({ list, after = {} }: RecordChange): boolean {
  // Master data is never posted: the status of a project only says whether it is closed.
  return !Object.hasOwn(NAMED, list) && ('status' in after || 'st' in after);
}

/**
 * What a posted document gets later and what says nothing about the rest of it: the check of its goods, and the
 * signature. Whatever else happens to the document at the same time stands beside it.
 */
const LATER = ['verify', 'handover'];

const isLater = (before: AnyRecord | undefined, after: AnyRecord | undefined): boolean =>
  !!before &&
  !!after &&
  Object.keys({ ...before, ...after }).every((name) => LATER.includes(name) || cjs(after[name]) === cjs(before[name]));

/**
 * One company's document as the server has it (the base) and as the page has it, with the changesets that lie
 * between them. It runs in a worker: comparing large documents would hold up the page.
 */
export function createReplica() {
  let base = EMPTY;
  let page = EMPTY;
  let changesets: Changeset[] = [];
  /** The upload that has no answer yet. */
  let sent: { page: Snapshot; changesets: Changeset[] } | undefined;
  /** An answer that the page has yet to take over. */
  let answer:
    | {
        theirs: Snapshot;
        settled: Set<Changeset>;
        lost: Lost[];
        merges: Merges;
        renum: readonly Renumbering[];
      }
    | undefined;
  let rebased = { page, changesets };
  /** The server has refused an upload without saying which of its changesets is the reason. */
  let oneByOne = false;

  const isReplaced = (theirs: Snapshot): boolean => originOf(theirs) !== originOf(base);

  /** Puts the changes that the answer doesn't settle on top of the server's document. */
  function rebaseOnAnswer(): Taken {
    if (!answer) throw new Error('There is no answer to rebase on');
    const { theirs, settled, lost, merges, renum } = answer;
    const open = changesets.filter((set) => !settled.has(set)).map((set) => recode(set, renum));
    const { conflicts, ...result } = onTopOf(theirs, open, merges);
    rebased = result;
    return {
      page: difference(page, rebased.page),
      lost: [...lost, ...conflicts.map((changeset) => ({ changeset }))],
    };
  }

  return {
    /** Begins with the document that the server has sent. */
    open(received: Difference): void {
      base = follow(EMPTY, received);
      page = base;
      changesets = [];
      sent = undefined;
    },

    /** The page has saved its document. */
    save(saved: Difference): void {
      const next = follow(page, saved);
      if (originOf(next) === originOf(page)) changesets.push(...changesetsBetween(...differing(page, next)));
      else changesets = [otherBooks(originOf(page), originOf(next))];
      page = next;
    },

    /** The body of an upload with the local changes; nothing when there are none. `whole` sends the document itself. */
    upload(head: { version: number; upload: string; tenant?: string }, whole: boolean): string | undefined {
      const replaces = !head.version || isReplaced(page);
      oneByOne &&= changesets.length > 1 && !replaces;
      if (!replaces && !changesets.length) return undefined;
      const included = oneByOne ? changesets.slice(0, 1) : [...changesets];
      sent = { page: oneByOne ? onTopOf(base, included).page : page, changesets: included };
      const start = { ...head, ...(base.size && { books: originOf(base) }) };
      if (whole || replaces) return `${cjs(start).slice(0, -1)},"data":${textOf(sent.page)}}`;
      const expectHash = docHashOfTexts([...sent.page].map(([name, chunks]) => [name, textsOf(chunks)]));
      return cjs({ ...start, news: true, patch: buildPatch(...differing(base, sent.page)), expectHash });
    },

    /**
     * Takes the answer to an upload or to a question for news. The page then shows the result and calls `adopt`;
     * when it has saved again meanwhile, it asks for the result once more with `rebase`.
     */
    take({ data, news, renum = [], refusal }: Answer, to: 'upload' | 'question'): Taken {
      const uploaded = (to === 'upload' && sent?.changesets) || [];
      const accepted = to === 'upload' && !refusal;
      const theirs = data ? snapshotOf(data) : news ? withNews(base, news) : accepted && sent ? sent.page : base;
      const otherOrigin = !accepted && (isReplaced(theirs) || isReplaced(page));
      const lost = otherOrigin ? asLost(changesets, refusal) : refusal ? refusedIn(uploaded, refusal) : [];
      oneByOne ||= !!refusal && refusal.code !== 'conflict' && !lost.length;
      const settled = new Set([...(accepted ? uploaded : []), ...lost.map(({ changeset }) => changeset)]);
      // The server may have given new numbers to what was uploaded; nobody else can have changed that yet.
      const own = new Set(accepted ? uploaded.flatMap(({ records }) => records.map(recordKey)) : []);
      answer = {
        theirs,
        settled,
        lost,
        renum,
        merges: (change, now) =>
          own.has(recordKey(change)) || !hasState(change) || isLater(change.before, change.after) || isLater(change.before, now),
      };
      return rebaseOnAnswer();
    },

    rebase: rebaseOnAnswer,

    adopt(): void {
      if (answer) base = answer.theirs;
      ({ page, changesets } = rebased);
      answer = undefined;
      sent = undefined;
    },

    /** What the base has and the server's document lacks: the server went back to an older backup. */
    missing: (data: CompanyData): Changeset[] => changesetsBetween(...differing(snapshotOf(data), base)),
  };
}

export type Replica = ReturnType<typeof createReplica>;

/** Documents with another origin are other books: begun anew, or restored from a backup. */
const originOf = (snapshot: Snapshot): unknown => JSON.parse(snapshot.get('created')?.[0] ?? 'null');

/** Stands for all changes when the page has begun other books. */
const otherBooks = (before: unknown, after: unknown): Changeset => ({
  records: [],
  members: [{ name: 'created', before, after }],
  audit: [],
  seq: {},
});

function replaceMembers(snapshot: Snapshot, names: readonly string[], doc: object): Snapshot {
  const next = new Map(snapshot);
  const members = snapshotOf(doc);
  for (const name of names) {
    const chunks = members.get(name);
    if (chunks) next.set(name, chunks);
    else next.delete(name);
  }
  return next;
}

/** The snapshot with changesets on top of it. */
function onTopOf(snapshot: Snapshot, changesets: readonly Changeset[], merges: Merges = () => false) {
  const names = changesets.length ? ['audit', 'seq', 'settings', 'accounts'] : [];
  for (const { records, members } of changesets)
    names.push(...records.map(({ list }) => list), ...members.map(({ name }) => name));
  const document = documentOf(snapshot, new Set(names));
  const { doc, ...rest } = rebase(document, withOwnAccounts(changesets, document), merges);
  return { page: replaceMembers(snapshot, names, doc), ...rest };
}

function withNews(base: Snapshot, news: CompanyNews): Snapshot {
  const names = ['audit', 'seq', ...news.records.map(({ c }) => c), ...news.keys.map(({ k }) => k)];
  return replaceMembers(base, names, applyNews(documentOf(base, new Set(names)), news));
}

/** Gives the new accounts of local changes other codes where others have opened accounts under the same ones. */
function withOwnAccounts(changesets: readonly Changeset[], theirs: CompanyData): Changeset[] {
  const taken = new Map(listOf(theirs, 'accounts').map((account) => [account['code'], cjs(account)]));
  const isTaken = ({ list, before, after }: RecordChange): boolean =>
    list === 'accounts' && !before && !!after && ![undefined, cjs(after)].includes(taken.get(after['code']));
  const renum: Renumbering[] = [];
  return changesets.map((set) => {
    const own = recode(set, renum);
    if (!own.records.some(isTaken)) return own;
    const renumbered = renumber(own, booksOf(theirs), theirs.seq);
    renum.push(...renumbered.renum);
    return renumbered.changes;
  });
}

const asLost = (changesets: readonly Changeset[], reason: Lost['reason']): Lost[] =>
  changesets.map((changeset) => ({ changeset, ...(reason && { reason }) }));

/**
 * The uploaded changesets with refused records. When the server names none of them, only a single changeset is
 * lost; several go up again one by one. A conflict shows when they are rebased.
 */
function refusedIn(uploaded: readonly Changeset[], refusal: NonNullable<Answer['refusal']>): Lost[] {
  if (refusal.code === 'conflict') return [];
  // The first reason of a record is the one that counts.
  const reasons = new Map(refusal.refused.toReversed().map((record) => [`${record.c} ${record.id}`, record]));
  const lost = uploaded.flatMap((changeset): Lost[] => {
    const places = [...changeset.records.map(recordKey), ...changeset.members.map(({ name }) => `${name} `)];
    const reason = places.map((place) => reasons.get(place)).find(Boolean);
    return reason ? [{ changeset, reason }] : [];
  });
  return lost.length || uploaded.length > 1 ? lost : asLost(uploaded, refusal);
}
