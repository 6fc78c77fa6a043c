import { OPEN_SETTINGS } from '../../../ledger/posting/collections.ts';
import { addUnique } from '../../../ledger/rules/unique-keys.ts';

declare module '../../../ledger/records.ts' {
  interface Sale {
    /** The document's id in another system, such as `store:` and the order number. Prevents importing it twice. */
    ext?: string;
  }
  interface CompanySettings {
    /** Whether the orders of the online store become invoices, by their status. */
    storeStatuses?: Record<string, boolean>;
  }
}

// Whoever imports orders answers for their statuses, and is not asked again next month.
OPEN_SETTINGS['storeStatuses'] = ['sales'];

addUnique('order number', { sales: ({ ext }) => (ext ? [ext] : []) }, (key) => {
  const order = key.replace('store:', '');
  return { ar: `الطلب ${order} مستورد من قبل`, en: `Order ${order} has already been imported` };
});
