/*
 * Draws a page in one language as a heading, an optional part, the text and further links, and
 * returns it for the layout. The part and its scripts come from partOf, the text from the Site,
 * which keeps rendered Markdown.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { contents, generalNote, seeAlso } from './article.ts';
import type { Drawn } from './layout.ts';
import type { Page } from './page.ts';
import { partOf } from './parts.ts';
import type { Site } from './site.ts';
import { wordsOf } from './words.ts';

const text = (content: Html, note: Html | false, toc: Html | false): Html => html`
  <div class="in-w">
    <div class="art${!toc && ' alone'}">
      ${toc}
      <article class="prose">${content}${note}</article>
    </div>
  </div>
`;

/** A page with a title, a summary, perhaps a form or a calculator, and a text. */
export function plain(page: Page, site: Site): Drawn {
  const { fields, language } = page;
  const words = wordsOf(language);
  const part = partOf(page.address);
  const { content, sections } = site.markdown(page);
  // A single section needs no table of contents. The result is then false, and the article gets
  // the class "alone".
  const toc = sections.length > 1 && contents(sections, words('في هذه الصفحة', 'On this page').text);
  // An empty text drops the whole article block, including the general note, so a page may consist
  // of its part alone.
  const main = html`
    <header class="head in-w">
      ${page.address.startsWith('/tools/') && html`<p class="crumb">${site.link('/tools/', 'الحاسبات')}</p>`}
      <h1>${fields.title}</h1>
      <p class="lead">${fields.summary}</p>
    </header>
    ${part && html`<div class="in-w">${part.draw(words, site)}</div>`}
    ${!content.empty && text(content, generalNote(page), toc)}
    ${seeAlso(site, page)}
  `;
  return { title: fields.title, description: fields.summary, main, scripts: part?.scripts ?? [] };
}
