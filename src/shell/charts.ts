import { type Html, html } from '../kernel/html.ts';
import { elementOf } from '../kernel/morph.ts';
import { L } from '../kernel/texts.ts';
import { compact, fmt } from '../ledger/money.ts';
import { M } from './cells.ts';

/** A tidy axis maximum at or above the value. */
export function niceMax(value: number): number {
  if (!(value > 0)) return 1;
  const power = 10 ** Math.floor(Math.log10(value));
  const step = [1, 1.2, 1.5, 2, 2.5, 3, 4, 5, 6, 8, 10].find((one) => one * power >= value * (1 - 1e-12)) ?? 10;
  return Number((step * power).toPrecision(12));
}

export interface ChartSeries {
  name: string;
  color: string;
  data: readonly number[];
}

const at = (n: number): string => String(Math.round(n * 10) / 10);

/** Five grid lines from the bottom to the top of the axis, each with its value. */
export const gridLines = (left: number, right: number, top: number, bottom: number, low: number, high: number): Html[] =>
  [0, 1, 2, 3, 4].map((i) => {
    const y = bottom - ((bottom - top) * i) / 4;
    return html`<path d="M${left} ${at(y)}H${right}" stroke="var(--grid)"/><text x="${left - 8}" y="${at(y + 4)}" text-anchor="end">${compact(low + ((high - low) * i) / 4)}</text>`;
  });

/** Vertical bars, one group a label, one bar a series. */
export function barChart(
  labels: readonly string[],
  series: readonly ChartSeries[],
  o: { h?: number; label?: string } = {},
): Html {
  const height = o.h ?? 240;
  const [left, right, top, bottom] = [46, 632, 12, height - 26];
  const max = niceMax(Math.max(1, ...series.flatMap((one) => one.data)));
  const slot = (right - left) / Math.max(1, labels.length);
  const width = Math.min(22, (slot * 0.7) / Math.max(1, series.length));
  const bars = labels.map((label, i) => {
    const middle = left + slot * (i + 0.5);
    return series.map(({ name, color, data }, n) => {
      const value = data[i] ?? 0;
      if (value <= 0) return '';
      const size = Math.max(1.5, ((bottom - top) * value) / max);
      const x = middle + (n - series.length / 2) * width + 1;
      return html`<rect x="${at(x)}" y="${at(bottom - size)}" width="${at(width - 2)}" height="${at(size)}" rx="2.5" fill="${color}"><title>${name} · ${label}: ${fmt(value)}</title></rect>`;
    });
  });
  return html`<svg class="chart" viewBox="0 0 640 ${height}" role="img" aria-label="${o.label}">${gridLines(left, right, top, bottom, 0, max)}${bars}<g class="x">${labels.map(
    (label, i) => html`<text x="${at(left + slot * (i + 0.5))}" y="${height - 7}" text-anchor="middle">${label}</text>`,
  )}</g></svg>`;
}

/** One series as a line over a filled area. */
export function lineChart(
  labels: readonly string[],
  values: readonly number[],
  o: { w?: number; h?: number; color?: string; label?: string } = {},
): Html {
  const [width, height, color] = [o.w ?? 640, o.h ?? 220, o.color ?? 'var(--c3)'];
  const [left, right, top, bottom] = [46, width - 14, 16, height - 26];
  const low = Math.min(0, ...values);
  const high = niceMax(Math.max(1, ...values));
  const y = (value: number): number => bottom - ((bottom - top) * (value - low)) / (high - low || 1);
  const x = (i: number): number => (values.length > 1 ? left + ((right - left) * i) / (values.length - 1) : (left + right) / 2);
  const points = values.map((value, i) => `${at(x(i))} ${at(y(value))}`);
  const last = values.length - 1;
  return html`<svg class="chart" viewBox="0 0 ${width} ${height}" role="img" aria-label="${o.label}">${gridLines(left, right, top, bottom, low, high)}${
    values.length > 0 &&
    html`<path d="M${at(x(0))} ${at(y(0))}L${points.join('L')}L${at(x(last))} ${at(y(0))}z" fill="${color}" opacity=".12"/><path d="M${points.join('L')}" fill="none" stroke="${color}" stroke-width="2.4" stroke-linejoin="round" stroke-linecap="round"/>`
  }${values.map(
    (value, i) =>
      html`<circle cx="${at(x(i))}" cy="${at(y(value))}" r="${i === last ? 4.5 : 2.6}" fill="${i === last ? color : 'var(--panel)'}" stroke="${color}" stroke-width="2"><title>${labels[i]}: ${fmt(value)}</title></circle>`,
  )}<g class="x">${labels.map((label, i) => html`<text x="${at(x(i))}" y="${height - 7}" text-anchor="middle">${label}</text>`)}</g>${
    values.length > 0 &&
    html`<text class="fig" x="${at(x(last) - 6)}" y="${at(y(values[last] as number) - 10)}" text-anchor="end">${compact(values[last])}</text>`
  }</svg>`;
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
  return html`<ul class="hbars">${rows.map(
    (row) =>
      html`<li${row.go && html` data-a="go" data-r="${row.go}" role="button" tabindex="0"`}><span>${row.k}</span>${M(row.v, o.dec ?? 0)}<div class="meter" style="--k:${row.c ?? color}"><i style="inline-size:${Math.max(1.5, (100 * Math.abs(row.v)) / largest).toFixed(1)}%"></i></div></li>`,
  )}</ul>`;
}

/** Shows at once, in the look's own box, what the pointer is on: the `<title>` of a bar, a point or a slice. */
export function watchTips(): void {
  const tip = elementOf(html`<div class="tip" dir="auto" hidden></div>`);
  addEventListener('pointerover', ({ target }) => {
    const mark = (target as Element).closest?.<SVGElement>('.chart :is([data-tip], :has(> title))');
    tip.hidden = !mark;
    if (!mark) return;
    // The browser would show the title too, later and in its own way.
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
