import { S } from '../../kernel/state.ts';
import { openBooks } from '../lookups.ts';
import { isResult } from '../posting/closings.ts';
import { OPENING } from '../posting/imported-balances.ts';
import type { JournalEntry } from '../records.ts';

/**
 * Whether a day is before the books begin. Balances of earlier software, and their reversals, may be dated before that.
 * Those that somebody enters by hand are known by having neither revenue nor costs.
 */
export function isBeforeBooks(day: string): boolean {
  const account = openBooks.role('opening');
  const results = new Set(S.accounts.filter(isResult).map(({ code }) => code));
  const isFromBefore = ({ opening, ref, reversalOf, lines }: Readonly<JournalEntry>): boolean =>
    !!opening ||
    ref === OPENING ||
    !!reversalOf ||
    lines.some(({ acc }) => acc === account) ||
    !lines.some(({ acc }) => results.has(acc));
  return S.entries.some(({ date }) => date >= day) && S.entries.every((entry) => entry.date > day || isFromBefore(entry));
}
