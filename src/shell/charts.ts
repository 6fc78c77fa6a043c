import { type Html, html, type Piece } from '../kernel/html.ts';
import { elementOf } from '../kernel/morph.ts';
import { L, ltr } from '../kernel/texts.ts';
import { compact, fmt, sum } from '../ledger/money.ts';
import { canRoute } from '../tenancy/rights.ts';
import { M, opener } from './cells.ts';

/**
 * Charts as SVG markup. They run left to right in both languages, scale with their container and take colours by
 * role (`var(--rev)`). A `<title>` becomes the tooltip.
 */

export interface ChartSeries {
  name: string;
  color: string;
  /** One value for each label. */
  data: readonly (number | null | undefined)[];
  /** Opacity of the bars. */
  op?: number;
  /** Fills the area under the line. */
  area?: boolean;
}

/** A dashed reference line across the chart. */
export interface ChartBand {
  v: number;
  label: string;
  color: string;
  /** Its label stands at the start of the line, where a growing curve is still low. */
  start?: boolean;
}

/** How far apart two reference lines must be for both labels to stand above them. */
const LABEL_HEIGHT = 34;

/** A slice of a donut, a segment of a stacked bar. */
export interface ChartPart {
  k: string;
  v: number;
  c?: string;
}

export interface WaterfallStep {
  l: string;
  v: number;
  /** Drawn from zero; otherwise as a change of the balance before it. */
  total?: boolean;
}

/** Format of the values: percent, multiples, whole numbers; amounts by default. */
export type ChartFormat = '%' | 'x' | 'd';

/** Default colours of parts. */
export const PAL: readonly string[] = ['c3', 'c4', 'rev', 'exp', 'k-exp', 'k-lia', 'k-eq', 'faint'].map(
  (name) => `var(--${name})`,
);

const colorAt = (i: number): string => PAL[i % PAL.length] as string;

const at = (n: number): string => String(Math.round(n * 10) / 10);

/* Axes */

/** The smallest tidy number at or above the value, as the end of an axis. */
function niceMax(value: number): number {
  if (!(value > 0)) return 1;
  const power = 10 ** Math.floor(Math.log10(value));
  const step = [1, 1.2, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10].find((factor) => factor * power >= value * (1 - 1e-12)) ?? 10;
  return Number((step * power).toPrecision(12));
}

export interface AxisScale {
  lo: number;
  hi: number;
  ticks: number[];
}

/** An axis of about five equal, tidy steps that holds both values. */
export function niceScale(min: number, max: number, format?: ChartFormat): AxisScale {
  const [low, high] = min === max ? [Math.min(0, min), max ? Math.max(0, max) : 5] : [min, max];
  const raw = Math.max((high - low) / 5, format === 'd' ? 1 : 0);
  const power = 10 ** Math.floor(Math.log10(raw));
  const fits = (size: number): boolean => size >= raw * (1 - 1e-12) && (format !== 'd' || Number.isInteger(size));
  const step = [1, 2, 2.5, 5, 10].map((factor) => factor * power).find(fits) ?? 10 * power;
  const [first, last] = [Math.floor(low / step), Math.ceil(high / step)];
  const ticks = Array.from({ length: last - first + 1 }, (_, i) => Number(((first + i) * step).toFixed(10)));
  return { lo: ticks[0] as number, hi: ticks.at(-1) as number, ticks };
}

/** An axis from zero with five grid lines. */
function scaleFromZero(most: number): AxisScale {
  const hi = niceMax(most);
  return { lo: 0, hi, ticks: [0, 1, 2, 3, 4].map((i) => (hi * i) / 4) };
}

/** A value as axis label. The steps between amounts of less than 10 have decimals. */
export function yfmt(value: number, format?: ChartFormat): string {
  if (format === '%') return `${(value * 100).toFixed(value && Math.abs(value) < 0.1 ? 1 : 0)}%`;
  if (format === 'x') return `${value.toFixed(1)}x`;
  if (format === 'd') return String(Math.round(value));
  return Math.abs(value) < 10 ? String(Number(value.toFixed(2))) : compact(value);
}

