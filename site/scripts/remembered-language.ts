/**
 * Runs in the head, before the page is drawn: visitors who chose English get the English twin of an Arabic page, and
 * pages that hold both languages begin in English. "?ar" keeps the Arabic page. Links of the application to pages that hold
 * both languages name the language: "?lang=en".
 */
{
  const root = document.documentElement;
  let language = new URLSearchParams(location.search).get('lang');
  try {
    if (language === 'ar' || language === 'en') localStorage.setItem('tq.site.lang', language);
    language = localStorage.getItem('tq.site.lang');
  } catch {
    // Without storage, the page is Arabic unless its address names a language.
  }
  const { twin } = root.dataset;
  if (language === 'en' && !twin) {
    root.lang = 'en';
    root.dir = 'ltr';
  } else if (language === 'en' && twin && !/[?&]ar(\W|$)/.test(location.search)) location.replace(twin);
}
