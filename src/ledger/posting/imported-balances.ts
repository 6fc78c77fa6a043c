import { fail } from '../../kernel/texts.ts';
import { addSum, type Books } from '../books.ts';
import type { JournalEntry } from '../records.ts';

/** Balances of an earlier program come with its trial balance and with their details, and count once. */

export const BROUGHT = {
  ar: 'استُورد بعض هذه الأرصدة في الوقت نفسه. استورد ملفك مرة أخرى لترى الفروق',
  en: 'Another import has brought some of these balances meanwhile. Import your file again: it shows what differs',
};

/** The reference of the entry with a trial balance brought from another system. */
export const OPENING = 'OPEN';

/** Whether an entry has brought a trial balance that is still in the books. Nothing but its reference tells it from others. */
export const isTrialBalance = ({ opening, status, reversedBy, ref }: Readonly<JournalEntry>): boolean =>
  !!opening && ref === OPENING && status === 'posted' && !reversedBy;

const WAITING = 'waiting';

addSum('imported', {
  *entries({ found, ref, pending }) {
    if (found === undefined) return;
    yield [String(ref === OPENING), 1];
    if (ref === OPENING && pending) yield [WAITING, 1];
  },
});

/** How many details the books have of an imported trial balance; or for a detail, how many trial balances. */
export const importedBeside = ({ ref }: Readonly<JournalEntry>, books: Books): number =>
  books.sum('imported', String(ref !== OPENING));

/**
 * Refuses a trial balance when details of it have come that its import didn't find, and the other way round. While a trial
 * balance waits for its approval, no details come: it could not be approved any more.
 */
export function checkBeside(entry: Readonly<JournalEntry>, stored: Books): void {
  if (entry.found === undefined) return;
  const isLate = entry.ref !== OPENING && stored.sum('imported', WAITING) > 0;
  if (isLate || importedBeside(entry, stored) > entry.found) fail(BROUGHT.ar, BROUGHT.en);
}
