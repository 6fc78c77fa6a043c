/*
 * Wraps the content of a page in a complete HTML document and returns it as a string. The address
 * decides the language, the text direction, the twin and the links; the Drawn object brings the
 * content and may replace parts of the header. The Site tells which pages exist and where the
 * built assets lie. Its link method also notes unwritten pages in site.missing, so drawing a page
 * changes the Site.
 */
import { type Html, html, type Piece } from '../../src/kernel/html.ts';
import { seal } from '../../src/kernel/seal.ts';
import { isShared, languageOf } from './addresses.ts';
import { ico } from './icons.ts';
import { partOf } from './parts.ts';
import { type Site, textsOf } from './site.ts';
import { type Words, wordsOf } from './words.ts';

/** What stands around the content of every page. */

export interface Drawn {
  /**
   * May be given with or without the name of the site, because head adds the name where it is
   * missing.
   */
  title: string;
  description: string;
  main: Html;
  /** Names of scripts in site/scripts. */
  scripts?: readonly string[];
  /** Structured data for search engines. */
  data?: object;
  /** What the header shows instead of the links of the reading pages. */
  links?: Html;
  /**
   * Takes the place of the demo link and the sign-up button. An empty Html leaves that place
   * empty, while undefined brings the two back.
   */
  actions?: Html;
  /** The header is transparent as long as the page isn't scrolled. */
  overPicture?: boolean;
}

const NAME = { ar: 'ترقل', en: 'Tarqel' };

/** The address of a page for search engines. Settings in double braces are filled in by the server. */
export const canonical = (address: string): string => (address === '/home' ? '{{home}}' : `{{site}}${address}`);

/** "<" is written as a code, so that no text can end the script element. */
const dataBlock = (data: object): Html => html`
  <script type="application/ld+json">${html.trusted(JSON.stringify(data).replaceAll('<', '\\u003c'))}</script>
`;

function languageLinks(site: Site, address: string): Html | false {
  // The twin must point back to this address, or the two pages would be announced as translations
  // of each other on one side only.
  const twin = site.twin(address);
  // An overview whose twin is an index is no translation of it.
  if (!twin || site.twin(twin) !== address) return false;
  // Puts the Arabic address first whichever page is drawn. With /en/demo and its twin /demo the
  // pair is /demo, /en/demo, and drawing /demo gives the same pair, so both pages carry identical
  // alternate links.
  const [ar, en] = address.startsWith('/en/') ? [twin, address] : [address, twin];
  return html`
    <link rel="alternate" hreflang="ar" href="${canonical(ar)}">
    <link rel="alternate" hreflang="en" href="${canonical(en)}">
    <link rel="alternate" hreflang="x-default" href="${canonical(ar)}">
  `;
}

/** Scripts in the head run before the page is drawn: they may leave it for its twin. */
function languageScript(site: Site, address: string): Html | false {
  if (address.startsWith('/en/')) return false;
  // A page that switches in place or has a written twin gets the first script, an Arabic page
  // without a twin the second.
  const name = isShared(address) || site.twin(address) ? 'remembered-language' : 'arabic-only';
  const script = site.assets.script(name);
  // A module waits until the document is parsed. The other script is a classic one and holds up
  // parsing, so it can act before the body appears. Without a built script the result is false and
  // nothing is written.
  return !!script && html`<script src="${script}"${name === 'arabic-only' && html` type="module"`}></script>`;
}

function head(site: Site, address: string, drawn: Drawn): Html {
  const language = languageOf(address);
  // "Security" becomes "Security · Tarqel", but a title that already contains the name in the
  // page's language stays as it is, so the name isn't doubled.
  const title = drawn.title.includes(NAME[language]) ? drawn.title : `${drawn.title} · ${NAME[language]}`;
  // The font rules stand inline, and the files this language needs first are preloaded. Their
  // crossorigin attribute is required: browsers fetch fonts in CORS mode and would otherwise load
  // a preloaded file a second time.
  const { style, fonts } = site.assets;
  return html`
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <title>${title}</title>
    ${languageScript(site, address)}
    <meta name="description" content="${drawn.description}">
    <link rel="canonical" href="${canonical(address)}">
    ${languageLinks(site, address)}
    <meta property="og:title" content="${title}">
    <meta property="og:description" content="${drawn.description}">
    <meta property="og:url" content="${canonical(address)}">
    <meta property="og:image" content="{{site}}/icons/icon-512.png">
    <link rel="icon" href="/icons/favicon-32.png" sizes="32x32">
    <link rel="icon" href="/icons/icon.svg" type="image/svg+xml">
    ${fonts.first[language].map((file) => html`<link rel="preload" href="${file}" as="font" type="font/woff2" crossorigin>`)}
    <style>${html.trusted(fonts.css)}</style>
    <link rel="stylesheet" href="${style}">
    ${drawn.data && dataBlock({ '@context': 'https://schema.org', ...drawn.data })}
  `;
}

