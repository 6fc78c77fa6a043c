/*
 * Checks the placing functions in a window of 1000 by 800, without a browser: the side and height
 * of rest, then the insets that follow.
 */
import { expect, test } from 'vitest';
import { places, resting } from './placing.ts';

const WINDOW = { width: 1000, height: 800 };

test('the button rests at the nearer side', () => {
  // Half the button is 32, so its centre is at 499 here and 501 below, around the middle at 500.
  expect(resting(467, 700, WINDOW)).toEqual({ s: 'l', y: 36 });
  expect(resting(469, 700, WINDOW)).toEqual({ s: 'r', y: 36 });
});

test.each([
  ['the lower half opens upwards', { s: 'l', y: 100 }, 12, 'auto auto 100px 20px', 'auto auto 176px 20px', 612],
  ['the upper half opens downwards', { s: 'r', y: 600 }, 12, 'auto 20px 600px auto', '212px 20px auto auto', 576],
  ['a window that has shrunk', { s: 'r', y: 5000 }, 12, 'auto 20px 724px auto', '88px 20px auto auto', 700],
  ['above the tab bar of phones', { s: 'l', y: 0 }, 82, 'auto auto 82px 20px', 'auto auto 158px 20px', 630],
] as const)('%s', (_, position, lowest, button, beside, most) => {
  expect(places(position, WINDOW, lowest)).toEqual({ button, beside, most });
});
