import { S } from '../../kernel/state.ts';
import { groupedBy } from '../groups.ts';
import type { JournalEntry, LineInput } from '../records.ts';
import { isManual } from './collections.ts';

const keyOf = (lines: readonly LineInput[], sign: 1 | -1): string =>
  lines
    .map(({ acc, dr = 0, cr = 0 }) => `${acc} ${sign * (dr - cr)}`)
    .sort()
    .join();

const manualWith = groupedBy((entry: Readonly<JournalEntry>) => (isManual(entry) ? [keyOf(entry.lines, 1)] : []));

/** The manual entries that lines take back, with the same amounts on the other side. */
export const oppositeEntries = (lines: readonly LineInput[]): readonly Readonly<JournalEntry>[] =>
  manualWith(S.entries, keyOf(lines, -1)).filter(({ status }) => status === 'posted');
