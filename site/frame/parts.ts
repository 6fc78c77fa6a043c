import type { Html } from '../../src/kernel/html.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';

/** What stands between the summary and the text of a page: a form or a calculator. */
export interface Part {
  draw(page: Page, site: Site): Html;
  /** Names of files in site/scripts. */
  scripts: readonly string[];
}

/** By address; an English page shares the part of its Arabic twin. */
const PARTS: Readonly<Record<string, Part>> = {};

export const partOf = ({ address }: Page): Part | undefined => PARTS[address.replace(/^\/en\//, '/')];
