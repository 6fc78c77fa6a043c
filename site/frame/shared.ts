/*
 * Draws a page whose Arabic and English texts stand in one document, each in an element with its
 * language as class. The Arabic page is passed in and its English half is looked up in the Site; a
 * missing half stops the build. Heading, text and further links are drawn once per half, the part
 * once with both texts.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { dateInWords, generalNote, seeAlso } from './article.ts';
import type { Drawn } from './layout.ts';
import type { Page } from './page.ts';
import { partOf } from './parts.ts';
import type { Site } from './site.ts';
import { wordsOf } from './words.ts';

/** The window's title may add to the heading after a dot. */
const headingOf = (title: string): string => title.split(' · ')[0] ?? title;

/** A page that holds both languages and switches in place. Its English text is the file of the same name under en. */
export function shared(page: Page, site: Site): Drawn {
  const english = site.pages.get(`/en${page.address}`);
  if (!english) throw new Error(`The English text is missing: site/content/en${page.address}.md`);
  const part = partOf(page.address);

  const half = (half: Page, draw: (half: Page) => Html | false): Html => html`<div class="${half.language}">${draw(half)}</div>`;
  // Each half is rendered from its own Page, which lets site.markdown prefix the English anchors
  // with "en-" and keep ids unique.
  const both = (draw: (half: Page) => Html | false): Html => html`${half(page, draw)}${half(english, draw)}`;

  const heading = ({ fields, language }: Page): Html => html`
    ${'date' in fields && html`<p class="crumb"><time datetime="${fields.date}">${dateInWords(fields.date, language)}</time></p>`}
    <h1>${headingOf(fields.title)}</h1>
    <p class="lead">${fields.summary}</p>
  `;
  // The header carries the full window titles of both languages, since the title element can hold
  // just one.
  const main = html`
    <header
      class="head in-w"
      id="titles"
      data-ar="${page.fields.title} · ترقل"
      data-en="${english.fields.title} · Tarqel"
    >
      ${both(heading)}
    </header>
    ${part && html`<div class="in-w">${part.draw(wordsOf('both'), site)}</div>`}
    <div class="in-w">
      <div class="art">
        <div></div>
        <article class="prose">${both((half) => html`${site.markdown(half).content}${generalNote(half)}`)}</article>
      </div>
    </div>
    ${both((half) => seeAlso(site, half))}
  `;
  // A part's scripts replace the default list, so a part on a shared page must name
  // language-switch itself, as the one for /eos-calculator does.
  return {
    title: page.fields.title,
    description: page.fields.summary,
    main,
    scripts: part?.scripts ?? ['language-switch'],
  };
}
