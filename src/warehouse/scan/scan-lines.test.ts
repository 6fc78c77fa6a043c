/*
 * Counts scanned codes into a document that is set up in memory, without the page. `edit` replaces
 * the edited document by one with a single blank line, `scan` resolves a code and passes it to
 * `countScan`, and `quantities` sums up the resulting lines. Errors reach the tests as thrown,
 * because `scanToLines`, which turns them into messages, is left out.
 */
import { beforeEach, expect, test } from 'vitest';
import { blankLine } from '../../documents/lines/line-kinds.ts';
import { DOC, S, setDOC } from '../../kernel/state.ts';
import type { Item } from '../../ledger/records.ts';
import { addMove } from '../../ledger/stock/stock.ts';
import { openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { bcResolve, type ScannedItem } from '../codes/code-resolver.ts';
import { countScan, newUnit } from './scan-lines.ts';

const item = (id: string, more: Partial<Item> = {}): Item => ({
  id,
  code: id,
  ar: id,
  en: id,
  type: 'stock',
  cat: 'GEN',
  ...more,
});

// Tests add stock and items, so each one starts from a company opened anew.
beforeEach(() => {
  openCompany();
  S.items = [
    item('CUPS', { barcode: '111', cost: 2, price: 5, packs: [{ code: '112', qty: 12 }] }),
    item('PUMP', { track: 'serial' }),
    item('VISIT', { type: 'service', price: 80 }),
  ];
});

const edit = (lk: string): void => setDOC({ kind: lk, lk, wh: 'WH-01', lines: [blankLine(lk)] });
const scan = (code: string) => countScan(bcResolve(code) as ScannedItem);
const quantities = () => DOC?.lines.map(({ item, lot, qty }) => [item, lot, qty].filter((part) => part !== undefined).join(' '));

test('packs and units of an item add up on one line, lots on their own', () => {
  edit('dn');
  // Two packs of 12 and one unit make 25. The lot is part of what identifies a line, so L7 gets
  // its own.
  for (const code of ['112', '112', '111', '111~L7', '111~L7']) scan(code);
  expect(quantities()).toEqual(['CUPS 25', 'CUPS L7 2']);
});

test('an adjustment counts in the direction that its line has', () => {
  edit('adj');
  scan('111');
  expect(quantities()).toEqual(['CUPS 1']);
  // The sign of the quantity is the direction: from -2, one more unit gives -3, not -1.
  if (DOC?.lines[0]) DOC.lines[0].qty = -2;
  scan('111');
  expect(quantities()).toEqual(['CUPS -3']);
});

// An empty line is normally reused for the next item, but not when its kind says to keep it. A
// sale also takes services, which other documents refuse.
test('a line without an item that has been filled in stays', () => {
  edit('sale');
  Object.assign(DOC?.lines[0] ?? {}, { desc: 'Delivery', price: 30 });
  expect(scan('visit')).toMatchObject({ item: 'VISIT', price: 80, qty: 1 });
  expect(DOC?.lines[0]).toMatchObject({ desc: 'Delivery', price: 30 });
});

test('units with serial numbers are counted once', () => {
  // The receipt makes the serial numbers known, so that their codes resolve to units of PUMP.
  addMove('receipt', TODAY, 'PUMP', 'WH-01', 2, 0, { sns: ['SN1', 'SN2'] });
  edit('dn');
  scan('SN1');
  expect(scan('SN2')).toMatchObject({ sns: ['SN1', 'SN2'], qty: 2 });
  // All three refusals come before a line is looked up or added, so the quantity stays at 2.
  expect(() => scan('SN1')).toThrow('already scanned');
  expect(() => scan('PUMP')).toThrow('serial number');
  expect(() => scan('VISIT')).toThrow('service');
  expect(quantities()).toEqual(['PUMP 2']);
});

test('new serial numbers go to the item that was scanned last', () => {
  S.items.push(item('FAN', { track: 'serial' }));
  edit('grn');
  // No line has an item yet, so there is nothing to which the number could belong.
  expect(newUnit('N1')).toBeUndefined();
  // Scanning a serial item by its own code adds a line with quantity 0 and remembers it; FAN is
  // last and gets N1 and N2.
  for (const code of ['PUMP', 'FAN']) scan(code);
  for (const sn of ['N1', 'N2']) countScan(newUnit(sn) as ScannedItem);
  // The line passed as focused goes before the remembered one, so N3 lands on PUMP.
  countScan(newUnit('N3', DOC?.lines[0]) as ScannedItem);
  expect(DOC?.lines.map(({ item, qty, sns }) => [item, qty, sns])).toEqual([
    ['PUMP', 1, ['N3']],
    ['FAN', 2, ['N1', 'N2']],
  ]);
  edit('dn');
  expect(newUnit('N4')).toBeUndefined();
});
