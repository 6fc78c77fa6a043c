/*
 * Finds the posted manual entries that a set of lines would undo, by looking up entries whose
 * debit total equals the lines' credit total and then comparing account and swapped amounts.
 */
import { S } from '../../kernel/state.ts';
import { groupedBy } from '../groups.ts';
import { sum } from '../money.ts';
import type { JournalEntry, LineInput } from '../records.ts';
import { isManual } from './collections.ts';

/**
 * An entry that isn't manual gets no key and so can't be found.
 */
const manualWithTotal = groupedBy((entry: Readonly<JournalEntry>) =>
  isManual(entry) ? [String(sum(entry.lines, ({ dr }) => dr))] : [],
);

/** The manual entries that lines take back, with the same amounts on the other side. */
export const oppositeEntries = (lines: readonly LineInput[]): readonly Readonly<JournalEntry>[] =>
  manualWithTotal(S.entries, String(sum(lines, ({ cr }) => cr))).filter(
    (entry) =>
      entry.status === 'posted' &&
      entry.lines.length === lines.length &&
      lines.every(({ acc, dr = 0, cr = 0 }) => entry.lines.some((line) => line.acc === acc && line.dr === cr && line.cr === dr)),
  );
