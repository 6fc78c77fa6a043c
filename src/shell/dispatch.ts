import { CURU, P, UI } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { noteRead, noteTyped, reading, unsavedInForms } from '../kernel/typed.ts';
import { isMonth } from '../ledger/dates.ts';
import { can, NO_RIGHT, permForAction, ROUTE_PERM } from '../tenancy/rights.ts';
import { watchPickers } from './accounts/picker.ts';
import { watchTips } from './charts.ts';
import { watchChoices } from './choices.ts';
import { closeModal, closeNotice, leaveModal } from './dialog.ts';
import { copyText } from './downloads/deliver.ts';
import { hasUnclearFigure, watchFields } from './fields.ts';
import { followAddress, go, markSeen, refresh, render } from './frame.ts';
import { completedOperations, isFaulty, nameFault } from './guard.ts';
import { say, showWaiting, toast } from './messages.ts';
import { watchMonths } from './month-fields.ts';
import { closeDrawer } from './navigation.ts';
import { isDark, isMobile, LAST_M, savePrefs } from './preferences.ts';
import { ACT, type Field, ON } from './registries.ts';
import { showAll } from './tables/filters.ts';
import { watchTables } from './tables/fitting.ts';
import { forgetGrown } from './tables/more-rows.ts';
import { drawnTable } from './tables/tables.ts';
import { watchTyping } from './type-ahead.ts';
import { asksToLeave, LEAVING, leaveUnsaved } from './unsaved.ts';

const text = (value: string | undefined): string => value ?? '';

/** The last press: the element, what it said and did, and the number of operations completed until then. */
let pressed: { element?: Element | null | undefined; caption?: string | undefined; does?: string; operations?: number } = {};

/** When the page had answered that press. */
let answeredAt = Number.NEGATIVE_INFINITY;

/** A key that is repeated within this time is ignored: the user can't have seen the result of the first press yet. */
const UNSEEN_MS = 500;

/** The time between a press and what it does. */
const PRESS_MS = 300;

let lastKey = '';
let isRepeatedKey = false;

function noteKey({ key, repeat, timeStamp }: KeyboardEvent): void {
  if (['Control', 'Meta', 'Shift', 'Alt'].includes(key)) return;
  isRepeatedKey = key === lastKey && (repeat || timeStamp - answeredAt < UNSEEN_MS);
  lastKey = key;
}

/**
 * Whether a press must be ignored: the second one of a double click, or of a key pressed twice, when the first one has
 * replaced the element or completed an operation.
 */
function isBlind(element: HTMLElement | null | undefined, isRepeated: boolean): boolean {
  const { a, id, k, v, r } = element?.dataset ?? {};
  const caption = element?.textContent ?? undefined;
  const press = { element, caption, does: [a, id, k, v, r, caption].join('|'), operations: completedOperations() };
  const isSame = press.does === pressed.does || (element === pressed.element && caption === pressed.caption);
  if (isRepeated && !(isSame && press.operations === pressed.operations)) return true;
  pressed = press;
  return false;
}

const TABS = '[role="tab"], .tabs > button, .setnav > button';

/** Whether a press shows something else in place of the current screen. */
const leaves = (element: HTMLElement): boolean =>
  element.matches(TABS) ? !element.classList.contains('on') : LEAVING.includes(text(element.dataset['a']));

function click(event: MouseEvent): void {
  const element = (event.target as Element | null)?.closest<HTMLElement>('[data-a]');
  // Clicks by keyboard have no `detail`.
  if (isBlind(element, event.detail ? event.detail > 1 : isRepeatedKey)) {
    event.preventDefault();
    return;
  }
  if (!element) return;
  const name = text(element.dataset['a']);
  if (name === 'nav') {
    closeDrawer();
    return;
  }
  if (element.getAttribute('href') === '#') event.preventDefault();
  const run = (): void => runAction(name, element, event);
  if (leaves(element) && asksToLeave(run)) return;
  run();
}

/** Runs an action unless the user lacks its right. */
function runAction(name: string, element: HTMLElement, event: Event): void {
  const action = ACT.get(name);
  if (!action) return;
  if (CURU && element.tagName !== 'TR') {
    const right = permForAction(name, element);
    if (right && !can(right)) {
      toast(NO_RIGHT(), true);
      return;
    }
  }
  const work = reading(() => action(element, event));
  const answered = (): void => {
    answeredAt = performance.now();
  };
  answered();
  if (!(work instanceof Promise)) return;
  showWaiting(element, work);
  work.then(answered, answered);
}

/** Draws a list that shows other records, with its first rows, and says how many there are. */
const relist = (): void => {
  forgetGrown();
  refresh();
  const found = drawnTable(document.getElementById('view'))?.rows.length ?? 0;
  say(`${L('عدد النتائج', 'Results')}: ${found}`);
};

