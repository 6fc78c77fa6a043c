import { addBookRule } from '../ledger/book-rules.ts';
import { addSum, joined } from '../ledger/books.ts';
import { COLLECTIONS, MANUAL } from '../ledger/collections.ts';
import { monthEnd, ymAdd, ymOf } from '../ledger/dates.ts';
import type { JournalEntry } from '../ledger/records.ts';
import { ACCOUNTS_IN, NAMED } from '../ledger/references.ts';

/** Templates of journal entries that repeat, and when their entries fall due. */

export interface RecurringLine {
  acc: string;
  note: string;
  dr: number;
  cr: number;
  proj: string;
}

export interface RecurringEntry {
  id: string;
  code: string;
  memo: string;
  /** Months between two entries; 1 when missing. */
  freq?: number;
  /** The date of the next entry. */
  next: string;
  /** How many entries to make in all; absent: no limit. */
  count?: number;
  /** The last date on which an entry may fall; empty: no limit. */
  end?: string;
  /** Every entry falls on the last day of its month. */
  eom?: boolean;
  /** Entries are posted at once; otherwise they are drafts to be reviewed. */
  auto?: boolean;
  /** False pauses the template. */
  active?: boolean;
  /** The day of the month on which entries fall, where the month has it. */
  day?: number;
  /** The number of entries made so far, and the date of the latest. */
  done: number;
  last?: string;
  lines: RecurringLine[];
}

declare module '../kernel/state.ts' {
  interface CompanyData {
    recurring: RecurringEntry[];
  }
}

declare module '../ledger/records.ts' {
  interface JournalEntry {
    /** The recurring entry that made it, and which of its entries it is, counted from 1. */
    recurring?: string;
    occurrence?: number;
  }
}

COLLECTIONS.push({ name: 'recurring', key: 'id', numbered: 'code', modules: ['gl'] });
NAMED['projects']?.push(['recurring', 'lines.proj']);
ACCOUNTS_IN.push(['recurring', 'lines.acc']);
MANUAL.push('recur');

type Template = Readonly<RecurringEntry>;

/** Whether a template has entries left to make. */
export const isRunning = ({ next, end, count, done }: Template): boolean =>
  !!next && (!end || next <= end) && (!count || done < count);

export const isActive = ({ active }: Template): boolean => active !== false;

export const isDue = (template: Template, date: string): boolean =>
  isActive(template) && isRunning(template) && template.next <= date;

/** The date that follows the next one. Months that lack the day end earlier. */
export function dateAfter({ next, freq, day, eom }: Pick<Template, 'next' | 'freq' | 'day' | 'eom'>): string {
  const month = ymAdd(ymOf(next), freq || 1);
  const date = `${month}-${String(day || Number(next.slice(8))).padStart(2, '0')}`;
  return eom || date > monthEnd(month) ? monthEnd(month) : date;
}

const occurrenceOf = ({ recurring, occurrence }: Readonly<JournalEntry>): string[] =>
  recurring && occurrence ? [joined(recurring, String(occurrence))] : [];

addSum('recurring occurrences', { entries: (entry) => occurrenceOf(entry).map((key) => [key, 1]) });

/** Two people who create the due entries at once make each of them once. */
addBookRule('recurring occurrence', {
  touches: { entries: occurrenceOf },
  check(key, books) {
    const by = books.sum('recurring occurrences', key) - 1;
    return by > 0 ? { ar: 'سبق إنشاء هذا القيد المتكرر', en: 'This recurring entry has already been created', by } : undefined;
  },
});
