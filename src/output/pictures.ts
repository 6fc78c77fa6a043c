import { fail } from '../kernel/texts.ts';

/** How an image is reduced. Images are never enlarged. */
export interface PictureSize {
  /** Maximum width, or maximum of the longer side, in pixels. */
  width?: number;
  longest?: number;
  /** JPEG quality on a white background; without it, a transparent PNG. */
  quality?: number;
}

/** A file as a data URL. */
export const dataAddress = (file: Blob): Promise<string> =>
  new Promise((done, failed) => {
    const reader = new FileReader();
    reader.onload = () => done(reader.result as string);
    reader.onerror = () => failed(reader.error);
    reader.readAsDataURL(file);
  });

/** Draws an image file in the given size. */
export async function drawn(file: Blob, { width, longest, quality }: PictureSize): Promise<HTMLCanvasElement> {
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    await image.decode().catch(() => fail('تعذر قراءة الصورة', 'Could not read the image'));
    const { naturalWidth: w, naturalHeight: h } = image;
    const scale = Math.min(1, (width ?? Number.POSITIVE_INFINITY) / w, (longest ?? Number.POSITIVE_INFINITY) / Math.max(w, h));
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(w * scale));
    canvas.height = Math.max(1, Math.round(h * scale));
    const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
    if (quality) {
      pen.fillStyle = '#fff';
      pen.fillRect(0, 0, canvas.width, canvas.height);
    }
    pen.drawImage(image, 0, 0, canvas.width, canvas.height);
    return canvas;
  } finally {
    URL.revokeObjectURL(image.src);
  }
}

/** Reduces an image file for storage, as a data URL. */
export const reduced = async (file: Blob, size: PictureSize): Promise<string> =>
  (await drawn(file, size)).toDataURL(size.quality ? 'image/jpeg' : 'image/png', size.quality);
