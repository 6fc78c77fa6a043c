import { all } from './shared/elements.ts';
import { type Language, rememberLanguage } from './shared/language.ts';

/** Links to the other language remember it first, so that the page behind them doesn't send the visitor back. */
for (const link of all('a[data-language]'))
  link.addEventListener('click', () => rememberLanguage(link.dataset['language'] as Language));
