/*
 * Turns the computed style of a laid out element into PDF instructions for its shadows, background
 * and borders. `drawBox` moves each client rectangle of the element to the page and appends the
 * resulting text to the layers it is given. Shadows come first, then the fill, then the border,
 * because later instructions cover earlier ones. Coordinates are pixels with y growing downwards,
 * so the matrix of the page has to flip them.
 */
import { short } from './pdf-file.ts';

/** Draws backgrounds, borders and shadows. */

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Turns a place on the screen into one on the page. */
export type ToPage = (rect: Box) => Box;

/** Adds a colour to drawing instructions; a translucent one applies to them alone. */
export type Painted = (colour: string, drawing: (rgb: string) => string) => string;

/** Drawing instructions in the order in which CSS paints: boxes, joined table borders, content, what lies above. */
export interface Layer {
  boxes: string[];
  /**
   * Kept apart from `boxes`, so that the background of a neighbouring cell, drawn later, can't
   * cover half of a shared line.
   */
  borders: string[];
  content: string[];
  above: string[];
}

const SIDES = ['Top', 'Right', 'Bottom', 'Left'] as const;
type Side = (typeof SIDES)[number];

export const pixels = (value: string): number => Number.parseFloat(value) || 0;

const rectangle = ({ left, top, right, bottom }: Box): string =>
  `${short(left)} ${short(top)} ${short(right - left)} ${short(bottom - top)} re`;

/** Control points of a quarter circle. */
const CURVE = 0.5523;

/**
 * The radius is cut to half the shorter side, so that the corners can't overlap. At zero or below,
 * the result is a plain rectangle.
 */
function rounded({ left, top, right, bottom }: Box, radius: number): string {
  const r = Math.min(radius, (right - left) / 2, (bottom - top) / 2);
  if (r <= 0) return rectangle({ left, top, right, bottom });
  // Distance of the control points from the corner: a radius of 10 gives 4.477, which is 5.523
  // from the start of the curve.
  const k = r * (1 - CURVE);
  const points = (...values: number[]): string => values.map(short).join(' ');
  return [
    `${points(left + r, top)} m ${points(right - r, top)} l`,
    `${points(right - k, top, right, top + k, right, top + r)} c ${points(right, bottom - r)} l`,
    `${points(right, bottom - k, right - k, bottom, right - r, bottom)} c ${points(left + r, bottom)} l`,
    `${points(left + k, bottom, left, bottom - k, left, bottom - r)} c ${points(left, top + r)} l`,
    `${points(left, top + k, left + k, top, left + r, top)} c h`,
  ].join(' ');
}

/** The line at some distance within one side of a box. */
function edge({ left, top, right, bottom }: Box, side: Side, distance: number): Box {
  if (side === 'Top') return { left, right, top: top + distance, bottom: top + distance };
  if (side === 'Bottom') return { left, right, top: bottom - distance, bottom: bottom - distance };
  if (side === 'Left') return { top, bottom, left: left + distance, right: left + distance };
  return { top, bottom, left: right - distance, right: right - distance };
}

interface Border {
  width: number;
  line: string;
  colour: string;
}

/** The borders in the order of `SIDES`. Styles leave out what is the same on the opposite side. */
function bordersOf({ borderWidth, borderStyle, borderColor }: CSSStyleDeclaration): Border[] {
  const widths = borderWidth.split(' ');
  const lines = borderStyle.split(' ');
  const colours = borderColor.match(/\w+\([^)]*\)/g) ?? [];
  // With "1px 2px" the bottom has no third value and takes the first, and the left takes the
  // second. A single value serves all sides.
  const pick = (values: readonly string[], side: number): string => values[side] ?? values[side - 2] ?? values[0] ?? '';
  return SIDES.map((_, side) => ({
    width: pixels(pick(widths, side)),
    line: pick(lines, side),
    colour: pick(colours, side),
  }));
}

/** Length of the dashes of a border, in its widths. */
const DASHES: Record<string, number> = { dashed: 3, dotted: 1 };

function stroked({ colour, width, line }: Border, path: string, painted: Painted): string {
  // One number in the array makes the gaps as long as the dashes: a dashed border of 2 pixels gets
  // `[6] 0 d`.
  const dash = DASHES[line] ? `[${short(DASHES[line] * width)}] 0 d ` : '';
  return painted(colour, (rgb) => `q ${rgb} RG ${short(width)} w ${dash}${path} S Q`);
}

function border(box: Box, side: Side, { width, line, colour }: Border, isJoined: boolean, painted: Painted): string {
  if (!width || line === 'none' || line === 'hidden') return '';
  // A joined border is centred on the edge of the cell: with a width of 2 its line lies at -1 + 1
  // = 0. Any other lies inside the box, here at 1.
  const start = isJoined ? -width / 2 : 0;
  /** Lines, because viewers widen thin areas to whole pixels. */
  const stroke = (at: number, thickness: number): string => {
    const { left, top, right, bottom } = edge(box, side, start + at * width);
    const path = `${short(left)} ${short(top)} m ${short(right)} ${short(bottom)} l`;
    return stroked({ line, colour, width: thickness * width }, path, painted);
  };
  // A double border of 3 pixels becomes two lines of 1 pixel, centred at 0.5 and 2.5.
  return line === 'double' ? `${stroke(1 / 6, 1 / 3)} ${stroke(5 / 6, 1 / 3)}` : stroke(1 / 2, 1);
}

export function drawBox(
  element: Element,
  style: CSSStyleDeclaration,
  { boxes, borders }: Layer,
  toPage: ToPage,
  painted: Painted,
): void {
  const filled = (colour: string, path: string): string => painted(colour, (rgb) => `${rgb} rg ${path} f`);
  const { backgroundColor, boxShadow, borderWidth } = style;
  const hasFill = !backgroundColor.endsWith(', 0)');
  const hasBorder = borderWidth !== '0px';
  if (!hasFill && !hasBorder && boxShadow === 'none') return;
  const radius = pixels(style.borderTopLeftRadius);
  for (const rect of element.getClientRects()) {
    const box = toPage(rect);
    // Computed shadows start with the colour and the two shifts. Blur and spread aren't read, so
    // the shadow is a sharp copy of the box.
    for (const [, colour = '', x = '', y = ''] of boxShadow.matchAll(/(rgba?\([^)]*\)) (\S+) (\S+)/g)) {
      const [right, down] = [pixels(x), pixels(y)];
      const moved = { left: box.left + right, right: box.right + right, top: box.top + down, bottom: box.bottom + down };
      boxes.push(filled(colour, rounded(moved, radius)));
    }
    if (hasFill) boxes.push(filled(backgroundColor, rounded(box, radius)));
    if (!hasBorder) continue;
    const sides = bordersOf(style);
    if (radius) {
      // The border of a rounded box is one closed path, so the top side sets its width, style and
      // colour.
      const [around] = sides as [Border];
      const half = around.width / 2;
      // A stroke spreads to both sides of its path: with a radius of 8 and a border of 2, the path
      // lies 1 inside with a radius of 7, and the outer edge keeps the 8.
      const middle = { left: box.left + half, top: box.top + half, right: box.right - half, bottom: box.bottom - half };
      boxes.push(stroked(around, rounded(middle, radius - half), painted));
      continue;
    }
    const isJoined = style.borderCollapse === 'collapse' && element instanceof HTMLTableCellElement;
    for (const [i, side] of SIDES.entries())
      (isJoined ? borders : boxes).push(border(box, side, sides[i] as Border, isJoined, painted));
  }
}
