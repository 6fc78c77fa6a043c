/*
 * Switches the home page between Arabic and English in place, without loading another page. The
 * language on the root element is the shared state: the button reads it to decide where to go, and
 * other scripts read it for their texts. The markup starts in Arabic, so only a remembered English
 * needs a switch at the start.
 */
import { all, byId, root } from '../shared/elements.ts';
import { type Language, rememberedLanguage, rememberLanguage } from '../shared/language.ts';

/** Switches the home page between its languages, with the names that only screen readers and tooltips give. */
const LABELS = new Map([
  ['ترقل', 'Tarqel'],
  ['الأقسام', 'Sections'],
  ['القائمة', 'Menu'],
  ['مثال لقفل شهر في ترقل', 'Example of a month-end close in Tarqel'],
  ['اسحب الزرك', 'Drag the seal'],
  ['ترقل بالأرقام', 'Tarqel in numbers'],
  ['جولة', 'Tour'],
  ['مثال لإقفال شهر', 'Example of a month-end close'],
  ['واتساب', 'WhatsApp'],
  ['جولة في نظام ترقل', 'A tour of Tarqel'],
  ['إغلاق', 'Close'],
  ['لوحات نموذجية', 'Sample dashboards'],
  ['الدولة', 'Country'],
]);

const TITLES: Readonly<Record<Language, string>> = {
  ar: 'ترقل | منصة ERP سحابية للمحاسبة وإدارة الأعمال والتحليلات المالية',
  en: 'Tarqel | Cloud ERP for business management and financial analytics',
};

function translateLabels(language: Language): void {
  for (const element of all('[aria-label], [title]'))
    for (const [attribute, kept] of [
      ['aria-label', 'oLabel'],
      ['title', 'oTitle'],
    ] as const) {
      // The first pass finds the Arabic text in the attribute and keeps it in the dataset. Later
      // passes need that copy, because the attribute may read "Menu" by then and the map is keyed
      // by Arabic.
      const arabic = element.dataset[kept] ?? element.getAttribute(attribute) ?? '';
      const english = LABELS.get(arabic);
      // A text without a translation stays as it is in both languages.
      if (!english) continue;
      element.dataset[kept] = arabic;
      element.setAttribute(attribute, language === 'en' ? english : arabic);
    }
}

function setLang(language: Language): void {
  root.lang = language;
  root.dir = language === 'en' ? 'ltr' : 'rtl';
  const button = byId('lang');
  // The button names the language it leads to, not the current one.
  if (button) button.textContent = language === 'en' ? 'AR' : 'EN';
  translateLabels(language);
  document.title = TITLES[language];
  rememberLanguage(language);
}

byId('lang')?.addEventListener('click', () => setLang(root.lang === 'en' ? 'ar' : 'en'));
// The root may already be marked English by the script in the head; this call brings the labels,
// title and button in line.
if (rememberedLanguage() === 'en') setLang('en');
