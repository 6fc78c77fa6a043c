/** Takes apart the markup in workbooks and in tables saved as web pages. Quicker than a parser, and free of the page. */

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' };

export const plain = (xml: string): string =>
  xml.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex?: string, decimal?: string, name = '') =>
    hex || decimal ? String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal)) : (ENTITIES[name] ?? whole),
  );

/** The value of an attribute, regardless of its namespace prefix. */
export function attribute(tag: string, name: string): string | undefined {
  for (const [, found, double, single, bare = ''] of tag.matchAll(/([\w.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([\w.-]+))/g))
    if (found === name) return plain(double ?? single ?? bare);
  return undefined;
}

/** Where sheets end. A file may name places far beyond. */
export const LAST_ROW = 1_048_576;
export const LAST_COLUMN = 16_384;

/** A whole number from an attribute, such as a place in a sheet; 0 without one. */
export const numberIn = (tag: string, name: string, most: number): number =>
  Math.floor(Math.min(Math.max(Number(attribute(tag, name)) || 0, 0), most));

export type Element = readonly [attributes: string, inner: string, name: string];

/** The elements with one of the names, separated by bars. An element may not contain another of the same name. */
export const elements = (xml: string, names: string): Element[] =>
  Array.from(
    xml.matchAll(new RegExp(`<(${names})(\\s[^>]*?)?(?:/>|>(.*?)</\\1>)`, 'gs')),
    ([, name = '', attributes = '', inner = '']) => [attributes, inner, name],
  );
