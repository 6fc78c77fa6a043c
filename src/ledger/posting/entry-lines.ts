import { r2 } from '../money.ts';
import type { JournalLine, LineInput } from '../records.ts';

/** An entry that a record posts, with the entry's id as stored on the record. */
export interface DocumentEntry {
  je: string | undefined;
  date: string | undefined;
  lines: LineInput[];
}

/** An entry that a record had before it was corrected. It has at least these lines, as far as the record tells. */
export interface FormerEntry {
  je: string;
  date: string;
  lines: Partial<JournalLine>[];
}

/** An amount on one side of an entry. */
export const side = (amount: number, isDebit: boolean): { dr: number } | { cr: number } =>
  isDebit ? { dr: amount } : { cr: amount };

/** Combines lines with the same account, side, project, cost centre and party. Keeps the order of their first occurrence. */
export function gather(lines: readonly LineInput[]): LineInput[] {
  const sums = new Map<string, LineInput>();
  for (const line of lines) {
    const key = [line.acc, line.dr ? 'dr' : 'cr', line.proj, line.cc, line.ct].join('|');
    const known = sums.get(key);
    if (!known) sums.set(key, { ...line });
    else if (line.dr) known.dr = r2((known.dr ?? 0) + line.dr);
    else known.cr = r2((known.cr ?? 0) + (line.cr ?? 0));
  }
  return [...sums.values()];
}
