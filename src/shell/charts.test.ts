/*
 * Pins down the arithmetic of the charts. Axis steps and value labels are tested directly;
 * drawings are turned into strings, from which regular expressions pick coordinates, labels,
 * colours and shares. Changing a plot margin, a default height or the order of attributes
 * therefore changes what these tests see.
 */
import { beforeEach, expect, test } from 'vitest';
import { openCompany } from '../ledger/testing/testing.ts';
import { type ChartFormat, comboChart, donut, lineChart, multiLine, niceScale, stackBar, waterfall, yfmt } from './charts.ts';

beforeEach(() => {
  openCompany();
});

const axis = (min: number, max: number, format?: ChartFormat): string => niceScale(min, max, format).ticks.join(' ');

test('an axis has steps of a tidy size and holds both ends', () => {
  // For 0 to 12 in whole numbers the raw step is 2.4; 2.5 is passed over as a fraction, so the
  // step is 5 and the axis ends at 15. Equal ends are stretched to zero: 7 and 7 become 0 to 7,
  // with steps of 2 up to 8.
  expect([
    axis(0, 123),
    axis(-12, 57),
    axis(-30, 0),
    axis(1.2, 2.9),
    axis(0, 0.37),
    axis(0, 0),
    axis(7, 7),
    axis(-7, -7),
    axis(0, 2, 'd'),
    axis(0, 12, 'd'),
  ]).toEqual([
    '0 25 50 75 100 125',
    '-20 0 20 40 60',
    '-30 -20 -10 0',
    '1 1.5 2 2.5 3',
    '0 0.1 0.2 0.3 0.4',
    '0 1 2 3 4 5',
    '0 2 4 6 8',
    '-8 -6 -4 -2 0',
    '0 1 2',
    '0 5 10 15',
  ]);
});

test('values read by the format of their chart', () => {
  const cases: [number, ChartFormat | undefined, string][] = [
    [0.05, '%', '5.0%'],
    [0.25, '%', '25%'],
    [-0.03, '%', '-3.0%'],
    [0, '%', '0%'],
    [1.5, 'x', '1.5x'],
    [59.6, 'd', '60'],
    [0.25, undefined, '0.25'],
    [1500, undefined, '1.5K'],
  ];
  expect(cases.map(([value, format]) => yfmt(value, format))).toEqual(cases.map(([, , text]) => text));
});

/** The bars of a drawing as "top+height". */
const bars = (chart: unknown): string[] =>
  [...String(chart).matchAll(/<rect [^>]*? y="([^"]+)"[^>]*? height="([^"]+)"/g)].map(([, y, height]) => `${y}+${height}`);

const series = (...data: (number | null)[]) => ({ name: 'S', color: 'red', data });

test('bars stand on zero, hang below it, and are seen however small; nothing draws none', () => {
  // The axis runs from -1000 to 1000 between y 222 and 14, which puts zero at 118. The bar for
  // 0.01 gets the minimum height of 1.5 and so starts at 116.5.
  expect(bars(comboChart(['a', 'b', 'c', 'd'], [series(1000, -1000, 0.01, 0)]))).toEqual(['14+104', '118+104', '116.5+1.5']);
});

test('a waterfall ends where its changes lead', () => {
  const steps = [
    { l: 'Opening', v: 100, total: true },
    { l: 'In', v: 50 },
    { l: 'Out', v: -30 },
    { l: 'Closing', v: 120, total: true },
  ];
  // The axis ends at 150, the highest balance, not at the largest step. "Out" falls from 150 to
  // 120, so its top is 22, the same as that of "In".
  expect(bars(waterfall(steps))).toEqual(['91.3+138.7', '22+69.3', '22+41.6', '63.6+166.4']);
});

test('the axis of a balance below zero is tidy and contains zero', () => {
  const labels = [...String(lineChart(['a', 'b'], [100, -680])).matchAll(/text-anchor="end">([^<]+)</g)].map(([, text]) => text);
  // The final -680 is no tick but the last value written beside its point, which is also anchored
  // at its end.
  expect(labels).toEqual(['-800', '-600', '-400', '-200', '0', '200', '-680']);
});

test('a line joins the months on both sides of a gap; a band is drawn without any', () => {
  const drawn = String(multiLine(['a', 'b', 'c'], [series(1, null, 2)]));
  // One L before the closing quote means a single segment, from the first month at the left edge
  // straight to the third.
  expect(drawn.match(/M50 \S+L\S+ \S+"/)).not.toBeNull();
  expect(drawn.match(/<circle/g)).toHaveLength(2);
  expect(String(multiLine(['a'], [series(null)]))).toContain('Not enough data');
  expect(String(multiLine(['a'], [series(null)], { bands: [{ v: 1, label: 'Target', color: 'red' }] }))).toContain('Target');
});

test('parts without a colour take the palette in the order in which they are shown', () => {
  const ring = String(
    donut([
      { k: 'None', v: 0 },
      { k: '<Rent>', v: 1 },
      { k: 'Pay', v: 3 },
    ]),
  );
  // Parts without a value are dropped before colours are given out, so "None" uses up no colour
  // and the first one goes to Rent.
  expect(ring).toMatch(/var\(--c3\)">&lt;Rent&gt;.*25\.0%.*var\(--c4\)">Pay.*75\.0%/);
  expect(ring).not.toContain('None');
  expect(String(donut([{ k: 'Loss', v: -5 }]))).toContain('No data');
});

test('a narrow part of a stacked bar has no lettering', () => {
  const bar = String(
    stackBar('All', [
      { k: 'Few', v: 10 },
      { k: 'Most', v: 90 },
    ]),
  );
  // Lettering needs a share above 0.12; "Few" has 0.1 and keeps only its title.
  expect([...bar.matchAll(/>(\w+) <span class="num">(\d+%)/g)].map(([, name, share]) => `${name} ${share}`)).toEqual([
    'Most 90%',
  ]);
});
