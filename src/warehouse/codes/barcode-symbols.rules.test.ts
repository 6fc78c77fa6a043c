/*
 * Checks the drawn barcodes in two ways: an independent reader decodes them from pixels, and the
 * codewords are compared with known sequences.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { expect, test } from 'vitest';
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader';
import { bars, codewordsOf } from './barcode-symbols.rules.ts';

// Supplies the reader's WebAssembly from the installed package; this has to happen before the
// first scan.
prepareZXingModule({
  overrides: { wasmBinary: readFileSync(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm')).buffer },
});

/** What a scanner reads from the drawn symbol. */
async function scan(value: string): Promise<[format: string, text: string] | undefined> {
  const { mods, total } = bars(value);
  // Three pixels per module, with ten white modules on either side.
  const [scale, width, height] = [3, (total + 20) * 3, 60];
  // Opaque white throughout; bars overwrite three of the four bytes per pixel and leave alpha at
  // 255.
  const data = new Uint8ClampedArray(width * height * 4).fill(255);
  for (const bar of mods)
    for (let x = (bar.at + 10) * scale; x < (bar.at + 10 + bar.width) * scale; x++)
      for (let y = 0; y < height; y++) data.fill(0, (y * width + x) * 4, (y * width + x) * 4 + 3);
  const [found] = await readBarcodes({ data, width, height, colorSpace: 'srgb' } as ImageData, {
    formats: ['Code128', 'EAN13'],
  });
  return found && [found.format, found.text];
}

// 2000000000014 has a wrong check digit (5 would be right), so it is drawn as Code 128.
test.each([
  ['ITM-001', 'Code128'],
  ['12345', 'Code128'],
  ['AB123456CD', 'Code128'],
  [' !"#$%&\'()*+,-./:;<=>?@[]^_`{|}~', 'Code128'],
  ['2000000000014', 'Code128'],
  ['2000000000015', 'EAN13'],
  ['6281234567895', 'EAN13'],
  ['9780201379624', 'EAN13'],
])('%s is drawn so that it can be read again', async (value, format) => {
  expect(await scan(value)).toEqual([format, value]);
});

test('digits travel in pairs where that is shorter', () => {
  expect(codewordsOf('ITM-001')).toEqual([104, 41, 52, 45, 13, 16, 16, 17]);
  expect(codewordsOf('12345')).toEqual([105, 12, 34, 100, 21]);
  expect(codewordsOf('ABC1234')).toEqual([104, 33, 34, 35, 99, 12, 34]);
  // Pairs would save nothing here: two switches and two pairs take as many codewords as four
  // single digits.
  expect(codewordsOf('AB1234CD')).toHaveLength(9);
  expect(() => codewordsOf('قلم')).toThrow();
});
