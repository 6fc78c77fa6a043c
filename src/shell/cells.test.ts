/*
 * Checks text cells by searching their markup. One table of cases passes text through ownOrder and
 * reads the codes back, while the other puts a company into shared state with setS, then compares
 * stamp and todayISO on one clock.
 */
import { expect, test } from 'vitest';
import { atTime } from '../kernel/clock.ts';
import { html } from '../kernel/html.ts';
import { type CompanyData, setS } from '../kernel/state.ts';
import { todayISO } from '../ledger/dates.ts';
import { ownOrder, stamp } from './cells.ts';

// "Wi-Fi" yields nothing because a code needs a digit in its own word; the 5 after the space
// doesn't count.
test.each([
  ['فاتورة مورد BIL-00004 (INV-SENSORS-1) · مصنع', ['BIL-00004', 'INV-SENSORS-1']],
  ['PO/INV-12a بحوالة', ['PO/INV-12a']],
  ['جهاز Wi-Fi رقم 5', []],
  ['من 2026-10-01 إلى 2026-10-31', ['2026-10-01', '2026-10-31']],
])('codes and dates in "%s" keep the order of their parts', (text, codes) => {
  const markup = html`${ownOrder(text)}`.text;
  expect([...markup.matchAll(/dir="ltr">(.*?)</g)].map(([, code]) => code)).toEqual(codes);
});

test.each([
  ['the operator, without a company', null, '2026-03-02 00:30'],
  ['a company in Saudi Arabia', { settings: { company: { country: 'SA' } } }, '2026-03-02 00:30'],
  ['a company in the Emirates', { settings: { company: { country: 'AE' } } }, '2026-03-02 01:30'],
  ['a company with a time zone of its own', { settings: { company: { country: 'AE' } }, hrSet: { tz: 60 } }, '2026-03-01 22:30'],
])('stored times and today follow the clock of %s', (_, books, shown) => {
  // Late evening in UTC, so the offset decides the day: three hours ahead gives 00:30 on 2 March,
  // 60 minutes gives 22:30 on 1 March.
  const at = '2026-03-01T21:30:00.000Z';
  setS(books as CompanyData | null);
  expect(stamp(at).text).toContain(`>${shown}<`);
  expect(atTime(Date.parse(at), todayISO)).toBe(shown.slice(0, 10));
});
