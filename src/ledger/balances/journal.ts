import { onKeep } from '../../kernel/atomic.ts';
import { isDrawing } from '../../kernel/read-once.ts';
import { type CompanyData, S } from '../../kernel/state.ts';
import { monthEnd } from '../dates.ts';
import type { JournalEntry, JournalLine } from '../records.ts';
import { type Closings, closingRules } from './closings.ts';

/** Totals of the posted journal by month, from which the balances of any period are added up. */

export interface Sides {
  dr: number;
  cr: number;
}

/** Debits and credits by account code, or by another key. */
export type Totals = Map<string, Sides>;

export function add(totals: Totals, key: string, dr: number, cr: number): void {
  const sides = totals.get(key);
  if (sides) {
    sides.dr += dr;
    sides.cr += cr;
  } else totals.set(key, { dr, cr });
}

/** What decides on everything that follows from the journal. */
const basisOf = ({ entries, accounts, projects, settings }: CompanyData) => ({
  entries,
  accounts,
  projects,
  fyStart: settings.fyStart,
});

interface Reading {
  result: unknown;
  /** How many entries were read. */
  upTo: number;
}

interface Drawn {
  basis: ReturnType<typeof basisOf>;
  readings: Map<string, Reading>;
  /** The drafts among the entries that were read. Posted entries keep their date and lines. */
  drafts: Set<object>;
}

/** What the last drawing has read. */
let drawn: Drawn | undefined;

// Any change but a further entry has the journal read again.
onKeep((target, grows) => {
  if (!drawn) return;
  const { basis, drafts } = drawn;
  const isRead =
    (target === basis.entries && !grows) ||
    drafts.has(target) ||
    [basis.accounts, basis.projects].some((list: readonly object[]) => list === target || list.includes(target));
  if (isRead) drawn = undefined;
});

function journalOf(books: CompanyData): Drawn {
  const basis = basisOf(books);
  const { entries, accounts, projects, fyStart } = drawn?.basis ?? {};
  const isSame =
    entries === basis.entries && accounts === basis.accounts && projects === basis.projects && fyStart === basis.fyStart;
  if (drawn && isSame && isDrawing) return drawn;
  const journal = { basis, readings: new Map(), drafts: new Set<object>() };
  if (isDrawing) drawn = journal;
  return journal;
}

/** Calls `read` for all entries, and gives their result. Each drawing reads only what was posted since the last one. */
function fromEntries<R>(name: string, start: () => R, read: (result: R, entry: JournalEntry) => void): R {
  const { readings, drafts } = journalOf(S);
  const reading = readings.get(name) ?? { result: start(), upTo: 0 };
  readings.set(name, reading);
  const result = reading.result as R;
  const { entries } = S;
  for (; reading.upTo < entries.length; reading.upTo++) {
    const entry = entries[reading.upTo] as JournalEntry;
    if (entry.status === 'draft') drafts.add(entry);
    read(result, entry);
  }
  return result;
}

export const draftEntries = (): readonly JournalEntry[] =>
  fromEntries<JournalEntry[]>(
    'drafts',
    () => [],
    (drafts, entry) => {
      if (entry.status === 'draft') drafts.push(entry);
    },
  );

/** The date of the earliest entry. */
export const firstDate = (): string =>
  fromEntries(
    'first date',
    () => ({ date: '~' }),
    (first, { date }) => {
      // A draft may have no date yet, or half of one.
      if (date < first.date && date >= '1900') first.date = date;
    },
  ).date;

/** Adds the lines of an entry to totals. */
export type AddLines = (totals: Totals, lines: readonly JournalLine[]) => void;

interface JournalMonth {
  /** The first and the last day. */
  from: string;
  to: string;
  entries: JournalEntry[];
  /** The totals of `entries`. */
  totals: Totals;
}

