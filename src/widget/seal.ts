import { drawing, element } from './elements.ts';

/** The assistant's seal: wax with a scalloped edge, a dark centre, a dashed ring and the initial. */

const ARCS = 20;

function point(radius: number, turn: number): string {
  const angle = turn * 2 * Math.PI;
  return `${(32 + radius * Math.cos(angle)).toFixed(2)} ${(32 + radius * Math.sin(angle)).toFixed(2)}`;
}

const arcs = Array.from({ length: ARCS }, (_, n) => `Q${point(33.6, (n + 0.5) / ARCS)} ${point(29, (n + 1) / ARCS)}`);
const EDGE = `M${point(29, 0)}${arcs.join('')}z`;

let drawn = 0;

export function seal(isFresh = false): HTMLElement {
  // Each drawing has its own gradient: a hidden one would take its colours away from the others.
  const wax = `tqc-wax-${++drawn}`;
  const stop = (offset: number, colour: string) => drawing('stop', { offset, 'stop-color': colour });
  return element(
    'span',
    { class: isFresh ? 'tqc-seal tqc-stamp' : 'tqc-seal' },
    drawing(
      'svg',
      { viewBox: '0 0 64 64', 'aria-hidden': 'true' },
      drawing(
        'radialGradient',
        { id: wax, cx: 0.36, cy: 0.3, r: 0.85 },
        stop(0, '#ecd08a'),
        stop(0.55, '#d9b45b'),
        stop(1, '#b38a33'),
      ),
      drawing('path', { d: EDGE, fill: `url(#${wax})` }),
      drawing('circle', { cx: 32, cy: 32, r: 21.5, fill: 'var(--seal-navy)' }),
      drawing('circle', { class: 'tqc-ring', cx: 32, cy: 32, r: 18 }),
      drawing('text', { class: 'tqc-ar', x: 32, y: 36 }, 'ز'),
      drawing('text', { class: 'tqc-en', x: 32, y: 40 }, 'Z'),
    ),
  );
}
