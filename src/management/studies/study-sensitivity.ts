/*
 * Shows how the value of a study reacts when its assumptions change: a table of scenarios, a heat
 * grid of prices against costs, and a bar chart of the strongest drivers. Each view recalculates
 * the whole study with shocks applied and compares the outcomes; the study itself is left as it
 * is. The sensitivity page combines all views, while the scenario table is also used alone.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { compact, fmt } from '../../ledger/money.ts';
import { M } from '../../shell/cells.ts';
import { chCard } from '../../shell/charts.ts';
import { tbl } from '../../shell/tables/tables.ts';
import type { FeasibilityStudy } from './studies.rules.ts';
import { fsCalc, type StudyShock } from './study-figures.ts';
import { type DriverSwing, driverSwings, npvGrid, priceReserve, STEPS } from './study-sensitivity.rules.ts';
import { fsP, fsY, ratio } from './study-verdict.ts';

/** Scenarios, and how the net present value responds to each assumption. */

interface Scenario {
  name: string;
  text: string;
  /**
   * Factors in which 1 means unchanged: `qty: 0.85` is the −15% of the pessimistic text. A key
   * left out keeps the assumption as entered. The text is written by hand, so change both
   * together.
   */
  shock: StudyShock;
}

/**
 * A function, not a constant, so that `L` picks the language each time the panel is drawn.
 */
const scenarios = (): Scenario[] => [
  {
    name: L('متشائم', 'Pessimistic'),
    text: L('السعر −10% · الكمية −15% · التكاليف والاستثمار +10%', 'Price −10% · volume −15% · costs and capex +10%'),
    shock: { price: 0.9, qty: 0.85, var: 1.1, fixed: 1.1, capex: 1.1 },
  },
  { name: L('أساسي', 'Base'), text: L('الافتراضات كما أدخلتها', 'Your assumptions as entered'), shock: {} },
  {
    name: L('متفائل', 'Optimistic'),
    text: L('السعر +5% · الكمية +10% · التكاليف −5%', 'Price +5% · volume +10% · costs −5%'),
    shock: { price: 1.05, qty: 1.1, var: 0.95, fixed: 0.95 },
  },
];

/** A net present value, red when negative and green otherwise. */
export const npvFigure = (npv: number): Html => (npv < 0 ? M(npv, 0) : html`<span class="good">${M(npv, 0)}</span>`);

/**
 * Each row is a scenario merged with its calculated figures, so the columns read both from one
 * object. The figures are spread last and would win if a name ever occurred in both.
 */
export const scenarioPanel = (study: Readonly<FeasibilityStudy>): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('السيناريوهات', 'Scenarios')}</h2>
    </header>
    ${tbl(
      [
        {
          h: L('السيناريو', 'Scenario'),
          f: ({ name, text }) => html`
            <b>${name}</b>
            <span class="s">${text}</span>
          `,
        },
        { h: 'NPV', n: true, f: ({ npv }) => npvFigure(npv) },
        { h: 'IRR', n: true, f: ({ irr }) => html`<span class="num">${fsP(irr)}</span>` },
        { h: L('الاسترداد', 'Payback'), n: true, f: ({ payback }) => fsY(payback) },
        { h: L('أدنى تغطية دين', 'Min DSCR'), n: true, f: ({ dscr }) => html`<span class="num">${ratio(dscr, 'x')}</span>` },
      ],
      scenarios().map((scenario) => ({ ...scenario, ...fsCalc(study, scenario.shock) })),
    )}
  </section>
`;

/**
 * Only the plus sign is added, as a negative number brings its own: 0.1 gives "+10%", −0.2 gives
 * "-20%" and 0 gives "0%".
 */
const stepText = (step: number): string => `${step > 0 ? '+' : ''}${Math.round(step * 100)}%`;

/**
 * Row and column positions are indexes into `STEPS`, the array from which `npvGrid` builds its
 * values. In the row −10% and the column +20%, prices are multiplied by 0.9 and both variable and
 * fixed costs by 1.2. The framed cell is the one where both steps are 0. A value of exactly 0
 * counts as a gain.
 */
const grid = (study: Readonly<FeasibilityStudy>): Html => html`
  <div class="tw">
    <table class="t heat">
      <thead>
        <tr>
          <th>${L('الإيرادات ↓ / التكاليف →', 'Revenue ↓ / costs →')}</th>
          ${STEPS.map((step) => html`<th class="n"><span class="num">${stepText(step)}</span></th>`)}
        </tr>
      </thead>
      <tbody>
        ${npvGrid(study).map(
          (row, i) => html`
            <tr>
              <td><b class="num">${stepText(STEPS[i] as number)}</b></td>
              ${row.map((npv, j) => {
                const base = STEPS[i] === 0 && STEPS[j] === 0;
                return html`<td class="n ${npv < 0 ? 'loss' : 'gain'}${base && ' base'}"><span class="num">${compact(npv)}</span></td>`;
              })}
            </tr>
          `,
        )}
      </tbody>
    </table>
  </div>
