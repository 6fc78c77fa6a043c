import { Blob as Bytes, Font, Face as FontFace } from 'harfbuzzjs';
import { type Tables, tablesOf, trueType } from './true-type.ts';

/** The font files of printed pages, to shape text and to embed them in PDF files. */

export interface FontFile {
  name: string;
  tables: Tables;
  font: Font;
  /** Whether the browser takes a character from this file. */
  has(codePoint: number): boolean;
}

/** Reads `U+0-FF, U+1??, U+2DA`. Without ranges, a face is for all characters. */
function rangesOf(text: string): (codePoint: number) => boolean {
  const ranges = text.split(',').map((range) => {
    const [from = '', to = from] = range.trim().slice(2).split('-');
    return [Number.parseInt(from.replaceAll('?', '0'), 16), Number.parseInt(to.replaceAll('?', 'F'), 16)] as const;
  });
  return (codePoint) => !text || ranges.some(([from, to]) => codePoint >= from && codePoint <= to);
}

interface Face {
  family: string;
  isBold: boolean;
  file: FontFile;
}

/** Loads the font of an `@font-face` rule. */
async function faceOf(rule: string): Promise<Face> {
  const find = (pattern: RegExp): string => pattern.exec(rule)?.[1]?.trim() ?? '';
  const family = find(/font-family:\s*["']?([^;"'}]+)/);
  const weight = Number(find(/font-weight:\s*(\d+)/));
  const isInRange = rangesOf(find(/unicode-range:\s*([^;}]+)/));
  const url = find(/url\(["']?([^)"']+\.woff)["']?\)/);
  const answer = await fetch(url);
  if (!answer.ok) throw new Error(`${url}: ${answer.status}`);
  const tables = tablesOf(new Uint8Array(await answer.arrayBuffer()));
  const font = new Font(new FontFace(new Bytes(trueType(tables).buffer)));
  const has = (codePoint: number): boolean => isInRange(codePoint) && font.nominalGlyph(codePoint) !== undefined;
  return { family, isBold: weight > 500, file: { name: `${family.replaceAll(' ', '')}-${weight}`, tables, font, has } };
}

/** Finds the fonts that a style may use, in the order in which the browser tries them. */
export type FindFonts = (family: string, weight: string) => readonly FontFile[];

/** Loads all fonts of a style sheet. */
export async function loadFonts(styles: string): Promise<FindFonts> {
  const faces = await Promise.all((styles.match(/@font-face\s*{[^}]*}/g) ?? []).map(faceOf));
  const found = new Map<string, FontFile[]>();
  return (family, weight) => {
    const key = `${weight} ${family}`;
    let fonts = found.get(key);
    if (!fonts) {
      const names = family.split(',').map((name) => name.trim().replaceAll('"', ''));
      const isBold = Number(weight) > 500;
      fonts = names
        .flatMap((name) => faces.filter((face) => face.family === name && face.isBold === isBold))
        .map(({ file }) => file);
      found.set(key, fonts);
    }
    return fonts;
  };
}