interface Journal {
  /** The posted entries by month, without `closings`. */
  months: Map<string, JournalMonth>;
  days: Map<string, JournalMonth>;
  closings: Closings;
  addLines: AddLines;
}

function monthOf({ months, days }: Journal, date: string): JournalMonth {
  const name = date.slice(0, 7);
  const month = months.get(name) ?? { from: `${name}-01`, to: monthEnd(name), entries: [], totals: new Map() };
  months.set(name, month);
  days.set(date, month);
  return month;
}

function addEntry(journal: Journal, entry: JournalEntry): void {
  const month = journal.days.get(entry.date) ?? monthOf(journal, entry.date);
  month.entries.push(entry);
  journal.addLines(month.totals, entry.lines);
}

/** Both dates are inclusive. */
export interface JournalPeriod {
  from?: string | undefined;
  to?: string | undefined;
}

/** The months that lie within a period, and the entries of those that it only touches. */
function partsOf({ months }: Journal, from: string, to: string): { whole: JournalMonth[]; entries: JournalEntry[] } {
  const [whole, entries]: [JournalMonth[], JournalEntry[]] = [[], []];
  for (const month of months.values()) {
    if (month.to < from || month.from > to) continue;
    if (month.from >= from && month.to <= to) whole.push(month);
    else for (const entry of month.entries) if (entry.date >= from && entry.date <= to) entries.push(entry);
  }
  return { whole, entries };
}

const net = ({ dr, cr }: Sides = { dr: 0, cr: 0 }): number => dr - cr;

const addByAccount: AddLines = (totals, lines) => {
  for (const { acc, dr, cr } of lines) add(totals, acc, dr, cr);
};

/** The totals of the whole months of a period, and of the entries in months that it only touches. */
function totalsIn(journal: Journal, from: string, to: string): Totals {
  const { whole, entries } = partsOf(journal, from, to);
  const sums: Totals = new Map();
  for (const { totals } of whole) for (const [key, { dr, cr }] of totals) add(sums, key, dr, cr);
  for (const { lines } of entries) journal.addLines(sums, lines);
  return sums;
}

/** So many periods are kept to compare entries with. */
const MOST_KNOWN = 100;

/** The journal by account, with a function that reads the next entry, and one for the end. */
interface AccountJournal extends Journal {
  read: (entry: JournalEntry) => void;
  finish: () => void;
}

