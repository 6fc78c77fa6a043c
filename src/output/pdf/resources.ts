/*
 * Gathers the fonts, pictures and opacities that pages use while they are drawn, and gives the
 * same name whenever one is asked for again. Drawing code gets fonts from `fontOf` and wraps
 * coloured content in `painted`, which may register an opacity. `write` has to come after all
 * drawing, because it lists only what has been asked for by then.
 */
import type { Painted } from './boxes.ts';
import { type EmbeddedFont, embedFont } from './embedded-font.ts';
import type { FontFile } from './font-files.ts';
import type { PdfFile } from './pdf-file.ts';
import { collectPictures, type Pictures } from './pictures.ts';

/** What the pages of a PDF file share. */
export interface Resources {
  pictures: Pictures;
  fontOf(file: FontFile): EmbeddedFont;
  opacity(alpha: number): string;
  painted: Painted;
  /** Writes all that the pages use, and returns the list of it. */
  write(pdf: PdfFile): Promise<string>;
}

const colourOf = (css: string): { rgb: string; alpha: number } => {
  // `rgba(255, 128, 0, 0.5)` gives `1 0.502 0` and 0.5; without a fourth number, the colour is
  // opaque.
  const [r = 0, g = 0, b = 0, alpha = 1] = (css.match(/[\d.]+/g) ?? []).map(Number);
  return { rgb: [r, g, b].map((value) => String(Math.round((value / 255) * 1000) / 1000)).join(' '), alpha };
};

export function collectResources(): Resources {
  const pictures = collectPictures();
  const fonts = new Map<FontFile, EmbeddedFont>();
  const opacities = new Map<number, string>();
  const opacity = (alpha: number): string => {
    if (!opacities.has(alpha)) opacities.set(alpha, `A${opacities.size}`);
    return `/${opacities.get(alpha)} gs`;
  };
  return {
    pictures,
    opacity,
    fontOf(file) {
      let font = fonts.get(file);
      if (!font) {
        font = embedFont(`F${fonts.size}`, file);
        fonts.set(file, font);
      }
      return font;
    },
    painted(colour, drawing) {
      const { rgb, alpha } = colourOf(colour);
      if (alpha === 0) return '';
      // `q` and `Q` confine the opacity to this drawing; otherwise it would also fade what
      // follows.
      return alpha < 1 ? `q ${opacity(alpha)} ${drawing(rgb)} Q` : drawing(rgb);
    },
    async write(pdf) {
      const images = await pictures.write(pdf);
      const fontList = [...fonts.values()].map((font) => `/${font.id} ${font.write(pdf)} 0 R`).join('');
      const alphas = [...opacities].map(([alpha, name]) => `/${name}<</ca ${alpha}/CA ${alpha}>>`).join('');
      return `<</Font<<${fontList}>>/XObject<<${images}>>/ExtGState<<${alphas}>>>>`;
    },
  };
}
