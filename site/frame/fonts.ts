/*
 * Makes six font files, one for each pair of three weights and two scripts. Each is cut down to a
 * fixed set of letters and returned with a name, its bytes and a function that writes its CSS
 * rule.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import subsetFont from 'subset-font';

/** The site's font, reduced to the letters that its pages use: a fifth of the whole files. */

const WEIGHTS = [400, 500, 600];

/**
 * Both ends are included, so from(0x20, 0x7e) gives 95 characters.
 */
const from = (first: number, last: number): string =>
  Array.from({ length: last - first + 1 }, (_, at) => String.fromCodePoint(first + at)).join('');

/**
 * The range tells the browser which file to fetch for a character, and the letters are what the
 * file really holds. A character within the range but not among the letters falls back to another
 * font, so new signs in the texts must be added here.
 */
const SCRIPTS = {
  arabic: { language: 'ar', range: 'U+600-6FF', letters: `،؛؟${from(0x621, 0x655)}${from(0x660, 0x66c)}` },
  latin: { language: 'en', range: 'U+0-5FF,U+2000-2BFF', letters: `${from(0x20, 0x7e)}\u00a0«»·×÷−–—‘’“”…•→←±²³©°½` },
} as const;

export interface Font {
  name: string;
  source: Uint8Array;
  /**
   * Takes the address as an argument, because where the file will be served is not settled here.
   */
  rule: (address: string) => string;
  /** Pages in this language preload the font. */
  firstIn?: 'ar' | 'en';
}

export async function makeFonts(): Promise<Font[]> {
  const { resolve } = createRequire(import.meta.url);
  const fonts: Font[] = [];
  for (const weight of WEIGHTS)
    for (const [script, { language, range, letters }] of Object.entries(SCRIPTS)) {
      const file = resolve(`@fontsource/ibm-plex-sans-arabic/files/ibm-plex-sans-arabic-${script}-${weight}-normal.woff2`);
      const source = await subsetFont(readFileSync(file), letters, { targetFormat: 'woff2' });
      // The stamp comes from the reduced file, so the name changes whenever its bytes do.
      const stamp = createHash('sha256').update(source).digest('hex').slice(0, 8);
      // Weight 500 is never marked for preloading; 400 and 600 are, each for the language of its
      // script.
      fonts.push({
        name: `plex-${script}-${weight}-${stamp}.woff2`,
        source,
        rule: (address) =>
          `@font-face{font-family:"IBM Plex Sans Arabic";font-weight:${weight};font-display:swap;src:url(${address}) format("woff2");unicode-range:${range}}`,
        ...(weight !== 500 && { firstIn: language }),
      });
    }
  return fonts;
}
