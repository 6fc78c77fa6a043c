/*
 * Tests the size limits for whole records and for changes to them. Both tables give the English
 * text of the expected refusal, or undefined where the record is accepted.
 */
import { expect, test } from 'vitest';
import { checkNewSize, checkSize } from './size.ts';

/**
 * Lines like those of a stock count. Their names and values count towards the size, so 20,000
 * lines with the longer note below come to about 2.1 million characters.
 */
const lines = (count: number, note: string): object => ({
  id: 'x',
  lines: Array.from({ length: count }, (_, index) => ({
    item: `item-${index}`,
    bin: 'A-01-02',
    lot: 'LOT-2026-07',
    sys: 12,
    qty: 12,
    note,
  })),
});

// The name of 50 MB breaks both limits and gets the message about texts, as that is checked first.
// The 2,000 notes of 6,000 characters are each short enough, but come to 12 million together, over
// the limit of 10 million.
test.each<[what: string, record: object, areTextsShort: boolean, refusal: string | undefined]>([
  [
    'a stock count of 20,000 lines with a note on each',
    lines(20_000, 'One box was open and has been counted piece by piece'),
    true,
    undefined,
  ],
  ['a note of thirty pages', { note: 'x'.repeat(90_000) }, true, undefined],
  ['settings with the picture of a letterhead', { brand: { bg: 'x'.repeat(3_000_000) } }, false, undefined],
  [
    'a name of 50 MB',
    { ar: 'x'.repeat(50e6) },
    true,
    'One of the texts is longer than 100,000 characters. Shorten it or attach it as a file',
  ],
  ['long texts on many lines', lines(2000, 'x'.repeat(6000)), true, 'The data sent is too large. The limit is 10 MB'],
])('%s', (_, record, areTextsShort, refusal) => {
  // Without a refusal, `?.en` gives undefined, which is what the accepted cases expect.
  expect(checkSize(record, areTextsShort)?.en).toBe(refusal);
});

/**
 * A note has 90,000 characters, below the limit for one text, so only the total can lead to a
 * refusal.
 */
const leadOf = (notes: number): object => ({ id: 'x', notes: Array.from({ length: notes }, () => ({ t: 'x'.repeat(90_000) })) });
const limit = (most: string): string => `The data sent is too large. The limit is ${most} MB`;

// Leads may have 300,000 characters: three notes are 270,000 and four 360,000. A lead of 20 notes
// is over that before the change, so the limit of 10 million applies instead: 21 notes pass, and
// 120 with 10.8 million do not.
test.each<[what: string, list: string, before: object | undefined, after: object, refusal: string | undefined]>([
  ['a count of 20,000 lines', 'counts', undefined, lines(20_000, 'One box was open'), undefined],
  ['a sales lead with a book of notes', 'leads', leadOf(3), leadOf(4), limit('0.3')],
  ['one more note on a lead that an earlier release has let grow', 'leads', leadOf(20), leadOf(21), undefined],
  ['such a lead beyond what that release has taken', 'leads', leadOf(20), leadOf(120), limit('10')],
])('%s', (_, list, before, after, refusal) => {
  expect(checkNewSize(list, before, after)?.en).toBe(refusal);
});
