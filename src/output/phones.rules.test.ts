/*
 * Checks that phone numbers as people type them become international digits, and that a chat
 * address carries only those digits and an encoded text. Each row sets the company's country
 * before it asks for the number.
 */
import { expect, test } from 'vitest';
import { openCompany } from '../ledger/testing/testing.ts';
import { chatAddress, waPhone } from './phones.rules.ts';

test.each([
  ['050 222 3344', 'AE', undefined, '971502223344'],
  ['٠٥٠ ٢٢٢ ٣٣٤٤', 'SA', undefined, '966502223344'],
  // The customer's own country comes before that of the company.
  ['050 222 3344', 'SA', 'AE', '971502223344'],
  ['502223344', 'AE', 'SA', '966502223344'],
  // A spreadsheet has taken the zero away.
  ['1001234567', 'EG', undefined, '201001234567'],
  // Several countries write their numbers without a leading zero.
  ['5123 4567', 'KW', undefined, '96551234567'],
  ['+966 (0)50 123 4567', 'SA', undefined, '966501234567'],
  ['00965 5123 4567', 'SA', undefined, '96551234567'],
  ['971501234567', 'SA', undefined, '971501234567'],
  ['+44 7700 900123', 'AE', 'XX', '447700900123'],
  ['07700 900123', 'AE', 'XX', ''],
  ['123', 'AE', undefined, ''],
  ['', 'AE', undefined, ''],
])('%s in a company of %s, of a customer in %s', (phone, company, country, number) => {
  openCompany((d) => {
    d.settings.company.country = company;
  });
  // Without a customer's country the key is left out, so `waPhone` falls back to the country set
  // above.
  expect(waPhone({ phone, ...(country && { country }) })).toBe(number);
});

// In the second address only the digits 0501234567 are kept; the leading zero then gives way to
// 966.
test('a chat opens without a number, too, and the text adds nothing to the address', () => {
  expect(chatAddress(undefined, 'a&b=c')).toBe('https://wa.me/?text=a%26b%3Dc');
  expect(chatAddress({ phone: '050?text=x#y1234567', country: 'SA' })).toBe('https://wa.me/966501234567');
});
