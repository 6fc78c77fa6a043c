import { listOf } from '../../kernel/state.ts';
import { type AnyRecord, booksOf } from '../../ledger/books.ts';
import type { CompanyData } from '../../ledger/records.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import type { RefusedRecord } from '../contract.ts';
import {
  type Changeset,
  changesetsBetween,
  keyOf,
  type Merges,
  type RecordChange,
  rebase,
  recordKey,
  stillNeeded,
} from './changesets.rules.ts';
import { cjs, docHashOfTexts, isCompared } from './hash.rules.ts';
import { type Renumbering, recode, renumber } from './numbers.rules.ts';
import { applyNews, buildPatch, type CompanyNews } from './patch.rules.ts';
import {
  type Difference,
  difference,
  differing,
  EMPTY,
  follow,
  partOf,
  type Snapshot,
  snapshotOf,
  textOf,
  textsOf,
  withPart,
} from './snapshots.rules.ts';

/** The server's answer to an upload, or to the question for newer versions. */
export interface Answer {
  /** The server's document. When both this and `news` are missing, the page's document is up to date. */
  data?: CompanyData | undefined;
  /** The changes since the version that the page has. */
  news?: CompanyNews | undefined;
  renum?: readonly Renumbering[] | undefined;
  /** Set when an upload was refused, with the reason and the refused records. */
  refusal?: { ar: string; en: string; code?: string | undefined; refused: readonly RefusedRecord[] };
}

/** Local changes that were taken back. Without a reason, they conflicted with changes of other users. */
export interface Lost {
  changeset: Changeset;
  reason?: { ar: string; en: string } & Partial<RefusedRecord>;
}

export interface Taken {
  /** The new document of the page. */
  page: Difference;
  lost: Lost[];
}

/** Whether the record can be posted or approved. That applies to the whole record, so its fields are not merged. */
function hasState({ list, after = {} }: RecordChange): boolean {
  // Master data and contracts are never posted: the status of a project only says whether it is closed.
  return !Object.hasOwn(NAMED, list) && list !== 'contracts' && ('status' in after || 'st' in after);
}

/**
 * Fields that don't affect the others of a posted record: the check of its goods, the signature, what is suggested for a bank
 * line, where an asset is, and what was done with a payroll's files. They are merged with other changes to the record.
 */
const LATER = ['verify', 'handover', 'sug', 'location', 'serial', 'custodian', 'gosiInv', 'wpsAt'];

const isLater = (before: AnyRecord | undefined, after: AnyRecord | undefined): boolean =>
  !!before &&
  !!after &&
  Object.keys({ ...before, ...after }).every((name) => LATER.includes(name) || cjs(after[name]) === cjs(before[name]));

/** Characters of changed records in an upload. The server takes many short uploads faster than a long one. */
const PORTION = 2e5;

/** The first changesets, at most so many and as many as fit into an upload. A single one may be larger. */
function portionOf(changesets: readonly Changeset[], most: number): Changeset[] {
  let size = 0;
  const end = changesets.findIndex(({ records, members, audit }, place) => {
    for (const { after } of [...records, ...members]) size += cjs(after).length;
    // The server refuses many audit records without changes, so they go together with the changes before them.
    const isWork = records.length + members.length > 0;
    return place === most || (place > 0 && isWork && size + cjs(audit).length > PORTION);
  });
  return end < 0 ? [...changesets] : changesets.slice(0, end);
}

/**
 * One company's document as the server has it (the base) and as the page has it, with the changesets that lie
 * between them. It runs in a worker: comparing large documents would hold up the page.
 */
