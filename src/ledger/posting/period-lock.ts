/*
 * Sets and clears the date through which the books are locked, and refuses a lock while drafts are
 * dated inside it. Both changes are audited.
 */
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';

/** Locking the books through a day. */

/** How many drafts a lock through this date would leave behind. */
export const draftsThrough = (date: string): number => {
  const lists: readonly (readonly { status: string; date: string }[])[] = [S.entries, S.sales, S.bills];
  // The end date counts: a draft dated on the lock date itself holds up the lock.
  return lists.flat().filter((document) => document.status === 'draft' && document.date <= date).length;
};

export function lockThrough(date: string): void {
  const drafts = draftsThrough(date);
  if (drafts)
    fail(
      `المسودات بتاريخ داخل الفترة: ${drafts}. رحّلها أو احذفها أولاً`,
      `Drafts dated inside the period: ${drafts}. Post or delete them first`,
    );
  // Not reached while drafts remain, so a refused lock leaves the old date.
  keep(S.settings).lockDate = date;
  audit('lock', 'period', date);
}

export function unlockPeriods(): void {
  keep(S.settings).lockDate = '';
  audit('unlock', 'period');
}
