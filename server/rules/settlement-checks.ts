import { eosb } from '../../src/hr/end-of-service/end-of-service.rules.ts';
import type { FinalSettlement } from '../../src/hr/records.rules.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type Books, joined } from '../../src/ledger/books.ts';
import { isTransfer, onTaxAccounts } from '../../src/ledger/posting/vat-entry.ts';
import type { CompanyData, VatSettlement } from '../../src/ledger/records.ts';
import { onAccountBy } from '../../src/ledger/rules/period-rules.ts';
import { type Check, isBetween } from './check.ts';

/** Settlements of VAT, and those of employees who leave. */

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

/** Whether the settlement has the employee's service and one of the wages that the award may be based on. */
function isByRecord({ emp, date, reason, years, wage }: FinalSettlement, books: Books): boolean {
  const employee = books.find('employees', emp);
  if (!employee) return false;
  return (['full', 'basic'] as const).some((eosWage) => {
    const award = eosb({ settings: books.settings, hrSet: { eosWage } } as CompanyData, employee, date, reason);
    return award.years === years && award.wage === wage;
  });
}

/** Somebody else may have changed the salary or the hire date when a final settlement is posted. */
export const checkLeaver: Check = ({ list, before, after }, { booksBefore, booksAfter }) => {
  if (list !== 'settlements' || before?.['status'] === 'posted' || after?.['status'] !== 'posted') return;
  const settlement = after as unknown as FinalSettlement;
  if (![booksBefore, booksAfter].some((books) => isByRecord(settlement, books)))
    fail(
      'تغير راتب الموظف أو تاريخ مباشرته في الوقت نفسه. احذف مسودة المخالصة وأعد إعدادها',
      "The employee's salary or hire date was changed at the same moment. Delete the draft of the settlement and prepare it again",
    );
};
