/**
 * Runs in the head, before the page is drawn: visitors who chose English get the English twin of an Arabic page, and
 * pages that hold both languages begin in English. "?ar" keeps the Arabic page.
 */
{
  const root = document.documentElement;
  let language: string | null = null;
  try {
    language = localStorage.getItem('tq.site.lang');
  } catch {
    // Without storage, the page is Arabic.
  }
  const { twin } = root.dataset;
  if (language === 'en' && !twin) {
    root.lang = 'en';
    root.dir = 'ltr';
  } else if (language === 'en' && twin && !/[?&]ar(\W|$)/.test(location.search)) location.replace(twin);
}
