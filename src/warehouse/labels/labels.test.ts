/*
 * Checks how an item becomes a label row, what gets printed from such a row, and how rows are
 * spread over pages. The tests work on the settings of the company that `openCompany` sets up
 * before each of them, and the second one changes those settings in place.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import type { Item } from '../../ledger/records.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { labelCount, labelPages } from './label-sheets.ts';
import { type LabelRow, lblItem, lblOne } from './labels.ts';

/**
 * It has no price, so the rows built from it expect 0 until a test adds one. Its barcode differs
 * from its code, which is what makes the code appear as `sub`.
 */
const item: Item = { id: 'i', code: 'CUP-8', ar: 'أكواب', en: 'Cups', type: 'stock', barcode: '2000000000015' };

beforeEach(() => {
  openCompany();
});

test('an item label has the barcode, and the code beneath the name only when they differ', () => {
  expect(lblItem(item)).toEqual({ title: 'Cups', sub: 'CUP-8', code: '2000000000015', price: 0, n: 1 });
  expect(lblItem({ ...item, barcode: '' }, 3)).toEqual({ title: 'Cups', code: 'CUP-8', price: 0, n: 3 });
  // A lot turns the code into a GS1 string: 01 with the barcode padded to 14 digits, 17 with the
  // expiry as 261231, then 10 with the lot.
  expect(lblItem(item, 1, 'L7', '2026-12-31')).toMatchObject({
    sub: 'Lot L7 · exp 2026-12-31',
    code: '01020000000000151726123110L7',
    human: '2000000000015 · L7',
  });
});

test('price and company name are printed while they are switched on', () => {
  Object.assign(S.settings.company, { ar: 'رواق', en: 'Riwaq' });
  const text = (row: LabelRow, price = true) => lblOne(row, 'a4-24', '', { price, company: price }).text;
  expect(text(lblItem(item))).toMatch(/رواق.*0\.00 SAR/);
  expect(text(lblItem(item), false)).not.toMatch(/رواق|SAR/);
  S.settings.currency = 'KWD';
  expect(text(lblItem(item))).toContain('0.000 KWD');
  expect(text({ title: 'Crane', code: 'FA-1', right: 'S/N 5' })).toContain('S/N 5');
  expect(text({ title: 'Crane', code: 'رافعة' })).toContain('Not a valid barcode value');
});

test('the price is what the till takes, with VAT', () => {
  // At 15% VAT 100 becomes 115, while tax `Z` adds nothing. 8.69 × 1.15 is 9.9935, which rounds to
  // 9.99.
  const prices = [{}, { tax: 'Z' }, { price: 8.69 }].map((more) => lblItem({ ...item, price: 100, ...more }).price);
  expect(prices).toEqual([115, 100, 9.99]);
});

test('sheets are filled row by row, thermal labels have a page each', () => {
  const content = { price: true, company: true };
  const rows: LabelRow[] = [
    { ...lblItem(item), n: 23.6 },
    { title: 'Lids', code: 'LID', n: 1 },
    { title: 'None', code: 'N', n: -2 },
  ];
  // 23.6 copies round to 24, one is added for the lids, and -2 counts as 0. On 3 × 8 sheets that
  // fills one page and leaves one label for the second.
  expect(labelCount(rows)).toBe(25);
  const sheets = labelPages(rows, 'a4-24', new Map(), content);
  expect(sheets.map(({ text }) => text.match(/<article/g)?.length)).toEqual([24, 1]);
  expect(sheets[1]?.text).toContain('Lids');
  expect(sheets[0]?.text).toContain('padding:0.50mm 0.00mm');
  expect(labelPages(rows, 'th-5025', new Map(), content)).toHaveLength(25);
});
