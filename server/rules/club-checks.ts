import { visitsLeft } from '../../src/industries/club/club-collections.rules.ts';
import type { ClubSubscription } from '../../src/industries/club/club-records.rules.ts';
import { type Books, joined } from '../../src/ledger/books.ts';
import { addDays } from '../../src/ledger/dates.ts';
import { notYours } from '../refusals.ts';
import type { Check } from './check.ts';

/**
 * A membership that was sold moves only to follow another one of the member: later when a freeze has moved that one's end,
 * and earlier when its visits are used up.
 */
export const checkMembership: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'clubSubs' || !before || !after || before['start'] === after['start']) return;
  const [{ start }, { start: moved, member, renewOf }] = [before, after] as unknown as [ClubSubscription, ClubSubscription];
  const follows = (day: string, books: Books): boolean => !!books.sum('membership ends', joined(member, addDays(day, -1)));
  const isUsedUp = (visitsLeft(booksAfter.find('clubSubs', renewOf), booksAfter) ?? 1) <= 0;
  const isNext =
    moved < start ? follows(start, booksBefore) && (isUsedUp || follows(moved, booksAfter)) : follows(moved, booksAfter);
  if (!isNext) throw notYours();
};
