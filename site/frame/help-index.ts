/*
 * Lists the Arabic help pages as cards under their groups, with a search field above and a hidden
 * line for a search without results. The order within a group comes from one list of all topics in
 * which the most needed have been moved to the front.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { ico } from './icons.ts';
import type { Drawn } from './layout.ts';
import type { Page } from './page.ts';
import type { Site } from './site.ts';
import { HELP_GROUPS } from './topics.ts';

/**
 * The words field is part of the search text but is not shown, so a topic can be found by terms
 * its title lacks.
 */
const card = ({ address, fields }: Page<'help'>): Html => html`
  <a class="card" href="${address}" data-q="${`${fields.title} ${fields.summary} ${fields.words}`.toLowerCase()}">
    <b>${fields.title}</b>
    <p>${fields.summary}</p>
  </a>
`;

/** What people need most stands first in its group. */
const FIRST = ['sales-invoice', 'customer-payment', 'supplier-bill', 'goods-receipt', 'payroll', 'vat-return'];

/** The help centre: all topics in groups, with a search field. It is there in Arabic only. */
export function helpIndex({ fields }: Page, site: Site): Drawn {
  const all = site.ofKind('help', false);
  // A name without a page yields an empty list, which flatMap drops, so a renamed topic loses its
  // place in front without an error.
  const first = FIRST.flatMap((name) => all.find(({ address }) => address === `/help/${name}`) ?? []);
  // A set keeps the order of insertion and takes each page once. The needed topics therefore come
  // first and are not repeated when the full list follows.
  const topics = new Set([...first, ...all]);
  // Groups follow the order of HELP_GROUPS, and one without topics gets no heading. A page whose
  // group is not a key there appears nowhere in the index.
  const groups = Object.entries(HELP_GROUPS).map(([key, [name]]) => {
    const cards = [...topics].filter(({ fields }) => fields.group === key).map(card);
    return cards.length > 0 && html`<section class="hgrp"><h2>${name}</h2><div>${cards}</div></section>`;
  });
  const main = html`
    <header class="head in-w">
      <h1>${fields.title}</h1>
      <p class="lead">${fields.summary}</p>
      <div class="find">
        ${ico('search', 24)}
        <input class="in-f" id="hq" type="search" placeholder="ابحث: إشعار دائن، جرد، إقفال…" aria-label="ابحث في المساعدة">
      </div>
    </header>
    <div class="in-w">
      ${groups}
      <p class="none" id="hn" hidden>لا نتائج بهذه الكلمات. جرّب كلمة أقصر، أو راسلنا على <a class="link" href="mailto:{{support}}">{{support}}</a>.</p>
    </div>
  `;
  return { title: fields.title, description: fields.summary, main, scripts: ['help-search'] };
}