/** The area of a drawing that holds the values, and the range of its axis. */
interface Plot {
  left: number;
  right: number;
  top: number;
  bottom: number;
  lo: number;
  hi: number;
}

const heightIn =
  ({ top, bottom, lo, hi }: Plot) =>
  (value: number): number =>
    bottom - ((bottom - top) * (value - lo)) / (hi - lo || 1);

const ZERO = html` stroke="var(--line-2)"`;
const STRONG_ZERO = html`${ZERO} stroke-width="1.4"`;
const GRID = html` stroke="var(--grid)"`;

/** Grid lines with their labels; the line at zero may have its own style. */
function gridOf(plot: Plot, ticks: readonly number[], format?: ChartFormat, zero = GRID): Html[] {
  const y = heightIn(plot);
  return ticks.map(
    (tick) => html`
      <path d="M${plot.left} ${at(y(tick))}H${plot.right}"${tick === 0 ? zero : GRID}/>
      <text x="${plot.left - 8}" y="${at(y(tick) + 4)}" text-anchor="end">${yfmt(tick, format)}</text>
    `,
  );
}

/** The labels under a chart; of a long row every second one. Names that don't fit are shortened. */
function labelsAt(labels: readonly string[], x: (i: number) => number, y: number): Html {
  const longest = Math.max(8, Math.floor((x(1) - x(0)) / 10));
  const short = (label: string): string => (label.length > longest ? `${label.slice(0, longest - 1)}…` : label);
  return html`
    <g class="x">
      ${labels.map(
        (label, i) =>
          (labels.length <= 14 || i % 2 === 0) &&
          html`<text x="${at(x(i))}" y="${y}" text-anchor="middle">${short(label)}</text>`,
      )}
    </g>
  `;
}

const tip = (names: readonly string[], value: string): Html => html`<title>${names.join(' · ')}: ${ltr(value)}</title>`;

/** The SVG element; screen readers get the given name or the names of the series. */
const drawing = (width: number, height: number, name: string | readonly string[], ...content: Piece[]): Html => html`
  <svg
    class="chart"
    viewBox="0 0 ${width} ${height}"
    role="img"
    aria-label="${typeof name === 'string' ? name : name.join(L('، ', ', '))}"
  >
    ${content}
  </svg>
`;

const LINE = html` fill="none" stroke-width="2.4" stroke-linejoin="round" stroke-linecap="round"`;

type Point = readonly [x: number, y: number];

const path = (points: readonly Point[]): string => points.map(([x, y]) => `${at(x)} ${at(y)}`).join('L');

/** A line through the points, with the area down to `ground` filled when it is given. */
function lineThrough(points: readonly Point[], color: string, ground?: number, opacity = 0.1): Html | false {
  const [first, last] = [points[0], points.at(-1)];
  return (
    !!first &&
    !!last &&
    html`
      ${
        ground !== undefined &&
        html`<path d="M${path([[first[0], ground], ...points, [last[0], ground]])}z" fill="${color}" opacity="${opacity}"/>`
      }
      <path d="M${path(points)}" stroke="${color}"${LINE}/>
    `
  );
}

const point = ([x, y]: Point, radius: number, color: string, filled: boolean, title: Html): Html => html`
  <circle cx="${at(x)}" cy="${at(y)}" r="${radius}" fill="${filled ? color : 'var(--panel)'}" stroke="${color}" stroke-width="2" >
    ${title}
  </circle>
`;

/* Drawings */

/** Grouped bars: one group for each label, centred in its slot. */
function barsOf(plot: Plot, labels: readonly string[], series: readonly ChartSeries[], share: number, widest: number): Html {
  const slot = (plot.right - plot.left) / Math.max(1, labels.length);
  const width = Math.min(widest, (slot * share) / Math.max(1, series.length));
  const y = heightIn(plot);
  return html`${labels.map((label, i) =>
    series.map(({ name, color, data, op }, n) => {
      const value = data[i] ?? 0;
      if (!value) return '';
      const [top, bottom] = [y(Math.max(0, value)), y(Math.min(0, value))];
      // A tiny value still gets a visible bar, on its side of zero.
      const height = Math.max(1.5, bottom - top);
      const x = plot.left + slot * (i + 0.5) + (n - series.length / 2) * width + 1;
      return html`
        <rect
          x="${at(x)}"
          y="${at(value > 0 ? bottom - height : top)}"
          width="${at(width - 2)}"
          height="${at(height)}"
          rx="2.5"
          fill="${color}"${op && html` opacity="${op}"`}
        >
          ${tip([name, label], fmt(value))}
        </rect>
      `;
    }),
  )}`;
}

