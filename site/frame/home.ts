/*
 * Draws a home page with an opening section and two empty places, and returns it with its title,
 * description and script. The wording is fixed in the code, so nothing is read from the site.
 */
import { html } from '../../src/kernel/html.ts';
import type { Drawn } from './layout.ts';
import type { Site } from './site.ts';
import { wordsOf } from './words.ts';

/**
 * Bound once for the whole module, since one page serves readers of Arabic and English alike.
 */
const words = wordsOf('both');

export function home(_site: Site): Drawn {
  // The two empty elements carry ids that links can aim at.
  const main = html`
    <section class="front">
      <div class="in-w">
        <div>
          <h1>
            ${words(
              'محاسبة شركتك، من أول فاتورة إلى إقفال السنة',
              'Your company’s accounts, from the first invoice to the year-end close',
            )}
          </h1>
          <p class="lead">
            ${words(
              'الفواتير والمشتريات والمخزون والرواتب في دفتر واحد. كل حركة قيد متوازن، وكل رقم في القوائم المالية يفتح على مستنده.',
              'Invoices, purchases, stock and payroll in one set of books. Every movement is a balanced entry, and every figure in the statements opens onto its document.',
            )}
          </p>
        </div>
      </div>
    </section>
    <div id="system"></div>
    <div id="careers"></div>
  `;
  // Title and description are in Arabic alone, unlike the text of the page, as they are passed on
  // as single strings.
  return {
    title: 'ترقل | منصة ERP سحابية للمحاسبة وإدارة الأعمال والتحليلات المالية',
    description: 'الفواتير والمشتريات والمخزون والرواتب في دفتر واحد، بقوانين ثماني دول عربية.',
    main,
    scripts: ['home'],
    overPicture: true,
  };
}