/**
 * The label uses one language even where the visible name comes in both, since an attribute can't
 * hold the markup that words may return. The seal is hidden from screen readers because the label
 * already names the link.
 */
const brand = (words: Words, language: 'ar' | 'en'): Html => html`
  <a class="brand" href="/home" aria-label="${NAME[language]}">
    ${seal(html`width="40" height="40" aria-hidden="true"`)}
    <span>${words(NAME.ar, NAME.en)}</span>
  </a>
`;

/** The button of pages that switch in place, or the link to the page in the other language. */
function languageControl(site: Site, address: string): Html {
  if (isShared(address)) return html`<button type="button" class="lang" id="lang">EN</button>`;
  const twin = site.twin(address);
  // Without a twin there is nothing to lead to, and an empty element stands where the control
  // would be.
  if (!twin) return html`<span class="lang"></span>`;
  return address.startsWith('/en/')
    ? html`<a class="lang" href="${twin}" data-language="ar" hreflang="ar" title="Arabic version">AR</a>`
    : html`<a class="lang" href="${twin}" data-language="en" hreflang="en" title="English version">EN</a>`;
}

/** The sections of the site for those who read. English pages lead to what there is in English. */
function sectionLinks(site: Site, address: string, words: Words): Html {
  // The last English entry leads out of /en/, and the English list has no Arabic texts to offer.
  const sections: [string, string, string][] = address.startsWith('/en/')
    ? [
        ['/en/blog/', '', 'Articles'],
        ['/en/sectors/', '', 'Sectors'],
        ['/en/glossary/', '', 'Glossary'],
        ['/eos-calculator', '', 'Calculator'],
      ]
    : [
        ['/blog/', 'المقالات', 'Articles'],
        ['/tools/', 'الحاسبات', 'Calculators'],
        ['/glossary/', 'المصطلحات', 'Glossary'],
        ['/help/', 'المساعدة', 'Help'],
      ];
  // A page below a section marks it too: /blog/ itself gives aria-current "page", an article under
  // it gives "true". The end-of-service calculator lies outside /tools/ and needs its own test.
  // The empty last argument makes the link to an unwritten section vanish instead of leaving its
  // bare name.
  return html`${sections.map(([section, ar, en]) => {
    const isHere = address.startsWith(section) || (section === '/tools/' && address === '/eos-calculator');
    return site.link(
      section,
      words(ar, en),
      isHere && html`class="on" aria-current="${address === section ? 'page' : 'true'}"`,
      '',
    );
  })}`;
}

/**
 * Links given by the page replace the section links and also drop the demo link inside the menu.
 * The test is for undefined, so even an empty Html counts as given.
 */
function header(site: Site, address: string, drawn: Drawn, words: Words): Html {
  const language = languageOf(address);
  const demo = language === 'en' ? '/en/demo' : '/demo';
  // Drawn up to twice with different classes, once in the menu and once beside it. Both disappear
  // while the demo page isn't written.
  const demoLink = (name: string): Html => site.link(demo, words('احجز عرضاً', 'Book a demo'), html`class="${name}"`, '');
  return html`
    <header class="top${!drawn.overPicture && ' paper'}" id="top">
      <div class="in-w">
        ${brand(words, language)}
        <nav id="nav" aria-label="${language === 'en' ? 'Sections' : 'الأقسام'}">
          ${drawn.links ?? sectionLinks(site, address, words)}
          ${!drawn.links && demoLink('menu-only')}
        </nav>
        ${languageControl(site, address)}
        ${
          drawn.actions ??
          html`
            ${demoLink('signin')}
            <a class="btn primary sm" href="{{app}}?signup">${words('أنشئ حسابك', 'Create an account')}</a>
          `
        }
        <button
          type="button"
          class="burger"
          id="burger"
          aria-expanded="false"
          aria-controls="nav"
          aria-label="${language === 'en' ? 'Menu' : 'القائمة'}"
        >
          ${ico('menu', 24)}
        </button>
      </div>
    </header>
  `;
}

/**
 * Without an English address, English pages link to the first address under the English name.
 */
type FooterLink = readonly [address: string, ar: string, en: string, englishAddress?: string];

/**
 * Built once when the module loads. The careers entry exists as long as partOf finds a part for
 * /home. Anchors such as #system must match an id in the target page, or checkLinks refuses the
 * link.
 */
