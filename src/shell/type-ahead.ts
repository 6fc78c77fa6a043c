import { searchText } from './search-text.ts';

/**
 * Typing on a choice list finds any part of a label. Browsers only compare the beginning, which is a code for
 * customers and items.
 *
 * Every key chooses another entry. Only the last one counts: another customer drops what was chosen for the one before.
 */

const PAUSE = 1000;
let typed = '';
let last: { list?: HTMLSelectElement; at: number } = { at: 0 };

/** The list on which keys are being pressed. */
let keyed: HTMLSelectElement | undefined;

/** A list whose handlers don't know its present entry yet. */
let held: HTMLSelectElement | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

function release(): void {
  clearTimeout(timer);
  const list = held;
  held = undefined;
  for (const sign of ['input', 'change']) list?.dispatchEvent(new Event(sign, { bubbles: true }));
}

/** Tells the handlers of a list of its entry when no further key comes, or when the list is left. */
function hold(list: HTMLSelectElement): void {
  clearTimeout(timer);
  held = list;
  timer = setTimeout(release, PAUSE);
}

function holdBack(event: Event): void {
  if (!event.isTrusted || event.target !== keyed || !keyed) return;
  event.stopImmediatePropagation();
  hold(keyed);
}

function find(event: KeyboardEvent): void {
  const { target: list, key, timeStamp } = event;
  // Enter takes an entry of an open list.
  keyed = list instanceof HTMLSelectElement && key !== 'Enter' ? list : undefined;
  if (!(list instanceof HTMLSelectElement) || key.length !== 1 || event.ctrlKey || event.metaKey || event.altKey) return;
  typed = list === last.list && timeStamp - last.at < PAUSE ? typed + key : key;
  last = { list, at: timeStamp };
  const text = searchText(typed);
  const labels = [...list.options].map((option) => searchText(option.text));
  const beginsAt = labels.findIndex((label) => label.startsWith(text));
  const at = beginsAt < 0 ? labels.findIndex((label) => label.includes(text)) : beginsAt;
  if (!text || at < 0) return;
  event.preventDefault();
  if (at === list.selectedIndex) return;
  list.selectedIndex = at;
  hold(list);
}

/** Must start after `watchChoices`, which fills the lists. */
export function watchTyping(): void {
  document.addEventListener('keydown', find);
  document.addEventListener(
    'focusout',
    () => {
      typed = '';
      release();
    },
    true,
  );
  document.addEventListener('pointerdown', () => {
    keyed = undefined;
  });
  // Before the handlers of the page.
  for (const sign of ['input', 'change']) window.addEventListener(sign, holdBack, true);
}
