import { S } from '../../kernel/state.ts';
import { NO_END } from '../dates.ts';
import { openBooks } from '../lookups.ts';
import { isResult } from '../posting/closings.ts';
import { OPENING } from '../posting/imported-balances.ts';
import type { JournalEntry } from '../records.ts';

/**
 * The day of the first entry of the company's own, if there is one. Balances of earlier software, and their reversals, may be dated
 * before that. Those that somebody enters by hand are known by having neither revenue nor costs.
 */
export function booksBegin(): string | undefined {
  const account = openBooks.role('opening');
  const results = new Set(S.accounts.filter(isResult).map(({ code }) => code));
  const isFromBefore = ({ opening, ref, reversalOf, lines }: Readonly<JournalEntry>): boolean =>
    !!opening ||
    ref === OPENING ||
    !!reversalOf ||
    lines.some(({ acc }) => acc === account) ||
    !lines.some(({ acc }) => results.has(acc));
  let begin: string | undefined;
  for (const entry of S.entries) if ((!begin || entry.date < begin) && !isFromBefore(entry)) begin = entry.date;
  return begin;
}

/** Whether a day is before the books begin. */
export const isBeforeBooks = (day: string): boolean =>
  S.entries.some(({ date }) => date >= day) && (booksBegin() ?? NO_END) > day;
