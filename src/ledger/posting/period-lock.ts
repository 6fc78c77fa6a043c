import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, ltr } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { monLabel } from '../dates.ts';

/** Locking the books through a day. */

/** How many drafts a lock through this date would leave behind. */
export const draftsThrough = (date: string): number => {
  const lists: readonly (readonly { status: string; date: string }[])[] = [S.entries, S.sales, S.bills];
  return lists.flat().filter((document) => document.status === 'draft' && document.date <= date).length;
};

export function lockThrough(date: string): void {
  const drafts = draftsThrough(date);
  if (drafts)
    fail(
      `المسودات بتاريخ داخل الفترة: ${drafts}. رحّلها أو احذفها أولاً`,
      `Drafts dated inside the period: ${drafts}. Post or delete them first`,
    );
  keep(S.settings).lockDate = date;
  audit('lock', 'period', date);
}

export function unlockPeriods(): void {
  keep(S.settings).lockDate = '';
  audit('unlock', 'period');
}

/**
 * Refuses to cancel the run of a locked month. It can't be reversed in a later one, as its own has to be run again: that takes
 * an open period.
 */
export function checkRunAgain({ period, date }: { period: string; date: string }, ar: string, en: string): void {
  const { lockDate } = S.settings;
  if (date <= lockDate)
    fail(
      `${monLabel(period, true)} ضمن الفترة المقفلة حتى ${ltr(lockDate)}. افتح الفترة من الإعدادات أولاً، ثم ألغِ ${ar} وأعد تشغيله`,
      `${monLabel(period, true)} is in the period locked through ${lockDate}. Unlock it in Settings first, then cancel the ${en} and run it again`,
    );
}
