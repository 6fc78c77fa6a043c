import { Buffer, BufferFlag, ClusterLevel, Direction, Feature, shape } from 'harfbuzzjs';
import type { FontFile } from './font-files.ts';
import { type PdfFile, utf16 } from './pdf-file.ts';
import { checksum, subset, trueType, type UsedGlyph } from './true-type.ts';

/** A font in a PDF file: shapes text, and embeds the glyphs that it needed. */

/** Measures are thousandths of the font size. */
export interface Glyph {
  code: string;
  /** Width that the font declares. */
  width: number;
  /** Distance to the next glyph. */
  advance: number;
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

/** Six letters that tell this choice of glyphs from others of the same font when files are joined. */
function tagOf(font: Uint8Array): string {
  const sum = checksum(font);
  return [...Array(6).keys()].map((i) => String.fromCharCode(65 + (Math.floor(sum / 26 ** i) % 26))).join('');
}

const hex = (code: number): string => code.toString(16).padStart(4, '0');

export function embedFont(id: string, file: FontFile): EmbeddedFont {
  const { font, tables } = file;
  const buffer = new Buffer();
  const codes = new Map<string, number>();
  const used: UsedGlyph[] = [{ glyph: 0, text: '', width: font.glyphHAdvance(0), dx: 0, dy: 0 }];
  const shaped = new Map<string, readonly Glyph[]>();

  function codeOf(glyph: number, text: string, width = font.glyphHAdvance(glyph), dx = 0, dy = 0): string {
    const key = `${glyph} ${width} ${dx} ${dy} ${text}`;
    let code = codes.get(key);
    if (code === undefined) {
      code = used.push({ glyph, text, width, dx, dy }) - 1;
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
      // Some viewers take the room between two Arabic letters for a space, when text is copied: it belongs to the first.
      const width = xOffset && !yOffset ? xAdvance : font.glyphHAdvance(glyph);
      return { code: codeOf(glyph, shown, width, xOffset, yOffset), width, advance: xAdvance, isSpace: characters === ' ' };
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
      const widths = used.map(({ width }) => width).join(' ');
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
