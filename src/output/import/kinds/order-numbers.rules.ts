import { addUnique } from '../../../ledger/rules/unique-keys.ts';

declare module '../../../ledger/records.ts' {
  interface Sale {
    /** The document's id in another system, such as `store:` and the order number. Prevents importing it twice. */
    ext?: string;
  }
}

addUnique('order number', { sales: ({ ext }) => (ext ? [ext] : []) }, (key) => {
  const order = key.replace('store:', '');
  return { ar: `الطلب ${order} مستورد من قبل`, en: `Order ${order} has already been imported` };
});
