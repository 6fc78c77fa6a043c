/** Encodes pictures as JPEG in workers, so that the page stays usable and several are encoded at once. */

export type Order = [picture: ImageBitmap, answer: MessagePort];

/**
 * `encode` uses up its picture, which can't be drawn or encoded again afterwards. Call `close`
 * only when all promises have settled: a terminated worker answers nothing, so its open promises
 * would stay pending.
 */
export interface Encoders {
  encode(picture: ImageBitmap): Promise<Uint8Array<ArrayBuffer>>;
  close(): void;
}

/**
 * The worker repeats this value. Change both together, or browsers with and without workers
 * produce different pictures.
 */
const QUALITY = 0.92;

/** One processor is left to the page. */
const MOST = Math.min(4, Math.max(1, navigator.hardwareConcurrency - 1));

/** Safari has canvases outside of the page, and in workers, since 16.4. */
const hasOffscreen = (): boolean => 'OffscreenCanvas' in globalThis;

export const newCanvas = (width: number, height: number): HTMLCanvasElement | OffscreenCanvas =>
  hasOffscreen() ? new OffscreenCanvas(width, height) : Object.assign(document.createElement('canvas'), { width, height });

async function encodeInPage(picture: ImageBitmap): Promise<Uint8Array<ArrayBuffer>> {
  const canvas = Object.assign(document.createElement('canvas'), { width: picture.width, height: picture.height });
  canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
  const jpeg = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', QUALITY));
  if (!jpeg) throw new Error('the page could not be encoded');
  return new Uint8Array(await jpeg.arrayBuffer());
}

/**
 * Starts no more workers than there are pictures: with a limit of 4 and 2 pictures, 2 workers.
 * Where workers are used, `pictures` must be at least 1, or nobody can take an order.
 */
export function startEncoders(pictures: number): Encoders {
  if (!hasOffscreen()) return { encode: encodeInPage, close() {} };
  const workers = Array.from(
    { length: Math.min(MOST, pictures) },
    () => new Worker(new URL('./jpeg.worker.ts', import.meta.url), { type: 'module' }),
  );
  let orders = 0;
  return {
    encode: (picture) =>
      new Promise((resolve, reject) => {
        // Orders go round in turn: with 3 workers, orders 0 to 4 go to workers 0, 1, 2, 0, 1.
        const worker = workers[orders++ % workers.length] as Worker;
        // A channel for each order leads its answer to the right promise, whichever worker
        // finishes first.
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
          port1.close();
          resolve(new Uint8Array(data));
        };
        worker.addEventListener('error', () => reject(new Error('the page could not be encoded')), { once: true });
        worker.postMessage([picture, port2] satisfies Order, [picture, port2]);
      }),
    close() {
      for (const worker of workers) worker.terminate();
    },
  };
}
