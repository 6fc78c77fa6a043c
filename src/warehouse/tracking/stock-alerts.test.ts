/*
 * Checks `lotAlert` against stock moves in a test company, by asking about the same stock on four
 * days.
 */
import { expect, test } from 'vitest';
import type { Item } from '../../ledger/records.ts';
import { addMove } from '../../ledger/stock/stock.ts';
import { openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { lotAlert } from './stock-alerts.ts';

test('lots are named 30 days before they expire; on the last day they are still good', () => {
  openCompany((d) => Object.assign(d.items[0] as Item, { track: 'lot' }));
  const lot = (name: string, exp: string, qty = 1, wh = 'WH-01') => addMove('d', TODAY, 'PIPE', wh, qty, 0, { lot: name, exp });
  lot('L1', '2026-08-15');
  lot('L2', '2026-08-14', 2);
  lot('L2', '2026-08-14', 1, 'WH-02');
  lot('L3', '2026-07-15', 2);
  lot('L3', '2026-07-15', -2);
  // On 2026-07-14 the window ends on 2026-08-13, a day before L2 expires; a day later it takes L2
  // in. L3 has a balance of 0 and is not counted.
  const titles = ['2026-07-14', '2026-07-15', '2026-08-14', '2026-08-15'].map((day) => lotAlert(day)?.t);
  expect(titles).toEqual([undefined, '1 lot expires within 30 days', '2 lots expire within 30 days', '1 expired lot in stock']);
  expect(lotAlert('2026-08-15')?.d).toMatch(/L2.*\(3\).*L1/);
});
