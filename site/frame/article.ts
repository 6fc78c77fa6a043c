/*
 * Draws an article page and the parts that other pages can reuse, such as the table of contents,
 * the dated note and the lists of recommended pages. `article` gets the rendered text and its
 * sections from the site, sets the smaller parts around them and returns the markup with the
 * page's title, description, scripts and structured data. The language of the page decides all
 * wording and which version of a recommended page is described. Parts with nothing to show return
 * false instead of an empty frame.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { canonical, type Drawn } from './layout.ts';
import type { Section } from './markdown.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';
import { LEVELS, TOPICS } from './topics.ts';
import { wordsOf } from './words.ts';

/**
 * Divides the word count of the raw body, so markup symbols that stand between spaces count as
 * words too.
 */
const WORDS_A_MINUTE = 180;

/**
 * Never less than one minute; 450 words give 2.5, rounded to 3. Arabic has its own forms for one
 * and two, a plural for 3 to 10 and the singular again from 11 on.
 */
export function minutesOf({ body, language }: Page): string {
  const minutes = Math.max(1, Math.round(body.split(/\s+/).length / WORDS_A_MINUTE));
  if (language === 'en') return minutes === 1 ? '1 minute' : `${minutes} minutes`;
  return minutes === 1 ? 'دقيقة' : minutes === 2 ? 'دقيقتان' : minutes < 11 ? `${minutes} دقائق` : `${minutes} دقيقة`;
}

/** A date in words, such as "4 October 2026", with Western digits in both languages. */
export const dateInWords = (date: string, language: 'ar' | 'en'): string =>
  new Intl.DateTimeFormat(language === 'en' ? 'en-GB' : 'ar-EG-u-nu-latn', { dateStyle: 'long', timeZone: 'UTC' }).format(
    new Date(date),
  );

/** Stands under every article and calculator: laws and rates change after a page is written. */
export function generalNote({ kind, fields, language }: Page): Html | false {
  // Legal pages and pages without a date get no note. The check also lets the type checker accept
  // `fields.date` below.
  if (kind === 'legal' || !('date' in fields)) return false;
  const locale = language === 'en' ? 'en-GB' : 'ar-EG-u-nu-latn';
  // A date without a time is read as midnight UTC. Formatting it in UTC as well keeps the first of
  // a month from slipping into the month before on a machine further west.
  const month = new Intl.DateTimeFormat(locale, { month: 'long', year: 'numeric', timeZone: 'UTC' }).format(
    new Date(fields.date),
  );
  const words = wordsOf(language);
  return html`
    <p class="muted">
      ${words(`معلومات عامة وليست استشارة. كُتبت في ${month}.`, `General information, not advice. Written in ${month}.`)}
    </p>
  `;
}

/**
 * The names are stored as Arabic first, English second. An unknown topic gives an empty string.
 */
export const topicOf = ({ fields, language }: Page<'article'>): string => TOPICS[fields.topic]?.[language === 'en' ? 1 : 0] ?? '';

/**
 * The links lead to the section ids, which therefore have to match the headings in the rendered
 * text. Inside the loop `title` is that of the section, not of the list.
 */
export const contents = (sections: readonly Section[], title: string): Html => html`
  <nav class="toc" aria-label="${title}">
    <b>${title}</b>
    ${sections.map(({ id, title }) => html`<a href="#${id}">${title}</a>`)}
  </nav>
`;

/** What is written about a page where others recommend it. */
function kicker(page: Page, words: (ar: string, en: string) => Html): Html {
  // An article shows its topic and reading time. Calculators are told by their address, with or
  // without /en, before the kind of page is looked at.
  if (page.kind === 'article') return html`${topicOf(page as Page<'article'>)} · ${minutesOf(page)}`;
  if (/^(\/en)?\/(tools\/|eos-calculator)/.test(page.address)) return words('حاسبة', 'Calculator');
  return page.kind === 'help' ? words('المساعدة', 'Help') : words('النظام', 'The system');
}

