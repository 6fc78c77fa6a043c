import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { addAsset } from '../assets/assets.ts';
import { runDepreciation } from '../assets/depreciation.ts';
import { disposeAsset } from '../assets/disposal.ts';
import { reverseEntry } from '../posting/posting.ts';
import type { CompanyData, Sale } from '../records.ts';
import { cancelStockDoc, postStockDoc } from '../stock/stock.ts';
import { openCompany, post } from '../testing/testing.ts';
import { checkBooks } from './check-books.ts';

beforeEach(() => {
  openCompany();
  reverseEntry(post('2026-01-05', '5210', '1101', 10).id);
  const asset = addAsset({
    ar: '',
    en: 'Crane',
    cat: 'EQP',
    date: '2026-01-05',
    cost: 90,
    life: 3,
    funding: 'cash',
    method: '1101',
  });
  runDepreciation('2026-01');
  disposeAsset(asset.id, { date: '2026-02-05' });
  const stock = { date: '2026-01-05', wh: 'WH-01' };
  postStockDoc({ ...stock, kind: 'grn', ct: 'sup', lines: [{ item: 'PIPE', qty: 5, cost: 2 }] });
  cancelStockDoc(postStockDoc({ ...stock, kind: 'dn', ct: 'cust', lines: [{ item: 'PIPE', qty: 2 }] }).id);
  postStockDoc({ ...stock, kind: 'trn', wh2: 'WH-02', lines: [{ item: 'PIPE', qty: 1 }] });
});

test('sound books have no fault, whatever drafts hold', () => {
  S.entries.push({
    id: 'draft',
    no: '',
    date: '',
    memo: '',
    ref: '',
    status: 'draft',
    at: '',
    lines: [{ acc: '?', dr: 1, cr: 0, proj: '', cc: '', ct: '', note: '' }],
  });
  expect(checkBooks(S)).toEqual([]);
});

test('a credit note may have the number of an invoice, another invoice may not', () => {
  const draft: Omit<Sale, 'id' | 'kind'> = { no: 'X-1', status: 'draft', ct: 'cust', date: '2026-01-05', lines: [], created: '' };
  S.sales.push({ ...draft, id: 'a', kind: 'inv' }, { ...draft, id: 'b', kind: 'cn' });
  expect(checkBooks(S)).toEqual([]);
  S.sales.push({ ...draft, id: 'c', kind: 'inv' });
  expect(checkBooks(S)).toMatchObject([{ code: 'number', en: 'Duplicate number: X-1' }]);
});

const first = (d: CompanyData) => d.entries[0] as CompanyData['entries'][0];

test.each<[string, string[], (d: CompanyData) => void]>([
  ['an unbalanced entry', ['balance'], (d) => Object.assign(first(d).lines[0] ?? {}, { dr: 10.01 })],
  ['an amount that is text', ['balance'], (d) => Object.assign(first(d).lines[0] ?? {}, { dr: '10' })],
  ['an entry without a date', ['date'], (d) => Object.assign(first(d), { date: '5/1/2026' })],
  ['an unknown account', ['account'], (d) => Object.assign(first(d).lines[0] ?? {}, { acc: '9' })],
  ['a header account', ['account'], (d) => Object.assign(first(d).lines[0] ?? {}, { acc: '52' })],
  ['a reversal that is gone', ['reversal'], (d) => d.entries.splice(1, 1)],
  ['a reversal that its entry does not know', ['reversal'], (d) => delete first(d).reversedBy],
  [
    'a document whose entry is gone',
    ['entry'],
    (d) =>
      d.entries.splice(
        d.entries.findIndex((entry) => entry.id === d.depRuns[0]?.je),
        1,
      ),
  ],
  ['a disposal without an entry', ['entry', 'source'], (d) => delete d.assets[0]?.dispJe],
  ['a record twice', ['key', 'asset', 'number', 'period'], (d) => d.depRuns.push({ ...(d.depRuns[0] as (typeof d.depRuns)[0]) })],
  ['a number twice', ['number'], (d) => Object.assign(d.entries[2] ?? {}, { no: 'JV-00001' })],
  ['a move that is gone', ['on hand', 'stock'], (d) => d.moves.splice(0, 1)],
  ['a move of another value', ['stock'], (d) => Object.assign(d.moves[0] ?? {}, { value: 11 })],
  [
    'the mirror of a document that stands',
    ['stock'],
    (d) => d.moves.push({ ...(d.moves[0] as (typeof d.moves)[0]), id: 'm', doc: `${d.stockDocs[0]?.id}:x` }),
  ],
  ['a cancellation without its mirror', ['stock'], (d) => d.moves.splice(2, 1)],
])('%s', (_, codes, damage) => {
  damage(S);
  // Rules are asked in the order in which their modules were loaded.
  expect(
    checkBooks(S)
      .map((fault) => fault.code)
      .sort(),
  ).toEqual(codes.toSorted());
});
