import { type Box, pixels } from './boxes.ts';
import type { EmbeddedFont, Glyph } from './embedded-font.ts';
import type { FindFonts, FontFile } from './font-files.ts';
import { short } from './pdf-file.ts';
import { placed, SHARPNESS } from './pictures.ts';
import type { Resources } from './resources.ts';
import { fontRunsOf, type TextRun } from './text-runs.ts';

/** Draws text with the fonts of printed pages. */

export interface TextLook {
  fonts: readonly FontFile[];
  isRtl: boolean;
  size: number;
  ascent: number;
  colour: string;
  features: string;
  spacing: number;
  isUpper: boolean;
  isJustified: boolean;
  isUnderlined: boolean;
  css: string;
}

/** In thousandths of the font size. */
const WIDE = 60;

/** How much wider a line of text is than its font makes it. Some browsers place letters on whole pixels. */
const stretchOf = (width: number, own: number): number => {
  const stretch = own ? width / own : 1;
  return Math.abs(stretch - 1) < 0.001 ? 1 : stretch;
};

/** The start of a line of text. */
const matrixOf = (x: number, y: number, stretch: number): string =>
  `${Math.round(stretch * 10_000) / 10_000} 0 0 -1 ${short(x)} ${short(y)} Tm`;

interface LinePlace {
  left: number;
  base: number;
  stretch: number;
  /** What justified text adds to each space. */
  wider: number;
}

interface TextPart {
  text: string;
  font: EmbeddedFont | undefined;
  glyphs: readonly Glyph[];
  width: number;
}

/** The width of a text in whatever font the browser finds for it. */
function widthOf(text: string, css: string): number {
  const pen = document.createElement('canvas').getContext('2d') as CanvasRenderingContext2D;
  pen.font = css;
  return pen.measureText(text).width;
}

/** Distance from the top of a text's box to its base line. */
function ascentOf(css: string, sheet: HTMLElement): number {
  const line = document.createElement('span');
  line.style.cssText = `position:absolute;font:${css};line-height:normal;white-space:nowrap`;
  const base = document.createElement('i');
  base.style.cssText = 'display:inline-block;width:0;height:0';
  line.append('x', base);
  sheet.after(line);
  const range = document.createRange();
  range.selectNode(line.firstChild as Text);
  const ascent = base.getBoundingClientRect().bottom - range.getBoundingClientRect().top;
  line.remove();
  return ascent;
}

/** Glyphs from left to right. */
function glyphLine(glyphs: readonly Glyph[], look: TextLook, { left, base, stretch, wider }: LinePlace): string {
  const unit = 1000 / look.size;
  const start = (offset: number): string => `${matrixOf(left + (offset / unit) * stretch, base, stretch)}[<`;
  let line = start(0);
  let at = 0; // where the next glyph belongs
  let pen = 0; // where the viewer would place it
  for (const { code, width, advance, isSpace } of glyphs) {
    const shift = Math.round(at - pen);
    // Viewers take a wide gap within a line of glyphs for a space, when text is copied.
    if (shift > WIDE) line += `>]TJ ${start(at)}`;
    else if (shift) line += `>${-shift}<`;
    line += code;
    pen = shift > WIDE ? at + width : pen + shift + width;
    at += advance + (look.spacing + (isSpace ? wider : 0)) * unit;
  }
  return `${line}>]TJ`.replaceAll('<>', '');
}

export interface TextDrawing {
  /** How the text of an element looks. */
  lookOf(style: CSSStyleDeclaration, sheet: HTMLElement): TextLook;
  draw(run: TextRun, look: TextLook): string;
}

