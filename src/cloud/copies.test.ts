/*
 * Checks how company documents, held as pieces of text, are compared, patched and merged. The
 * first test works on the piece functions alone: changesOf tells the difference, follow applies it
 * to text and followValues to parsed values, and both must give the same document. The other tests
 * fill a store with copies named base, page and theirs, merge them into a fourth, and read the
 * outcome back as a patch.
 */
import { beforeEach, expect, test } from 'vitest';
import type { CompanyData } from '../ledger/records.ts';
import { type Copies, createCopies } from './copies.ts';
import { docHash } from './hash.rules.ts';
import { changesOf, follow, followValues, type Pieces, piecesOfDocument, textOfDocument } from './pieces.rules.ts';

/** A document with a list of several pieces. */
const doc = (change: (d: Record<string, unknown> & { sales: object[] }) => unknown = () => {}): CompanyData => {
  const d = {
    created: '2026-01-01',
    settings: { terms: 30 },
    accounts: [] as object[],
    sales: Array.from({ length: 600 }, (_, n) => ({ id: `s${n}`, no: `INV-${n}` })) as object[],
    seq: { inv: 600 },
    audit: [] as object[],
  };
  // The change comes before the JSON round trip, which drops members set to undefined; that is how
  // accounts goes away in one case below.
  change(d);
  return JSON.parse(JSON.stringify(d));
};

// The number counts pieces sent as text. Removing the first of 600 sales shifts the rest, so 3
// pieces differ; an emptied list still takes 1, and a list that goes adds none.
test.each<[what: string, change: Parameters<typeof doc>[0], pieces: number]>([
  ['nothing', () => {}, 0],
  ['a new record', (d) => d.sales.push({ id: 'new' }), 1],
  ['a record in the middle', (d) => Object.assign(d.sales[300] as object, { ar: 'ع' }), 1],
  ['a deleted record, which moves all that follow', (d) => d.sales.shift(), 3],
  ['a list that comes and one that goes', (d) => Object.assign(d, { bills: [{ id: 'b' }], accounts: undefined }), 1],
  ['a list that is emptied', (d) => Object.assign(d, { sales: [] }), 1],
  ['a setting', (d) => Object.assign(d, { settings: { terms: 45 } }), 1],
])('a document is told through an earlier one by what differs: %s', (_, change, count) => {
  const [was, is] = [doc(), doc(change)];
  const [from, to] = [piecesOfDocument(was), piecesOfDocument(is)];
  const changes = changesOf(from, to);
  // Only strings are new text; other entries carry none, so they don't count.
  expect(changes.flatMap(([, pieces]) => pieces).filter((piece) => typeof piece === 'string')).toHaveLength(count);
  expect(JSON.parse(textOfDocument(follow(from, changes)))).toEqual(is);
  const values = followValues(new Map(Object.entries(was)), changes);
  expect(Object.fromEntries(values)).toEqual(is);
  // Records ahead of the change must stay the very same objects, not equal copies. The shifted
  // list is left out, and for an emptied one both sides are undefined.
  if (count < 3) expect((values.get('sales') as object[])[0]).toBe((is.sales.length ? was.sales : [])[0]);
});

let copies: Copies;
/**
 * The difference from an empty document holds the whole text, so a name can be filled again
 * whatever it held before.
 */
const put = (name: string, d: CompanyData) => copies.write(name, changesOf(new Map() as Pieces, piecesOfDocument(d)));
beforeEach(() => {
  copies = createCopies();
});

test('an upload is the patch between two copies, with the hash of the second', async () => {
  const mine = doc((d) => d.sales.push({ id: 'mine' }));
  put('base', doc());
  put('page', mine);
  const { patch, expectHash } = copies.patch('base', 'page');
  // seq is the same in both copies and still arrives, because patch always passes it on.
  expect(patch).toMatchObject({ ops: [{ c: 'sales', id: 'mine', h: null }], keys: [], audit: [], seq: { inv: 600 } });
  expect(expectHash).toBe(docHash(mine));
  expect(JSON.parse(await copies.whole('page', { version: 3 }).text())).toEqual({ version: 3, data: mine });
});

test('work of others and of the page go together; the same, changed twice, is a conflict', async () => {
  put('base', doc());
  put(
    'page',
    doc((d) => d.sales.push({ id: 'mine', no: 'INV-600' })),
  );
  const theirs = doc((d) => d.sales.push({ id: 'theirs', no: 'INV-600' }));
  expect(await copies.reply('theirs', new Blob([JSON.stringify({ version: 7, data: theirs })]))).toEqual({
    version: 7,
    changed: true,
  });
  // Both added a sale under different ids, so nothing clashes, although the two share a number;
  // numberTwice finds that afterwards.
  expect(copies.merge('base', 'page', 'theirs', 'merged')).toEqual({ back: false });
  expect(copies.patch('base', 'merged').patch.ops.map((one) => one.id)).toEqual(['theirs', 'mine']);
  expect(copies.numberTwice('merged')).toBe('sales:INV-600');
  put(
    'page',
    doc((d) => Object.assign(d.sales[0] as object, { no: 'a' })),
  );
  put(
    'theirs',
    doc((d) => Object.assign(d.sales[0] as object, { no: 'b' })),
  );
  expect(copies.merge('base', 'page', 'theirs', 'merged')).toMatchObject({
    clash: { lost: { ops: [{ id: 's0' }] }, alone: false },
  });
});

test('what both have changed goes alone when nothing hangs on it, and whom an invoice needs comes back', () => {
  const people = (...names: [id: string, ar: string][]) => ({ contacts: names.map(([id, ar]) => ({ id, ar })) });
  // Nothing is ever stored as none, so it reads as empty and the patch from it lists every record
  // of the copy.
  const contacts = (name: string) =>
    (copies.patch('none', name).patch.ops as { c: string; id: string; r: object }[]).flatMap(({ c, r }) =>
      c === 'contacts' ? r : [],
    );
  const put3 = (mine: Parameters<typeof doc>[0], theirs: Parameters<typeof doc>[0]) => {
    put(
      'base',
      doc((d) => Object.assign(d, people(['a', '1'], ['b', '1']))),
    );
    put('page', doc(mine));
    put('theirs', doc(theirs));
    return copies.merge('base', 'page', 'theirs', 'merged');
  };
  // Both changed a, so theirs stays and mine is reported lost; only mine changed b, so that change
  // is kept.
  expect(
    put3(
      (d) => Object.assign(d, people(['a', 'mine'], ['b', 'mine'])),
      (d) => Object.assign(d, people(['a', 'theirs'], ['b', '1'])),
    ),
  ).toMatchObject({ clash: { lost: { ops: [{ c: 'contacts', id: 'a' }] }, alone: true } });
  expect(contacts('merged')).toEqual(people(['a', 'theirs'], ['b', 'mine']).contacts);
  // They deleted both contacts while my new sale names b: b returns from the base, and a, which
  // nothing names, stays deleted.
  expect(
    put3(
      (d) => Object.assign(d, people(['a', '1'], ['b', '1'])).sales.push({ id: 'new', ct: 'b' }),
      (d) => Object.assign(d, people()),
    ),
  ).toEqual({ back: true });
  expect(contacts('merged')).toEqual(people(['b', '1']).contacts);
});
