/*
 * Cuts JSON text into byte chunks, runs them through `piecesOf` and compares the collected paths
 * and values with the source document; malformed texts must reject.
 */
import { expect, test } from 'vitest';
import { piecesOf } from './json-stream.ts';

/**
 * Some 30 bytes an element make about 600 kB, over twice the 256,000 of a piece, so the list must
 * be split.
 */
const long = Array.from({ length: 20_000 }, (_, n) => ({ n, text: 'ف"\\,]}' }));
const document = {
  head: 1.5,
  tables: { none: [], some: [1, { deep: [[2], ',]'] }], void: {} },
  books: { one: { long, whole: { a: [1] } } },
};

async function read(text: string, chunk: number): Promise<[path: string, value: unknown][]> {
  const bytes = Buffer.from(text);
  async function* chunks() {
    for (let from = 0; from < bytes.length; from += chunk) yield bytes.subarray(from, from + chunk);
  }
  const pieces: [string, unknown][] = [];
  // The root's path is empty, so `at(-1)` gives `undefined` and the root is opened; `whole`
  // arrives as one value.
  for await (const { path, value } of piecesOf(chunks(), (path) => path.at(-1) !== 'whole')) pieces.push([path.join('.'), value]);
  return pieces;
}

// Chunks end anywhere, also between a backslash and its quote or within a letter.
test.each([
  [997, undefined],
  [65_536, undefined],
  [65_536, 2],
])('a document in chunks of %i bytes comes in pieces, indented by %s', async (chunk, indent) => {
  const pieces = await read(`\uFEFF${JSON.stringify(document, null, indent)}`, chunk);
  const parts = pieces.filter(([path]) => path === 'books.one.long').map(([, value]) => value as unknown[]);
  // A list that came undivided would pass the next check too.
  expect(parts.length).toBeGreaterThan(1);
  expect(parts.flat()).toEqual(long);
  expect(pieces.filter(([path]) => path !== 'books.one.long')).toEqual([
    ['head', 1.5],
    ['tables.none', []],
    ['tables.some', [1, { deep: [[2], ',]'] }]],
    ['tables.void', {}],
    ['books.one.whole', { a: [1] }],
  ]);
});

// `{"a":1} {}` yields its piece first and fails only at the end, so `read` has to drain the
// generator.
test.each(['{"a":[1,2', '{"a":1', '{"a" 1}', '{"a":[1 2]}', '{"a":1} {}', ''])('%j is refused', async (text) => {
  await expect(read(text, 3)).rejects.toThrow(SyntaxError);
});
