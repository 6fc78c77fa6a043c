import { type Html, html } from '../../src/kernel/html.ts';
import { seeAlso } from './article.ts';
import type { Drawn } from './layout.ts';
import type { Section, Step } from './markdown.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';
import { wordsOf } from './words.ts';

/** Four papers, of which one lies on the desk at a time. Without a script all are there. */
const figure = (steps: readonly Step[]): Html => html`
  <div class="kv" data-p="all">
    <div class="kv-steps">
      ${steps.map(({ title, text }) => html`<button type="button"><b>${title}</b><small>${text}</small></button>`)}
    </div>
    <div class="kv-desk">${steps.map(({ paper }) => html`<article class="sheet">${paper}</article>`)}</div>
  </div>
`;

const section = ({ id, title, content, steps }: Section): Html => html`
  <section class="sec in-w" id="${id}">
    <div class="two${steps && ' wide'}">
      <header><h2>${title}</h2></header>
      ${steps ? figure(steps) : html`<div class="prose">${content}</div>`}
    </div>
  </section>
`;

/** A page about a part of the system, or about what it does for a sector. */
export function feature(page: Page<'feature' | 'sector'>, site: Site): Drawn {
  const { fields, language } = page;
  const words = wordsOf(language);
  const { sections } = site.markdown(page);
  const demo = language === 'en' ? '/en/demo' : '/demo';
  const main = html`
    <header class="head in-w">
      <h1>${fields.title}</h1>
      <p class="lead">${fields.summary}</p>
      <div class="acts">
        <a class="btn primary" href="{{app}}?signup">${words('أنشئ حسابك', 'Create an account')}</a>
        ${site.link(demo, words('احجز عرضاً', 'Book a demo'), html`class="btn"`, '')}
      </div>
    </header>
    ${sections.map(section)}
    ${seeAlso(site, page)}
  `;
  const hasFigure = sections.some(({ steps }) => steps);
  return { title: fields.title, description: fields.summary, main, scripts: hasFigure ? ['steps'] : [] };
}
