/*
 * Draws projects as bubbles in an SVG chart. Projects lacking either index are dropped first, and
 * the largest remaining budget sets the scale of the bubbles. Both axes use the same mapping from
 * an index to a share of the plot, so quadrants, grid and bubbles agree on where 1 lies. SVG
 * paints in document order, which is why the backgrounds come before the bubbles.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { emptyList } from '../../shell/tables/tables.ts';
import type { ProjectMetrics } from './earned-value.ts';
import { pmClamp } from './project-schedule.ts';

/** Schedule performance across, cost performance upwards; one bubble for each project, as large as its budget. */

/** As wide as the other charts, whose text sizes apply. */
const [WIDTH, HEIGHT] = [640, 380];
/**
 * In viewBox units the plot runs from 108 to 616 across and from 10 to 304 down. The wider left
 * and bottom margins hold tick labels and axis titles.
 */
const PLOT = { left: 108, right: WIDTH - 24, top: 10, bottom: HEIGHT - 76 };
const [LOW, HIGH] = [0.5, 1.5];
const TICKS = [0.5, 0.75, 1, 1.25, 1.5];

/**
 * An index of 1.25 gives 0.75. One of 1.8 is held at 1, so its bubble sits on the border while its
 * tip still tells the real figure.
 */
const share = (index: number): number => (pmClamp(index, LOW, HIGH) - LOW) / (HIGH - LOW);
const x = (index: number): number => PLOT.left + (PLOT.right - PLOT.left) * share(index);
/**
 * SVG counts downwards, so the share is taken off the bottom: index 1 lands at 157 and 1.5 at 10.
 */
const y = (index: number): number => PLOT.bottom - (PLOT.bottom - PLOT.top) * share(index);

type Point = ProjectMetrics & { CPI: number; SPI: number };

/**
 * Tests for undefined, not for falsy values, because an index of 0 is a valid result for a project
 * with costs but no progress.
 */
const isPoint = (m: ProjectMetrics): m is Point => m.CPI !== undefined && m.SPI !== undefined;

/**
 * Any other health takes the negative colour in the bubble.
 */
const COLOURS: Record<string, string> = { g: 'var(--pos)', a: 'var(--gold)' };

function bubble({ p, CPI, SPI, BAC, health }: Point, largest: number): Html {
  const colour = COLOURS[health] ?? 'var(--neg)';
  // The root ties the growing part of the radius to area rather than width: the largest budget
  // gets 27, a quarter of it 17.75. The fixed 8.5 keeps small projects visible.
  const radius = 8.5 + 18.5 * Math.sqrt((BAC || 1) / largest);
  const tip = `${p.code} · ${nm(p)} — CPI ${CPI.toFixed(2)} · SPI ${SPI.toFixed(2)}`;
  return html`
    <circle cx="${x(SPI)}" cy="${y(CPI)}" r="${radius}" fill="${colour}" fill-opacity=".22" stroke="${colour}" stroke-width="1.6">
      <title>${tip}</title>
    </circle>
    <text class="fig ref" x="${x(SPI)}" y="${y(CPI)}" dy=".35em" text-anchor="middle" pointer-events="none">${p.code}</text>
  `;
}

/**
 * One list of ticks serves both axes. The lines at 1 are heavier since they part good from bad.
 */
function grid(): Html[] {
  return TICKS.map((tick) => {
    const line = tick === 1 ? html` stroke="var(--line-2)" stroke-width="1.6"` : html` stroke="var(--grid)"`;
    return html`
      <path d="M${PLOT.left} ${y(tick)}H${PLOT.right}"${line}/>
      <path d="M${x(tick)} ${PLOT.top}V${PLOT.bottom}"${line}/>
      <text x="${PLOT.left - 8}" y="${y(tick)}" dy=".35em" text-anchor="end">${tick}</text>
      <text x="${x(tick)}" y="${PLOT.bottom}" dy="1.2em" text-anchor="middle">${tick}</text>
    `;
  });
}

/** The quadrants in which both indices are good, or both bad. */
const quadrants = (): Html => html`
  <rect x="${x(1)}" y="${PLOT.top}" width="${x(HIGH) - x(1)}" height="${y(1) - PLOT.top}" fill="var(--pos)" opacity=".07"/>
  <rect x="${PLOT.left}" y="${y(1)}" width="${x(1) - PLOT.left}" height="${PLOT.bottom - y(1)}" fill="var(--neg)" opacity=".07"/>
  <text x="${PLOT.right - 8}" y="${PLOT.top}" dy="1.2em" text-anchor="end" style="fill:var(--pos-text)">
    ${L('أسرع وأوفر', 'Ahead, under cost')}
  </text>
  <text x="${PLOT.left + 8}" y="${PLOT.bottom - 9}" text-anchor="start" style="fill:var(--neg-text)">
    ${L('متأخر ومتجاوز', 'Late, over cost')}
  </text>
`;

export function scatterCS(all: readonly ProjectMetrics[]): Html {
  const points = all.filter(isPoint);
  if (!points.length)
    return emptyList(L('تحتاج المشاريع ميزانية ونسبة إنجاز لتظهر هنا', 'Projects need a budget and progress to appear here'));
  const largest = Math.max(...points.map(({ BAC }) => BAC || 1));
  const [across, upwards] = [`SPI · ${L('الجدول', 'schedule')}`, `CPI · ${L('التكلفة', 'cost')}`];
  const middle = (PLOT.top + PLOT.bottom) / 2;
  // Larger budgets are drawn first, so that small bubbles end up above them and can still be
  // pointed at. The code text ignores the pointer to let the circle below show its tip.
  return html`
    <svg class="chart" viewBox="0 0 ${WIDTH} ${HEIGHT}" role="img" aria-label="${upwards} × ${across}" direction="ltr">
      ${quadrants()}
      ${grid()}
      <text x="${(PLOT.left + PLOT.right) / 2}" y="${HEIGHT - 8}" text-anchor="middle">${across}</text>
      <text x="24" y="${middle}" text-anchor="middle" transform="rotate(-90 24 ${middle})">${upwards}</text>
      ${points.toSorted((a, b) => b.BAC - a.BAC).map((point) => bubble(point, largest))}
    </svg>
  `;
}
