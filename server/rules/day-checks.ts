import type { Changeset, RecordChange } from '../../src/cloud/merging/changesets.rules.ts';
import { fail, ltr } from '../../src/kernel/texts.ts';
import type { Books } from '../../src/ledger/books.ts';
import { addDays, todayISO } from '../../src/ledger/dates.ts';
import { collectionOf, isManual } from '../../src/ledger/posting/collections.ts';
import { openDate } from '../../src/ledger/posting/posting.ts';
import { documentOf, isReversal } from '../../src/ledger/posting/reversal.ts';
import { badRequest } from '../refusals.ts';
import type { Check } from './check.ts';
import type { Rights } from './rights.ts';

/** The days on which something comes into the books or is taken back. */

/** The day on which a change comes into the books: of entries, and of what has none, such as moves between warehouses. */
function postingDay({ list, before, after }: RecordChange): unknown {
  if (list === 'entries') return before?.['status'] !== 'posted' && after?.['status'] === 'posted' && after['date'];
  if (list === 'moves') return !before && after?.['date'];
  // An amount on account that is taken back opens its document again.
  return list === 'offsets' && after?.[before ? 'until' : 'date'];
}

/** Nothing comes into the locked period. */
export const checkLock: Check = (change, { lock }) => {
  const date = postingDay(change);
  if (typeof date === 'string' && date <= lock)
    fail(
      `الفترة مقفلة حتى ${ltr(lock)}. لا يمكن التسجيل بتاريخ ${ltr(date)}`,
      `The period is locked through ${lock}. Cannot post on ${date}`,
    );
};

/**
 * The earliest lock date during the upload: one upload can post into a month and then lock it, or unlock a month, post
 * into it and lock it again.
 */
export function lowestLock({ audit }: Changeset, booksBefore: Books, booksAfter: Books, { can }: Rights): string {
  const moves = can('setup.manage') ? audit.filter(({ act, what }) => what === 'period' && ['lock', 'unlock'].includes(act)) : [];
  const dates = [booksBefore, booksAfter].map(({ settings }) => settings.lockDate || '');
  return [...dates, ...moves.map(({ act, ref }) => (act === 'lock' ? (ref ?? '') : ''))].sort()[0] as string;
}

/** The last day on which something can be taken back. Devices may be ahead of the server by some hours. */
const lastDay = (): string => addDays(openDate(todayISO()), 1);

/** A document is cancelled today, or on its own day if that is later. Until then, reports would count it. */
export const checkCancelDay: Check = ({ list, before, after }, { booksAfter }) => {
  if (before || !after || !(after['reversalOf'] || (list === 'moves' && isReversal(String(after['doc']))))) return;
  const reversed = booksAfter.find('entries', String(after['reversalOf'] ?? ''));
  if (reversed && isManual(reversed)) return;
  const id = documentOf(String(after['doc'] ?? ''));
  const document = reversed ?? booksAfter.find('stockDocs', id) ?? booksAfter.find('landed', id);
  const date = String(after['date']);
  if (document && date > document.date && date > lastDay())
    fail('تاريخ الإلغاء لا يكون بعد اليوم', 'A document cannot be cancelled on a later day than today');
};

/** An amount on account is taken back today, or with the receipt that brought it: before a later day, it could be used twice. */
export const checkOffset: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'offsets' || String(after?.['until'] ?? '') <= lastDay()) return;
  if (!collectionOf(list)?.follows?.(before as never, after as never, booksBefore, booksAfter)) throw badRequest();
};
