import { all } from './shared/elements.ts';
import { type Language, rememberLanguage } from './shared/language.ts';

/**
 * Links to the other language remember it first, so that the page behind them doesn't send the visitor back. All other
 * links of an English page remember English: the home page and the legal pages hold both languages.
 */
for (const link of all('a[data-language], :root[lang="en"] a[href^="/"]'))
  link.addEventListener('click', () => rememberLanguage((link.dataset['language'] ?? 'en') as Language));
