import { searchText } from './search-text.ts';

/**
 * Typing on a choice list finds any part of a label. Browsers only compare the beginning, which is a code for
 * customers and items.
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
  const beginsAt = labels.findIndex((label) => label.startsWith(text));
  // The browser finds beginnings itself, but only for real keys.
  if (!text || (beginsAt >= 0 && event.isTrusted)) return;
  const at = beginsAt < 0 ? labels.findIndex((label) => label.includes(text)) : beginsAt;
  if (at < 0) return;
  event.preventDefault();
  if (at === list.selectedIndex) return;
  list.selectedIndex = at;
  for (const sign of ['input', 'change']) list.dispatchEvent(new Event(sign, { bubbles: true }));
}

/** Must start after `watchChoices`, which fills the lists. */
export const watchTyping = (): void => document.addEventListener('keydown', find);