/** Entries between results and equity are read in the order of posting, so that they meet the balances which they may close. */
function accountJournal({ accounts, settings, entries }: CompanyData): AccountJournal {
  const closings: Closings = new Map();
  const journal: Journal = { months: new Map(), days: new Map(), closings, addLines: addByAccount };
  /** The balances that such entries were compared with, by period, and the last of their days. */
  const known = new Map<string, { from: string; to: string; totals: Totals }>();
  let knownUpTo = '';
  /** Entries that have been counted, but were posted after the one that is being judged. */
  let countedEarly: JournalEntry[] = [];

  function count(entry: JournalEntry): void {
    addEntry(journal, entry);
    if (entry.date > knownUpTo) return;
    for (const { from, to, totals } of known.values())
      if (entry.date >= from && entry.date <= to) addByAccount(totals, entry.lines);
  }

  const { isTransfer, judge } = closingRules(accounts, settings.fyStart, closings, (from, to) => {
    const { totals } = known.get(from + to) ?? { totals: totalsIn(journal, from, to) };
    if (known.size > MOST_KNOWN) known.clear();
    known.set(from + to, { from, to, totals });
    if (to > knownUpTo) knownUpTo = to;
    const read = (code: string): number => net(totals.get(code));
    const early = countedEarly.filter(({ date }) => date >= from && date <= to);
    if (!early.length) return [read];
    const later: Totals = new Map();
    for (const { lines } of early) addByAccount(later, lines);
    return [read, (code) => read(code) - net(later.get(code))];
  });

  /** How many entries have been read. */
  let upTo = 0;
  /** Former drafts, which stand before entries that were posted earlier, with their place. Only closings need them. */
  let drafts: [entry: JournalEntry, at: number][] | undefined;
  function formerDrafts(): NonNullable<typeof drafts> {
    const found: NonNullable<typeof drafts> = [];
    let earliest = '~';
    for (let at = entries.length - 1; at >= 0; at--) {
      const entry = entries[at] as JournalEntry;
      if (entry.status !== 'posted') continue;
      if (entry.at > earliest && !isTransfer(entry)) found.push([entry, at]);
      if (entry.at < earliest) earliest = entry.at;
    }
    return found;
  }

  /** Entries between results and equity that were posted later than the last one read. */
  const waiting: JournalEntry[] = [];
  function judgeWaiting(until = '~'): void {
    const isDue = ({ at }: JournalEntry): boolean => !(at > until);
    while (waiting.some(isDue)) {
      const [first] = waiting.filter(isDue).sort((a, b) => Number(a.at > b.at) - Number(a.at < b.at));
      const [entry] = waiting.splice(waiting.indexOf(first as JournalEntry), 1) as [JournalEntry];
      drafts ??= formerDrafts();
      countedEarly = drafts.filter(([draft, at]) => at < upTo && draft.at > entry.at).map(([draft]) => draft);
      judge(entry);
      if (!closings.has(entry)) count(entry);
    }
  }

  const read = (entry: JournalEntry): void => {
    if (entry.status === 'posted') {
      if (waiting.length) judgeWaiting(entry.at);
      if (isTransfer(entry)) waiting.push(entry);
      else count(entry);
    }
    upTo++;
  };
  return { ...journal, read, finish: judgeWaiting };
}

function byAccount(): Journal {
  const journal = fromEntries(
    'accounts',
    () => accountJournal(S),
    ({ read }, entry) => read(entry),
  );
  journal.finish();
  return journal;
}

/** Returns a function that finds entries which close a year. Without them, the results of a period are what they were. */
export function closingTest(books: CompanyData = S): (entry: Readonly<JournalEntry>) => boolean {
  if (books === S) {
    const { closings } = byAccount();
    return (entry) => !!closings.get(entry);
  }
  const { closings, read, finish } = accountJournal(books);
  for (const entry of books.entries) read(entry);
  finish();
  return (entry) => !!closings.get(entry);
}

/** The journal by something else than accounts: `adder` makes the function that adds up lines, `name` tells it from others. */
function journalBy(name: string, adder: () => AddLines): Journal {
  const { closings } = byAccount();
  return fromEntries<Journal>(
    name,
    () => ({ months: new Map(), days: new Map(), closings, addLines: adder() }),
    (journal, entry) => {
      if (entry.status === 'posted' && !closings.has(entry)) addEntry(journal, entry);
    },
  );
}

/** The totals by account of all posted entries, whatever their month and whether they close a year. */
const allTotals = (): Totals =>
  fromEntries<Totals>(
    'all',
    () => new Map(),
    (totals, { status, lines }) => {
      if (status === 'posted') addByAccount(totals, lines);
    },
  );

/**
 * Returns a function that gives the totals of a period: the sum of its whole months, and of the entries in months that it
 * only touches. They are those of the accounts, or of what the arguments say.
 */
export function journalTotals(
  ...by: [] | Parameters<typeof journalBy>
): (period: JournalPeriod, withClosings: boolean) => Totals {
  let journal: Journal | undefined;
  return ({ from, to }, withClosings) => {
    if (!from && !to && withClosings && !by.length) return allTotals();
    journal ??= by.length ? journalBy(...by) : byAccount();
    const { closings, addLines } = journal;
    const [start, end] = [from || '', to || '~'];
    const sums = totalsIn(journal, start, end);
    for (const [{ date, lines }, day] of closings)
      if ((withClosings || !day) && date >= start && date <= end) addLines(sums, lines);
    return sums;
  };
}
