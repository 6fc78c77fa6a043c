/** The addresses of the website. A page that isn't written yet is reported by the build, and links to it are left out. */

export type Language = 'ar' | 'en';

const within = (folder: string, names: string): string[] =>
  names
    .trim()
    .split(/\s+/)
    .map((name) => folder + name);

/** Arabic pages with an English twin at the same address under /en. */
const PAIRED = [
  ...within(
    '/blog/',
    `accounting-basics accounting-cycle adjusting-entries cash-forecast chart-of-accounts consolidation earned-value
    end-of-service-saudi feasibility-study financial-kpis financial-ratios ifrs-15 ifrs-16 ifrs-18 ifrs-intro
    ifrs15-over-time uae-corporate-tax vat-saudi vat-uae`,
  ),
  ...within('/features/', 'accounting bookkeeping financial-analysis hr-payroll month-end-close projects'),
  ...within(
    '/sectors/',
    `clinics contracting ecommerce education fitness manufacturing real-estate restaurants retail services trading
    transport warehousing`,
  ),
  ...['/404', '/blog/', '/demo', '/glossary/', '/migrate', '/partners', '/security', '/sectors/'],
];

const ARABIC_ONLY = [
  ...within(
    '/blog/',
    `accrual-vs-cash activity-ratios balance-sheet bank-reconciliation break-even budgeting cash-flow-statement
    cost-centres depreciation-methods double-entry dupont-analysis ebitda egypt-corporate-tax egypt-salary-tax
    final-accounts gst-jordan horizontal-vertical-analysis income-statement inventory-valuation landed-costs
    leverage-ratios liquidity-ratios margin-vs-markup month-end-close product-costing profitability-ratios roi
    saudi-zakat sensitivity-analysis trial-balance vat-bahrain vat-egypt vat-gulf-egypt-jordan vat-oman wht-egypt
    wht-jordan wht-oman wht-saudi wht-uae working-capital learn`,
  ),
  ...within('/tools/', 'break-even margin cash-runway egypt-salary gosi vat zakat'),
  ...['/help/', '/tools/'],
];

/** The help centre names its topics itself: every file in its folder is one. */
const isHelpTopic = (address: string): boolean => /^\/help\/[a-z\d-]+$/.test(address);

const ENGLISH_ONLY = ['/en/blog/learn'];

/** Pages that hold both languages and switch in place. */
const SHARED = ['/home', '/dpa', '/privacy', '/subscription', '/terms', '/why', '/eos-calculator'];

export const isShared = (address: string): boolean => SHARED.includes(address);

/** Every page that is to be there, without the topics of the help centre. */
export const ADDRESSES: readonly string[] = [
  ...SHARED,
  ...PAIRED,
  ...PAIRED.map((address) => `/en${address}`),
  ...ARABIC_ONLY,
  ...ENGLISH_ONLY,
];

export const isKnown = (address: string): boolean => ADDRESSES.includes(address) || isHelpTopic(address);

export const languageOf = (address: string): Language => (address.startsWith('/en/') ? 'en' : 'ar');

/** The page in the other language to which the header leads. */
export function twinOf(address: string): string | undefined {
  if (address.startsWith('/en/')) return address.slice(3);
  // Its matter is spread over several English articles.
  if (address === '/blog/vat-gulf-egypt-jordan') return '/en/blog/';
  return PAIRED.includes(address) ? `/en${address}` : undefined;
}
