import type { JournalEntry } from '../records.ts';
import { CLOSING_MARK } from './closings.ts';
import { isManual } from './collections.ts';

/** What somebody has said about a posted entry. It moves no money, but reports change with it, also those of locked periods. */

/** The fields with such answers, and what the audit trail calls them. */
export const MARKS = { closes: CLOSING_MARK, paysVat: 'VAT payment' } as const satisfies Partial<
  Record<keyof JournalEntry, string>
>;

export type Mark = keyof typeof MARKS;

/** How the audit trail refers to an answer. */
export const markRef = ({ no }: Pick<JournalEntry, 'no'>, answer: string | false | undefined): string => `${no} ${answer || '—'}`;

/** The answers that differ between two versions of an entry. Earlier releases stored an empty text in place of none. */
export const changedMarks = (before: Partial<JournalEntry>, after: Partial<JournalEntry>): Mark[] =>
  (Object.keys(MARKS) as Mark[]).filter((mark) => (before[mark] ?? '') !== (after[mark] ?? ''));

/** Whether somebody can say if an entry pays VAT: he has chosen its accounts. */
export const mayPayVat = (entry: Readonly<JournalEntry>): boolean => isManual(entry) || entry.src?.t === 'voucher';
