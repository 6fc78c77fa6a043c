/*
 * Checks which tax code is suggested for four kinds of purchase lines, depending on the supplier's
 * country and VAT number and on the company's country.
 */
import { expect, test } from 'vitest';
import { ctyApply } from '../countries.ts';
import type { Contact } from '../records.ts';
import { openCompany } from '../testing/testing.ts';
import { usualTax } from './usual-tax.ts';

/** The codes of services, received goods, goods at cost of sales, and an asset. */
const codesOf = (supplier: Partial<Contact>, country = 'SA') => {
  // The changes are merged into the second contact, which the lookups below address as sup.
  const d = openCompany(({ contacts }) => Object.assign(contacts[1] ?? {}, supplier));
  ctyApply(d, country);
  return [{ acc: '5210' }, { item: 'PIPE', acc: '2107' }, { acc: '5104' }, { acc: '1202', asset: true }]
    .map((line) => usualTax(line, 'sup'))
    .join(' ');
};

// The same number gives S for a supplier in Kuwait but not for one in Bahrain, so the number alone
// doesn't decide. In the last row the company's country overrides a foreign supplier.
test.each<[supplier: string, codes: string, Partial<Contact>, country?: string]>([
  ['from here', 'S S S S', {}],
  ['from here, with a country', 'S S S S', { country: 'SA' }],
  ['from abroad', 'RC O O O', { country: 'XX' }],
  ['from abroad with a number of his own country', 'RC O O O', { country: 'XX', vat: 'GB123456789' }],
  ['from abroad, registered here', 'S S S S', { country: 'XX', vat: '310122393500003' }],
  ['from Kuwait, registered here', 'S S S S', { country: 'KW', vat: '310122393500003' }],
  ['from Bahrain', 'RC O O O', { country: 'BH', vat: '310122393500003' }],
  ['from Saudi Arabia, of a company in Bahrain', 'RC O O O', { country: 'SA', vat: '310122393500003' }, 'BH'],
  ['from abroad, of a company without VAT', 'S S S S', { country: 'XX' }, 'KW'],
])('a supplier %s usually has the tax codes %s', (_, codes, supplier, country) => {
  expect(codesOf(supplier, country)).toBe(codes);
});
