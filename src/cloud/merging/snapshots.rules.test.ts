import { expect, test } from 'vitest';
import {
  difference,
  differing,
  documentOf,
  documentWith,
  follow,
  followValues,
  isNothing,
  snapshotOf,
  valuesOf,
  write,
} from './snapshots.rules.ts';

interface Doc {
  settings: { terms: number };
  accounts?: object[] | undefined;
  sales: object[];
}

/** A document with a list of several chunks. */
const doc = (change: (d: Doc) => unknown = () => {}): Doc => {
  const d: Doc = {
    settings: { terms: 30 },
    accounts: [],
    sales: Array.from({ length: 600 }, (_, n) => ({ id: `s${n}`, no: `INV-${n}` })),
  };
  change(d);
  return JSON.parse(JSON.stringify(d));
};

test.each<[what: string, change: (d: Doc) => unknown, chunks: number, records: [number, number]]>([
  ['nothing', () => {}, 0, [0, 0]],
  ['a new record', (d) => d.sales.push({ id: 'new' }), 1, [88, 89]],
  ['a record in the middle', (d) => Object.assign(d.sales[300] as object, { ar: 'ع' }), 1, [256, 256]],
  ['a deleted record, which moves all that follow', (d) => d.sales.shift(), 3, [600, 599]],
  ['a list that comes and one that goes', (d) => Object.assign(d, { bills: [{ id: 'b' }], accounts: undefined }), 1, [0, 0]],
  ['a list that is emptied', (d) => Object.assign(d, { sales: [] }), 1, [600, 0]],
  ['a setting', (d) => Object.assign(d, { settings: { terms: 45 } }), 1, [0, 0]],
])('a snapshot shares all other chunks with the one before: %s', (what, change, chunks, records) => {
  const [before, after] = [doc(), doc(change)];
  const [earlier, later] = [snapshotOf(before), snapshotOf(after)];
  const to = difference(earlier, later);
  expect(to.flatMap(([, parts]) => parts).filter((part) => typeof part === 'string')).toHaveLength(chunks);
  expect(isNothing(earlier, to)).toBe(what === 'nothing');
  expect(documentOf(follow(earlier, to))).toEqual(after);
  expect(differing(earlier, later).map((small) => small.sales?.length ?? 0)).toEqual(records);

  const result = documentWith(followValues(valuesOf(before), to));
  expect(result).toEqual(after);
  if (chunks < 3 && after.sales.length) expect(result.sales[0]).toBe(before.sales[0]);
});

test.each([1, 60])('new records, settings and %i announced changes are written, records in other chunks are not', (count) => {
  const books = doc();
  const earlier = write(books);
  const changed = books.sales.slice(100, 100 + count);
  for (const sale of changed) Object.assign(sale, { memo: 'announced' });
  books.sales.push({ id: 'new' });
  books.accounts?.push({ code: '1' });
  books.settings.terms = 45;
  const expected = structuredClone(books);

  Object.assign(books.sales[300] as object, { memo: 'not announced' });
  expect(documentOf(write(books, earlier, new Set(changed)).snapshot)).toEqual(expected);
});
