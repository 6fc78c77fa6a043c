/*
 * Runs the detector against a plain string as the focused field, with two clocks that can drift
 * apart. Fake timers drive the idle timer, while `clock` supplies the times of the keys. `type`
 * presses keys and adds to the field those that aren't held back, as a browser would; the tests
 * then compare the field and the reported scans.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createDetector, type Detector } from './scan-detector.ts';
import { SCAN_KEYS, scannedCharacter } from './scan-keys.rules.ts';

let field: string;
let scans: string[];
let clock: number;
let detector: Detector;

beforeEach(() => {
  vi.useFakeTimers();
  [field, scans, clock] = ['', [], 1000];
  const focused = () => {
    // The detector asks for its target at the first key of a run, before that key is in the field,
    // so this is the text to go back to.
    const value = field;
    return {
      holds: 'fast' as const,
      type: (held: readonly string[]) => {
        field += held.join('');
      },
      restore: () => {
        field = value;
      },
    };
  };
  detector = createDetector(focused, (code) => scans.push(code));
});

/**
 * Upper case needs no Shift here, because `scannedCharacter` takes a Latin letter from `key` as it
 * is.
 */
const codeOf = (character: string): string =>
  Object.keys(SCAN_KEYS).find((code) => SCAN_KEYS[code]?.includes(character)) ?? character;

/** Types the characters with these gaps in milliseconds; the last gap counts for all that follow. */
function type(text: string, ...gaps: number[]): void {
  for (const [at, key] of [...text].entries()) {
    const gap = gaps[Math.min(at, gaps.length - 1)] ?? 0;
    vi.advanceTimersByTime(gap);
    clock += gap;
    // `press` comes first: it may put held keys into the field, and they belong before this one.
    if (!detector.press({ code: codeOf(key), key, at: clock })) field += key;
  }
}

test('a scan leaves the field as it was', () => {
  field = 'old';
  type('ITM-001', 10);
  expect(detector.end(clock)).toBe(true);
  expect([field, scans]).toEqual(['old', ['ITM-001']]);
});

// Only the timers advance by 200, not `clock`. The idle timer finds five keys, fewer than six, and
// types "EW-7" into the field. The times still show gaps of 10 ms, so Enter completes the scan and
// empties the field.
test('keys that a busy page gets late belong to their scan', () => {
  type('N', 10);
  vi.advanceTimersByTime(200);
  type('EW-7', 10);
  vi.advanceTimersByTime(200);
  expect(detector.end(clock)).toBe(true);
  expect([field, scans]).toEqual(['', ['NEW-7']]);
});

// The 500 ms before Enter exceed the idle time of 140, so the keys are dropped from the buffer
// before the burst is judged.
test('Enter long after five fast characters is typing', () => {
  type('12345', 10);
  vi.advanceTimersByTime(500);
  expect(detector.end(clock + 500)).toBe(false);
  expect([field, scans]).toEqual(['12345', []]);
});

test('a slow key within a scan is taken back too', () => {
  // The gap of 45 is too slow to hold a key but too short to end the run, so the held "0" is typed
  // first. The mean gap is 75 / 4 = 18.75 ms, below 35, hence a scan.
  type('20000', 10, 10, 45, 10);
  expect(field).toBe('200');
  expect(detector.end(clock)).toBe(true);
  expect([field, scans]).toEqual(['', ['20000']]);
});

test.each([
  ['five fast characters', '12345', [10], []],
  ['six fast characters', '123456', [10], ['123456']],
])('without Enter, %s', (_, text, gaps, expected) => {
  type(text, ...gaps);
  vi.advanceTimersByTime(140);
  expect([field, scans]).toEqual([expected.length ? '' : text, expected]);
});

// "the" and "abc" are shorter than the four keys that Enter needs. "other" averages exactly 140 /
// 4 = 35 ms, which no longer counts as fast. Gaps of 80 start a new run at every key.
test.each([
  ['the', [0, 30, 45]],
  ['other', [0, 30, 30, 50, 30]],
  ['abc', [5]],
  ['slowly', [80]],
])('"%s" typed with gaps of %j ms stays in its order', (text, gaps) => {
  type(text, ...gaps);
  expect(detector.end(clock)).toBe(false);
  expect([field, scans]).toEqual([text, []]);
});

test('a key that is held down is typing', () => {
  type('a', 100);
  for (let i = 0; i < 20; i++) {
    // A gap of 30 ms would pass for a scanner; it is `repeat` that makes each of these keys end
    // the run.
    clock += 30;
    if (!detector.press({ code: 'KeyA', key: 'a', at: clock, repeat: true })) field += 'a';
  }
  expect(detector.end(clock)).toBe(false);
  expect(field).toBe('a'.repeat(21));
});

// Shift and Caps Lock cancel each other out. A Latin letter from the layout wins over the physical
// key, as with KeyQ giving "a", but a bracket on a letter key doesn't.
test.each([
  [{ code: 'KeyI', key: 'ه', shift: true }, 'I'],
  [{ code: 'KeyI', key: 'ه', shift: true, caps: true }, 'i'],
  [{ code: 'KeyB', key: 'لا' }, 'b'],
  [{ code: 'KeyD', key: ']', shift: true }, 'D'],
  [{ code: 'Digit1', key: '١' }, '1'],
  [{ code: 'Minus', key: '-' }, '-'],
  [{ code: 'Slash', key: 'ظ' }, '/'],
  [{ code: 'KeyQ', key: 'a' }, 'a'],
  [{ code: 'Backspace', key: 'Backspace' }, undefined],
])('%j means %s', (key, character) => {
  expect(scannedCharacter(key)).toBe(character);
});
