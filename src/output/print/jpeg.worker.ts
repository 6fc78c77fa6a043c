/*
 * Encodes each picture it receives as JPEG and sends the bytes back, without copying them, through
 * the port that came along.
 */
import type { Order } from './encoders.ts';

self.onmessage = async ({ data: [picture, answer] }: MessageEvent<Order>) => {
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
  const jpeg = await (await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.92 })).arrayBuffer();
  answer.postMessage(jpeg, [jpeg]);
};
