import { Html, html, NONE } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { operation, optional } from '../kernel/operation.ts';
import { CURU, OWNER, UI } from '../kernel/state.ts';
import { errMsg, L } from '../kernel/texts.ts';
import { drawSound } from '../tenancy/damaged.ts';
import { applyPerms, canRoute, firstRoute } from '../tenancy/rights.ts';
import { closeModal, focusHeading, placeOf } from './dialog.ts';
import { ico } from './icons.ts';
import { closeDrawer, openCurrentGroup, shell } from './navigation.ts';
import { applyLangTheme } from './preferences.ts';
import { VIEWS, type ViewResult } from './registries.ts';
import { ROUTES } from './routes.ts';
import { fitTables, forgetGrown, showChosen } from './tables.ts';

declare module '../kernel/state.ts' {
  interface UiState {
    /** The route of the drawing before. */
    lastRoute?: string;
    /** Id of a field to focus after the next drawing. */
    focus?: string | null;
    /** The next drawing puts the fields back to their stored values: the user's own action went through. */
    fresh: boolean;
  }
}

Object.assign(UI, { q: {}, f: {}, tab: {}, navOpen: {}, fresh: false });

/** The sign-in screen and the operator's console, which later modules draw. */
export const renderLogin = optional<[], void>('renderLogin');
export const renderPlatform = optional<[], void>('renderPlatform');

/** Views without a table to export, though tables may stand in them. */
const NO_EXPORT = ['dash', 'reports', 'setup', 'users'];

const excelButton = (): Html => html`
  <button class="btn" data-a="xlview" data-key="excel" title="${L('تصدير إلى Excel', 'Export to Excel')}">
    ${ico('sheet', 16)}
    <span class="lbl">Excel</span>
  </button>
`;

function currentView(): ViewResult {
  try {
    const drawn = drawSound(() => (VIEWS.get(UI.route) ?? VIEWS.get('dash'))?.() ?? NONE);
    const { body, acts = NONE } = drawn instanceof Html ? { body: drawn } : drawn;
    const exported = NO_EXPORT.includes(UI.route) || /data-a="(csv|xl)/.test(acts.text) || !body.text.includes('data-table=');
    return { body, acts: exported ? acts : html`${excelButton()}${acts}` };
  } catch (error) {
    console.error(error);
    return { body: html`<div class="err">${errMsg(error)}</div>` };
  }
}

/** Draws the current screen from the current state. Called after every change of what is shown. */
export const render = operation('render', (): void => {
  applyLangTheme();
  if (OWNER) {
    renderPlatform();
    return;
  }
  if (!CURU) {
    renderLogin();
    return;
  }
  if (!canRoute(UI.route)) UI.route = firstRoute();
  const moved = UI.route !== UI.lastRoute;
  UI.lastRoute = UI.route;
  if (moved) forgetGrown();
  openCurrentGroup();
  const { body, acts = NONE } = currentView();
  const root = document.getElementById('root') as HTMLElement;
  const from = document.activeElement;
  const back = placeOf(from);
  morph(
    root,
    drawSound(() => shell(body, acts)),
    moved || UI.fresh,
  );
  if (moved && from !== document.body) focusHeading();
  else if (document.activeElement === document.body) back();
  UI.fresh = false;
  if (moved) {
    const view = document.getElementById('view') as HTMLElement;
    // The entrance begins anew once its class has been seen to be gone.
    void getComputedStyle(view).animationName;
    view.classList.add('enter');
  }
  applyPerms(root);
  fitTables();
  if (moved) showChosen();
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

/** Marks an entry of the browser's history that has been on screen: who comes to it again went back, or forward. */
const SEEN = 'seen';
export const markSeen = (): void => history.replaceState(SEEN, '');

/** What may lie over a screen: a dialog, the menu, a photo, the account picker. */
const ABOVE = '#notice, #ov, .navopen, .viewer, .ap';

/** The address has changed: through `go`, a link, the browser's buttons or typing. */
export function followAddress(): void {
  if (document.querySelector(ABOVE)) {
    (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    // A phone has no Escape but a back button: it closes what lies on top, and the screen stays.
    if (history.state === SEEN || document.querySelector(ABOVE)) {
      history.pushState(SEEN, '', `#${UI.route}`);
      return;
    }
  }
  markSeen();
  UI.route = routeInAddress();
  document.getElementById('main')?.scrollTo(0, 0);
  render();
}
