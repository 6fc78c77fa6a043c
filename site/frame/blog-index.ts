/*
 * Builds the body of the article index from the site's articles in the page's language. The
 * articles are sorted once, and that list feeds both the cards and the buttons, so a button exists
 * only for a topic or country that some article has. Each card carries its topic, country and
 * search text in data attributes, beside the search field and buttons that the blog-filter script
 * is loaded for. Links to overview pages close the list.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { minutesOf, topicOf } from './article.ts';
import { COUNTRY_NAMES } from './country-names.ts';
import { ico } from './icons.ts';
import type { Drawn } from './layout.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';
import { TOPICS } from './topics.ts';
import { wordsOf } from './words.ts';

/** All articles, newest first, with a search field and buttons for topics and countries. */
export function blogIndex(page: Page, site: Site): Drawn {
  // Title and summary serve twice: as the visible heading and lead, and as the title and
  // description handed to the layout.
  const { fields, language } = page;
  const words = wordsOf(language);
  // Names are stored as pairs with Arabic at 0 and English at 1, and this index picks from the
  // topic pairs as well as the country pairs.
  const at = language === 'en' ? 1 : 0;
  // Comparing b with a puts the later date first. That works on text because a date such as
  // 2026-10-04 runs from year to day with leading zeros. Articles of the same day follow by title
  // in the order of the page's language, so builds don't shuffle them.
  const articles = site
    .ofKind('article', language === 'en')
    .sort((a, b) => b.fields.date.localeCompare(a.fields.date) || a.fields.title.localeCompare(b.fields.title, language));
  // The VAT overview is listed on the Arabic index alone. An address whose link comes out empty
  // gets no list item further down.
  const overviews = [
    `${language === 'en' ? '/en' : ''}/blog/learn`,
    ...(language === 'en' ? [] : ['/blog/vat-gulf-egypt-jordan']),
  ];

  // The first button has an empty value and starts pressed, which stands for no restriction. The
  // attribute name goes in as trusted markup, and its type limits it to two fixed names.
  const choices = (
    attribute: 'data-f' | 'data-c',
    label: string,
    all: Html,
    names: readonly (readonly [string, string])[],
  ): Html => html`
    <div class="choices" role="group" aria-label="${label}">
      <button type="button" ${html.trusted(attribute)}="" aria-pressed="true">${all}</button>
      ${names.map(([key, name]) => html`<button type="button" ${html.trusted(attribute)}="${key}" aria-pressed="false">${name}</button>`)}
    </div>
  `;
  const topics = Object.entries(TOPICS).filter(([key]) => articles.some(({ fields }) => fields.topic === key));
  const countries = Object.entries(COUNTRY_NAMES).filter(([code]) => articles.some(({ fields }) => fields.country === code));

  // The search text is lower-cased here, so whatever is compared with it must be lower-cased too.
  // An article without a country gets an empty data-ct.
  const card = (article: Page<'article'>): Html => {
    const { title, summary, topic, country = '' } = article.fields;
    return html`
      <a
        class="card"
        href="${article.address}"
        data-cat="${topic}"
        data-ct="${country}"
        data-q="${`${title} ${summary} ${topicOf(article)}`.toLowerCase()}"
      >
        <small>${topicOf(article)} · ${minutesOf(article)}</small>
        <b>${title}</b>
        <p>${summary}</p>
      </a>
    `;
  };
  const main = html`
    <header class="head in-w">
      <h1>${fields.title}</h1>
      <p class="lead">${fields.summary}</p>
      <div class="find">${ico('search', 24)}
        <input class="in-f" id="q" type="search" placeholder="${words('ابحث في المقالات', 'Search the articles')}" aria-label="${words('ابحث في المقالات', 'Search the articles')}">
      </div>
    </header>
    <div class="in-w">
      ${choices(
        'data-f',
        words('الموضوع', 'Topic').text,
        words('كل المواضيع', 'All topics'),
        topics.map(([key, name]) => [key, name[at]]),
      )}
      ${
        countries.length > 0 &&
        choices(
          'data-c',
          words('الدولة', 'Country').text,
          words('كل الدول', 'All countries'),
          countries.map(([code, name]) => [code, name[at]]),
        )
      }
      <div class="cards" id="articles">${articles.map(card)}</div>
      <p class="none" id="none" hidden>${words('لا مقال بهذه الكلمات. جرّب كلمة أقصر.', 'No article has these words. Try a shorter one.')}</p>
      <ul class="overviews">
        ${overviews.map((address) => {
          const overview = site.pages.get(address);
          const link = site.link(address, overview?.fields.title, html`class="link"`, '');
          return !link.empty && html`<li>${link}</li>`;
        })}
      </ul>
    </div>
  `;
  return { title: fields.title, description: fields.summary, main, scripts: ['blog-filter'] };
}
