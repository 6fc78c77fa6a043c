import { withoutMarks } from '../../kernel/texts.ts';
import type { Box } from './boxes.ts';
import type { FontFile } from './font-files.ts';

/** Finds where the browser has placed the parts of a text. */

/** The part of a text that stands on one line and runs in one direction. */
export interface TextRun extends Box {
  text: string;
  isRtl: boolean;
}

/** The part of a run that one font draws. */
export interface FontRun {
  text: string;
  /** Undefined for characters that no font of printed pages has. */
  font: FontFile | undefined;
}

const RTL = '\\u0590-\\u060b\\u060d-\\u065f\\u066a-\\u06ef\\u06fa-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc';
const HAS_RTL = new RegExp(`[${RTL}]`);
const HAS_LTR = new RegExp(`(?![${RTL}])[\\p{L}\\p{N}]`, 'u');
/** A character with its marks. Browsers measure no parts of it. */
const CHARACTER = '.(?:[\\p{M}\\p{EMod}\\u200c]|\\u200d.)*';
const CHARACTERS = new RegExp(CHARACTER, 'gsu');
/** Words and numbers of one direction; anything else by characters. */
const UNITS = new RegExp(`[${RTL}\\u200c]+|(?:(?![${RTL}])[\\p{L}\\p{N}\\p{M}])+|\\s+|${CHARACTER}`, 'gsu');
const UNEVEN_SPACES = /^\s|\s$|\s\s|[^\S ]/;
const INVISIBLE = /^[\p{Cf} ]+$/u;

const range = document.createRange();

export function runsOf(node: Text, isRtl: boolean): TextRun[] {
  const { data } = node;
  range.selectNodeContents(node);
  const boxes = [...range.getClientRects()].filter(({ width }) => width > 0);
  const hasRtl = HAS_RTL.test(data);
  const [box] = boxes;
  if (boxes.length === 1 && hasRtl !== HAS_LTR.test(data) && !UNEVEN_SPACES.test(data)) {
    const { left, right, top, bottom } = box as DOMRect;
    return [{ text: data, isRtl: hasRtl, left, right, top, bottom }];
  }
  /** The middles of the units of each run show in which direction it runs. */
  const runs = new Map<DOMRect, { text: string; middles: number[] }>();
  const add = (text: string, start: number): void => {
    range.setStart(node, start);
    range.setEnd(node, start + text.length);
    const rects = [...range.getClientRects()].filter(({ width }) => width > 0);
    const characters = text.match(CHARACTERS) ?? [];
    if (rects.length > 1 && characters.length > 1 && text.trim()) {
      let at = start;
      for (const character of characters) {
        add(character, at);
        at += character.length;
      }
      return;
    }
    const [rect] = rects;
    if (!rect) return;
    const [x, y] = [(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2];
    const place = boxes.find(({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom);
    if (!place) return;
    const run = runs.get(place) ?? { text: '', middles: [] };
    run.text += text.trim() ? text : ' ';
    run.middles.push(x);
    runs.set(place, run);
  };
  for (const unit of data.matchAll(UNITS)) add(unit[0], unit.index);
  return [...runs].map(([{ left, right, top, bottom }, { text, middles }]) => {
    const [first = 0] = middles;
    const last = middles.at(-1) ?? first;
    const runsBack = HAS_RTL.test(text) || (!HAS_LTR.test(text) && (first === last ? isRtl : first > last));
    return { text, isRtl: runsBack, left, right, top, bottom };
  });
}

/** Splits a text by the fonts that draw it. Spaces stay with the characters before them. */
export function fontRunsOf(text: string, fonts: readonly FontFile[]): FontRun[] {
  const runs: FontRun[] = [];
  let isOpen = false; // only spaces so far
  for (const [character] of withoutMarks(text).matchAll(CHARACTERS)) {
    const run = runs.at(-1);
    const isInvisible = INVISIBLE.test(character);
    const codePoint = character.codePointAt(0) as number;
    const font = fonts.find((file) => file.has(codePoint));
    if (run && (isInvisible || isOpen || run.font === font)) {
      run.text += character;
      if (isOpen && !isInvisible) run.font = font;
    } else runs.push({ text: character, font });
    isOpen = isInvisible && (isOpen || !run);
  }
  return runs;
}
