import { type Html, html } from '../kernel/html.ts';

/** The colours of a bar and its percentage, from the achievement on which they apply. */
const COLOURS = [
  [1, 'pos', 'pos-text'],
  [0.75, 'c3', 'act'],
  [0.5, 'exp', 'warn-text'],
  [Number.NEGATIVE_INFINITY, 'neg', 'neg-text'],
] as const;

const percent = (fraction: number): string => `${Math.min(100, Math.max(0, fraction * 100)).toFixed(1)}%`;

/** Progress towards a target as a bar and a percentage. A hatched part shows what is above the target. */
export function pbar(p: number | undefined): Html {
  if (p === undefined) return html`<span class="muted">—</span>`;
  const [, bar, text] = COLOURS.find(([from]) => p >= from) ?? COLOURS[3];
  return html`
    <span class="progress" style="--k:var(--${bar});color:var(--${text})">
      <span class="meter">
        <i style="inline-size:${percent(p)}"></i>
        ${p > 1 && html`<s style="inline-size:${percent(p - 1)}"></s>`}
      </span>
      <span class="num">${Math.round(p * 100)}%</span>
    </span>
  `;
}
