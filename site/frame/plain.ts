import { html } from '../../src/kernel/html.ts';
import { contents, recommended } from './article.ts';
import type { Drawn } from './layout.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';
import { wordsOf } from './words.ts';

/** A page with a title, a summary and a text. */
export function plain(page: Page, site: Site): Drawn {
  const { fields, language } = page;
  const words = wordsOf(language);
  const { content, sections } = site.markdown(page);
  const related = 'related' in fields ? fields.related : undefined;
  const main = html`
    <header class="head in-w">
      <h1>${fields.title}</h1>
      <p class="lead">${fields.summary}</p>
    </header>
    <div class="in-w">
      <div class="art">
        ${contents(sections, words('في هذه الصفحة', 'On this page').text)}
        <article class="prose">${content}</article>
      </div>
    </div>
    ${related && recommended(site, page, related, words('اقرأ أيضاً', 'See also').text)}
  `;
  return { title: fields.title, description: fields.summary, main };
}
