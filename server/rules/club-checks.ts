import type { ClubSubscription } from '../../src/industries/club/club-records.rules.ts';
import { joined } from '../../src/ledger/books.ts';
import { addDays } from '../../src/ledger/dates.ts';
import { notYours } from '../refusals.ts';
import type { Check } from './check.ts';

/** A membership that was sold begins later only to follow another one of the member, whose end a freeze has moved. */
export const checkMembership: Check = ({ list, before, after }, { booksAfter }) => {
  if (list !== 'clubSubs' || !before || !after || before['start'] === after['start']) return;
  const [{ start }, { start: later, member }] = [before, after] as unknown as [ClubSubscription, ClubSubscription];
  if (later < start || !booksAfter.sum('membership ends', joined(member, addDays(later, -1)))) throw notYours();
};