`;

/**
 * Chart units. Bars start at 415 and reach at most 215 to either side, so they span 200 to 630
 * within the width of 640, and the labels end at 190, clear of the longest bar. Change these
 * numbers together.
 */
const [WIDTH, ROW, LABELS, MIDDLE, HALF] = [640, 34, 190, 415, 215];

function tornado(drivers: readonly DriverSwing[], base: number): Html {
  // The largest distance from the base sets the scale for all bars. The minimum of 1 avoids
  // dividing by zero when no driver changes the value.
  const most = Math.max(1, ...drivers.flatMap(({ values }) => values.map((npv) => Math.abs(npv - base))));
  const height = drivers.length * ROW;
  const bar = (npv: number, name: string, i: number): Html => {
    // If the largest distance is 500,000, one of 250,000 gives a bar of 107.5. Below the base it
    // starts at 415 − 107.5 = 307.5, above it at 415. Side and colour follow the resulting value,
    // not whether the run was the low or the high one.
    const length = Math.max(1, (Math.abs(npv - base) / most) * HALF);
    const isAbove = npv >= base;
    return html`
      <rect
        x="${(isAbove ? MIDDLE : MIDDLE - length).toFixed(1)}"
        y="${i * ROW + 7}"
        width="${length.toFixed(1)}"
        height="20"
        fill="var(--${isAbove ? 'pos' : 'neg'})"
      ><title>${name}: ${fmt(npv, 0)}</title></rect>
    `;
  };
  // The direction is fixed because `text-anchor="end"` depends on it: under a right-to-left page
  // the labels would extend from x = 190 into the bars.
  return html`
    <svg
      class="chart"
      viewBox="0 0 ${WIDTH} ${height}"
      role="img"
      aria-label="${L('أكثر العوامل تأثيراً', 'Most sensitive drivers')}"
      direction="ltr"
    >
      ${drivers.map(
        ({ name, values }, i) => html`
          <text x="${LABELS}" y="${i * ROW + 21}" text-anchor="end">${L(...name)}</text>
          ${values.map((npv) => bar(npv, L(...name), i))}
        `,
      )}
      <path d="M${MIDDLE} 0V${height}" stroke="var(--line-2)"/>
    </svg>
  `;
}

/**
 * One drawing can run `fsCalc` 103 times: 3 scenarios, 25 grid cells, 12 driver runs, 1 base case
 * and up to 62 for the price reserve. Keep that calculation cheap.
 */
export function fsSens(study: Readonly<FeasibilityStudy>): Html {
  // A fraction of the current price: if the value reaches zero at 0.88 of it, the reserve is 0.12.
  // When it is undefined, the hint is left out.
  const reserve = priceReserve(study);
  return html`
    ${scenarioPanel(study)}
    <div class="charts">
      ${chCard(
        L('صافي القيمة الحالية عند تغير الإيرادات والتكاليف', 'NPV as revenue and costs change'),
        L('الخلية المؤطرة = الحالة الأساسية', 'Framed cell = base case'),
        grid(study),
      )}
      ${chCard(
        L('أكثر العوامل تأثيراً (±10%)', 'Most sensitive drivers (±10%)'),
        L('أخضر = يرفع القيمة · أحمر = يخفضها', 'Green raises NPV · red lowers it'),
        tornado(driverSwings(study), fsCalc(study).npv),
      )}
    </div>
    ${
      reserve !== undefined &&
      html`
        <p class="hint">
          ${L(
            'نقطة التحول: يبقى المشروع مجدياً ما لم ينخفض سعر البيع بأكثر من ',
            'Switching point: the project stays viable unless the selling price falls by more than ',
          )}
          <b class="num">${fsP(reserve)}</b>
          ${L(' عن الافتراض الحالي.', ' from the current assumption.')}
        </p>
      `
    }
  `;
}
