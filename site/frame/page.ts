/*
 * Reads the Markdown files of the content folder into a map from address to checked page.
 * readPages derives each address from the file's path and refuses unknown ones, then parse splits
 * the fields from the text. The kind, which follows from the address alone, selects the schema in
 * FIELDS that the fields must satisfy. Any error stops the reading and names the file.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path/posix';
import { z } from 'zod';
import { CTY } from '../../src/ledger/countries.ts';
import { isKnown, isShared, type Language, languageOf } from './addresses.ts';
import { withFigures } from './figures.ts';
import { HELP_GROUPS, LEVELS, TOPICS } from './topics.ts';

/** Pages as they are written: Markdown with a few fields on top. The path of a file is the address of its page. */

const CONTENT = 'site/content';

const text = z.string().min(1);
const day = z.string().regex(/^\d{4}-\d\d-\d\d$/, 'must be a date such as 2026-10-04');
/**
 * The cast is needed because z.enum wants a list with at least one name, which the type of
 * Object.keys can't promise.
 */
const oneOf = (names: readonly string[]) => z.enum(names as [string, ...string[]]);
/**
 * "/blog/a, /blog/b" becomes a list of two addresses without spaces.
 */
const addresses = text.transform((list) => list.split(',').map((address) => address.trim()));

/** Title and summary are what search engines show. */
const common = { title: text, summary: text.max(220) };
const related = addresses.optional();

/**
 * Strict objects refuse fields they don't know, so a misspelled optional field is an error instead
 * of being ignored.
 */
const FIELDS = {
  article: z.strictObject({
    ...common,
    date: day,
    topic: oneOf(Object.keys(TOPICS)),
    level: oneOf(Object.keys(LEVELS)),
    country: oneOf(Object.keys(CTY)).optional(),
    related: addresses,
  }),
  help: z.strictObject({ ...common, group: oneOf(Object.keys(HELP_GROUPS)), words: text, related }),
  feature: z.strictObject({ ...common, related }),
  sector: z.strictObject({ ...common, related }),
  legal: z.strictObject({ ...common, date: day }),
  calculator: z.strictObject({ ...common, date: day, related }),
  other: z.strictObject({ ...common, related }),
};

export type Kind = keyof typeof FIELDS;

export interface Page<K extends Kind = Kind> {
  kind: K;
  address: string;
  language: Language;
  fields: z.output<(typeof FIELDS)[K]>;
  body: string;
}

/**
 * The first match wins, and /en/ is removed beforehand so that both languages get the same kind.
 * An index such as /blog/ has nothing after the slash and falls through to the last line, as does
 * /blog/learn.
 */
function kindOf(address: string): Kind {
  const path = address.replace(/^\/en\//, '/');
  if (/^\/blog\/./.test(path) && path !== '/blog/learn') return 'article';
  if (/^\/help\/./.test(path)) return 'help';
  if (/^\/features\/./.test(path) || ['/migrate', '/security'].includes(path)) return 'feature';
  if (/^\/sectors\/./.test(path)) return 'sector';
  if (/^\/(tools\/.|eos-calculator$)/.test(path)) return 'calculator';
  return isShared(path) ? 'legal' : 'other';
}

/** Reads a text that begins with lines such as "title: …" between two lines of dashes. */
export function parse(address: string, source: string): Page {
  // The head ends at the first line of three dashes after the opening one, so later ones belong to
  // the body.
  const [, head, body] = /^---\n(.*?)\n---\n(.*)$/s.exec(source) ?? [];
  if (head === undefined || body === undefined) throw new Error('The fields must stand on top, between two lines of ---');
  const language = languageOf(address);
  const kind = kindOf(address);
  const lines = head.split('\n').filter((line) => line.trim());
  const fields = lines.map((line): [string, string] => {
    // Only the first colon divides: "title: VAT: the basics" gives the text "VAT: the basics". If
    // a name occurs twice, the later line wins.
    const colon = line.indexOf(':');
    if (colon < 0) throw new Error(`A field is a name, a colon and a text on one line, not "${line}"`);
    return [line.slice(0, colon).trim(), withFigures(line.slice(colon + 1).trim(), language)];
  });
  const checked = FIELDS[kind].safeParse(Object.fromEntries(fields));
  if (!checked.success)
    throw new Error(checked.error.issues.map(({ path, message }) => `${path.join('.') || 'Fields'}: ${message}`).join('; '));
  return { kind, address, language, fields: checked.data, body: withFigures(body, language) };
}

/** All pages that are written, by address. */
export function readPages(folder = CONTENT): Map<string, Page> {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => name.replaceAll('\\', '/'));
  const pages = new Map<string, Page>();
  // Sorting makes the order of the map independent of the order in which the file system lists the
  // files.
  for (const file of files.filter((name) => name.endsWith('.md')).sort()) {
    // en/blog/index.md becomes /en/blog/, and demo.md becomes /demo.
    const address = `/${file.slice(0, -3)}`.replace(/\/index$/, '/');
    // Removing three characters turns /en/terms into /terms: the English text of a shared page is
    // accepted although it has no address of its own.
    const isEnglishHalf = address.startsWith('/en/') && isShared(address.slice(3));
    try {
      if (!isKnown(address) && !isEnglishHalf) throw new Error('This address is not in site/frame/addresses.ts');
      pages.set(address, parse(address, readFileSync(join(folder, file), 'utf8')));
    } catch (error) {
      throw new Error(`${join(folder, file)}: ${(error as Error).message}`);
    }
  }
  return pages;
}
