import { onKeep } from '../../kernel/atomic.ts';
import { isDrawing } from '../../kernel/read-once.ts';
import { type CompanyData, S } from '../../kernel/state.ts';
import { monthEnd } from '../dates.ts';
import type { Account, JournalEntry, JournalLine } from '../records.ts';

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

export const isResult = ({ type }: Pick<Account, 'type'>): boolean => type === 'revenue' || type === 'expense';

/** Returns a function that finds closing entries: they move results to retained earnings and have no other lines. */
export function closingTest(accounts: readonly Account[] = S.accounts): (entry: Readonly<JournalEntry>) => boolean {
  const retained = accounts.find((account) => account.role === 'retained')?.code;
  const results = new Set(accounts.filter(isResult).map((account) => account.code));
  return ({ lines }) =>
    lines.some(({ acc }) => acc === retained) && lines.every(({ acc }) => acc === retained || results.has(acc));
}

/** The lists that decide on what follows from the journal. */
const listsOf = ({ entries, accounts, projects }: CompanyData) => ({ entries, accounts, projects });

interface Reading {
  result: unknown;
  /** How many entries were read. */
  upTo: number;
}

interface Drawn {
  lists: ReturnType<typeof listsOf>;
  readings: Map<string, Reading>;
  /** The drafts among the entries that were read. Posted entries keep their date and lines. */
  drafts: Set<object>;
}

/** What the last drawing has read. */
let drawn: Drawn | undefined;

// Any change but a further entry has the journal read again.
onKeep((target, grows) => {
  if (!drawn) return;
  const { lists, drafts } = drawn;
  const isRead =
    (target === lists.entries && !grows) ||
    drafts.has(target) ||
    [lists.accounts, lists.projects].some((list: readonly object[]) => list === target || list.includes(target));
  if (isRead) drawn = undefined;
});

function journalOf(books: CompanyData): Drawn {
  const lists = listsOf(books);
  const { entries, accounts, projects } = drawn?.lists ?? {};
  const isSame = entries === lists.entries && accounts === lists.accounts && projects === lists.projects;
  if (drawn && isSame && isDrawing) return drawn;
  const journal = { lists, readings: new Map(), drafts: new Set<object>() };
  if (isDrawing) drawn = journal;
  return journal;
}

/** Calls `read` for all entries, and gives their result. Each drawing reads only what was posted since the last one. */
function fromEntries<R>(name: string, start: () => R, read: (result: R, entry: JournalEntry) => void): R {
  const { readings, drafts } = journalOf(S);
  const reading = readings.get(name) ?? { result: start(), upTo: 0 };
  readings.set(name, reading);
  const result = reading.result as R;
  for (; reading.upTo < S.entries.length; reading.upTo++) {
    const entry = S.entries[reading.upTo] as JournalEntry;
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

/** Posted entries of a month. Those that close the results accounts are apart, as not every balance counts them. */
interface JournalMonth {
  month: string;
  entries: JournalEntry[];
  /** The totals of `entries`. */
  totals: Totals;
  closings: JournalEntry[];
}

/** Adds the lines of an entry to totals. */
type AddLines = (totals: Totals, lines: readonly JournalLine[]) => void;

interface Journal {
  months: Map<string, JournalMonth>;
  addLines: AddLines;
  isClosing: (entry: Readonly<JournalEntry>) => boolean;
}

function addEntry({ months, isClosing, addLines }: Journal, entry: JournalEntry): void {
  if (entry.status !== 'posted') return;
  const month = entry.date.slice(0, 7);
  const found: JournalMonth = months.get(month) ?? { month, entries: [], totals: new Map(), closings: [] };
  months.set(month, found);
  if (isClosing(entry)) found.closings.push(entry);
  else {
    found.entries.push(entry);
    addLines(found.totals, entry.lines);
  }
}

/** Both dates are inclusive. */
export interface JournalPeriod {
  from?: string | undefined;
  to?: string | undefined;
}

/**
 * Returns a function that gives the totals of a period: the sum of its whole months, and of the entries in months that it
 * only touches. `adder` makes the function that adds up lines; `name` tells it from those of other callers.
 */
export function journalTotals(name: string, adder: () => AddLines): (period: JournalPeriod, withClosings: boolean) => Totals {
  const start = (): Journal => ({ months: new Map(), addLines: adder(), isClosing: closingTest() });
  const { months, addLines } = fromEntries(`totals ${name}`, start, addEntry);
  return ({ from, to }, withClosings) => {
    const sums: Totals = new Map();
    const addWithin = (entries: readonly JournalEntry[]): void => {
      for (const { date, lines } of entries) if ((!from || date >= from) && (!to || date <= to)) addLines(sums, lines);
    };
    for (const { month, entries, totals, closings } of months.values()) {
      if ((from && month < from.slice(0, 7)) || (to && month > to.slice(0, 7))) continue;
      const isWhole = (!from || `${month}-01` >= from) && (!to || `${month}-31` <= to || to === monthEnd(month));
      if (isWhole) for (const [key, { dr, cr }] of totals) add(sums, key, dr, cr);
      else addWithin(entries);
      if (withClosings) addWithin(closings);
    }
    return sums;
  };
}
