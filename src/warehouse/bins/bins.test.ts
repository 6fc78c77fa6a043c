/*
 * Checks the rules for creating, generating, deactivating and deleting bins. Each test starts from
 * a newly opened company and works on the shared state `S`, so the steps within a test build on
 * one another. Refusals are compared by their English text, and in the last test by the short
 * reasons that `refusedAfter` returns.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { addMove, postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany, refusal, refusedAfter, TODAY } from '../../ledger/testing/testing.ts';
import { binsOf } from '../tracking/slots.ts';
import { type BinRange, binGenCodes, createBin, createBins, deactivateBin, deleteBin } from './bins.ts';

beforeEach(() => {
  openCompany();
});

/**
 * Takes the first bin with the code in whichever warehouse, so the order of creation matters where
 * two warehouses share a code.
 */
const bin = (code: string): string => S.bins.find((bin) => bin.code === code)?.id ?? '';
/**
 * Records a bare stock move in WH-01 without a full document; a negative quantity takes stock out.
 */
const put = (code: string, item: string, qty: number): void => addMove('d', TODAY, item, 'WH-01', qty, 0, { bin: code });
/**
 * By default two racks and one level, so `range('A')` means A-01-1 and A-02-1.
 */
const range = (aisles: string, racks: [number, number] = [1, 2], levels: [number, number] = [1, 1]): BinRange => ({
  aisles,
  racks,
  levels,
});

test('a code is upper case and unique within the warehouse, also among inactive bins', () => {
  createBin('WH-01', ' a-01-1 ', 'top');
  createBin('WH-02', 'A-01-1', '');
  expect(S.bins[0]).toMatchObject({ wh: 'WH-01', code: 'A-01-1', note: 'top', active: true });
  const invalid = 'Bin code: latin letters, digits and dashes (up to 20)';
  // In turn: a space inside, a first character that is allowed only later on, no code, and one
  // character over the limit of 20.
  for (const code of ['A 01', '_A', '', 'A'.repeat(21)]) expect(refusal(() => createBin('WH-01', code, ''))).toBe(invalid);
  deactivateBin(bin('A-01-1'));
  expect(refusal(() => createBin('WH-01', 'A-01-1', ''))).toBe('The bin already exists');
  expect(refusal(() => createBin('', 'B', ''))).toBe('Choose the warehouse');
});

// `C-A` runs backwards and gives nothing. `X-1` is neither a letter range nor a valid list entry,
// so only AB1 remains. Racks 0 to 201 exceed the permitted span of 200. Repeated aisles stay
// repeated here; `missingBins` drops them.
test.each([
  [range('a - c', [1, 1]), 'A-01-1 B-01-1 C-01-1'],
  [range('C-A'), ''],
  [range('AB1,X-1'), 'AB1-01-1 AB1-02-1'],
  [range('A', [0, 201]), ''],
  [range('A', [5, 2], [0, 1]), 'A-05-0 A-05-1'],
  [range('A', [100, 100]), 'A-100-1'],
  [range('A,A', [1, 1]), 'A-01-1 A-01-1'],
])('%o gives %s', (given, codes) => {
  expect(binGenCodes(given).join(' ')).toBe(codes);
});

test('bins are created in one go, each once, in the order in which people count', () => {
  createBins('WH-01', range('A,B,A'));
  createBins('WH-01', range('A', [2, 10]));
  expect(
    binsOf('WH-01')
      .map(({ code }) => code)
      .join(' '),
  ).toBe('A-01-1 A-02-1 A-03-1 A-04-1 A-05-1 A-06-1 A-07-1 A-08-1 A-09-1 A-10-1 B-01-1 B-02-1');
  // The first call generates 6 codes, 4 of them distinct. The second generates 9, of which A-02-1
  // exists, leaving 8.
  expect(S.audit.map(({ ref }) => ref)).toEqual(['Main warehouse ×4', 'Main warehouse ×8']);
  expect(refusal(() => createBins('WH-01', range('A', [1, 200], [1, 31])))).toBe('Up to 5000 bins at a time');
  // 200 × 25 is exactly the limit of 5000, while 200 × 31 = 6200 was over it. The limit applies to
  // generated codes, including the ten that already exist.
  createBins('WH-01', range('A', [1, 200], [1, 25]));
  expect(refusal(() => createBins('WH-01', range('')))).toBe('Nothing to create');
  expect(refusal(() => createBins('WH-01', range('B')))).toBe('All these bins already exist');
});

test('a bin with stock stays in use; one with movements is never deleted', () => {
  createBins('WH-01', range('A'));
  put('A-01-1', 'PIPE', 5);
  expect(refusal(() => deactivateBin(bin('A-01-1')))).toBe('The bin holds stock. Move it first');
  // Brings the total of the bin to 5 - 5 = 0, which permits deactivation, while its moves still
  // rule out deletion.
  put('A-01-1', 'BOLT', -5);
  expect(refusal(() => deleteBin(bin('A-01-1')))).toBe('The bin has movements. It can only be deactivated');
  deactivateBin(bin('A-01-1'));
  deleteBin(bin('A-02-1'));
  // The deactivated bin stays in `S.bins` but is left out of `binsOf`.
  expect([S.bins.length, binsOf('WH-01').length]).toEqual([1, 0]);
});

test('two people at once', () => {
  createBin('WH-01', 'A', '');
  const lines = [{ item: 'PIPE', qty: 1, cost: 0, bin: 'A' }];
  const receive = () => postStockDoc({ kind: 'grn', date: TODAY, wh: 'WH-01', ct: 'sup', lines });
  const create = () => createBin('WH-01', 'B', '');
  expect(refusedAfter(create, create)).toEqual(['bin']);
  // Receipt and removal are tried in both orders, since either may come second and has to be
  // refused then.
  expect(refusedAfter(receive, () => deleteBin(bin('A')))).toEqual(['bin']);
  expect(refusedAfter(() => deleteBin(bin('A')), receive)).toEqual(['bin']);
  expect(refusedAfter(receive, () => deactivateBin(bin('A')))).toEqual(['inactive bin']);
  expect(refusedAfter(() => deactivateBin(bin('A')), receive)).toEqual(['inactive bin']);
});
