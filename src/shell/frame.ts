import { Html, html, NONE } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { operation, optional } from '../kernel/operation.ts';
import { readingOnce } from '../kernel/read-once.ts';
import { CURU, OWNER, STAFF, UI } from '../kernel/state.ts';
import { errMsg, L } from '../kernel/texts.ts';
import { drawSound } from '../tenancy/damaged.ts';
import { applyPerms, canRoute, firstRoute } from '../tenancy/rights.ts';
import { closeModal, focusHeading, placeOf } from './dialog.ts';
import { ico } from './icons.ts';
import { closeDrawer, openCurrentGroup, shell, showCurrentEntry } from './navigation.ts';
import { waitingView } from './on-demand.ts';
import { applyLangTheme } from './preferences.ts';
import { VIEWS, type ViewResult } from './registries.ts';
import { ROUTES } from './routes.ts';
import { showChosen } from './tables/filters.ts';
import { fitTables } from './tables/fitting.ts';
import { forgetGrown } from './tables/more-rows.ts';
import { asksToLeave } from './unsaved.ts';

declare module '../kernel/state.ts' {
  interface UiState {
    /** The route of the previous drawing. */
    lastRoute?: string;
    /** Id of the field to focus after the next drawing. */
    focus?: string | null;
    /** The next drawing shows other books, or none: nothing of what was typed stays. */
    fresh: boolean;
  }
}

Object.assign(UI, { q: {}, f: {}, tab: {}, navOpen: {}, fresh: false });

/** Drawn by later modules: the sign-in screen, the operator's console and that of the accountants. */
export const renderLogin = optional<[], void>('renderLogin');
export const renderPlatform = optional<[], void>('renderPlatform');
export const renderDesk = optional<[], void>('renderDesk');

/** Screens without an Excel button in the bar, though they may contain tables. */
const NO_EXPORT = ['dash', 'reports', 'setup', 'users', 'budget', 'fstudy'];

const excelButton = (): Html => html`
  <button class="btn" data-a="xlview" data-key="excel" title="${L('تصدير إلى Excel', 'Export to Excel')}">
    ${ico('sheet', 16)}
    <span class="lbl">Excel</span>
  </button>
`;

/** Draws a screen whose code has arrived as one that has just been opened. */
function openAgain(): void {
  delete UI.lastRoute;
  refresh();
}

function currentView(): ViewResult {
  try {
    const drawn = drawSound(() => (VIEWS.get(UI.route) ?? waitingView(UI.route, openAgain) ?? VIEWS.get('dash'))?.() ?? NONE);
    const { body, acts = NONE } = drawn instanceof Html ? { body: drawn } : drawn;
    const exported = NO_EXPORT.includes(UI.route) || /data-a="(csv|xl)/.test(acts.text) || !body.text.includes('data-table=');
    return { body, acts: exported ? acts : html`${excelButton()}${acts}` };
  } catch (error) {
    console.error(error);
    return { body: html`<div class="err">${errMsg(error)}</div>` };
  }
}

/** Draws the current screen from the current state. Call it after every change of what is shown. */
export const render = operation('render', (): void => {
  applyLangTheme();
  if (OWNER) {
    renderPlatform();
    return;
  }
  if (!CURU) {
    if (STAFF) renderDesk();
    else renderLogin();
    return;
  }
  if (!canRoute(UI.route)) UI.route = firstRoute();
  const moved = UI.route !== UI.lastRoute;
  UI.lastRoute = UI.route;
  if (moved) forgetGrown();
  openCurrentGroup();
  const page = readingOnce(() => {
    const { body, acts = NONE } = currentView();
    return drawSound(() => shell(body, acts));
  });
  const root = document.getElementById('root') as HTMLElement;
  const from = document.activeElement;
  const back = placeOf(from);
  morph(root, page, moved || UI.fresh);
  if (moved && from !== document.body) focusHeading();
  else back();
  UI.fresh = false;
  if (moved) {
    const view = document.getElementById('view') as HTMLElement;
    // Read a style so that the animation starts again.
    void getComputedStyle(view).animationName;
    view.classList.add('enter');
    // Not with the next drawing: by then the page may have many rows, which would all be laid out again.
    view.lastElementChild?.addEventListener('animationend', () => view.classList.remove('enter'), { once: true });
  }
  applyPerms(root);
  fitTables();
  if (moved) {
    showChosen();
    showCurrentEntry();
  }
  const focus = UI.focus ? document.getElementById(UI.focus) : null;
  UI.focus = null;
  focus?.focus();
  if (focus instanceof HTMLInputElement && focus.selectionStart !== null)
    focus.setSelectionRange(focus.value.length, focus.value.length);
});

/** Draws the current view again, in place. */
export const refresh = operation('refresh', (): void => render());

const routeOf = (name: string): string => (ROUTES.has(name) ? name : 'dash');

export const routeInAddress = (): string => routeOf(location.hash.slice(1));

export function go(name: string): void {
  closeModal();
  closeDrawer();
  const address = `#${routeOf(name)}`;
  if (location.hash === address) followAddress();
  else location.hash = address;
}

/** Marks the current history entry as visited, to tell Back and Forward from a new address. */
const SEEN = 'seen';
export const markSeen = (): void => history.replaceState(SEEN, '');

/** Everything that can lie above a screen: dialogs, the menu, the photo viewer, the account picker, the camera. */
const ABOVE = '#notice, #ov, .navopen, .viewer, .ap, .camera';

export const isCovered = (): boolean => !!document.querySelector(ABOVE);

/** Closes the topmost layer above the screen, as Escape does. Tells whether there was one. */
export function closeLayer(): boolean {
  if (!isCovered()) return false;
  (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  return true;
}

/** Follows a change of the address: `go`, a link, Back, Forward or typing. */
export function followAddress(): void {
  // On phones, Back closes the topmost layer.
  if (closeLayer() && (history.state === SEEN || isCovered())) {
    history.pushState(SEEN, '', `#${UI.route}`);
    return;
  }
  const route = routeInAddress();
  if (route !== UI.route && asksToLeave(() => go(route))) {
    history.pushState(SEEN, '', `#${UI.route}`);
    return;
  }
  markSeen();
  UI.route = route;
  document.getElementById('main')?.scrollTo(0, 0);
  render();
}
