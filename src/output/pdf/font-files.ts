import { unzlibSync } from 'fflate';
import { Blob as Bytes, Font, Face as FontFace } from 'harfbuzzjs';

/** The font files of printed pages, to shape text and to embed them in PDF files. */

export type Tables = ReadonlyMap<string, Uint8Array>;

export interface FontFile {
  name: string;
  tables: Tables;
  font: Font;
  /** Whether the browser takes a character from this file. */
  has(codePoint: number): boolean;
}

/** The tables of a WOFF file. */
function tablesOf(woff: Uint8Array): Tables {
  const view = new DataView(woff.buffer);
  const tables = new Map<string, Uint8Array>();
  for (let i = 0; i < view.getUint16(12); i++) {
    const entry = 44 + 20 * i;
    const start = view.getUint32(entry + 4);
    const data = woff.subarray(start, start + view.getUint32(entry + 8));
    const isPacked = data.length < view.getUint32(entry + 12);
    tables.set(String.fromCharCode(...woff.subarray(entry, entry + 4)), isPacked ? unzlibSync(data) : data);
  }
  return tables;
}

export function checksum(data: Uint8Array): number {
  let sum = 0;
  for (let i = 0; i < data.length; i++) sum = (sum + ((data[i] as number) << (8 * (3 - (i % 4))))) >>> 0;
  return sum;
}

/** A TrueType file. */
export function trueType(tables: Tables): Uint8Array<ArrayBuffer> {
  const names = [...tables.keys()].sort();
  const ends = 4 * [...tables.values()].reduce((sum, { length }) => sum + Math.ceil(length / 4), 0);
  const file = new Uint8Array(12 + 16 * names.length + ends);
  const view = new DataView(file.buffer);
  const power = 31 - Math.clz32(names.length);
  view.setUint32(0, 0x10000);
  for (const [i, value] of [names.length, 16 << power, power, 16 * (names.length - (1 << power))].entries())
    view.setUint16(4 + 2 * i, value);
  let at = 12 + 16 * names.length;
  names.forEach((name, i) => {
    const data = tables.get(name) as Uint8Array;
    const entry = 12 + 16 * i;
    file.set(
      [...name].map((letter) => letter.charCodeAt(0)),
      entry,
    );
    for (const [field, value] of [checksum(data), at, data.length].entries()) view.setUint32(entry + 4 + 4 * field, value);
    file.set(data, at);
    at += 4 * Math.ceil(data.length / 4);
  });
  return file;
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
