import type { Html } from '../../src/kernel/html.ts';
import type { Site } from './site.ts';
import type { Words } from './words.ts';

/** What stands between the summary and the text of a page: a form or a calculator. On the home page it comes last. */
export interface Part {
  /** `words` gives a text in the language of the page, or both texts where it switches in place. */
  draw(words: Words, site: Site): Html;
  /** Names of files in site/scripts. */
  scripts: readonly string[];
}

/** By address; an English page shares the part of its Arabic twin. */
const PARTS: Readonly<Record<string, Part>> = {};

export const partOf = (address: string): Part | undefined => PARTS[address.replace(/^\/en\//, '/')];
