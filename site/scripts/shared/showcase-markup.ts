/*
 * Turns the figures of one sample tab into markup, with its labels in both languages. `slotMarkup`
 * draws the upper part, a large figure with its line and the cells, and `rowMarkup` the lower
 * part, paired columns beside a ring or a list of levels. Both only return markup and never touch
 * the document, which lets the build and the browser share them. Places in a list are written as
 * --i and full values as data-v, so that styles and scripts can animate what is drawn.
 */
import { type Html, html } from '../../../src/kernel/html.ts';
import { wordsOf } from '../../frame/words.ts';

/** The sample dashboards of the home page. The build draws the first one, the browser the others. */

export type Pair = readonly [ar: string, en: string];
type Row = readonly [name: Pair, value: number];

/**
 * In `hero` and `cells`, `k` is the label and `v` the figure; `s` holds the series of the small
 * line and `u` an optional unit.
 */
export interface ShowcaseTab {
  name: Pair;
  hero: { k: Pair; v: number; u?: string; chip: Pair; s: readonly number[] };
  cells: readonly { k: Pair; v: number }[];
  /**
   * `a` and `b` belong together by index: a[0] and b[0] stand side by side as the first pair of
   * columns. `lg` names the two series and `x` holds the labels below.
   */
  bars: { t: Pair; lg: readonly [Pair, Pair]; x: readonly Pair[]; a: readonly number[]; b: readonly number[] };
  /**
   * `pct` matters to the kind "bars" only. A donut takes its values as percentages in any case.
   */
  side: { t: Pair; kind: 'donut' | 'bars'; rows: readonly Row[]; pct?: boolean };
}

/**
 * Arcs and legend pick their colour by the same index, which keeps them matched. A fifth row
 * starts again with the first colour.
 */
const COLOURS = ['#1B3A6B', '#B8913A', '#7D8FB0', '#D9C08A'];

/**
 * The locale is fixed, so build and browser write the same text: 1234.6 becomes 1,235.
 */
export const whole = (value: number): string => Math.round(value).toLocaleString('en-US');

const words = wordsOf('both');
const both = (texts: Pair): Html => words(...texts);

/** The points of a line in a box of 120 by 34. */
function sparkPoints(series: readonly number[]): string {
  // The least value lies at the bottom of the line, so it shows changes and not sizes.
  const least = Math.min(...series);
  // A flat series has a span of 0. Taking 1 instead avoids a division by zero and leaves the line
  // at the height of the least value.
  const span = Math.max(...series) - least || 1;
  // Heights run from 31 for the least value to 3 for the greatest, since y grows downwards, which
  // keeps the stroke inside the box. The series 10, 20, 15 gives "0.0 31.0L60.0 3.0L120.0 17.0".
  // At least two values are needed, as the steps across are counted by length - 1.
  return series
    .map((value, at) => `${((120 * at) / (series.length - 1)).toFixed(1)} ${(31 - (28 * (value - least)) / span).toFixed(1)}`)
    .join('L');
}

/**
 * The same points are used twice: closed down to the lower edge as a pale area, and open as the
 * line itself. With a pathLength of 1, dashes on the line are measured as shares of its length,
 * whatever its shape.
 */
const spark = (points: string): Html => html`
  <svg viewBox="0 0 120 34" aria-hidden="true">
    <path d="M0 34L${points}L120 34z" fill="var(--gold)" opacity=".14"/>
    <path
      class="draw"
      pathLength="1"
      d="M${points}"
      fill="none"
      stroke="var(--gold)"
      stroke-width="1.1"
      stroke-linejoin="round"
    />
  </svg>
`;

/**
 * Each row is a whole circle of which a single dash is visible. The shares are percentages and
 * fill the ring when they add up to 100.
 */
