import { ADDRESSES, isShared } from './addresses.ts';
import { article } from './article.ts';
import { blogIndex } from './blog-index.ts';
import { englishEntry } from './entry.ts';
import { feature } from './feature.ts';
import { folderIndex } from './folder-index.ts';
import { glossary } from './glossary.ts';
import { helpIndex } from './help-index.ts';
import { home } from './home/page.ts';
import { canonical, type Drawn, layout } from './layout.ts';
import { checkLinks } from './links.ts';
import { type Kind, type Page, readPages } from './page.ts';
import { plain } from './plain.ts';
import { shared } from './shared.ts';
import { type Assets, Site } from './site.ts';

type Template<K extends Kind> = (page: Page<K>, site: Site) => Drawn;

const TEMPLATES: { readonly [K in Kind]: Template<K> } = {
  article,
  help: plain,
  feature,
  sector: feature,
  legal: shared,
  calculator: plain,
  other: plain,
};

/** Pages that list others have templates of their own. English pages share those of their Arabic twins. */
const INDEXES: Readonly<Record<string, Template<Kind>>> = {
  '/blog/': blogIndex,
  '/glossary/': glossary,
  '/help/': helpIndex,
  '/sectors/': folderIndex,
  '/tools/': folderIndex,
};

function templateOf({ address, kind }: Page): Template<Kind> {
  return INDEXES[address.replace(/^\/en\//, '/')] ?? (isShared(address) ? shared : (TEMPLATES[kind] as Template<Kind>));
}

/** The markup of a page; undefined when there is none at this address. */
export function drawPage(site: Site, address: string): string | undefined {
  if (address === '/home') return layout(site, address, home(site));
  if (address === '/en/') return englishEntry(site);
  const page = site.pages.get(address);
  // The English half of a shared page has no address of its own.
  if (!page || isShared(address.replace(/^\/en\//, '/')) !== isShared(address)) return undefined;
  try {
    return layout(site, address, templateOf(page)(page, site));
  } catch (error) {
    throw new Error(`${address}: ${(error as Error).message}`);
  }
}

const sitemap = (addresses: readonly string[]): string =>
  [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">',
    ...addresses.map((address) => `<url><loc>${canonical(address)}</loc></url>`),
    '</urlset>\n',
  ].join('\n');

export interface BuiltSite {
  /** The text of every file by its path. */
  files: ReadonlyMap<string, string>;
  /** Addresses whose pages are not written yet. */
  missing: readonly string[];
}

const fileOf = (address: string): string => `${address.slice(1)}${address.endsWith('/') ? 'index' : ''}.html`;

/** Builds all pages. A dead link, an unknown figure or a sum that doesn't add up stops the build. */
export function buildSite(assets: Assets): BuiltSite {
  const site = new Site(readPages(), assets);
  const pages = new Map<string, string>();
  for (const address of ['/home', '/en/', ...site.pages.keys()]) {
    const page = drawPage(site, address);
    if (page) pages.set(address, page);
  }
  checkLinks(pages);
  const addresses = [...pages.keys()].filter((address) => !['/en/', '/404', '/en/404'].includes(address));
  const files = new Map([...pages].map(([address, text]) => [fileOf(address), text]));
  files.set('sitemap.xml', sitemap(addresses));
  files.set('robots.txt', 'User-agent: *\nDisallow: /api/\nSitemap: {{site}}/sitemap.xml\n');
  const missing = new Set([...ADDRESSES.filter((address) => !pages.has(address)), ...site.missing]);
  return { files, missing: [...missing].sort() };
}
