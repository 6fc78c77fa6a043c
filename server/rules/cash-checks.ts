import { fail } from '../../src/kernel/texts.ts';
import { collectionOf, MANUAL } from '../../src/ledger/posting/collections.ts';
import type { JournalEntry } from '../../src/ledger/records.ts';
import { checkPayment } from '../../src/tenancy/approvals/needed-approval.rules.ts';
import type { Check } from './check.ts';

/** Payments, and the cash and bank accounts that they need. */

/** Whether an entry comes of a schedule, such as a lease, which may pay from the bank. */
const isScheduled = ({ src, status, reversalOf }: JournalEntry): boolean =>
  status === 'posted' && !reversalOf && MANUAL.includes(src?.t ?? '') && src?.t !== 'manual';

/** Receipts, payments and manual entries have approvals of their own. */
export const checkPaid: Check = ({ list, before, after }, { booksAfter, writer }) => {
  if (list === 'entries' && !before && isScheduled(after as unknown as JournalEntry))
    checkPayment(String(after?.['id']), booksAfter, writer);
  const { movesMoney, entries = ['je'] } = collectionOf(list) ?? {};
  if (!movesMoney || list === 'vouchers' || !after) return;
  for (const field of entries) if (after[field] !== before?.[field]) checkPayment(String(after[field]), booksAfter, writer);
};

/** Receipts and payments need a cash or bank account, and so does what is paid for an asset or received for it. */
export const checkCash: Check = ({ list, before, after }, { booksAfter }) => {
  const isWrong = (field: string): boolean =>
    after?.[field] !== before?.[field] && !booksAfter.find('accounts', String(after?.[field]))?.cash;
  const isPaid = (field: string): boolean => !!after?.[field] && isWrong(field);
  if ((list === 'vouchers' && after && isWrong('method')) || (list === 'assets' && ['method', 'dispMethod'].some(isPaid)))
    fail('اختر الصندوق أو البنك', 'Choose a cash or bank account');
};
