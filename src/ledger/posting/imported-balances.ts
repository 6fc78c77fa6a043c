import { fail } from '../../kernel/texts.ts';
import { addSum, type Books } from '../books.ts';
import type { JournalEntry } from '../records.ts';

/** Balances of an earlier program come with its trial balance and with their details, and count once. */

export const BROUGHT = {
  ar: 'استُورد بعض هذه الأرصدة في الوقت نفسه. استورد ملفك مرة أخرى لترى الفروق',
  en: 'Another import has brought some of these balances meanwhile. Import your file again: it shows what differs',
};

const WAITING = 'waiting';

const isTrialBalance = ({ src, lines }: Readonly<JournalEntry>): boolean => src?.t === 'manual' && !lines.some(({ ct }) => ct);

addSum('imported', {
  *entries(entry) {
    if (entry.found === undefined) return;
    yield [String(isTrialBalance(entry)), 1];
    if (isTrialBalance(entry) && entry.pending) yield [WAITING, 1];
  },
});

/** How many details the books have of an imported trial balance; or for a detail, how many trial balances. */
export const importedBeside = (entry: Readonly<JournalEntry>, books: Books): number =>
  books.sum('imported', String(!isTrialBalance(entry)));

/**
 * Refuses a trial balance when details of it have come that its import didn't find, and the other way round. While a trial
 * balance waits for its approval, no details come: it could not be approved any more.
 */
export function checkBeside(entry: Readonly<JournalEntry>, stored: Books): void {
  if (entry.found === undefined) return;
  const isLate = !isTrialBalance(entry) && stored.sum('imported', WAITING) > 0;
  if (isLate || importedBeside(entry, stored) > entry.found) fail(BROUGHT.ar, BROUGHT.en);
}