export function createReplica() {
  let base = EMPTY;
  /** The document as the page saved it last. */
  let saved = EMPTY;
  /** The document that `changesets` lead to: the saved one, unless comparing it has failed. */
  let page = EMPTY;
  let changesets: Changeset[] = [];
  /** The upload that has no answer yet. */
  let sent: { page: Snapshot; changesets: Changeset[] } | undefined;
  /** The answer that the page is taking over. */
  let answer:
    | {
        theirs: Snapshot;
        /** The page has the server's document already, apart from changes that wait for the next upload. */
        isKnown: boolean;
        settled: Set<Changeset>;
        lost: Lost[];
        merges: Merges;
        renum: readonly Renumbering[];
      }
    | undefined;
  let rebased = { page, changesets };
  /**
   * The most changesets in an upload. When the server refuses several without naming the faulty record, it is halved
   * until one changeset is refused alone. A changeset that is named goes up again without those that came after it: they may
   * be what has broken the rule.
   */
  let most = Number.POSITIVE_INFINITY;
  /** Differences of which only some parts have arrived, by their numbers. */
  const arriving = new Map<number, Difference>();

  /** The whole difference, with its last part. */
  function arrived(last: Difference, id: number): Difference {
    const whole = (arriving.get(id) ?? []).concat(last);
    // Earlier ones are incomplete: the page has loaded the books again meanwhile.
    for (const known of arriving.keys()) if (known <= id) arriving.delete(known);
    return whole;
  }

  const isReplaced = (theirs: Snapshot): boolean => originOf(theirs) !== originOf(base);

  /** Compares the saved document with the last one. If that fails, every upload fails until it succeeds: nothing is skipped. */
  function noteChanges(): void {
    if (page === saved) return;
    changesets =
      originOf(saved) === originOf(page)
        ? changesets.concat(changesetsBetween(...differing(page, saved)))
        : [otherBooks(originOf(page), originOf(saved))];
    page = saved;
  }

  /** Applies the changesets that are neither stored nor refused to the server's document. */
  function rebaseOnAnswer(): Taken {
    if (!answer) throw new Error('There is no answer to rebase on');
    noteChanges();
    const { theirs, isKnown, settled, lost, merges, renum } = answer;
    const waiting = changesets.filter((set) => !settled.has(set));
    const needed = lost.map(({ changeset, reason }) =>
      stillNeeded(changeset, waiting, (change) => recordKey(change) === `${reason?.c} ${reason?.id}`),
    );
    const kept = needed
      .filter(({ length }) => length)
      .map((records): Changeset => ({ records, members: [], audit: [], seq: {} }));
    const open = renum.length ? [...kept, ...waiting].map((set) => recode(set, renum)) : [...kept, ...waiting];
    const { conflicts, ...result } = isKnown ? { page, changesets: open, conflicts: [] } : onTopOf(theirs, open, merges);
    rebased = result;
    return {
      page: difference(page, rebased.page),
      lost: [...lost.map((one, n) => without(one, needed[n] ?? [])), ...conflicts.map((changeset) => ({ changeset }))],
    };
  }

  return {
    /** Takes a part of a large difference. The last part comes with the call that needs the difference. */
    receive(part: Difference, id: number): void {
      arriving.set(id, (arriving.get(id) ?? []).concat(part));
    },

    /** Starts with the document that the server has sent. */
    open(received: Difference, id = 0): void {
      base = follow(EMPTY, arrived(received, id));
      saved = base;
      page = base;
      changesets = [];
      sent = undefined;
      answer = undefined;
      most = Number.POSITIVE_INFINITY;
    },

    /** The page has saved its document. */
    save(changed: Difference, id = 0): void {
      saved = follow(saved, arrived(changed, id));
      noteChanges();
    },

    /**
     * The body of the next upload; undefined when there are no local changes. Many changes take several uploads. `whole`
     * sends the whole document.
     */
    upload(head: { version: number; upload: string; tenant?: string }, whole: boolean): string | undefined {
      noteChanges();
      const replaces = !head.version || isReplaced(page);
      if (!replaces && !changesets.length) return undefined;
      const included = replaces ? changesets : portionOf(changesets, most);
      sent = { page: included.length < changesets.length ? onTopOf(base, included).page : page, changesets: included };
      const start = { ...head, ...(base.size && { books: originOf(base) }) };
      if (whole || replaces) return `${cjs(start).slice(0, -1)},"data":${textOf(sent.page)}}`;
      const members = isCompared(head.version + 1) ? [...sent.page] : [];
      const expectHash = docHashOfTexts(members.map(([name, chunks]) => [name, textsOf(chunks)]));
      return cjs({ ...start, news: true, patch: buildPatch(...differing(base, sent.page)), expectHash });
    },

    /**
     * Handles the server's answer. The page then shows the result and calls `adopt`. If it has saved again in the
     * meantime, it first calls `rebase` for a new result, unless the answer has no news.
     */
    take({ data, news, renum = [], refusal }: Answer, to: 'upload' | 'question'): Taken {
      const uploaded = (to === 'upload' && sent?.changesets) || [];
      const accepted = to === 'upload' && !refusal;
      const theirs = data ? snapshotOf(data) : news ? withNews(base, news) : accepted && sent ? sent.page : base;
      const otherOrigin = !accepted && (isReplaced(theirs) || isReplaced(page));
      const refused = refusal && !otherOrigin ? refusedIn(uploaded, refusal) : [];
      const last = uploaded.indexOf((firstOfSeveral(refused) ?? refused.at(-1))?.changeset as Changeset);
      const isLast = last === uploaded.length - 1;
      const lost = otherOrigin ? asLost(changesets, refusal) : isLast ? refused : [];
      if (lost.length) most = Number.POSITIVE_INFINITY;
      else if (refused.length) most = last + 1;
      else if (refusal && refusal.code !== 'conflict') most = uploaded.length >> 1;
      const settled = new Set([...(accepted ? uploaded : []), ...lost.map(({ changeset }) => changeset)]);
      // The server may have renumbered the uploaded records. Nobody else can have changed them yet, so they can be merged.
      const own = new Set(accepted ? uploaded.flatMap(({ records }) => records.map(recordKey)) : []);
      answer = {
        theirs,
        isKnown: !data && !news && !lost.length,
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
      // The page may have saved since the answer.
      if (answer?.isKnown) rebaseOnAnswer();
      if (answer) base = answer.theirs;
      ({ page, changesets } = rebased);
      saved = page;
      if (!changesets.length) most = Number.POSITIVE_INFINITY;
      answer = undefined;
      sent = undefined;
    },

    /** The changes that the server has lost because an older backup was restored. */
    missing: (data: CompanyData): Changeset[] => changesetsBetween(...differing(snapshotOf(data), base)),
  };
}

export type Replica = ReturnType<typeof createReplica>;

/** Identifies the books: it changes when a company starts anew or a backup is restored. */
const originOf = (snapshot: Snapshot): unknown => JSON.parse(snapshot.get('created')?.[0] ?? 'null');

/** Stands for all changes when the page has started new books. */
const otherBooks = (before: unknown, after: unknown): Changeset => ({
  records: [],
  members: [{ name: 'created', before, after }],
  audit: [],
  seq: {},
});

/** Applies changesets to a snapshot: to the one that they start from, or to a newer one, with `merges`. */
function onTopOf(snapshot: Snapshot, changesets: readonly Changeset[], merges?: Merges) {
  const members = changesets.flatMap((set) => set.members.map(({ name }) => name));
  const part = partOf(
    snapshot,
    changesets.length ? ['audit', 'seq', 'settings', 'accounts', ...members] : [],
    // Only a newer snapshot can have a record that the changesets add.
    changesets.flatMap(({ records }) =>
      records.map((change) => [change.list, (merges || change.before) && keyOf(change), change.after]),
    ),
  );
  const { doc, ...rest } = rebase(part.doc, withOwnAccounts(changesets, part.doc), merges ?? (() => false));
  return { page: withPart(snapshot, part, doc), ...rest };
}

function withNews(base: Snapshot, news: CompanyNews): Snapshot {
  const members = ['audit', 'seq', ...news.keys.map(({ k }) => k)];
  const part = partOf(
    base,
    members,
    news.records.map(({ c, id, r }) => [c, id, r]),
  );
  return withPart(base, part, applyNews(part.doc, news));
}

/** Gives a new local account another code if somebody else has opened an account with the same one. */
function withOwnAccounts(changesets: readonly Changeset[], theirs: CompanyData): Changeset[] {
  const taken = new Map(listOf(theirs, 'accounts').map((account) => [account['code'], cjs(account)]));
  const isTaken = ({ list, before, after }: RecordChange): boolean =>
    list === 'accounts' && !before && !!after && ![undefined, cjs(after)].includes(taken.get(after['code']));
  const renum: Renumbering[] = [];
  return changesets.map((set) => {
    const own = recode(set, renum);
    if (!own.records.some(isTaken)) return own;
    const renumbered = renumber(own, booksOf(theirs), theirs.seq);
    for (const one of renumbered.renum) renum.push(one);
    return renumbered.changes;
  });
}

const without = (lost: Lost, records: readonly RecordChange[]): Lost => ({
  ...lost,
  changeset: { ...lost.changeset, records: lost.changeset.records.filter((change) => !records.includes(change)) },
});

const asLost = (changesets: readonly Changeset[], reason: Lost['reason']): Lost[] =>
  changesets.map((changeset) => ({ changeset, ...(reason && { reason }) }));

/** The first changeset with a refused record that later ones have changed as well: without them, it may be accepted. */
function firstOfSeveral(refused: readonly Lost[]): Lost | undefined {
  const latest = new Map(refused.map((lost) => [lost.reason, lost]));
  return refused.find((lost) => latest.get(lost.reason) !== lost);
}

/**
 * The uploaded changesets with refused records. When the server names no record, a single changeset is lost, while
 * several are uploaded again one by one. Conflicts are found later, when the changesets are rebased.
 */
function refusedIn(uploaded: readonly Changeset[], refusal: NonNullable<Answer['refusal']>): Lost[] {
  if (refusal.code === 'conflict') return [];
  // A record can be refused for several reasons: the first one is shown.
  const reasons = new Map(refusal.refused.toReversed().map((record) => [`${record.c} ${record.id}`, record]));
  const lost = uploaded.flatMap((changeset): Lost[] => {
    const places = [...changeset.records.map(recordKey), ...changeset.members.map(({ name }) => `${name} `)];
    const reason = places.map((place) => reasons.get(place)).find(Boolean);
    return reason ? [{ changeset, reason }] : [];
  });
  return lost.length || uploaded.length > 1 ? lost : asLost(uploaded, refusal);
}
