/*
 * Pins down the edge cases of the texts for backup sizes, countries and cities.
 */
import { expect, test } from 'vitest';
import { sizeText } from './backups.rules.ts';
import { cityName, countryName } from './visits.rules.ts';

test('sizes of backups', () => {
  // 300 bytes round to 0 KB and are raised to 1. Exactly one megabyte is not above the limit, so
  // it stays in KB.
  expect([300, 1_048_576, 2.5 * 1_048_576].map(sizeText)).toEqual(['1 KB', '1024 KB', '2.5 MB']);
});

test('countries and cities in the language of the page', () => {
  expect(['T1', '??', 'SA', 'not a code'].map((code) => countryName(code, 'en'))).toEqual([
    ...['Unknown', 'Unknown', 'Saudi Arabia', 'not a code'],
  ]);
  expect([cityName('الرياض، SA', 'ar'), cityName('Washington، D.C.، US', 'en')]).toEqual([
    'الرياض، المملكة العربية السعودية',
    'Washington، D.C.، United States',
  ]);
});
