import { Buffer, BufferFlag, ClusterLevel, Direction, Feature, shape } from 'harfbuzzjs';
import { checksum, type FontFile, type Tables, trueType } from './font-files.ts';
import { type PdfFile, utf16 } from './pdf-file.ts';

/** A font in a PDF file: shapes text, and embeds the glyphs that it needed. */

/** Measures are thousandths of the font size. */
export interface Glyph {
  code: string;
  /** Width that the font declares. */
  width: number;
  /** Distance to the next glyph. */
  advance: number;
  dx: number;
  isSpace: boolean;
}

export interface EmbeddedFont {
  id: string;
  file: FontFile;
  /** The glyphs of a text from left to right. */
  shape(text: string, isRtl: boolean, features: string): readonly Glyph[];
  /** Glyphs for characters that the font lacks, to be copied and not to be seen. */
  standIn(text: string): { codes: string; width: number };
  /** Writes the font and returns its object. */
  write(pdf: PdfFile): number;
}

/** Viewers read glyphs from left to right and turn them around in Arabic lines. */
const MIRRORED: Record<string, string> = {
  '(': ')',
  ')': '(',
  '[': ']',
  ']': '[',
  '{': '}',
  '}': '{',
  '<': '>',
  '>': '<',
  '«': '»',
  '»': '«',
};

/** A glyph as it was needed: with the text that it stands for, and moved if it is a mark above or below a letter. */
interface UsedGlyph {
  glyph: number;
  text: string;
  dx: number;
  dy: number;
}

/** A glyph that draws another one at some distance. */
function movedGlyph(glyph: number, data: Uint8Array, dx: number, dy: number): Uint8Array {
  const source = new DataView(data.buffer, data.byteOffset);
  const moved = new DataView(new ArrayBuffer(18));
  [
    -1,
    source.getInt16(2) + dx,
    source.getInt16(4) + dy,
    source.getInt16(6) + dx,
    source.getInt16(8) + dy,
    3,
    glyph,
    dx,
    dy,
  ].forEach((value, i) => {
    moved.setInt16(2 * i, value);
  });
  return new Uint8Array(moved.buffer);
}

/** The tables of a font that has only the given glyphs, in this order, and those that they consist of. */
function subset(tables: Tables, used: readonly UsedGlyph[]): Tables {
  const table = (name: string): Uint8Array => tables.get(name) as Uint8Array;
  const view = (data: Uint8Array): DataView => new DataView(data.buffer, data.byteOffset, data.byteLength);
  const [head, hhea, maxp] = ['head', 'hhea', 'maxp'].map((name) => table(name).slice()) as [Uint8Array, Uint8Array, Uint8Array];
  const loca = view(table('loca'));
  const start = (glyph: number): number => (head[51] ? loca.getUint32(4 * glyph) : 2 * loca.getUint16(2 * glyph));
  const metrics = view(table('hmtx'));
  const wide = view(hhea).getUint16(34);
  const glyphs: { data: Uint8Array; width: number; bearing: number }[] = [];
  const parts = new Map<number, number>();

  function add(glyph: number, place = glyphs.length): number {
    const data = table('glyf').slice(start(glyph), start(glyph + 1));
    const width = metrics.getUint16(4 * Math.min(glyph, wide - 1));
    const bearing = metrics.getInt16(glyph < wide ? 4 * glyph + 2 : 2 * (wide + glyph));
    glyphs[place] = { data, width, bearing };
    const numbers = view(data);
    if (!data.length || numbers.getInt16(0) >= 0) return place;
    for (let at = 10, flags = 0x20; flags & 0x20; ) {
      flags = numbers.getUint16(at);
      numbers.setUint16(at + 2, partOf(numbers.getUint16(at + 2)));
      at += 4 + (flags & 1 ? 4 : 2) + (flags & 8 ? 2 : flags & 0x40 ? 4 : flags & 0x80 ? 8 : 0);
    }
    return place;
  }

  function partOf(glyph: number): number {
    const known = parts.get(glyph) ?? add(glyph);
    parts.set(glyph, known);
    return known;
  }

  glyphs.length = used.length;
  for (const [place, { glyph, dx, dy }] of used.entries()) {
    add(glyph, place);
    const own = glyphs[place] as (typeof glyphs)[number];
    if (!dx && !dy) continue;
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
    places.setUint32(4 * (i + 1), end);
    widths.setUint16(4 * i, width);
    widths.setInt16(4 * i + 2, bearing);
  }
  head[51] = 1; // long places
  view(hhea).setUint16(34, glyphs.length);
  view(maxp).setUint16(4, glyphs.length);
  view(maxp).setUint16(30, view(maxp).getUint16(30) + 1); // moved glyphs consist of others
  const hints = ['cvt ', 'fpgm', 'prep'].flatMap((name) => (tables.has(name) ? [[name, table(name)] as const] : []));
  const made = { head, hhea, maxp, glyf, loca: new Uint8Array(places.buffer), hmtx: new Uint8Array(widths.buffer) };
  return new Map([...hints, ...Object.entries(made)]);
}