/** Cards of recommended pages; those that aren't written yet are left out. */
function recommended(site: Site, page: Page, addresses: readonly string[], title: string): Html | false {
  // The words follow the page being read, even where a card describes a page in the other
  // language.
  const words = wordsOf(page.language);
  const cards = addresses.map((address) => {
    // The addresses are listed without /en. An English page looks for the English version first
    // and falls back to the page at the plain address; an Arabic page goes straight to the latter.
    const english = page.language === 'en' && site.pages.get(`/en${address}`);
    const other = english || site.pages.get(address);
    const card = other && html`<small>${kicker(other, words)}</small><b>${other.fields.title}</b>`;
    return site.link(address, card, false, '');
  });
  // Without this check a page whose recommendations are all unwritten would show a heading over
  // nothing.
  if (cards.every((card) => card.empty)) return false;
  return html`
    <section class="sec in-w next">
      <h2>${title}</h2>
      <div class="more">${cards}</div>
    </section>
  `;
}

/** The pages that a page recommends in its fields. */
export function seeAlso(site: Site, page: Page): Html | false {
  // Not every kind of page has this field, and both a missing and an empty value end in false.
  const related = 'related' in page.fields && page.fields.related;
  return !!related && recommended(site, page, related, wordsOf(page.language)('اقرأ أيضاً', 'See also').text);
}

function shareBar(page: Page): Html {
  const words = wordsOf(page.language);
  // The title is encoded because it becomes part of a query string, where spaces, "&" or "#" would
  // cut it short or change the link.
  const [address, title] = [canonical(page.address), encodeURIComponent(page.fields.title)];
  const services = [
    [words('واتساب', 'WhatsApp'), `https://wa.me/?text=${title}%20${address}`],
    ['X', `https://x.com/intent/post?text=${title}&url=${address}`],
    ['LinkedIn', `https://www.linkedin.com/sharing/share-offsite/?url=${address}`],
  ] as const;
  return html`
    <div class="share">
      <span>${words('شارك المقال', 'Share')}</span>
      ${services.map(([name, target]) => html`<a class="btn sm" href="${target}" target="_blank" rel="noopener">${name}</a>`)}
      <button type="button" class="btn sm" id="cp">${words('نسخ الرابط', 'Copy link')}</button>
    </div>
  `;
}

export function article(page: Page<'article'>, site: Site): Drawn {
  const { address, language, fields } = page;
  const words = wordsOf(language);
  const { content, sections } = site.markdown(page);
  // The blog link, level and topic each follow the page's language. The text comes first in the
  // article, then the dated note and the share links, with further reading below.
  const main = html`
    <div class="prog" id="prog"></div>
    <header class="head in-w">
      <p class="crumb">
        ${site.link(`${language === 'en' ? '/en' : ''}/blog/`, topicOf(page))}
        <time datetime="${fields.date}">${dateInWords(fields.date, language)}</time>
        <span>${LEVELS[fields.level]?.[language === 'en' ? 1 : 0]}</span>
        <span>${minutesOf(page)}</span>
      </p>
      <h1>${fields.title}</h1>
      <p class="lead">${fields.summary}</p>
    </header>
    <div class="in-w">
      <div class="art">
        ${contents(sections, words('في هذا المقال', 'In this article').text)}
        <article class="prose">
          ${content}
          ${generalNote(page)}
          ${shareBar(page)}
        </article>
      </div>
    </div>
    ${recommended(site, page, fields.related, words('اقرأ بعده', 'Read next').text)}
  `;
  // The title and summary serve the page's head as well as the structured data, which uses the
  // schema.org names for an article. The canonical address there is the same one the share links
  // use.
  return {
    title: fields.title,
    description: fields.summary,
    main,
    scripts: ['reading-bar', 'copy-link'],
    data: {
      '@type': 'Article',
      headline: fields.title,
      description: fields.summary,
      datePublished: fields.date,
      inLanguage: language,
      mainEntityOfPage: canonical(address),
      publisher: { '@type': 'Organization', name: 'Tarqel' },
    },
  };
}