const middles =
  ({ left, right }: Plot, labels: readonly string[]) =>
  (i: number): number =>
    left + ((right - left) * (i + 0.5)) / Math.max(1, labels.length);

/** Places points from edge to edge; a single one in the middle. */
const spread =
  ({ left, right }: Plot, count: number) =>
  (i: number): number =>
    count > 1 ? left + ((right - left) * i) / (count - 1) : (left + right) / 2;

/** Grouped bars of positive amounts. */
export function barChart(
  labels: readonly string[],
  series: readonly ChartSeries[],
  o: { h?: number; label?: string } = {},
): Html {
  const height = o.h ?? 240;
  const most = Math.max(1, ...series.flatMap(({ data }) => data.map((value) => value ?? 0)));
  const { ticks, ...axis } = scaleFromZero(most);
  const plot = { left: 46, right: 632, top: 12, bottom: height - 26, ...axis };
  const above = series.map((series) => ({ ...series, data: series.data.map((value) => Math.max(0, value ?? 0)) }));
  return drawing(
    640,
    height,
    o.label ?? series.map(({ name }) => name),
    gridOf(plot, ticks),
    barsOf(plot, labels, above, 0.7, 22),
    labelsAt(labels, middles(plot, labels), height - 7),
  );
}

/** One series as a line over a filled area, with its last value written out. */
export function lineChart(
  labels: readonly string[],
  values: readonly number[],
  o: { w?: number; h?: number; color?: string; label?: string } = {},
): Html {
  const [width, height, color] = [o.w ?? 640, o.h ?? 220, o.color ?? 'var(--c3)'];
  const [least, most] = [Math.min(...values), Math.max(...values)];
  const { ticks, ...axis } = least < 0 ? niceScale(least, Math.max(0, most)) : scaleFromZero(Math.max(1, most));
  const plot = { left: 46, right: width - 14, top: 16, bottom: height - 26, ...axis };
  const [x, y] = [spread(plot, values.length), heightIn(plot)];
  const points = values.map((value, i): Point => [x(i), y(value)]);
  const last = points.at(-1);
  return drawing(
    width,
    height,
    o.label ?? '',
    gridOf(plot, ticks, undefined, ZERO),
    lineThrough(points, color, y(0), 0.12),
    points.map((position, i) =>
      point(position, position === last ? 4.5 : 2.6, color, position === last, tip([labels[i] ?? ''], fmt(values[i]))),
    ),
    labelsAt(labels, x, height - 7),
    last &&
      html`<text class="fig" x="${at(last[0] - 6)}" y="${at(last[1] - 10)}" text-anchor="end">${compact(values.at(-1))}</text>`,
  );
}

/** Grouped bars, positive or negative, with an optional line over them. */
export function comboChart(
  labels: readonly string[],
  bars: readonly ChartSeries[],
  line?: ChartSeries | null,
  o: { w?: number; h?: number; fmt?: ChartFormat } = {},
): Html {
  const [width, height] = [o.w ?? 640, o.h ?? 250];
  const shown = line ? [...bars, line] : bars;
  const values = shown.flatMap(({ data }) => data.filter((value) => Number.isFinite(value)) as number[]);
  const { ticks, ...axis } = niceScale(Math.min(0, ...values), Math.max(0, ...values));
  const plot = { left: 50, right: width - 12, top: 14, bottom: height - 28, ...axis };
  const [x, y] = [middles(plot, labels), heightIn(plot)];
  const points = line ? labels.map((_, i): Point => [x(i), y(line.data[i] ?? 0)]) : [];
  return drawing(
    width,
    height,
    shown.map(({ name }) => name),
    gridOf(plot, ticks, o.fmt, STRONG_ZERO),
    barsOf(plot, labels, bars, 0.72, 20),
    labelsAt(labels, x, height - 8),
    line && lineThrough(points, line.color),
    line &&
      points.map((position, i) =>
        point(
          position,
          i === points.length - 1 ? 4.2 : 3,
          line.color,
          false,
          tip([line.name, labels[i] ?? ''], fmt(line.data[i])),
        ),
      ),
  );
}

