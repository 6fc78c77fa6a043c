/*
 * Checks `countryOf` with the real database: plain, mapped and shortened addresses, and input that
 * has no country.
 */
import { expect, test } from 'vitest';
import { countryOf } from './countries.ts';

test.each([
  ['8.8.8.8', 'US'],
  ['::ffff:8.8.8.8', 'US'],
  // As `addressOf` gives it.
  ['2001:4860:4860:0', 'US'],
  ['212.26.64.1', 'SA'],
  ['127.0.0.1', undefined],
  ['', undefined],
])('the country of %s is %s', (address, country) => expect(countryOf(address)).toBe(country));
