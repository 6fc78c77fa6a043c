/*
 * Turns the drawn markdown of the glossary into a definition list by cutting its markup at the
 * headings, and puts a search field above it.
 */
import { html } from '../../src/kernel/html.ts';
import { ico } from './icons.ts';
import type { Drawn } from './layout.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';
import { wordsOf } from './words.ts';

/** The glossary. In its text every term is a heading of the third level, with the definition under it. */
export function glossary(page: Page, site: Site): Drawn {
  const { fields, language } = page;
  const words = wordsOf(language);
  // The lookahead cuts before each heading without consuming it. Text ahead of the first term is
  // dropped by the filter.
  const entries = site
    .markdown(page)
    .content.text.split(/(?=<h3)/)
    .filter((entry) => entry.startsWith('<h3'));
  // The heading's attributes move to the dt, so an id there remains a target for links. The s flag
  // lets a definition run over several lines. The pieces are already markup, and escaping them
  // again would show their tags as text.
  const terms = entries.map((entry) => {
    const [, attributes = '', term = '', definition = ''] = /^<h3([^>]*)>(.*?)<\/h3>(.*)$/s.exec(entry) ?? [];
    return html`<dt${html.trusted(attributes)}>${html.trusted(term)}</dt><dd>${html.trusted(definition.trim())}</dd>`;
  });
  const search = words('ابحث عن مصطلح بالعربية أو الإنجليزية', 'Search a term');
  const main = html`
    <header class="head in-w">
      <h1>${fields.title}</h1>
      <p class="lead">${fields.summary}</p>
      <div class="find">${ico('search', 24)}<input class="in-f" id="gq" type="search" placeholder="${search.text}" aria-label="${search.text}"></div>
    </header>
    <div class="in-w"><dl class="gl">${terms}</dl></div>
  `;
  return { title: fields.title, description: fields.summary, main, scripts: ['glossary-filter'] };
}