/** Several lines over the same labels. Lines skip missing values. */
export function multiLine(
  labels: readonly string[],
  series: readonly ChartSeries[],
  o: { w?: number; h?: number; fmt?: ChartFormat; zero?: boolean; bands?: readonly ChartBand[] } = {},
): Html {
  const [width, height, bands] = [o.w ?? 640, o.h ?? 230, o.bands ?? []];
  const known = series.map(({ data }) =>
    data.flatMap((value, i): [number, number][] => (typeof value === 'number' && Number.isFinite(value) ? [[i, value]] : [])),
  );
  const values = [...known.flatMap((line) => line.map(([, value]) => value)), ...bands.map((band) => band.v)];
  if (!values.length) return html`<div class="empty"><b>${L('لا توجد بيانات كافية', 'Not enough data')}</b></div>`;
  const least = Math.min(...values);
  const { ticks, ...axis } = niceScale(o.zero === false ? least : Math.min(0, least), Math.max(...values), o.fmt);
  const plot = { left: 50, right: width - 14, top: 14, bottom: height - 28, ...axis };
  const [x, y] = [spread(plot, labels.length), heightIn(plot)];
  return drawing(
    width,
    height,
    series.map(({ name }) => name),
    gridOf(plot, ticks, o.fmt),
    bands.map((band) => {
      const height = y(band.v);
      const isUnder = bands.some(({ v }) => v > band.v && height - y(v) < LABEL_HEIGHT);
      const [x, anchor] = band.start ? [plot.left + 6, 'start'] : [plot.right - 2, 'end'];
      return html`
        <path d="M${plot.left} ${at(height)}H${plot.right}" stroke="${band.color}" stroke-width="1.4" stroke-dasharray="5 4" />
        <text
          class="band"
          x="${x}"
          y="${at(height + (isUnder ? 6 : -5))}"
          text-anchor="${anchor}"${isUnder && html` dominant-baseline="hanging"`}
          style="fill:${band.color}"
        >
          ${band.label}
        </text>
      `;
    }),
    series.map(({ name, color, area }, n) => {
      const own = known[n] ?? [];
      const points = own.map(([i, value]): Point => [x(i), y(value)]);
      return [
        lineThrough(points, color, area ? y(Math.max(plot.lo, 0)) : undefined),
        own.map(([i, value], p) => {
          const last = p === own.length - 1;
          return point(points[p] as Point, last ? 4.2 : 2.6, color, last, tip([name, labels[i] ?? ''], yfmt(value, o.fmt)));
        }),
      ];
    }),
    labelsAt(labels, x, height - 8),
  );
}

