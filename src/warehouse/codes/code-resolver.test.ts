/*
 * Checks what scanned codes resolve to, and that printed codes lead back to their records. The
 * fixtures deliberately share codes between items, packs and client goods, so the expected results
 * also pin down the order in which `bcResolve` searches.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import type { FixedAsset, Item, StockDoc } from '../../ledger/records.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { bcTaken } from '../../output/item-barcodes.rules.ts';
import { bcResolve } from './code-resolver.ts';
import { bcParseGS1 } from './gs1.rules.ts';
import { bcLocCode, bcLotCode } from './printed-codes.ts';

const item = (id: string, more: Partial<Item> = {}): Item => ({ id, code: id, ar: id, en: id, type: 'stock', ...more });

beforeEach(() => {
  openCompany();
  // The order matters: the pack BOX of CUPS comes before LIDS, whose barcode is also BOX, so a
  // scan of BOX finds 12 CUPS.
  S.items = [
    item('NONE', { barcode: '' }),
    item('OFF', { barcode: '111', active: false }),
    item('CUPS', { barcode: '2000000000015', packs: [{ code: 'BOX', qty: 12 }] }),
    item('LIDS', { barcode: 'BOX' }),
    item('UPC', { barcode: '012345678905' }),
    item('EAN8', { barcode: '96385074' }),
    item('ITM-001'),
  ];
  S.assets = [{ id: 'a', code: 'FA-00001', serial: 'X9', location: 'Room 1' } as FixedAsset];
  // This move ties serial number SN5 to CUPS and lot L2, which is how a scan of SN5 finds both.
  S.moves = [{ id: 'm', doc: 'd', date: '2026-01-01', item: 'CUPS', wh: 'WH-01', qty: 1, value: 0, lot: 'L2', sns: ['SN5'] }];
  S.stockDocs = [{ id: 'd', no: 'GRN-00001' } as StockDoc];
  Object.assign(S, {
    bins: [{ id: 'b', wh: 'WH-01', code: 'A-01-1' }],
    wmsPallets: [{ id: 'p', lpn: 'WR-00001-01' }],
    wmsSkus: [{ id: 'k', ct: 'c1', code: 'K1', barcode: '2000000000015' }],
  });
});

const found = (code: string, wms?: string) => {
  const { t, qty, item, lot, exp, sn, sku } = (bcResolve(code, wms ? { wms } : {}) ?? {}) as Record<string, unknown> & {
    item?: Item;
    sku?: { id: string };
  };
  // Drops undefined parts but keeps empty ones, which is why some expected texts end in a space.
  return [t, item?.id ?? sku?.id, qty, lot, exp, sn].filter((part) => part !== undefined).join(' ');
};

// Day 00 in a GS1 date means the end of the month, so 260200 becomes 2026-02-28. A lot code takes
// its date as eight digits; the form with dashes is ignored, though item and lot are still found.
test.each([
  [' 2000000000015 ', 'item CUPS 1'],
  ['itm-001', 'item ITM-001 1'],
  ['BOX', 'item CUPS 12'],
  ['111', ''],
  ['OFF', ''],
  ['01020000000000151726123110L7', 'item CUPS 1 L7 2026-12-31 '],
  ['01020000000000151726020010L7', 'item CUPS 1 L7 2026-02-28 '],
  ['0100000000000000', ''],
  ['~L7', ''],
  ['ITM-001~A1~20261231', 'item ITM-001 1 A1 2026-12-31'],
  ['ITM-001~A1~2026-12-31', 'item ITM-001 1 A1 '],
  ['BOX~A1', 'item CUPS 12 A1 '],
  ['SN5', 'item CUPS 1 L2 SN5'],
  ['fa-00001', 'asset'],
  ['X9', 'asset'],
  ['wr-00001-01', 'pallet'],
  ['wh-01/a-01-1', 'bin'],
  ['loc-076dkkt', 'loc'],
  ['k1', 'wsku k 1'],
  ['grn-00001', 'sdoc'],
  ['unknown', ''],
])('%s stands for %s', (code, expected) => {
  expect(found(code)).toBe(expected);
});

// CUPS and the goods of client c1 share this barcode. For c2, which has no such goods, the
// company's own item is found.
test('the goods of a client come before the own ones', () => {
  expect(found('2000000000015', 'c1')).toBe('wsku k 1');
  expect(found('2000000000015', 'c2')).toBe('item CUPS 1');
});

test('a GS1 element string is read up to what is unknown', () => {
  const gtin = '02000000000015';
  expect(bcParseGS1(`01${gtin}10ABC\u001d21SN9`)).toEqual({ gtin, lot: 'ABC', sn: 'SN9' });
  // Without the separator the lot has no visible end and swallows the serial number.
  expect(bcParseGS1(`01${gtin}10ABC21SN9`)).toEqual({ gtin, lot: 'ABC21SN9' });
  // Field 11 is passed over, but the unreadable date after 17 ends the reading, so the lot behind
  // it is not reported.
  expect(bcParseGS1(`01${gtin}112601021726AB3110L7`)).toEqual({ gtin });
  expect(bcParseGS1(`01${gtin}3012`)).toEqual({ gtin });
  expect(bcParseGS1('2000000000015')).toBeUndefined();
});

test('the code of every lot label is found again', () => {
  for (const { id } of S.items.slice(2)) {
    const own = S.items.find((item) => item.id === id) as Item;
    // LIDS is left out because its barcode finds the pack of CUPS first. `toMatch` accepts a
    // longer text, so an empty serial number at the end does no harm.
    if (id !== 'LIDS') expect(found(bcLotCode(own, 'L7', '2026-12-31'))).toMatch(`item ${id} 1 L7 2026-12-31`);
  }
  expect(bcLotCode({ code: 'A' })).toBe('A');
});

test('locations have codes of their own', () => {
  // Fixed values, because `findLocation` computes the code anew from each name: with another
  // result, labels already printed would no longer be found.
  expect([bcLocCode('A'), bcLocCode('Room 1')]).toEqual(['LOC-1IE980C', 'LOC-076DKKT']);
});

test('a barcode is taken by one item only, inactive or not', () => {
  expect(bcTaken('BOX', 'CUPS')?.id).toBe('LIDS');
  // Inactive items still hold their barcode here, although `bcResolve` passes over them.
  expect(bcTaken('111')?.id).toBe('OFF');
  expect([bcTaken(''), bcTaken('2000000000015', 'CUPS'), bcTaken('ITM-001')]).toEqual([undefined, undefined, undefined]);
});
