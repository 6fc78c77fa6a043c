/** Remembers English and opens the home page. */
try {
  localStorage.setItem('tq.site.lang', 'en');
} catch {
  // Without storage, the home page opens in Arabic.
}
location.replace('/home');
