import { onKeep } from '../../kernel/atomic.ts';
import { isDrawing } from '../../kernel/read-once.ts';
import { type CompanyData, S } from '../../kernel/state.ts';
import { monthEnd } from '../dates.ts';
import { closedYearOf } from '../posting/closings.ts';
import type { JournalEntry, JournalLine } from '../records.ts';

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
const basisOf = ({ entries, accounts, projects }: CompanyData) => ({ entries, accounts, projects });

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
  const { entries, accounts, projects } = drawn?.basis ?? {};
  const isSame = entries === basis.entries && accounts === basis.accounts && projects === basis.projects;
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

const entriesWith = (name: string, isListed: (entry: JournalEntry) => boolean): readonly JournalEntry[] =>
  fromEntries<JournalEntry[]>(
    name,
    () => [],
    (list, entry) => {
      if (isListed(entry)) list.push(entry);
    },
  );

export const draftEntries = (): readonly JournalEntry[] => entriesWith('drafts', ({ status }) => status === 'draft');

/** The balances of an earlier system, as they were imported. */
export const openingEntries = (): readonly JournalEntry[] =>
  entriesWith('openings', ({ opening, status, reversalOf }) => !!opening && status === 'posted' && !reversalOf);

/** The posted entries on some accounts. */
export const entriesOn = (accounts: readonly (string | undefined)[]): readonly JournalEntry[] =>
  entriesWith(`on ${accounts}`, ({ status, lines }) => status === 'posted' && lines.some(({ acc }) => accounts.includes(acc)));

/** The date of the earliest entry, and that of the latest. */
const dates = (): { first: string; last: string } =>
  fromEntries(
    'dates',
    () => ({ first: '~', last: '' }),
    (found, { date }) => {
      // A draft may have no date yet, or half of one.
      if (date < found.first && date >= '1900') found.first = date;
      if (date > found.last) found.last = date;
    },
  );

export const firstDate = (): string => dates().first;
export const lastDate = (): string => dates().last;

/** Adds the lines of an entry to totals, and tells whether any of them counts. */
export type AddLines = (totals: Totals, lines: readonly JournalLine[]) => boolean;

interface JournalMonth {
  /** The first and the last day. */
  from: string;
  to: string;
  /** Those with lines that count. */
  entries: JournalEntry[];
  /** The totals of `entries`. */
  totals: Totals;
}

interface Journal {
  /** The posted entries by month, without `closings`. */
  months: Map<string, JournalMonth>;
  days: Map<string, JournalMonth>;
  /** The entries that close a year, with its last day. */
  closings: Map<Readonly<JournalEntry>, string>;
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
  if (entry.status !== 'posted') return;
  const year = closedYearOf(entry);
  if (year) {
    journal.closings.set(entry, year);
    return;
  }
  const month = journal.days.get(entry.date) ?? monthOf(journal, entry.date);
  if (journal.addLines(month.totals, entry.lines)) month.entries.push(entry);
}

/** Both dates are inclusive. */
export interface JournalPeriod {
  from?: string | undefined;
  to?: string | undefined;
}

const addByAccount: AddLines = (totals, lines) => {
  for (const { acc, dr, cr } of lines) add(totals, acc, dr, cr);
  return true;
};

/** The journal by account, or by something else: `adder` makes the function that adds up lines, `name` tells it from others. */
const journalBy = (name = 'accounts', adder = (): AddLines => addByAccount): Journal =>
  fromEntries<Journal>(name, () => ({ months: new Map(), days: new Map(), closings: new Map(), addLines: adder() }), addEntry);

/** The entries that close a year, with its last day. */
export const closings = (): Journal['closings'] => journalBy().closings;

/** The totals by account of all posted entries, whatever their month and whether they close a year. */
const allTotals = (): Totals =>
  fromEntries<Totals>(
    'all',
    () => new Map(),
    (totals, { status, lines }) => {
      if (status === 'posted') addByAccount(totals, lines);
    },
  );

/** The totals of one period straight from its entries. Outside a drawing, nothing would be left of months that were read. */
export function entryTotals({ from, to }: JournalPeriod, addLines: AddLines): Totals {
  const [start, end] = [from || '', to || '~'];
  const sums: Totals = new Map();
  for (const { status, date, lines } of S.entries) if (status === 'posted' && date >= start && date <= end) addLines(sums, lines);
  return sums;
}

/** Decides whether an entry that closes the year ending on `day` counts, independently of the period. */
export type CountsClosing = (entry: Readonly<JournalEntry>, day: string) => boolean;

/**
 * Returns a function that gives the totals of a period: the sum of its whole months, and of the entries in months that it
 * only touches. They are those of the accounts, or of what the arguments say. Entries that close a year count by their date,
 * never, or as a function says.
 */
export function journalTotals(
  name?: string,
  adder?: () => AddLines,
): (period: JournalPeriod, closing: boolean | CountsClosing) => Totals {
  let journal: Journal | undefined;
  return ({ from, to }, closing) => {
    if (!from && !to && closing === true && !name) return allTotals();
    journal ??= journalBy(name, adder);
    const { months, closings, addLines } = journal;
    const [start, end] = [from || '', to || '~'];
    const isWithin = ({ date }: Readonly<JournalEntry>): boolean => date >= start && date <= end;
    const sums: Totals = new Map();
    for (const month of months.values()) {
      if (month.to < start || month.from > end) continue;
      if (month.from >= start && month.to <= end) for (const [key, { dr, cr }] of month.totals) add(sums, key, dr, cr);
      else for (const entry of month.entries) if (isWithin(entry)) addLines(sums, entry.lines);
    }
    const counts = typeof closing === 'function' ? closing : (entry: JournalEntry) => closing && isWithin(entry);
    for (const [entry, day] of closings) if (counts(entry, day)) addLines(sums, entry.lines);
    return sums;
  };
}
