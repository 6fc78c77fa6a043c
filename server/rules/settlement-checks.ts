import { fail } from '../../src/kernel/texts.ts';
import { joined } from '../../src/ledger/books.ts';
import { isTransfer, onTaxAccounts } from '../../src/ledger/posting/vat-entry.ts';
import type { VatSettlement } from '../../src/ledger/records.ts';
import { onAccountBy } from '../../src/ledger/rules/period-rules.ts';
import { type Check, isBetween } from './check.ts';

/** VAT settlements. */

/** A settlement clears what is on the tax accounts at the end of its period. */
export const checkSettlement: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'vatReturns' || before || !after) return;
  const { to, out, inn, after: previous = '', moved = [] } = after as unknown as VatSettlement;
  // The rules refuse a second settlement of the same period.
  if (booksBefore.sum('periods', joined(list, previous))) return;
  // A settlement that was taken back after the period is posted again.
  const lines = [...new Set(moved)].flatMap((id) => {
    const entry = booksAfter.find('entries', id);
    return entry?.status === 'posted' && entry.date > to && isTransfer(entry.lines, booksAfter) ? entry.lines : [];
  });
  const later = onTaxAccounts(lines, booksAfter);
  const isTrue = [['vat_out', later.out - out] as const, ['vat_in', inn - later.inn] as const].every(([name, amount]) =>
    isBetween(amount, [onAccountBy(name, to, booksBefore), onAccountBy(name, to, booksAfter) + amount]),
  );
  if (!isTrue)
    fail(
      'رُحّلت ضريبة على هذه الفترة في الوقت نفسه. سوِّها من جديد',
      'VAT of this period was posted at the same moment. Settle it again',
    );
};