/** How one balance becomes another, step by step. */
export function waterfall(steps: readonly WaterfallStep[], o: { tot?: string; pos?: string; neg?: string } = {}): Html {
  const { tot = 'var(--c3)', pos = 'var(--pos)', neg = 'var(--neg)' } = o;
  let balance = 0;
  const bars = steps.map(({ l, v, total }) => {
    const from = total ? 0 : balance;
    balance = from + v;
    return { l, v, from, to: balance, color: total ? tot : v < 0 ? neg : pos };
  });
  const ends = bars.flatMap(({ from, to }) => [from, to]);
  const { ticks, ...axis } = niceScale(Math.min(0, ...ends), Math.max(0, ...ends));
  const plot = { left: 54, right: 628, top: 22, bottom: 230, ...axis };
  const slot = (plot.right - plot.left) / Math.max(1, steps.length);
  const width = Math.min(70, slot * 0.6);
  const y = heightIn(plot);
  const middle = middles(
    plot,
    bars.map(({ l }) => l),
  );
  // A label that is too long for its place gets a line for each word.
  const labels = bars.map(({ l }) => (l.length > slot / 12 ? l.split(' ') : [l]));
  return drawing(
    640,
    238 + 22 * Math.max(...labels.map(({ length }) => length)),
    bars.map(({ l }) => l),
    gridOf(plot, ticks, undefined, ZERO),
    bars.map(({ l, v, from, to, color }, i) => {
      const top = y(Math.max(from, to));
      const x = middle(i);
      return html`
        ${
          i < bars.length - 1 &&
          html`
            <path
              d="M${at(x + width / 2)} ${at(y(to))}H${at(x + slot - width / 2)}"
              stroke="var(--faint)"
              stroke-dasharray="3 3"
            />
          `
        }
        <rect
          x="${at(x - width / 2)}"
          y="${at(top)}"
          width="${at(width)}"
          height="${at(Math.max(1.5, y(Math.min(from, to)) - top))}"
          rx="3"
          fill="${color}"
        >
          ${tip([l], fmt(v))}
        </rect>
        <text class="fig" x="${at(x)}" y="${at(top - 6)}" text-anchor="middle">${compact(v)}</text>
      `;
    }),
    labels.map(
      (words, i) => html`
        <text y="251" text-anchor="middle">
          ${words.map((word, line) => html`<tspan x="${at(middle(i))}" dy="${line ? '1.1em' : 0}">${word}</tspan>`)}
        </text>
      `,
    ),
  );
}

/** A small line without axes; nothing when all values are equal. */
export function spark(values: readonly number[], color = 'var(--gold)', area = false): Html | false {
  const [least, most] = [Math.min(...values), Math.max(...values)];
  if (values.length < 2 || least === most) return false;
  const points = values.map((value, i): Point => [(120 * i) / (values.length - 1), 31 - (28 * (value - least)) / (most - least)]);
  return html`
    <svg class="spark" viewBox="0 0 120 34" preserveAspectRatio="none" aria-hidden="true">
      ${area && html`<path d="M${path([[0, 34], ...points, [120, 34]])}z" fill="${color}" opacity=".14"/>`}
      <path
        d="M${path(points)}"
        fill="none"
        stroke="${color}"
        stroke-width="1.8"
        stroke-linejoin="round"
        stroke-linecap="round"
        vector-effect="non-scaling-stroke"
      />
    </svg>
  `;
}

/* Shares of a whole, and lists of bars */

const RADIUS = 70;
const RING = 2 * Math.PI * RADIUS;

/** The largest parts; the rest is summed up as "Other". */
export function largestParts(parts: readonly ChartPart[], count = 6): ChartPart[] {
  const sorted = parts.filter(({ v }) => v > 0).sort((a, b) => b.v - a.v);
  const rest = sorted.slice(count);
  return [...sorted.slice(0, count), ...(rest.length ? [{ k: L('أخرى', 'Other'), v: sum(rest, ({ v }) => v) }] : [])];
}

/** More shares than this can't be told apart: the smallest become one. */
const SHARES = 12;

/** A ring of shares with a legend; the total stands in the middle. */
export function donut(parts: readonly ChartPart[], center = L('الإجمالي', 'Total')): Html {
  const positive = parts.filter(({ v }) => v > 0.004);
  const shown = positive.length > SHARES ? largestParts(positive, SHARES - 1) : positive;
  const kept = shown.map((part, i) => ({ ...part, c: part.c ?? colorAt(i) }));
  const total = sum(kept, ({ v }) => v);
  if (!total) return html`<div class="empty"><b>${L('لا توجد بيانات', 'No data')}</b></div>`;
  const percent = (v: number): string => `${((v / total) * 100).toFixed(1)}%`;
  let start = 0;
  const slices = kept.map(({ k, v, c }) => {
    const [length, offset] = [(RING * v) / total, start];
    start += length;
    const drawn = Math.max(0, length - 1.5);
    return html`
      <circle
        cx="100"
        cy="100"
        r="${RADIUS}"
        fill="none"
        stroke="${c}"
        stroke-width="26"
        stroke-dasharray="${at(drawn)} ${at(RING - drawn)}"
        stroke-dashoffset="${at(-offset)}"
        transform="rotate(-90 100 100)"
      >
        ${tip([k], `${fmt(v)} (${percent(v)})`)}
      </circle>
    `;
  });
  return html`
    <div class="donut">
      ${drawing(
        200,
        200,
        center,
        slices,
        html`
          <text x="100" y="96" text-anchor="middle">${center}</text>
          <text class="fig" x="100" y="116" text-anchor="middle" style="font-size:17px">${compact(total)}</text>
        `,
      )}
      <ul>
        ${kept.map(
          ({ k, v, c }) => html`
            <li>
              ${lg(k, c)}
              <b class="num">${percent(v)}</b>
              ${M(v, 0)}
            </li>
          `,
        )}
      </ul>
    </div>
  `;
}

