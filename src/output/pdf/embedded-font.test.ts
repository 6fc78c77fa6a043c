/*
 * Shapes two Arabic words with a printed-page font and expects the widest room after a glyph to be
 * exactly zero.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { embedFont } from './embedded-font.ts';
import { type FontFile, loadFonts } from './font-files.ts';

test.each(['400', '600'])('viewers find no spaces within Arabic words, weight %s', async (weight) => {
  const data = readFileSync(`src/output/print/fonts/forms-arabic-${weight}.woff`, 'base64');
  // The fragment lets the address end in `.woff`, as the pattern in `loadFonts` demands.
  const source = `url(data:font/woff;base64,${data}#.woff)`;
  const fonts = await loadFonts(`@font-face{font-family:Forms;font-weight:${weight};src:${source}}`);
  const font = embedFont('F1', fonts('Forms', weight)[0] as FontFile);
  const room = font.shape('ضريبة ريال', true, '').map(({ advance, width }) => advance - width);
  expect(Math.max(...room)).toBe(0);
});
