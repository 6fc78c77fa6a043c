/*
 * Switches a page that holds both languages by changing the root's language and direction, and
 * remembers the choice.
 */
import { byId, root } from './shared/elements.ts';
import { type Language, rememberedLanguage, rememberLanguage } from './shared/language.ts';

/** Switches a page that holds both languages. */
const button = byId('lang');

function show(language: Language): void {
  root.lang = language;
  root.dir = language === 'en' ? 'ltr' : 'rtl';
  if (button) button.textContent = language === 'en' ? 'ع' : 'EN';
  // The title stays as it is if the page gives none for this language.
  document.title = byId('titles')?.dataset[language] ?? document.title;
  rememberLanguage(language);
}

button?.addEventListener('click', () => show(root.lang === 'en' ? 'ar' : 'en'));
if (rememberedLanguage() === 'en') show('en');