/** One bar of shares; narrow parts show their name as tooltip only. */
export function stackBar(label: string, parts: readonly ChartPart[]): Html {
  const total = sum(parts, ({ v }) => Math.max(0, v));
  return html`
    <div class="stack">
      <p>
        <b>${label}</b>
        ${M(total, 0)}
      </p>
      <div>
        ${parts.map(({ k, v, c }, i) => {
          const share = v / total;
          return (
            v > 0 &&
            html`
              <i style="--k:${c ?? colorAt(i)};flex:${at(share * 1000)}" title="${k}: ${ltr(fmt(v, 0))}">
                ${share > 0.12 && html`${k} <span class="num">${Math.round(share * 100)}%</span>`}
              </i>
            `
          );
        })}
      </div>
    </div>
  `;
}

export interface BarRow {
  k: string;
  v: number;
  c?: string;
  /** The route that a click opens. */
  go?: string;
}

/** A list of labelled bars. */
export function hbars(rows: readonly BarRow[], color = 'var(--c3)', o: { dec?: number } = {}): Html {
  if (!rows.length) return html`<div class="empty">${L('لا توجد بيانات للفترة', 'No data for this period')}</div>`;
  const largest = Math.max(1, ...rows.map((row) => Math.abs(row.v)));
  const target = ({ go }: BarRow): Html | false => !!go && canRoute(go) && html` data-a="go" data-r="${go}"`;
  return html`
    <ul class="hbars">
      ${rows.map(
        (row) => html`
          <li>
            <span>${opener(target(row), row.k)}</span>
            ${M(row.v, o.dec ?? 0)}
            <div class="meter" style="--k:${row.c ?? color}">
              <i style="inline-size:${Math.max(1.5, (100 * Math.abs(row.v)) / largest).toFixed(1)}%"></i>
            </div>
          </li>
        `,
      )}
    </ul>
  `;
}

/* Cards */

/** An entry of a legend: a square, or a stroke for a line. */
export const lg = (name: string, color: string, line = false): Html =>
  html`<span class="lg${line && ' line'}" style="--k:${color}">${name}</span>`;

/**
 * A panel with a title and, beside it, a note such as a legend, and a link at the end. Put panels into
 * `<div class="charts">` or `charts g3`; `span2` and `span3` make one wider.
 */
export const chCard = (title: Piece, legend: Piece, chart: Piece, cls = '', link: Piece = ''): Html => html`
  <section class="panel${cls && ` ${cls}`}">
    <header class="ph">
      <h2>${title}</h2>
      ${legend && html`<small>${legend}</small>`}
      ${link}
    </header>
    ${chart}
  </section>
`;

/** Shows the `<title>` of a bar, point or slice as a tooltip at once. */
export function watchTips(): void {
  const tip = elementOf(html`<div class="tip" dir="auto" hidden></div>`);
  addEventListener('pointerover', ({ target }) => {
    const mark = (target as Element).closest?.<SVGElement>('.chart :is([data-tip], :has(> title))');
    tip.hidden = !mark;
    if (!mark) return;
    // Otherwise the browser shows its own tooltip as well.
    const title = mark.querySelector('title');
    if (title) {
      mark.dataset['tip'] = title.textContent ?? '';
      title.remove();
    }
    const { left, top, width } = mark.getBoundingClientRect();
    tip.textContent = mark.dataset['tip'] ?? '';
    tip.style.left = `${left + width / 2}px`;
    tip.style.top = `${top}px`;
    document.body.append(tip);
  });
}
