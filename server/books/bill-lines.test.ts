/*
 * Passes lines from the bill editor's state through its clean-up into the server's parser, to
 * check that the two agree on the shape of a line.
 */
import { expect, test } from 'vitest';
import { lineKind } from '../../src/documents/lines/line-kinds.ts';
import { cleanLines } from '../../src/documents/lines/lines.ts';
import { setDOC } from '../../src/kernel/state.ts';
import { bill } from '../forms/documents.ts';

test('the server takes the lines of the bill editor', () => {
  const typed = { desc: 'Van', acc: '5202', price: 1000 };
  setDOC({
    kind: 'bill',
    lines: [typed, { ...typed, asset: true, life: 36 }].map((line) => ({ ...lineKind('bill').blank(), ...line })),
  });
  const record = { id: 'b', no: '', date: '2026-07-01', ct: 'sup', status: 'draft', created: '', lines: cleanLines('bill') };
  // The line that isn't an asset has to arrive with a life of 0, the asset with its 36.
  expect(bill.parse(record).lines.map(({ price, life }) => [price, life])).toEqual([
    [1000, 0],
    [1000, 36],
  ]);
});
