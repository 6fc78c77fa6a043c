/*
 * Checks that a changed document of 600 sales, held in chunks of 256, 256 and 88 records, comes
 * out the same whether it is rebuilt from earlier chunks or written whole. Differences and parts
 * are also measured by how much they carry or read. Each test builds its own documents, since some
 * change them in place.
 */
import { expect, test } from 'vitest';
import { completed } from '../../kernel/steps.ts';
import type { CompanyData } from '../../ledger/records.ts';
import {
  difference,
  differing,
  documentOf,
  documentWith,
  follow,
  followValues,
  isNothing,
  partOf,
  partsOf,
  snapshotOf,
  valuesOf,
  withPart,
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
  // The round trip drops members set to undefined, as a snapshot does, and gives new objects: two
  // documents can have equal text but share no record.
  return JSON.parse(JSON.stringify(d));
};

// `chunks` counts the texts in the difference, `records` the sales that `differing` returns for
// each side. A new record touches only the last chunk: one text, 88 sales before and 89 after.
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

  const result = documentWith(completed(followValues(valuesOf(before), to)));
  expect(result).toEqual(after);
  // Records of an unchanged chunk must stay the same objects, not just equal ones. Left out are
  // the shifted list, whose first chunk is new, and the emptied one.
  if (chunks < 3 && after.sales.length) expect(result.sales[0]).toBe(before.sales[0]);
});

test('a large difference is handed over in parts', () => {
  const before = snapshotOf(doc());
  const after = snapshotOf(
    doc((d) => d.sales.push(...Array.from({ length: 900 }, (_, n) => ({ id: `n${n}`, memo: 'م'.repeat(1e4) })))),
  );
  // About nine million new characters meet a limit of one million, checked before each chunk, so
  // `sales` is spread over four parts and `follow` must join them in order.
  const parts = [...partsOf(difference(before, after))];
  expect(parts.length).toBeGreaterThan(2);
  expect(follow(before, parts.flat())).toEqual(after);
});

// `read` is how many sales the part holds. Changing `s300` takes its chunk and the last one, 256 +
// 88 = 344; deleting `s256` takes its chunk and all after it, again 344.
test.each<[what: string, changed: string[], deleted: string[], added: string[], read: number]>([
  ['a new record', [], [], ['new'], 88],
  ['a record in the middle', ['s300'], [], [], 344],
  ['a record of the first chunk, and many new ones', ['s3'], [], Array.from({ length: 300 }, (_, n) => `n${n}`), 344],
  ['a deleted record of the second chunk', [], ['s256'], [], 344],
  ['all records of the last chunk deleted', [], Array.from({ length: 88 }, (_, n) => `s${512 + n}`), [], 88],
])('a part of a long list is enough to change it: %s', (_, changed, deleted, added, read) => {
  const before = snapshotOf(doc());
  const isDeleted = ({ id }: { id: string }) => deleted.includes(id);
  const change = ({ sales, ...rest }: Doc): CompanyData => {
    const kept = (sales as { id: string }[]).filter((sale) => !isDeleted(sale));
    const now = kept.map((sale) => (changed.includes(sale.id) ? { ...sale, memo: 'ع' } : sale));
    return { ...rest, sales: [...now, ...added.map((id) => ({ id }))] } as unknown as CompanyData;
  };
  const part = partOf(
    before,
    ['settings'],
    [
      ...[...changed, ...added].map((id) => ['sales', id, {}] as const),
      ...deleted.map((id) => ['sales', id, undefined] as const),
    ],
  );
  const after = withPart(before, part, change(part.doc as unknown as Doc));
  expect(after).toEqual(snapshotOf(change(doc())));
  expect(part.doc.sales).toHaveLength(read);
});

// A single change is searched for in the chunks, 60 are looked up in the set: `writing` switches
// at 50.
test.each([1, 60])('new records, settings and %i announced changes are written, records in other chunks are not', (count) => {
  const books = doc();
  const earlier = write(books);
  const changed = books.sales.slice(100, 100 + count);
  for (const sale of changed) Object.assign(sale, { memo: 'announced' });
  books.sales.push({ id: 'new' });
  books.accounts?.push({ code: '1' });
  books.settings.terms = 45;
  const expected = structuredClone(books);

  // The object is the same as before and not in the set, so its chunk keeps the earlier text.
  // `expected` was copied before this change.
  Object.assign(books.sales[300] as object, { memo: 'not announced' });
  expect(documentOf(write(books, earlier, new Set(changed)).snapshot)).toEqual(expected);
});
