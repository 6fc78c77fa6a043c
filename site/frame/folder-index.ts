/*
 * Draws a card for each known address under the index's own, so a new page in the folder appears
 * once its address is in ADDRESSES.
 */
import { html } from '../../src/kernel/html.ts';
import { ADDRESSES } from './addresses.ts';
import type { Drawn } from './layout.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';

/** Addresses that an index lists besides those of its own folder. */
const MORE: Readonly<Record<string, readonly string[]>> = { '/tools/': ['/eos-calculator'] };

/** Lists the pages of a folder: sectors, calculators. */
export function folderIndex({ address, fields }: Page, site: Site): Drawn {
  // The extra addresses come first, then the folder in the order of ADDRESSES. The index itself
  // starts with its own address too and has to be taken out.
  const listed = [...(MORE[address] ?? []), ...ADDRESSES.filter((other) => other !== address && other.startsWith(address))];
  // An address may be known before its page is written, hence the optional reads of title and
  // summary.
  const cards = listed.map((address) => {
    const page = site.pages.get(address);
    return site.link(address, html`<b>${page?.fields.title}</b><p>${page?.fields.summary}</p>`, html`class="card"`, '');
  });
  const main = html`
    <header class="head in-w">
      <h1>${fields.title}</h1>
      <p class="lead">${fields.summary}</p>
    </header>
    <div class="in-w"><div class="cards">${cards}</div></div>
  `;
  return { title: fields.title, description: fields.summary, main };
}
