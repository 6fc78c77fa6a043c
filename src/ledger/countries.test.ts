/*
 * Checks the country rules: number formats, the defaults that a change of country applies, and the
 * wording outside Saudi Arabia. The last two tests apply countries to an opened company and read
 * the result from its document.
 */
import { expect, test } from 'vitest';
import { ctyApply, ibanValid, localTerms, vatValid } from './countries.ts';
import { openCompany } from './testing/testing.ts';

test('VAT numbers and IBANs have the form of their country', () => {
  // FR and toString have no profile, and KW has one without a format, so anything passes for them.
  // The first value passes because blanks and dashes are removed: 310245678900003 is left.
  const vat: [string, string, boolean][] = [
    ['SA', '310-245 678-900003', true],
    ['SA', '31024567890000', false],
    ['AE', '100123456789012', true],
    ['AE', '104123456789012', true],
    ['OM', 'om1234567890', true],
    ['JO', '12345', false],
    ['KW', 'anything', true],
    ['SA', '', true],
    ['FR', 'anything', true],
    ['toString', 'anything', true],
  ];
  for (const [country, value, valid] of vat) expect([country, value, vatValid(value, country)]).toEqual([country, value, valid]);
  expect(ibanValid('sa03 8000 0000 6080 1016 7519', 'SA')).toBe(true);
  // Unlike VAT numbers, IBANs lose only their blanks, so dashes make one invalid.
  expect(ibanValid('SA03-8000-0000-6080-1016-7519', 'SA')).toBe(false);
});

test('a country sets rates, currency, insurance, leave and VAT periods, and keeps what the company chose itself', () => {
  const d = openCompany((one) => {
    one.settings.company.city = 'جدة';
    one.settings.gosi.saving = { on: true, rate: 5, from: '2026-08-01' };
  });
  // The order matters: Egypt opens the income tax account, Jordan finds it by its role and opens
  // no second one, and Oman leaves it alone. Hence the Egyptian name expected below.
  ctyApply(d, 'EG');
  ctyApply(d, 'JO', { currency: false });
  ctyApply(d, 'OM');
  const { settings, hrSet } = d;
  expect(settings).toMatchObject({
    currency: 'OMR',
    company: { country: 'OM', city: 'جدة' },
    gosi: { saudiEe: 8, saudiEr: 14.5, otherEr: 0, otherEe: 0, cap: 3000, saving: { on: true, rate: 5 } },
  });
  expect(settings.taxes.find((tax) => tax.code === 'S')?.rate).toBe(5);
  // No weekend appears, since none was chosen and all three countries rest on Friday and Saturday.
  expect(hrSet).toEqual({ annual: 30, annual5: 30, otRate: 1.25, eosWage: 'basic' });
  expect(d.accounts.filter((account) => account.role === 'itax_pay')).toMatchObject([
    { code: '2109', ar: 'ضريبة كسب العمل مستحقة' },
  ]);
});

test('outside Saudi Arabia, no text names Saudi institutions', () => {
  const d = openCompany();
  expect(localTerms('ID / Iqama expired')).toBe('ID / Iqama expired');
  ctyApply(d, 'AE');
  expect(['ID / Iqama expired', 'Iqama expiry date missing', 'GOSI ee', 'Pay GOSI'].map(localTerms)).toEqual([
    'ID expired',
    'ID expiry date missing',
    'Insurance ee',
    'Pay insurance',
  ]);
  expect(d.accounts.filter(({ role }) => /^gosi|^vat_pay/.test(role ?? '')).map(({ en }) => en)).toEqual([
    'VAT payable',
    'Social insurance payable',
    'Social insurance - employer share',
  ]);
  expect(d.hrSet?.weekend).toEqual([0, 6]);
});