const FOOTER: readonly (readonly [ar: string, en: string, links: readonly FooterLink[]])[] = [
  [
    'النظام',
    'The system',
    [
      ['/home#system', 'الأقسام', 'Sections'],
      ['/sectors/', 'القطاعات', 'Sectors', '/en/sectors/'],
      ['/security', 'الأمان', 'Security', '/en/security'],
      ['/migrate', 'نقل بياناتك', 'Moving your data', '/en/migrate'],
      ['/why', 'ليه ترقل', 'Why Tarqel'],
    ],
  ],
  [
    'للمحاسب',
    'For accountants',
    [
      ['/blog/', 'المقالات', 'Articles', '/en/blog/'],
      ['/tools/', 'الحاسبات', 'Calculators', '/eos-calculator'],
      ['/glossary/', 'المصطلحات', 'Glossary', '/en/glossary/'],
      ['/help/', 'مركز المساعدة', 'Help centre'],
      ['/partners', 'الشركاء', 'Partners', '/en/partners'],
    ],
  ],
  [
    'الشركة',
    'Company',
    [
      ['/demo', 'احجز عرضاً', 'Book a demo', '/en/demo'],
      ...(partOf('/home') ? [['/home#careers', 'الوظائف', 'Careers'] as const] : []),
      ['/privacy', 'الخصوصية', 'Privacy'],
      ['/terms', 'شروط الاستخدام', 'Terms of use'],
      ['/subscription', 'اتفاقية الاشتراك', 'Subscription agreement'],
      ['/dpa', 'معالجة البيانات', 'Data processing'],
    ],
  ],
];

function footer(site: Site, address: string, words: Words): Html {
  const language = languageOf(address);
  const item = ([target, ar, en, english]: FooterLink): Piece => {
    // On an English page the security entry leads to /en/security, while the privacy entry has no
    // English address and keeps /privacy.
    const link = site.link((language === 'en' && english) || target, words(ar, en), false, '');
    // The link comes back empty when its page isn't written, and the list item must go with it, or
    // an empty bullet would remain.
    return !link.empty && html`<li>${link}</li>`;
  };
  return html`
    <footer class="foot">
      <div class="in-w">
        <div>
          ${brand(words, language)}
          <p>
            ${words(
              'نظام محاسبة وإدارة أعمال سحابي للشركات الصغيرة والمتوسطة.',
              'Cloud accounting and business management for small and medium companies.',
            )}
          </p>
        </div>
        ${FOOTER.map(([ar, en, links]) => html`<div><h2>${words(ar, en)}</h2><ul>${links.map(item)}</ul></div>`)}
        <p class="base">
          <span>© <span id="yr"></span> ${words('{{operator.ar}}', '{{operator.en}}')}</span>
          <a href="mailto:{{support}}">{{support}}</a>
        </p>
      </div>
    </footer>
  `;
}

export function layout(site: Site, address: string, drawn: Drawn): string {
  const language = languageOf(address);
  // Not the same as the language: a shared page has one language for its lang attribute, but its
  // words carry both texts.
  const words = wordsOf(textsOf(address));
  // Left out on English pages, so the data-twin attribute appears on pages outside /en/ that have
  // a written counterpart.
  const twin = !address.startsWith('/en/') && site.twin(address);
  // Shared pages switch in place and have no link to another page in the language control, so they
  // do without this script.
  const control = isShared(address) ? [] : ['language-links'];
  // Keeps the order of the names, with the header first and the page's own scripts last. A name
  // for which no script was built is dropped without an error, so a misspelled one shows up merely
  // as a script missing from the page.
  const scripts = ['header', ...control, ...(drawn.scripts ?? [])].flatMap((name) => site.assets.script(name) ?? []);
  const page = html`
    <html lang="${language}" dir="${language === 'en' ? 'ltr' : 'rtl'}"${twin && html` data-twin="${twin}"`}>
      <head>${head(site, address, drawn)}</head>
      <body>
        <a class="skip" href="#main">${words('انتقل إلى المحتوى', 'Skip to the content')}</a>
        ${header(site, address, drawn, words)}
        <main id="main"${!drawn.overPicture && html` class="page"`}>${drawn.main}</main>
        ${footer(site, address, words)}
        ${[...scripts, '/zerik.js'].map((file) => html`<script type="module" src="${file}"></script>`)}
      </body>
    </html>
  `;
  // The doctype has to come before everything else, or browsers lay the page out in quirks mode.
  return `<!doctype html>\n${page.text}\n`;
}
