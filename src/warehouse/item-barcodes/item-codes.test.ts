/*
 * Tests the rules for item and pack barcodes against a small company that is set up afresh before
 * each test. CUPS holds a barcode and a pack, LIDS has neither, and PUMP is tracked by lot.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import type { Item, StockMove } from '../../ledger/records.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { bcNextItemCode } from '../../output/item-barcodes.rules.ts';
import { addPack, checkItemCodes, completeBarcode, linkCode } from './item-barcodes.ts';

const item = (id: string, more: Partial<Item> = {}): Item => ({ id, code: id, ar: id, en: id, type: 'stock', ...more });
const stored = (id: string): Item => S.items.find((item) => item.id === id) as Item;

beforeEach(() => {
  openCompany();
  S.items = [
    item('CUPS', { barcode: '2000000000015', packs: [{ code: 'BOX', qty: 12 }] }),
    item('LIDS'),
    item('PUMP', { track: 'lot' }),
  ];
  // One movement is enough to lock the tracking of PUMP. The cast allows a record with nothing but
  // its item.
  S.moves = [{ item: 'PUMP' } as StockMove];
});

test.each<[what: string, id: string, entered: Partial<Item>, refusal: string]>([
  ['an Arabic letter', '', { barcode: 'ق1' }, 'latin letters'],
  ['a wrong check digit', '', { barcode: '2000000000014' }, 'wrong check digit'],
  ['the code of another pack', 'LIDS', { barcode: 'BOX' }, 'used by CUPS'],
  ['other tracking after movements', 'PUMP', { track: 'serial' }, 'Tracking cannot change'],
])('an item is refused with %s', (_, id, entered, refusal) => {
  // The type defaults to stock, so the cases for tracking are not cleared as they would be for a
  // service.
  expect(() => checkItemCodes({ type: 'stock', ...entered }, id)).toThrow(refusal);
});

test('an item keeps its barcode, and a service is not tracked', () => {
  const entered = { type: 'service' as const, barcode: '2000000000015', track: 'lot' };
  // The barcode belongs to CUPS itself, so passing its id keeps it from counting as taken.
  checkItemCodes(entered, 'CUPS');
  expect(entered.track).toBe('');
});

test('new items get consecutive barcodes, unless that is switched off', () => {
  completeBarcode(stored('LIDS'));
  S.settings.bc = { auto: false };
  completeBarcode(stored('PUMP'));
  // CUPS holds 2000000000015, so the next number is 200000000002 plus its check digit: 2 + 3 × 2 =
  // 8 leaves 2. PUMP gets none because generation is off by then.
  expect([stored('LIDS').barcode, stored('PUMP').barcode]).toEqual(['2000000000022', undefined]);
});

test('after the last barcode, the first free one follows', () => {
  // Past the end of the range the search starts again from the bottom and skips what is taken.
  const [last, first, second] = ['2099999999998', '2000000000008', '2000000000015'];
  expect(bcNextItemCode([{ barcode: last }])).toBe(first);
  expect(bcNextItemCode([{ barcode: last }, { barcode: first }])).toBe(second);
});

test('packs have units and a code of their own', () => {
  expect(() => addPack('LIDS', { code: 'X', qty: 0 })).toThrow('greater than zero');
  // The pack is on CUPS already, which shows that an item can't repeat its own code either.
  expect(() => addPack('CUPS', { code: 'BOX', qty: 6 })).toThrow('used by CUPS');
  addPack('LIDS', { code: '', qty: 6, name: 'Carton' });
  expect(stored('LIDS').packs).toEqual([{ code: '2000000000022', qty: 6, name: 'Carton' }]);
});

test('an unknown code becomes the barcode of an item, or one more', () => {
  // The order matters: A1 fills the empty barcode, A2 finds it taken and becomes a pack of one,
  // and A3 comes with units and so becomes a pack of 24.
  linkCode('LIDS', 'A1');
  linkCode('LIDS', 'A2');
  linkCode('LIDS', 'A3', 24);
  expect(stored('LIDS')).toMatchObject({
    barcode: 'A1',
    packs: [
      { code: 'A2', qty: 1, name: 'Alternative barcode' },
      { code: 'A3', qty: 24, name: 'Pack' },
    ],
  });
  expect(() => linkCode('CUPS', 'A3')).toThrow('already used');
  expect(() => linkCode('', 'A4')).toThrow('Choose the item');
});
