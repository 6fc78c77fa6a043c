import type { Books } from '../../ledger/books.ts';
import { monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { COLLECTIONS, MANUAL } from '../../ledger/posting/collections.ts';
import type { LineInput } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { isOfParty } from '../../ledger/rules/offers.ts';
import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';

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
  /** Every entry closes the year in which it falls. */
  closes?: boolean;
  /** No entry closes a year, whatever it looks like. Without this and `closes`, somebody is asked about those that may. */
  closesNone?: boolean;
  /** False pauses the template. */
  active?: boolean;
  /** The day of the month on which entries fall, where the month has it. */
  day?: number;
  /** The number of entries made so far, and the date of the latest. */
  done: number;
  last?: string;
  /** Dates that were left out because they lay in the locked period. Their entries are made once it is open again. */
  skipped?: string[];
  lines: RecurringLine[];
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    recurring: RecurringEntry[];
  }
}

COLLECTIONS.push({ name: 'recurring', key: 'id', numbered: 'code', counters: [], modules: ['gl'], unposted: true });
NAMED.projects.push(['recurring', 'lines.proj']);
ACCOUNTS_IN.push(['recurring', 'lines.acc']);
MANUAL.push('recur');

/** Whether entry lines change what customers owe or suppliers are owed. Templates have no field for their names. */
export const isOnParties = (lines: readonly LineInput[], books: Books): boolean =>
  lines.some(({ acc, ct }) => {
    const account = books.find('accounts', acc);
    return !!ct || (!!account && isOfParty(account));
  });

/** Such entries are drafts, which get the names and are approved like those by hand. */
addBookRule('recurring entry', {
  changesOnly: true,
  touches: { entries: ({ id, src, reversalOf }) => (src?.t === 'recur' && !reversalOf ? [id] : []) },
  check(id, books) {
    const { no = '', lines = [] } = books.find('entries', id) ?? {};
    return isOnParties(lines, books)
      ? {
          ar: `القيد المتكرر ${no} على حساب عملاء أو موردين. أدخله قيداً يدوياً في اليومية`,
          en: `Recurring entry ${no} is on an account of customers or suppliers. Enter it in the journal by hand`,
        }
      : undefined;
  },
});

type Template = Readonly<RecurringEntry>;

/** Whether a template has entries left to make. */
export const isRunning = ({ next, end, count, done, skipped = [] }: Template): boolean =>
  !!next && (!end || next <= end) && (!count || done + skipped.length < count);

export const isActive = ({ active }: Template): boolean => active !== false;

export const isDue = (template: Template, date: string): boolean =>
  isActive(template) && isRunning(template) && template.next <= date;

/** The date that follows the next one. Months that lack the day end earlier. */
export function dateAfter({ next, freq, day, eom }: Pick<Template, 'next' | 'freq' | 'day' | 'eom'>): string {
  const month = ymAdd(ymOf(next), Math.max(1, Math.round(freq ?? 1)) || 1);
  const date = `${month}-${String(day || Number(next.slice(8))).padStart(2, '0')}`;
  return eom || date > monthEnd(month) ? monthEnd(month) : date;
}