export function textDrawing({ pictures, fontOf, painted }: Resources, findFonts: FindFonts): TextDrawing {
  const ascents = new Map<string, number>();

  function lookOf(style: CSSStyleDeclaration, sheet: HTMLElement): TextLook {
    const { fontFamily, fontWeight, color, fontFeatureSettings, fontVariantNumeric } = style;
    const size = pixels(style.fontSize);
    const spacing = pixels(style.letterSpacing);
    const css = `${fontWeight} ${size}px ${fontFamily}`;
    const ascent = ascents.get(css) ?? ascentOf(css, sheet);
    ascents.set(css, ascent);
    const features = [
      fontFeatureSettings !== 'normal' && fontFeatureSettings.replace(/"(\w+)" (\w+)/g, '$1=$2'),
      fontVariantNumeric.includes('tabular-nums') && 'tnum',
      spacing && 'liga=0,clig=0',
    ];
    return {
      fonts: findFonts(fontFamily, fontWeight),
      isRtl: style.direction === 'rtl',
      size,
      ascent,
      colour: color,
      features: features.filter(Boolean).join(','),
      spacing,
      isUpper: style.textTransform === 'uppercase',
      isJustified: style.textAlign === 'justify',
      isUnderlined: style.textDecorationLine === 'underline',
      css,
    };
  }

  /** Characters that no font of printed pages has: a picture, under invisible text that can be found and copied. */
  function drawUnknown(text: string, isRtl: boolean, box: Box, look: TextLook): string {
    const { css, colour, ascent, size, fonts } = look;
    const { left, right, top, bottom } = box;
    const width = right - left;
    if (!width) return '';
    const name = pictures.add(`${css} ${colour} ${text}`, width * SHARPNESS, (bottom - top) * SHARPNESS, (pen) => {
      pen.scale(SHARPNESS, SHARPNESS);
      pen.font = css;
      pen.fillStyle = colour;
      pen.direction = isRtl ? 'rtl' : 'ltr';
      pen.textAlign = 'left';
      pen.fillText(text, 0, ascent, width);
    });
    const [file] = fonts;
    if (!file) return placed(name, box);
    const font = fontOf(file);
    const letters = font.standIn(isRtl ? [...text].reverse().join('') : text);
    const matrix = matrixOf(left, top + ascent, width / ((letters.width * size) / 1000));
    return `${placed(name, box)} BT /${font.id} ${short(size)} Tf 3 Tr ${matrix}<${letters.codes}>Tj 0 Tr ET`;
  }

  /** The parts of a run from left to right, as wide as their fonts make them. */
  function partsOf({ text, isRtl }: TextRun, look: TextLook): TextPart[] {
    const parts = fontRunsOf(look.isUpper ? text.toUpperCase() : text, look.fonts).map(({ text, font: file }) => {
      const font = file && fontOf(file);
      const glyphs = font?.shape(text, isRtl, look.features) ?? [];
      const advance = glyphs.reduce((sum, glyph) => sum + glyph.advance, 0);
      const width = font ? (advance * look.size) / 1000 + look.spacing * glyphs.length : widthOf(text, look.css);
      return { text, font, glyphs, width };
    });
    return isRtl ? parts.reverse() : parts;
  }

  const underline = (left: number, right: number, base: number, { size, colour }: TextLook): string => {
    const [y, thickness] = [base + size / 6, size / 16].map(short);
    return painted(colour, (rgb) => `${rgb} RG ${thickness} w ${short(left)} ${y} m ${short(right)} ${y} l S`);
  };

  function draw(run: TextRun, look: TextLook): string {
    const { left, right, top, bottom, isRtl } = run;
    const parts = partsOf(run, look);
    const own = parts.reduce((sum, { width }) => sum + width, 0);
    const spacesOf = (glyphs: readonly Glyph[]): number =>
      look.isJustified ? glyphs.filter(({ isSpace }) => isSpace).length : 0;
    const spaces = parts.reduce((sum, { glyphs }) => sum + spacesOf(glyphs), 0);
    const wider = spaces ? (right - left - own) / spaces : 0;
    const stretch = spaces ? 1 : stretchOf(right - left, own);
    const base = top + look.ascent;
    let at = left;
    const letters = parts.map(({ text, font, glyphs, width }) => {
      const place = { left: at, base, stretch, wider };
      at += width * stretch + spacesOf(glyphs) * wider;
      if (!font) return drawUnknown(text, isRtl, { left: place.left, right: at, top, bottom }, look);
      return painted(
        look.colour,
        (rgb) => `${rgb} rg BT /${font.id} ${short(look.size)} Tf ${glyphLine(glyphs, look, place)} ET`,
      );
    });
    if (look.isUnderlined) letters.push(underline(left, right, base, look));
    return letters.join(' ');
  }

  return { lookOf, draw };
}
