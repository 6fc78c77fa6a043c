/*
 * Builds the group companies and the club on fixed days and puts them through the book checks, a
 * profit calculation and a consolidation. The clock is set before the companies are made, so that
 * they are made for that day, and is reset after each test.
 */
import { afterEach, expect, test } from 'vitest';
import { consolidate } from '../src/extensions/consolidation/consolidation.ts';
import { CONSOL } from '../src/extensions/consolidation/group-companies.ts';
import { setClock } from '../src/kernel/clock.ts';
import { setCO_ID, setCURU, setS, setTREC, type TenantRecord } from '../src/kernel/state.ts';
import { profitFor } from '../src/ledger/balances/balances.ts';
import { checkBooks } from '../src/ledger/rules/check-books.ts';
import { openCompany } from '../src/ledger/testing/testing.ts';
import { demoClub } from './fitness-club.ts';
import { demoGroup } from './subsidiary.ts';

afterEach(() => setClock());

test.each(['2026-07-15', '2027-03-02'])('the other companies are sound and make a profit on %s', (day) => {
  openCompany();
  setClock(() => Date.parse(`${day}T09:00:00Z`));
  for (const company of [...Object.values(demoGroup('C2')), demoClub()]) {
    // The profit is asked for without passing any books, so each company must become the current
    // one first.
    setS(company);
    expect(checkBooks(company)).toEqual([]);
    expect(profitFor({}).net).toBeGreaterThan(0);
  }
});

test('parent and subsidiary agree on what they have dealt with each other', () => {
  openCompany();
  setClock(() => Date.parse('2026-12-24T09:00:00Z'));
  const { parent, subsidiary } = demoGroup('C2');
  // Registers the subsidiary under the same id that the tenant below lists, next to the parent as
  // C1.
  CONSOL.docs.set('C2', subsidiary);
  setS(parent);
  setCO_ID('C1');
  setCURU(null);
  setTREC({ id: 'T1', companies: [{ id: 'C1' }, { id: 'C2' }] } as TenantRecord);
  const { recon, elim, T, nciEq } = consolidate('2026-01-01', '2026-12-31');
  expect(recon).toHaveLength(4);
  expect([elim.get('_icd'), T.get('1210')]).toEqual([undefined, 0]);
  expect(nciEq).toBeGreaterThan(40_000);
});
