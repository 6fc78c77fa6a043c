import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path/posix';
import { type Html, html } from '../../src/kernel/html.ts';

export const PICTURES = 'site/pictures';

/** Width and height of a WebP file. */
function sizeOf(file: Buffer): readonly [width: number, height: number] {
  const format = file.toString('latin1', 12, 16);
  if (format === 'VP8X') return [file.readUIntLE(24, 3) + 1, file.readUIntLE(27, 3) + 1];
  if (format === 'VP8 ') return [file.readUInt16LE(26) & 0x3fff, file.readUInt16LE(28) & 0x3fff];
  throw new Error('Pictures must be WebP files with loss');
}

/** A picture from the folder of pictures. It is loaded when the reader reaches it, and keeps its place until then. */
export function picture(name: string, text: string): Html {
  const file = join(PICTURES, name);
  if (!existsSync(file)) throw new Error(`There is no picture ${file}`);
  const [width, height] = sizeOf(readFileSync(file));
  return html`<img src="/site/pictures/${name}" width="${width}" height="${height}" alt="${text}" loading="lazy">`;
}
