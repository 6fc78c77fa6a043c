/*
 * Pins down what the document hash treats as equal, then runs a table of merges through `merge3`.
 * A row gives the common base, both versions, the expected result and the number of conflicts.
 * Rows share a few small records, so the merge must leave its arguments as they were.
 */
import { describe, expect, test } from 'vitest';
import { docHash, hashOf } from './hash.rules.ts';
import { merge3 } from './merge.rules.ts';

test('the hash counts 16-bit units, the document hash no order of members', () => {
  // Literal hashes hold the format still: another algorithm would fail here even if it agreed with
  // itself.
  expect([hashOf('abc'), hashOf(undefined)]).toEqual(['1ekhq7f:5', 'ztntfp:0']);
  const pairs = Object.entries({ a: { x: 'ع' }, b: [1] });
  // The names come as b, a, yet the result equals the hash of the pairs in the order a, b. The
  // `undefined` member leaves no trace.
  expect(docHash({ b: [1], a: { x: 'ع' }, c: undefined })).toBe(hashOf(pairs));
  expect(docHash({ a: { y: 1, x: 2 } })).not.toBe(docHash({ a: { x: 2, y: 1 } }));
});

const [one, two, three] = [{ id: '1' }, { id: '2' }, { id: '3' }];
const edited = { id: '1', ar: 'x' };

// Deleting here what was edited there counts 2: once in the pass over the ids of both sides, and
// once in the pass over base records that `mine` lacks. In the row on working hours, the clash in
// `formerHours` counts 1 and keeps start and grace from `theirs`, while `mol` still merges to 2.
describe('three-way merge', () => {
  // biome-ignore format: a table
  test.each<[what: string, base: object, mine: object, theirs: object, out: object, conflicts: number]>([
    ['a record is added on each side', { l: [one] }, { l: [one, two] }, { l: [one, three] }, { l: [one, three, two] }, 0],
    ['a record is edited here, another there', { l: [one, two] }, { l: [edited, two] }, { l: [one, { id: '2', n: 1 }] }, { l: [edited, { id: '2', n: 1 }] }, 0],
    ['a record is deleted here', { l: [one, two] }, { l: [two] }, { l: [one, two] }, { l: [two] }, 0],
    ['a record is deleted here and edited there', { l: [one] }, { l: [] }, { l: [edited] }, { l: [edited] }, 2],
    ['a record is edited both ways', { l: [one] }, { l: [edited] }, { l: [{ id: '1', ar: 'y' }] }, { l: [{ id: '1', ar: 'y' }] }, 1],
    ['counters never go back', { seq: { a: 1 } }, { seq: { a: 3, b: 1 } }, { seq: { a: 2, c: 9 } }, { seq: { a: 3, c: 9, b: 1 } }, 0],
    ['a list without keys is added to', { l: ['a'] }, { l: ['a', 'b', 'c'] }, { l: ['a', 'c', 'd'] }, { l: ['a', 'c', 'd', 'b'] }, 0],
    ['a row of figures is one value', { l: [1, 2] }, { l: [1, 3] }, { l: [4, 2] }, { l: [4, 2] }, 1],
    ['accounts are told apart by their codes', { l: [{ code: '1' }] }, { l: [{ code: '1', ar: 'x' }, { code: '2' }] }, { l: [{ code: '1' }, { code: '3' }] }, { l: [{ code: '1', ar: 'x' }, { code: '3' }, { code: '2' }] }, 0],
    ['so are tax codes in the settings', { s: { taxes: [{ code: 'S' }, { code: 'Z' }] } }, { s: { taxes: [{ code: 'S', rate: 5 }, { code: 'Z' }] } }, { s: { taxes: [{ code: 'S' }, { code: 'Z', ar: 'x' }] } }, { s: { taxes: [{ code: 'S', rate: 5 }, { code: 'Z', ar: 'x' }] } }, 0],
    ['one code comes to mean two accounts', { l: [] }, { l: [{ code: '1', ar: 'x' }] }, { l: [{ code: '1', ar: 'y' }] }, { l: [{ code: '1', ar: 'y' }] }, 1],
    ['the same setting, differently', { s: { x: 1, y: 1 } }, { s: { x: 2, y: 2 } }, { s: { x: 3, y: 1 } }, { s: { x: 3, y: 2 } }, 1],
    ['the later time of change holds', { b: { at: '1', x: 1, y: 1 } }, { b: { at: '3', x: 2, y: 1 } }, { b: { at: '2', x: 1, y: 2 } }, { b: { at: '3', x: 2, y: 2 } }, 0],
    ['the same setting, alike', { s: { x: 1 } }, { s: { x: 2 } }, { s: { x: 2 } }, { s: { x: 2 } }, 0],
    ['working hours and what held before are one value', { s: { start: 8, grace: 5, mol: 1 } }, { s: { start: 9, grace: 5, mol: 2, formerHours: [{ to: '1' }] } }, { s: { start: 8, grace: 9, mol: 1, formerHours: [{ to: '2' }] } }, { s: { start: 8, grace: 9, mol: 2, formerHours: [{ to: '2' }] } }, 1],
    ['a member goes here', { x: 1, y: 1 }, { y: 1 }, { x: 1, y: 2 }, { y: 2 }, 0],
  ])('%s', (_, base, mine, theirs, out, conflicts) => {
    // Taken before the merge, since afterwards there would be nothing left to compare the inputs
    // with.
    const texts = JSON.stringify([base, mine, theirs]);
    expect(merge3(base, mine, theirs)).toEqual({ out, conflicts });
    expect(JSON.stringify([base, mine, theirs])).toBe(texts);
  });
});