function ring(rows: readonly Row[]): Html {
  const length = 2 * Math.PI * 70;
  let start = 0;
  const arcs = rows.map(([, share], at) => {
    // The circle is about 439.8 long, so a share of 25 takes 110.0. Its dash is 108.0, which
    // leaves a gap of 2 before the next arc, and the next offset is -110.0. Shares too small for
    // the gap get a dash of 0 and not a negative one.
    const arc = (length * share) / 100;
    const drawn = html`
      <circle
        cx="100"
        cy="100"
        r="70"
        stroke="${COLOURS[at % 4]}"
        stroke-dasharray="${Math.max(0, arc - 2).toFixed(1)} ${length.toFixed(1)}"
        stroke-dashoffset="${(-start).toFixed(1)}"
      />
    `;
    // The full arc is added, not the shortened dash; otherwise the gaps would add up and shift the
    // later arcs.
    start += arc;
    return drawn;
  });
  const legend = rows.map(
    ([name, share], at) => html`
      <li>
        <i style="background:${COLOURS[at % 4]}"></i>
        <span>${both(name)}</span>
        <b class="num">${share}%</b>
      </li>
    `,
  );
  // A circle's stroke begins at the right. The turn by -90 degrees lets the first arc begin at the
  // top.
  return html`
    <div class="kd-ring">
      <svg viewBox="0 0 200 200" aria-hidden="true"><g transform="rotate(-90 100 100)">${arcs}</g></svg>
      <ul>${legend}</ul>
    </div>
  `;
}

function levels({ rows, pct }: ShowcaseTab['side']): Html {
  // Percentages are measured against 100, other values against the greatest row. Without `pct`,
  // rows of 50 and 200 get 25.0% and 100.0%.
  const most = pct ? 100 : Math.max(...rows.map(([, value]) => value));
  return html`
    <ul class="kd-hb">
      ${rows.map(
        ([name, value], at) => html`
          <li style="--i:${at}">
            <span>${both(name)}</span>
            <b class="num">${pct ? `${value}%` : whole(value)}</b>
            <i style="--v:${((100 * value) / most).toFixed(1)}%"></i>
          </li>
        `,
      )}
    </ul>
  `;
}

/** The figures on top. They show `share` of their value, so that the browser can let them climb. */
export const slotMarkup = ({ hero, cells }: ShowcaseTab, share: 0 | 1): Html => html`
  <div class="kd-hero">
    <p>${both(hero.k)}</p>
    <p class="big">
      <span class="num" data-v="${hero.v}">${whole(hero.v * share)}</span>
      ${hero.u && html`<small>${hero.u}</small>`}
    </p>
    <p class="chip">${both(hero.chip)}</p>
    ${spark(sparkPoints(hero.s))}
  </div>
  <div class="kd-cells">
    ${cells.map(
      ({ k, v }, at) => html`
        <div style="--i:${at}">
          <p>${both(k)}</p>
          <b class="num" data-v="${v}">${whole(v * share)}</b>
        </div>
      `,
    )}
  </div>
`;

export function rowMarkup({ bars, side }: ShowcaseTab): Html {
  // Both series share one scale, so that their columns can be compared: if the greatest value of
  // either is 80, a value of 20 is 25.0% high. Where `b` is shorter than `a`, the missing column
  // gets a height of 0.
  const most = Math.max(...bars.a, ...bars.b);
  const column = (value: number): Html => html`<i style="height:${((100 * value) / most).toFixed(1)}%"></i>`;
  return html`
    <div>
      <header>
        <b>${both(bars.t)}</b>
        ${bars.lg.map((name) => html`<span>${both(name)}</span>`)}
      </header>
      <div class="kd-bars">
        ${bars.a.map((value, at) => html`<div style="--i:${at}">${column(value)}${column(bars.b[at] ?? 0)}</div>`)}
      </div>
      <div class="kd-x${bars.x.length < 6 && ' few'}">${bars.x.map((name) => html`<span>${both(name)}</span>`)}</div>
    </div>
    <div class="kd-side">
      <header><b>${both(side.t)}</b></header>
      ${side.kind === 'donut' ? ring(side.rows) : levels(side)}
    </div>
  `;
}
