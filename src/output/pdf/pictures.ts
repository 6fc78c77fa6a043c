import type { Box } from './boxes.ts';
import { type PdfFile, short } from './pdf-file.ts';

/** What can't be drawn in lines and letters stands in the PDF as a picture. */

/** Pixels of a picture for each pixel of the page: 384 dots per inch. */
export const SHARPNESS = 4;

/** Draws a picture in its place. */
export const placed = (name: string, { left, top, right, bottom }: Box): string =>
  `q ${short(right - left)} 0 0 ${short(top - bottom)} ${short(left)} ${short(bottom)} cm /${name} Do Q`;

export interface Pictures {
  /** Returns the name of the picture. The same key gives the same picture. */
  add(key: string, width: number, height: number, source: () => CanvasImageSource | Promise<CanvasImageSource>): string;
  /** Writes the pictures and returns their list for the resources of the pages. */
  write(pdf: PdfFile): Promise<string>;
}

function writePicture(pdf: PdfFile, canvas: HTMLCanvasElement): number {
  const { width, height } = canvas;
  const { data } = (canvas.getContext('2d') as CanvasRenderingContext2D).getImageData(0, 0, width, height);
  const colours = new Uint8Array(3 * width * height);
  const opacity = new Uint8Array(width * height);
  for (let i = 0; i < opacity.length; i++) {
    colours.set(data.subarray(4 * i, 4 * i + 3), 3 * i);
    opacity[i] = data[4 * i + 3] as number;
  }
  const head = `/Type/XObject/Subtype/Image/Width ${width}/Height ${height}/BitsPerComponent 8`;
  if (opacity.every((value) => value === 255)) {
    const jpeg = atob(canvas.toDataURL('image/jpeg', 0.92).split(',')[1] ?? ''); // `toBlob` waits for an idle page
    const bytes = Uint8Array.from(jpeg, (character) => character.charCodeAt(0));
    return pdf.addStream(bytes, `${head}/ColorSpace/DeviceRGB/Filter/DCTDecode`);
  }
  const mask = pdf.addStream(opacity, `${head}/ColorSpace/DeviceGray`);
  return pdf.addStream(colours, `${head}/ColorSpace/DeviceRGB/SMask ${mask} 0 R`);
}

export function collectPictures(): Pictures {
  const pictures = new Map<string, { name: string; draw(): Promise<HTMLCanvasElement> }>();
  return {
    add(key, width, height, source) {
      const known = pictures.get(key);
      if (known) return known.name;
      const name = `I${pictures.size}`;
      const draw = async (): Promise<HTMLCanvasElement> => {
        const canvas = document.createElement('canvas');
        canvas.width = Math.max(1, Math.round(width));
        canvas.height = Math.max(1, Math.round(height));
        canvas.getContext('2d')?.drawImage(await source(), 0, 0, canvas.width, canvas.height);
        return canvas;
      };
      pictures.set(key, { name, draw });
      return name;
    },
    async write(pdf) {
      let list = '';
      for (const { name, draw } of pictures.values()) list += `/${name} ${writePicture(pdf, await draw())} 0 R`;
      return list;
    },
  };
}
