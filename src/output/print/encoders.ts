/** Encodes pictures as JPEG in workers, so that the page stays usable and several are encoded at once. */

export type Order = [picture: ImageBitmap, answer: MessagePort];

export interface Encoders {
  encode(picture: ImageBitmap): Promise<Uint8Array<ArrayBuffer>>;
  close(): void;
}

/** One processor is left to the page. */
const MOST = Math.min(4, Math.max(1, navigator.hardwareConcurrency - 1));

export function startEncoders(pictures: number): Encoders {
  const workers = Array.from(
    { length: Math.min(MOST, pictures) },
    () => new Worker(new URL('./jpeg.worker.ts', import.meta.url), { type: 'module' }),
  );
  let orders = 0;
  return {
    encode: (picture) =>
      new Promise((resolve, reject) => {
        const worker = workers[orders++ % workers.length] as Worker;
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
