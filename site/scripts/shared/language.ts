import { root } from './elements.ts';

/** The visitor's language, remembered in the browser. */
const KEY = 'tq.site.lang';

export type Language = 'ar' | 'en';

/** The language in which the page is shown now. */
export const pageLanguage = (): Language => (root.lang === 'en' ? 'en' : 'ar');

/** Without storage, or without a choice, it is Arabic. */
export function rememberedLanguage(): Language {
  try {
    return localStorage.getItem(KEY) === 'en' ? 'en' : 'ar';
  } catch {
    return 'ar';
  }
}

export function rememberLanguage(language: Language): void {
  try {
    localStorage.setItem(KEY, language);
  } catch {
    // The page switches all the same.
  }
}
