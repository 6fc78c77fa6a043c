/*
 * Unpacks WOFF files into tables and joins tables into TrueType files. For shaping, the tables go
 * straight from `tablesOf` to `trueType`; for embedding, `subset` first cuts them down to the
 * glyphs in use. A glyph's position in `used` becomes its number in the new font, so the codes on
 * the pages serve as glyph numbers. Parts of compound glyphs get the numbers after those.
 */
import { unzlibSync } from 'fflate';

/** Reads font files in the WOFF format, and writes TrueType fonts. */

export type Tables = ReadonlyMap<string, Uint8Array>;

/** The tables of a WOFF file. */
export function tablesOf(woff: Uint8Array): Tables {
  const view = new DataView(woff.buffer);
  const tables = new Map<string, Uint8Array>();
  for (let i = 0; i < view.getUint16(12); i++) {
    const entry = 44 + 20 * i;
    const start = view.getUint32(entry + 4);
    const data = woff.subarray(start, start + view.getUint32(entry + 8));
    // WOFF leaves a table unpacked when packing would not shorten it, so equal lengths mean plain
    // data.
    const isPacked = data.length < view.getUint32(entry + 12);
    tables.set(String.fromCharCode(...woff.subarray(entry, entry + 4)), isPacked ? unzlibSync(data) : data);
  }
  return tables;
}

export function checksum(data: Uint8Array): number {
  let sum = 0;
  // Adds big-endian words, as if zeros filled the last one: bytes 1, 2 count as 0x01020000. `>>>
  // 0` wraps the sum to 32 bits and keeps it positive.
  for (let i = 0; i < data.length; i++) sum = (sum + ((data[i] as number) << (8 * (3 - (i % 4))))) >>> 0;
  return sum;
}