/** Six letters that tell this choice of glyphs from others of the same font when files are joined. */
const tagOf = (font: Uint8Array): string =>
  [...Array(6).keys()].map((i) => String.fromCharCode(65 + (Math.floor(checksum(font) / 26 ** i) % 26))).join('');

const hex = (code: number): string => code.toString(16).padStart(4, '0');

export function embedFont(id: string, file: FontFile): EmbeddedFont {
  const { font, tables } = file;
  const buffer = new Buffer();
  const codes = new Map<string, number>();
  const used: UsedGlyph[] = [{ glyph: 0, text: '', dx: 0, dy: 0 }];
  const shaped = new Map<string, readonly Glyph[]>();

  function codeOf(glyph: number, text: string, dx = 0, dy = 0): string {
    const key = `${glyph} ${dx} ${dy} ${text}`;
    let code = codes.get(key);
    if (code === undefined) {
      code = used.push({ glyph, text, dx, dy }) - 1;
      codes.set(key, code);
    }
    return hex(code);
  }

  function glyphsOf(text: string, isRtl: boolean, features: string): Glyph[] {
    buffer.reset();
    buffer.setClusterLevel(ClusterLevel.MONOTONE_CHARACTERS);
    buffer.setFlags(BufferFlag.REMOVE_DEFAULT_IGNORABLES);
    buffer.addText(text);
    buffer.setDirection(isRtl ? Direction.RTL : Direction.LTR);
    buffer.guessSegmentProperties();
    shape(font, buffer, features ? features.split(',').map((feature) => Feature.fromString(feature) as Feature) : []);
    const infos = buffer.getGlyphInfos();
    const positions = buffer.getGlyphPositions();
    const starts = [...new Set(infos.map(({ cluster }) => cluster)), text.length].sort((a, b) => a - b);
    return infos.map(({ codepoint: glyph, cluster }, i) => {
      const { xAdvance, xOffset, yOffset } = positions[i] as (typeof positions)[number];
      const isFirst = infos[i - 1]?.cluster !== cluster;
      const characters = isFirst ? text.slice(cluster, starts[starts.indexOf(cluster) + 1]) : '';
      const shown = isRtl ? (MIRRORED[characters] ?? characters) : characters;
      const isMark = yOffset !== 0;
      return {
        code: isMark ? codeOf(glyph, shown, xOffset, yOffset) : codeOf(glyph, shown),
        width: font.glyphHAdvance(glyph),
        advance: xAdvance,
        dx: isMark ? 0 : xOffset,
        isSpace: characters === ' ',
      };
    });
  }

  return {
    id,
    file,
    shape(text, isRtl, features) {
      const key = `${isRtl ? 1 : 0}${features} ${text}`;
      let glyphs = shaped.get(key);
      if (!glyphs) {
        glyphs = glyphsOf(text, isRtl, features);
        shaped.set(key, glyphs);
      }
      return glyphs;
    },
    standIn: (text) => ({
      codes: [...text].map((character) => codeOf(0, character)).join(''),
      width: [...text].length * font.glyphHAdvance(0),
    }),
    write(pdf) {
      const content = trueType(subset(tables, used));
      const name = `/${tagOf(content)}+${file.name}`;
      const data = pdf.addStream(content);
      const { ascender, descender } = font.hExtents();
      const descriptor = pdf.add(
        `<</Type/FontDescriptor/FontName${name}/Flags 4/FontBBox[-1000 ${descender} 2000 ${ascender}]/ItalicAngle 0/Ascent ${ascender}/Descent ${descender}/CapHeight 700/StemV 80/FontFile2 ${data} 0 R>>`,
      );
      const widths = used.map(({ glyph }) => font.glyphHAdvance(glyph)).join(' ');
      const descendant = pdf.add(
        `<</Type/Font/Subtype/CIDFontType2/BaseFont${name}/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor ${descriptor} 0 R/W[0[${widths}]]/CIDToGIDMap/Identity>>`,
      );
      const texts = used.flatMap(({ text }, code) => (text ? [`<${hex(code)}><${utf16(text)}>`] : []));
      const blocks = Array.from({ length: Math.ceil(texts.length / 100) }, (_, i) => texts.slice(100 * i, 100 * i + 100));
      const unicode = pdf.addStream(
        [
          '/CIDInit/ProcSet findresource begin 12 dict begin begincmap',
          '/CIDSystemInfo<</Registry(Adobe)/Ordering(UCS)/Supplement 0>>def/CMapName/Adobe-Identity-UCS def/CMapType 2 def',
          '1 begincodespacerange<0000><ffff>endcodespacerange',
          ...blocks.map((block) => `${block.length} beginbfchar\n${block.join('\n')}\nendbfchar`),
          'endcmap CMapName currentdict/CMap defineresource pop end end',
        ].join('\n'),
      );
      return pdf.add(
        `<</Type/Font/Subtype/Type0/BaseFont${name}/Encoding/Identity-H/DescendantFonts[${descendant} 0 R]/ToUnicode ${unicode} 0 R>>`,
      );
    },
  };
}
