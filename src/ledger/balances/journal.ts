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

/** The journal as far as it was read. */
interface Journal {
  months: Map<string, JournalMonth>;
  addLines: AddLines;
  isClosing: (entry: Readonly<JournalEntry>) => boolean;
  /** How many entries were read. */
  upTo: number;
}

/** The lists that decide on the totals. */
const listsOf = ({ entries, accounts, projects }: CompanyData) => ({ entries, accounts, projects });

interface Drawn {
  lists: ReturnType<typeof listsOf>;
  journals: Map<string, Journal>;
  /** The drafts among the entries that were read. Posted entries keep their date and lines. */
  drafts: Set<object>;
}

/** What the last drawing has read. The next one reads only what was posted since. */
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

/** What was read of the open books; empty after a change, and outside of drawings. */
function readSoFar(): Drawn {
  const lists = listsOf(S);
  const { entries, accounts, projects } = drawn?.lists ?? {};
  const isSame = entries === lists.entries && accounts === lists.accounts && projects === lists.projects;
  if (drawn && isSame && isDrawing) return drawn;
  const nothing = { lists, journals: new Map(), drafts: new Set<object>() };
  if (isDrawing) drawn = nothing;
  return nothing;
}

function addEntry({ months, isClosing, addLines }: Journal, entry: JournalEntry): void {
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
  const { journals, drafts } = readSoFar();
  const journal: Journal = journals.get(name) ?? {
    months: new Map(),
    addLines: adder(),
    isClosing: closingTest(),
    upTo: 0,
  };
  journals.set(name, journal);
  for (; journal.upTo < S.entries.length; journal.upTo++) {
    const entry = S.entries[journal.upTo] as JournalEntry;
    if (entry.status === 'posted') addEntry(journal, entry);
    else drafts.add(entry);
  }
  const { months, addLines } = journal;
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
