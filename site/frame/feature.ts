/*
 * Draws the pages of features and sectors from the sections of their markdown. A section with
 * steps becomes a figure of buttons and papers, any other becomes prose beside its heading. Sector
 * pages also get a note on how the activity is opened, and all end with related links. Names such
 * as {{app}} and {{support}} pass through as they are, to be filled in after the build.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { seeAlso } from './article.ts';
import type { Drawn } from './layout.ts';
import type { Section, Step } from './markdown.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';
import { type Words, wordsOf } from './words.ts';

/** Four papers, of which one lies on the desk at a time. Without a script all are there. */
const figure = (steps: readonly Step[]): Html => html`
  <div class="kv" data-p="all">
    <div class="kv-steps">
      ${steps.map(({ title, text }) => html`<button type="button"><b>${title}</b><small>${text}</small></button>`)}
    </div>
    <div class="kv-desk">${steps.map(({ paper }) => html`<article class="sheet">${paper}</article>`)}</div>
  </div>
`;

/**
 * Steps take the place of the prose: when a section has them, its content is not drawn. The id
 * makes the section a target for links, so changing it breaks anchors that point here.
 */
const section = ({ id, title, content, steps }: Section): Html => html`
  <section class="sec in-w" id="${id}">
    <div class="two${steps && ' wide'}">
      <header><h2>${title}</h2></header>
      ${steps ? figure(steps) : html`<div class="prose">${content}</div>`}
    </div>
  </section>
`;

/** Subscribers can't choose the activity of their company or switch on its modules: the operator's team does. */
const activityNote = (words: Words): Html => html`
  <section class="sec in-w" id="activity">
    <div class="two">
      <header><h2>${words('افتح شركتك بنشاطها', 'Open your company with its activity')}</h2></header>
      <div class="prose">
        <p>
          ${words('دليل حسابات النشاط ووحداته يفتحها فريقنا. راسلنا قبل أن تبدأ على', 'Our team sets up the chart of accounts and the modules of your activity. Before you begin, write to')}
          ${' '}<a href="mailto:{{support}}">{{support}}</a>${words(
            '، فنفتح شركتك بها. وإذا كانت مفتوحة من قبل فعّلنا لها الوحدات. ما فُتح لك تجده في الإعدادات تحت «النشاط والوحدات».',
            ', and we open your company with them. If it is open already, we switch on the modules. What you have is in the settings, under “Activity & modules”.',
          )}
        </p>
      </div>
    </div>
  </section>
`;

/** A page about a part of the system, or about what it does for a sector. */
export function feature(page: Page<'feature' | 'sector'>, site: Site): Drawn {
  // The kind of the page matters only for the activity note further down; everything else is the
  // same for features and sectors.
  const { fields, language } = page;
  const words = wordsOf(language);
  // The markdown is drawn before the frame around it, so an unknown figure or a wrong sum in the
  // text throws here and no page comes out.
  const { sections } = site.markdown(page);
  // The demo page has one address per language, while the sign-up link is the same for both.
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
    ${page.kind === 'sector' && activityNote(words)}
    ${seeAlso(site, page)}
  `;
  // One section with steps is enough to load the script. Pages of plain prose load none.
  const hasFigure = sections.some(({ steps }) => steps);
  return { title: fields.title, description: fields.summary, main, scripts: hasFigure ? ['steps'] : [] };
}
