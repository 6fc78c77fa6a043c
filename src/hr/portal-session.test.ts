/*
 * Checks what the shared state holds once an employee's portal view has been put in place of the
 * company's books.
 */
import { expect, test } from 'vitest';
import { S } from '../kernel/state.ts';
import { fmt } from '../ledger/money.ts';
import { openCompany } from '../ledger/testing.ts';
import { essView } from './hc.rules.ts';
import { showView } from './portal-session.ts';

test("the portal shows amounts in the company's currency, and prints its own city", () => {
  openCompany((d) => {
    d.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', iban: 'KW81CBKU0000000000001234560101' });
    d.settings.currency = 'KWD';
    Object.assign(d.settings.company, { city: 'الكويت', cityEn: 'Kuwait City' });
  });
  showView(essView(S, 'e1'));
  // The Kuwaiti dinar has three decimals, so 8.5 becomes 8.500.
  expect([fmt(8.5), S.settings.currency]).toEqual(['8.500', 'KWD']);
  expect(S.settings.company).toMatchObject({ city: 'الكويت', cityEn: '' });
  // The letters come from the employee's IBAN, which must not reach the portal's state.
  expect(JSON.stringify(S)).not.toContain('CBKU');
});
