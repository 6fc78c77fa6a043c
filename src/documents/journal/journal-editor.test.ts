import { expect, test } from 'vitest';
import { role } from '../../ledger/lookups.ts';
import type { Contact } from '../../ledger/records.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { recordQuestion } from './journal-editor.ts';

test('a firm that is a customer and a supplier is named on each account by the record that belongs there', () => {
  openCompany((d) => {
    const firm = (id: string, kind: Contact['kind'], ar: string, vat = ''): Contact => ({
      id,
      kind,
      code: id,
      ar,
      en: 'Firm',
      vat,
    });
    d.contacts.push(firm('C-1', 'customer', 'شركة الأفق'), firm('S-1', 'supplier', 'شركة الافق'));
    d.contacts.push(firm('C-2', 'customer', 'نور', '300'), firm('S-2', 'supplier', 'مصنع نور', '300'));
  });
  /** The record that is advised when payables are set off against receivables in the name of these two. */
  const advised = (payable: string, receivable: string): string | undefined => {
    const line = { dr: 0, cr: 0, proj: '', cc: '', note: '' };
    const lines = [
      { ...line, acc: role('ap'), ct: payable, dr: 100 },
      { ...line, acc: role('ar'), ct: receivable, cr: 100 },
    ];
    return recordQuestion({ lines })?.match(/the code (\S+),/)?.[1];
  };
  expect([advised('C-1', 'C-1'), advised('S-1', 'S-1'), advised('C-2', 'C-2')]).toEqual(['S-1', 'C-1', 'S-2']);
  // Each in its place, one without a second record, and none.
  expect([advised('S-1', 'C-1'), advised('cust', 'cust'), advised('', '')]).toEqual([undefined, undefined, undefined]);
});
