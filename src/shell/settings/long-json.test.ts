/*
 * Checks that parseLong reads valid text like JSON.parse and throws on damaged text.
 */
import { expect, test } from 'vitest';
import { completed } from '../../kernel/steps.ts';
import { parseLong } from './long-json.ts';

/**
 * Enough characters to split the list into parts, with quotes, brackets, commas and backslashes
 * inside strings.
 */
const records = Array.from({ length: 3000 }, (_, n) => ({
  id: n,
  text: `"[{,]} \\ ${n}\\"`,
  lines: [{ n }, [], null, 'a,b'],
}));
/**
 * Mixes empty, nested and repeated lists with plain values.
 */
const books = { v: 2, none: [], records, settings: { list: [1, [2]], 'a"]': '\\' }, texts: ['x', ']'], more: records, end: null };

test.each([JSON.stringify(books), JSON.stringify(books, null, 2)])('a long text is read like a short one', (text) => {
  expect(completed(parseLong(text))).toEqual(books);
});

test.each(['', 'no', '{"a":[1', '{"a":[1]]', '{"a":["b]}', '{"a":[1}'])('a damaged text is refused: %s', (text) => {
  expect(() => completed(parseLong(text))).toThrow(SyntaxError);
});
