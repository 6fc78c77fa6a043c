/*
 * Shows the panel of one country at a time and works its tabs by mouse and keyboard. Clicks, keys
 * and the first choice all go through `select`, which updates tabs and panels and stores the code.
 * If no starting candidate has a tab, the page stays as its markup has it.
 */
import { all, byId, root } from '../shared/elements.ts';

/** The countries' tabs. The choice is remembered; at first the time zone of the browser decides. */
const KEY = 'tq.site.cty';

const ZONES: Readonly<Record<string, string>> = {
  'Asia/Riyadh': 'SA',
  'Asia/Dubai': 'AE',
  'Asia/Muscat': 'OM',
  'Asia/Qatar': 'QA',
  'Asia/Bahrain': 'BH',
  'Asia/Kuwait': 'KW',
  'Asia/Amman': 'JO',
  'Africa/Cairo': 'EG',
};

const strip = byId('cx');
const tabs = strip ? all('[role="tab"]', strip) : [];

function select(code: string, byKey = false): void {
  for (const tab of tabs) {
    const isChosen = tab.dataset['c'] === code;
    tab.setAttribute('aria-selected', String(isChosen));
    // Only the chosen tab can be reached with the Tab key; the arrow keys lead to the others.
    tab.tabIndex = isChosen ? 0 : -1;
    const panel = byId(tab.getAttribute('aria-controls') ?? '');
    if (panel) panel.hidden = !isChosen;
    if (!isChosen || !strip) continue;
    if (strip.scrollWidth > strip.clientWidth) {
      const left = tab.getBoundingClientRect().left - strip.getBoundingClientRect().left;
      // Brings the tab to the middle by moving the strip alone, not the page. In a strip 300 wide,
      // a tab 100 wide that starts at 250 needs 250 - (300 - 100) / 2 = 150.
      strip.scrollBy({ left: left - (strip.clientWidth - tab.offsetWidth) / 2 });
    }
    if (byKey) tab.focus({ preventScroll: true });
  }
  try {
    localStorage.setItem(KEY, code);
  } catch {
    // The choice lasts as long as the page.
  }
}

function remembered(): string | null {
  try {
    return localStorage.getItem(KEY);
  } catch {
    return null;
  }
}

function placeAfter(key: string, at: number): number | undefined {
  // Arrows follow the reading direction, so in Arabic the left one goes forward.
  const [next, back] = root.dir === 'rtl' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft'];
  if (key === next) return (at + 1) % tabs.length;
  // Adding the length avoids a negative place: from the first of 8 tabs, (0 + 8 - 1) % 8 gives 7,
  // the last.
  if (key === back) return (at + tabs.length - 1) % tabs.length;
  if (key === 'Home') return 0;
  return key === 'End' ? tabs.length - 1 : undefined;
}

tabs.forEach((tab, at) => {
  tab.addEventListener('click', () => select(tab.dataset['c'] ?? ''));
  tab.addEventListener('keydown', (event) => {
    // Other keys give -1, where there is no tab, and so keep their usual effect.
    const chosen = tabs[placeAfter(event.key, at) ?? -1];
    // Together with Alt or Cmd, arrow keys go back and forward in the browser's history.
    if (!chosen || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    select(chosen.dataset['c'] ?? '', true);
  });
});

/**
 * In order of precedence: "#c-eg" in the address gives "EG" and beats the stored choice, which
 * beats the time zone. A code without a tab is passed over.
 */
const candidates = [
  /^#c-([a-z]{2})$/.exec(location.hash)?.[1]?.toUpperCase(),
  remembered(),
  ZONES[Intl.DateTimeFormat().resolvedOptions().timeZone],
];
const code = candidates.find((code) => code && tabs.some((tab) => tab.dataset['c'] === code));
// This stores the code too, so a country found by time zone is remembered from then on.
if (code) select(code);
