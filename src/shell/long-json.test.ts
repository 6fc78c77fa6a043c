/*
 * Checks that reading in pieces gives the same object, members in order, at both depths.
 */
import { expect, test } from 'vitest';
import { readLong } from './long-json.ts';

test('a long object is read like a short one', async () => {
  const entries = Array.from({ length: 20_000 }, (_, n) => ({ n, text: 'قيد محاسبي', lines: [{ dr: 1 }] }));
  const answer = { data: { entries, none: [], seq: {}, settings: { taxes: [1, 2] } }, version: 3, renum: [] };
  const text = JSON.stringify(answer);
  // At depth 2 the lists inside `data` are opened; by default `data` comes whole.
  expect(JSON.stringify(await readLong(new Blob([text]), 2))).toBe(text);
  expect(JSON.stringify(await readLong(new Blob([text])))).toBe(text);
});
