/*
 * Puts the sections of the home page in order and returns them with the header links, scripts and
 * structured data that the layout needs. Most sections are constants rendered on import; the rest
 * are drawn here, for the given site. Optional parts decide together what appears: without the
 * forms, the video or the tour, the links and buttons that lead to them change or go as well.
 */
import { type Html, html } from '../../../src/kernel/html.ts';
import { ico } from '../icons.ts';
import type { Drawn } from '../layout.ts';
import { partOf } from '../parts.ts';
import type { Site } from '../site.ts';
import { assistant } from './assistant.ts';
import { countries } from './countries.ts';
import { words } from './ledger.ts';
import { opening } from './opening.ts';
import { showcase } from './showcase.ts';
import { supplierBill } from './supplier-bill.ts';
import { laws, modules } from './system.ts';
import { hasVideo, tour, video } from './tour.ts';

/** The home page, in both languages. */
export function home(site: Site): Drawn {
  // The forms for a trial and for applicants.
  const forms = partOf('/home');
  // With the forms on the page, the button jumps to them; otherwise it leads to the sign-up of the
  // application. The name is joined straight onto the class, so it needs a leading space, as in '
  // sm'.
  const trial = (name: string, ar: string, en: string): Html =>
    html`<a class="btn primary${name}" href="${forms ? '#trial' : '{{app}}?signup'}">${words(ar, en)}</a>`;
  // The button that opens the video and the dialog at the end both depend on hasVideo, so neither
  // appears without the other.
  const main = html`
    ${opening(html`
      ${trial('', 'اطلب تجربة مجانية', 'Request a free trial')}
      ${hasVideo && html`<button type="button" class="btn" id="playtour">${ico('play', 18)}${words('شاهد الجولة', 'Watch the tour')}</button>`}
    `)}
    ${showcase}
    ${laws}
    ${supplierBill}
    ${modules(site)}
    ${countries}
    ${tour}
    ${assistant}
    ${forms?.draw(words, site)}
    ${video}
  `;
  const links = html`
    <a href="#system">${words('النظام', 'The system')}</a>
    <a href="#gulf">${words('قوانين بلدك', 'Your country')}</a>
    ${tour && html`<a href="#tour">${words('جولة', 'Tour')}</a>`}
    ${forms && html`<a href="#trial">${words('تجربة مجانية', 'Free trial')}</a>`}
    ${site.link('/blog/', words('المقالات', 'Articles'), false, '')}
    ${site.link('/help/', words('المساعدة', 'Help'), false, '')}
    <a class="menu-only js-app" href="{{app}}">${words('دخول', 'Sign in')}</a>
  `;
  // The names in double braces are placeholders, which this function passes on unfilled.
  return {
    title: 'ترقل | منصة ERP سحابية للمحاسبة وإدارة الأعمال والتحليلات المالية',
    description: 'الفواتير والمشتريات والمخزون والرواتب في دفتر واحد، بقوانين ثماني دول عربية. بالعربية والإنجليزية.',
    main,
    links,
    actions: html`
      <a class="signin js-app" href="{{app}}">${words('دخول', 'Sign in')}</a>
      ${trial(' sm', 'اطلب تجربة', 'Request a trial')}
    `,
    scripts: ['home', 'steps', ...(forms?.scripts ?? [])],
    overPicture: true,
    data: {
      '@type': 'Organization',
      name: 'Tarqel',
      alternateName: 'ترقل',
      url: '{{home}}',
      logo: '{{site}}/icons/icon-512.png',
    },
  };
}