function input(event: Event): void {
  const field = event.target as Field;
  noteTyped(field);
  // A user who types has seen the result of the last press.
  if (event.type === 'input') answeredAt = Number.NEGATIVE_INFINITY;
  // While a year is being typed, the value is a date of the year 0002, then 0020: the field tells what is wrong with it
  // when it is left. The press that leaves it may save or close the dialog: then there is nothing more to say.
  const isUnread = hasUnclearFigure(field) || (['date', 'month'].includes(field.type) && isFaulty(field));
  const name = (): unknown => field.isConnected && field !== document.activeElement && nameFault(field);
  field.onblur = isUnread ? () => setTimeout(name, PRESS_MS) : null;
  if (isUnread) return;
  const [key, ...rest] = text(field.dataset?.['on']).split(':');
  const argument = rest.join(':');
  if (!key) return;
  const kind = event.type as 'input' | 'change';
  if (key === 'search') {
    if (kind !== 'input') return;
    UI.q[argument] = field.value;
    relist();
    return;
  }
  reading(() => {
    noteRead(field);
    ON.get(key)?.(field, argument, kind);
  });
}

/** Keyboard control of lists, tabs and layers. */
function key(event: KeyboardEvent): void {
  const element = event.target as HTMLElement;
  if (event.key === 'Escape') {
    if (document.getElementById('notice')) closeNotice();
    else if (document.querySelector('#ov:not([inert])')) leaveModal();
    else if (document.body.classList.contains('navopen')) closeDrawer();
    return;
  }
  // A held-down Enter must not press what it has just opened.
  if (event.repeat && event.key === 'Enter' && element.closest('button, [data-a]')) {
    event.preventDefault();
    return;
  }
  const entered = event.key === 'Enter' && element.dataset['enter'];
  if (entered) {
    event.preventDefault();
    const button = document.querySelector<HTMLElement>(`[data-a="${entered}"]`);
    if (button) button.click();
    else if (!isBlind(element, isRepeatedKey)) runAction(entered, element, event);
    return;
  }
  if (event.key === 'Enter' && element instanceof HTMLInputElement) nameFault(element);
  const row = element.tagName === 'TR' && element.dataset['a'] !== undefined;
  if (
    (event.key === 'Enter' || event.key === ' ') &&
    (row || (element.getAttribute('role') === 'button' && element.dataset['a'] !== undefined))
  ) {
    event.preventDefault();
    element.click();
    return;
  }
  if (row && (event.key === 'ArrowDown' || event.key === 'ArrowUp')) {
    event.preventDefault();
    const next = event.key === 'ArrowDown' ? element.nextElementSibling : element.previousElementSibling;
    if (next instanceof HTMLElement) next.focus();
  }
  if (element.role === 'tab' && (event.key === 'ArrowLeft' || event.key === 'ArrowRight')) {
    const onwards = (event.key === 'ArrowLeft') === (document.documentElement.dir === 'rtl');
    const next = onwards ? element.nextElementSibling : element.previousElementSibling;
    if (next instanceof HTMLElement) next.focus();
  }
}

export function install(): void {
  ACT.add(null, {
    close(element) {
      if (element.closest('#notice')) closeNotice();
      // Unlike "Cancel", the cross in the corner is also pressed by mistake.
      else if (element.closest('.mh')) leaveModal();
      else closeModal();
    },
    lang(element) {
      P.lang = element.dataset['v'] === 'en' ? 'en' : 'ar';
      savePrefs();
      render();
    },
    theme() {
      P.theme = isDark() ? 'light' : 'dark';
      savePrefs();
      render();
    },
    filt(element) {
      UI.f[text(element.dataset['k'])] = text(element.dataset['v']);
      relist();
    },
    tab(element) {
      UI.tab[text(element.dataset['k'])] = text(element.dataset['v']);
      refresh();
    },
    showall(element) {
      showAll(text(element.dataset['k']));
      relist();
    },
    leaveunsaved: leaveUnsaved,
    copyexp: () => copyText(document.getElementById('exptxt') as HTMLElement),
  });
  ACT.add(({ dataset }) => ROUTE_PERM[dataset['r'] ?? ''] ?? undefined, {
    go: (element) => go(text(element.dataset['r'])),
  });
  ON.add({
    /** The month of a list, kept under the filter key given as argument. */
    hmon(field, argument) {
      if (!isMonth(field.value) || UI.f[argument] === field.value) return;
      UI.f[argument] = field.value;
      refresh();
    },
    /** A date of a screen, kept in the same way. */
    hday(field, argument) {
      // A date field fires both an input and a change event.
      if (UI.f[argument] === field.value) return;
      UI.f[argument] = field.value;
      refresh();
    },
  });
}

/** Starts all listeners; once, when the page starts. */
export function listen(): void {
  addEventListener('resize', () => {
    if (CURU && isMobile() !== LAST_M) render();
    // The on-screen keyboard shrinks the page: keep the focused field in sight.
    document.querySelector('.dlg :is(input, textarea):focus')?.scrollIntoView({ block: 'nearest' });
  });
  markSeen();
  addEventListener('hashchange', followAddress);
  addEventListener('beforeunload', (event) => {
    if (document.querySelector('.ov[data-typed]') || unsavedInForms().length) event.preventDefault();
  });
  document.addEventListener('click', click);
  document.addEventListener('input', input);
  document.addEventListener('change', input);
  document.addEventListener('keydown', noteKey, true);
  document.addEventListener('keydown', key);
  document.addEventListener('pointerdown', () => {
    lastKey = '';
    isRepeatedKey = false;
  });
  watchTables();
  watchFields();
  watchChoices();
  watchTyping();
  watchMonths();
  watchPickers();
  watchTips();
}
