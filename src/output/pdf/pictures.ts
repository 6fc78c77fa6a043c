import { inSlices } from '../../shell/slices.ts';
import type { Box } from './boxes.ts';
import { type PdfFile, short } from './pdf-file.ts';

/** What can't be drawn in lines and letters stands in the PDF as a picture. */

/** Pixels of a picture for each pixel of the page: 384 dots per inch. */
export const SHARPNESS = 4;

/** Draws a picture in its place. */
export const placed = (name: string, { left, top, right, bottom }: Box): string =>
  `q ${short(right - left)} 0 0 ${short(top - bottom)} ${short(left)} ${short(bottom)} cm /${name} Do Q`;

/** Draws a picture of the given size in pixels. */
export type Paint = (pen: CanvasRenderingContext2D, width: number, height: number) => void;

export const copyOf =
  (image: CanvasImageSource): Paint =>
  (pen, width, height) =>
    pen.drawImage(image, 0, 0, width, height);

export interface Pictures {
  /** Returns the name of the picture. The same key gives the same picture. */
  add(key: string, width: number, height: number, paint: Paint): string;
  /** Pictures are painted when this has loaded. */
  waitFor(loading: Promise<unknown>): void;
  /** Writes the pictures and returns their list for the resources of the pages. */
  write(pdf: PdfFile): Promise<string>;
}

function writePicture(pdf: PdfFile, pen: CanvasRenderingContext2D): number {
  const { canvas } = pen;
  const { width, height } = canvas;
  const { data } = pen.getImageData(0, 0, width, height);
  const opacity = new Uint8Array(width * height).map((_, i) => data[4 * i + 3] as number);
  const head = `/Type/XObject/Subtype/Image/Width ${width}/Height ${height}/BitsPerComponent 8`;
  if (opacity.every((value) => value === 255)) {
    const jpeg = atob(canvas.toDataURL('image/jpeg', 0.92).split(',')[1] ?? ''); // `toBlob` waits for an idle page
    const bytes = Uint8Array.from(jpeg, (character) => character.charCodeAt(0));
    return pdf.addStream(bytes, `${head}/ColorSpace/DeviceRGB/Filter/DCTDecode`);
  }
  const colours = new Uint8Array(3 * width * height).map((_, i) => data[i + Math.floor(i / 3)] as number);
  const mask = pdf.addStream(opacity, `${head}/ColorSpace/DeviceGray`);
  return pdf.addStream(colours, `${head}/ColorSpace/DeviceRGB/SMask ${mask} 0 R`);
}

export function collectPictures(): Pictures {
  const pictures = new Map<string, { name: string; width: number; height: number; paint: Paint }>();
  const loading: Promise<unknown>[] = [];

  function* writeAll(pdf: PdfFile): Generator<void, string> {
    const canvas = document.createElement('canvas');
    const pen = canvas.getContext('2d', { willReadFrequently: true }) as CanvasRenderingContext2D;
    let list = '';
    for (const { name, width, height, paint } of pictures.values()) {
      canvas.width = Math.max(1, Math.round(width)); // also clears it
      canvas.height = Math.max(1, Math.round(height));
      paint(pen, canvas.width, canvas.height);
      list += `/${name} ${writePicture(pdf, pen)} 0 R`;
      yield;
    }
    return list;
  }

  return {
    add(key, width, height, paint) {
      const { name } = pictures.get(key) ?? { name: `I${pictures.size}` };
      if (!pictures.has(key)) pictures.set(key, { name, width, height, paint });
      return name;
    },
    waitFor(promise) {
      loading.push(promise);
    },
    async write(pdf) {
      await Promise.all(loading);
      return inSlices(writeAll(pdf));
    },
  };
}
