/** Addresses under which the server has something else than a page of the website. */
const OTHER = /^\/(icons|site)\//;

/** Follows every internal link and anchor of the built pages and refuses those that lead nowhere. */
export function checkLinks(pages: ReadonlyMap<string, string>): void {
  const anchors = new Map([...pages].map(([address, page]) => [address, new Set(page.match(/(?<= id=")[^"]+/g))]));
  const dead: string[] = [];
  for (const [from, page] of pages)
    for (const [, target = ''] of page.matchAll(/<a [^>]*?href="([/#][^"]*)"/g)) {
      const [path = '', anchor] = target.split('#');
      const known = anchors.get(path.replace(/\?.*/, '') || from);
      const isThere = known ? !anchor || known.has(anchor) : OTHER.test(path);
      if (!isThere) dead.push(`${from} links to ${target}`);
    }
  if (dead.length) throw new Error(`Dead links:\n${[...new Set(dead)].join('\n')}`);
}
