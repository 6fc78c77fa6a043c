import { P, setP } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';

const KEY = 'tarqel.v2.prefs';
const PHONE = '(max-width: 760px)';

/** Whether the page was last drawn in the phone layout. */
export let LAST_M: boolean | undefined;

export const isMobile = (): boolean => (P.view === 'auto' ? matchMedia(PHONE).matches : P.view === 'mobile');

/** The menu is a column of icons. In a narrow window it is a drawer with all names, whatever the user prefers. */
export const isRail = (): boolean => !!P.rail && !isMobile() && matchMedia('(min-width: 981px)').matches;

export const isDark = (): boolean =>
  P.theme === 'dark' || (P.theme === 'auto' && matchMedia('(prefers-color-scheme: dark)').matches);

/** The device asks for reduced motion. */
export const isStill = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Stores the preferences in this browser. If that fails, they last until the page is closed. */
export function savePrefs(): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(P));
  } catch {}
}

export function loadPrefs(): void {
  try {
    setP({ ...P, ...JSON.parse(localStorage.getItem(KEY) ?? '{}') });
  } catch {}
  takeLanguage();
}

/** The website names its visitor's language in the address. It counts once: a reload keeps what is chosen here. */
function takeLanguage(): void {
  const address = new URL(location.href);
  const lang = address.searchParams.get('lang');
  if (lang !== 'ar' && lang !== 'en') return;
  address.searchParams.delete('lang');
  history.replaceState(null, '', address);
  P.lang = lang;
  savePrefs();
}

/** Applies language, direction, theme and layout to the page. */
export function applyLangTheme(): void {
  LAST_M = isMobile();
  const { documentElement: root, body } = document;
  body.classList.toggle('m', LAST_M);
  body.classList.toggle('rail', !!P.rail && !LAST_M);
  // Setting it again would lay out the whole page anew.
  if (root.lang !== P.lang) root.lang = P.lang;
  const dir = P.lang === 'en' ? 'ltr' : 'rtl';
  if (root.dir !== dir) root.dir = dir;
  if (P.theme === 'auto') delete root.dataset['theme'];
  else root.dataset['theme'] = P.theme;
  document.title = L('ترقل', 'Tarqel');
}
