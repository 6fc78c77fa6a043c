import { joined } from '../../ledger/books.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';

/** What links the operator's own books with the billing of subscribers. Two operators may post at the same time. */

/** Revenue of one invoice and month in an entry; negative when it is taken back. */
export interface RecognisedRevenue {
  inv: string;
  month: string;
  amt: number;
}

declare module '../../ledger/records.ts' {
  interface Contact {
    /** The subscriber that this customer is. */
    platTid?: string;
  }
  interface Sale {
    /** The subscription invoice that it posts, or takes back as a credit note. */
    subInvoice?: string;
  }
  interface Voucher {
    /** The receipt from a subscriber that it posts. */
    subReceipt?: string;
  }
  interface JournalEntry {
    /** The subscription revenue that it recognises. */
    subRevenue?: RecognisedRevenue[];
  }
}

/** Revenue is recognised once, and taken back once. */
const revenueKey = ({ inv, month, amt }: RecognisedRevenue): string => joined(inv, month, amt < 0 ? 'back' : 'earned');

addUnique(
  'subscription billing',
  {
    contacts: ({ platTid }) => (platTid ? [platTid] : []),
    sales: ({ subInvoice, kind }) => (subInvoice ? [joined(subInvoice, kind)] : []),
    vouchers: ({ subReceipt }) => (subReceipt ? [subReceipt] : []),
    entries: ({ subRevenue = [] }) => subRevenue.map(revenueKey),
  },
  () => ({ ar: 'سبق ترحيل هذا المستند من فوترة المشتركين', en: 'This part of the subscription billing is already posted' }),
);
