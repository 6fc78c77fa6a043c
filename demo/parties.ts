import { L } from '../src/kernel/texts.ts';
import type { Contact } from '../src/ledger/records.ts';

/** A customer or, with a code that begins with S, a supplier. */
export const party = (code: string, ar: string, en: string, vat: string, more: Partial<Contact> = {}): Contact => ({
  id: code,
  kind: code.startsWith('C') ? 'customer' : 'supplier',
  code,
  ar,
  en,
  vat,
  terms: 30,
  limit: 0,
  city: L('الرياض', 'Riyadh'),
  active: true,
  ...more,
});
