import { rememberedLanguage } from './shared/language.ts';

/** Tells visitors who chose English that a page is there in Arabic only. */
if (rememberedLanguage() === 'en') {
  const notice = document.createElement('p');
  notice.id = 'arOnly';
  notice.lang = 'en';
  const link = Object.assign(document.createElement('a'), { href: '/home', textContent: 'Back to the English site' });
  notice.append('This page is available in Arabic only. ', link);
  document.body.prepend(notice);
}
