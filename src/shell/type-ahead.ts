import { searchText } from './search-text.ts';

/**
 * Typing on a list finds a label by any part of it. The browser itself compares only how labels begin,
 * and those of customers and items begin with a code.
 */

const PAUSE = 1000;
let typed = '';
let last: { list?: HTMLSelectElement; at: number } = { at: 0 };

function find(event: KeyboardEvent): void {
  const { target: list, key, timeStamp } = event;
  if (!(list instanceof HTMLSelectElement) || key.length !== 1 || event.ctrlKey || event.metaKey || event.altKey) return;
  typed = list === last.list && timeStamp - last.at < PAUSE ? typed + key : key;
  last = { list, at: timeStamp };
  const text = searchText(typed);
  const labels = [...list.options].map((option) => searchText(option.text));
  if (!text || labels.some((label) => label.startsWith(text))) return;
  const at = labels.findIndex((label) => label.includes(text));
  if (at < 0) return;
  event.preventDefault();
  if (at === list.selectedIndex) return;
  list.selectedIndex = at;
  for (const sign of ['input', 'change']) list.dispatchEvent(new Event(sign, { bubbles: true }));
}

/** Lists that are filled when they are first used have been filled by then. */
export const watchTyping = (): void => document.addEventListener('keydown', find);