/** A TrueType file. */
export function trueType(tables: Tables): Uint8Array<ArrayBuffer> {
  // The table directory must be in the order of the names.
  const names = [...tables.keys()].sort();
  const ends = 4 * [...tables.values()].reduce((sum, { length }) => sum + Math.ceil(length / 4), 0);
  const file = new Uint8Array(12 + 16 * names.length + ends);
  const view = new DataView(file.buffer);
  const power = 31 - Math.clz32(names.length);
  view.setUint32(0, 0x10000);
  // Search hints for the directory: nine tables give 9, 128, 3 and 16.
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

/** A glyph as it was needed: with the text that it stands for, and moved if it is a mark or makes room for the next. */
export interface UsedGlyph {
  glyph: number;
  text: string;
  width: number;
  dx: number;
  dy: number;
}

/** A glyph that draws another one at some distance. */
function movedGlyph(glyph: number, data: Uint8Array, dx: number, dy: number): Uint8Array {
  const source = new DataView(data.buffer, data.byteOffset);
  const moved = new DataView(new ArrayBuffer(18));
  // The box moves along with the outline. The -1 written before it, in place of a number of
  // contours, marks a compound glyph.
  const box = [dx, dy, dx, dy].map((distance, i) => source.getInt16(2 + 2 * i) + distance);
  const hasWordsAsDistances = 3;
  for (const [i, value] of [-1, ...box, hasWordsAsDistances, glyph, dx, dy].entries()) moved.setInt16(2 * i, value);
  return new Uint8Array(moved.buffer);
}

/** The tables of a font that has only the given glyphs, in this order, and those that they consist of. */
export function subset(tables: Tables, used: readonly UsedGlyph[]): Tables {
  const table = (name: string): Uint8Array => tables.get(name) as Uint8Array;
  const view = (data: Uint8Array): DataView => new DataView(data.buffer, data.byteOffset, data.byteLength);
  const [head, hhea, maxp] = ['head', 'hhea', 'maxp'].map((name) => table(name).slice()) as [Uint8Array, Uint8Array, Uint8Array];
  const loca = view(table('loca'));
  // Short places are stored halved, long ones as they are.
  const start = (glyph: number): number => (head[51] ? loca.getUint32(4 * glyph) : 2 * loca.getUint16(2 * glyph));
  const metrics = view(table('hmtx'));
  const wide = view(hhea).getUint16(34);
  const glyphs: { data: Uint8Array; width: number; bearing: number }[] = [];
  const parts = new Map<number, number>();

  function add(glyph: number, place = glyphs.length): number {
    // A copy, since the part numbers in it are rewritten below.
    const data = table('glyf').slice(start(glyph), start(glyph + 1));
    const width = metrics.getUint16(4 * Math.min(glyph, wide - 1));
    // Glyphs from `wide` on share the last width and store only a bearing. With `wide` 10, glyph
    // 12 has its bearing at byte 44: 40 for the full entries, then two bearings of 2 bytes.
    const bearing = metrics.getInt16(glyph < wide ? 4 * glyph + 2 : 2 * (wide + glyph));
    // The place must be filled before the parts are added, as they take the next free number from
    // the length of the list.
    glyphs[place] = { data, width, bearing };
    const numbers = view(data);
    if (!data.length || numbers.getInt16(0) >= 0) return place;
    for (let at = 10, flags = 0x20; flags & 0x20; ) {
      flags = numbers.getUint16(at);
      numbers.setUint16(at + 2, partOf(numbers.getUint16(at + 2)));
      // Skips the two distances and the optional scale, whose sizes depend on the flags, to reach
      // the next part.
      at += 4 + (flags & 1 ? 4 : 2) + (flags & 8 ? 2 : flags & 0x40 ? 4 : flags & 0x80 ? 8 : 0);
    }
    return place;
  }

  function partOf(glyph: number): number {
    const known = parts.get(glyph) ?? add(glyph);
    parts.set(glyph, known);
    return known;
  }

  // Reserves the places of all used glyphs. With five of them, the first part becomes number 5 and
  // can't take the place of a later one.
  glyphs.length = used.length;
  for (const [place, { glyph, width, dx, dy }] of used.entries()) {
    add(glyph, place);
    const own = Object.assign(glyphs[place] as (typeof glyphs)[number], { width });
    // Glyphs without an outline, such as spaces, have nothing to move but keep the width set
    // above.
    if (!own.data.length || (!dx && !dy)) continue;
    // The outline goes to a shared part, so the same mark at several distances is stored once.
    const data = movedGlyph(partOf(glyph), own.data, dx, dy);
    glyphs[place] = { ...own, data, bearing: own.bearing + dx };
  }

  const places = new DataView(new ArrayBuffer(4 * (glyphs.length + 1)));
  const widths = new DataView(new ArrayBuffer(4 * glyphs.length));
  const glyf = new Uint8Array(glyphs.reduce((sum, { data }) => sum + 4 * Math.ceil(data.length / 4), 0));
  let end = 0;
  for (const [i, { data, width, bearing }] of glyphs.entries()) {
    glyf.set(data, end);
    end += 4 * Math.ceil(data.length / 4);
    // Entry 0 stays 0, and each entry after it is the end of one glyph and the start of the next.
    // Equal neighbours mean an empty glyph.
    places.setUint32(4 * (i + 1), end);
    widths.setUint16(4 * i, width);
    widths.setInt16(4 * i + 2, bearing);
  }
  head[51] = 1; // long places
  view(hhea).setUint16(34, glyphs.length);
  view(maxp).setUint16(4, glyphs.length);
  view(maxp).setUint16(30, view(maxp).getUint16(30) + 1); // moved glyphs consist of others
  // Glyph instructions may call on these tables, so they are kept whole where the font has them.
  const hints = ['cvt ', 'fpgm', 'prep'].flatMap((name) => (tables.has(name) ? [[name, table(name)] as const] : []));
  const made = { head, hhea, maxp, glyf, loca: new Uint8Array(places.buffer), hmtx: new Uint8Array(widths.buffer) };
  return new Map([...hints, ...Object.entries(made)]);
}
