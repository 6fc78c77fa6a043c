import { type Html, html, NONE } from '../../kernel/html.ts';
import { elementOf, setHtml } from '../../kernel/morph.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { todayISO } from '../../ledger/dates.ts';
import { acc } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import type { Account } from '../../ledger/records.ts';
import { namedBy, offeredBy, offersAccounts } from '../choices.ts';
import { type Option, opt } from '../fields.ts';
import { ico } from '../icons.ts';
import { isMobile } from '../preferences.ts';
import { searchText } from '../search-text.ts';
import { type AccountCategory, accDot, CATEGORIES, categoryOf, catLabel, lineage } from './account-categories.ts';

/** The open picker: a search field over the entries of a choice list. */

/** A choice: an account, another record, or the empty choice of an optional list. */
interface Row {
  value: string;
  /** The code of an account. Other records have theirs in the name. */
  code: string;
  name: string;
  category?: AccountCategory;
  /** The names of the headers above an account. */
  path: string;
  balance: number;
  /** What the search compares: code and names, and these together with the path. */
  names: string;
  text: string;
}

interface Picker {
  list: HTMLSelectElement;
  button: HTMLButtonElement;
  popup: HTMLElement;
  search: HTMLInputElement;
  options: HTMLUListElement;
  rows: readonly Row[];
  category: AccountCategory | 'all';
  words: readonly string[];
  /** The rows that match category and search. */
  shown: readonly Row[];
  /** Those from `start` to `end` are on the page; scrolling draws more. */
  start: number;
  end: number;
  /** Index of the row that Enter picks. */
  active: number;
  /** Index of the row that typing or an arrow key has marked: Tab picks it. */
  keyed: number | undefined;
}

/** Rows drawn at once. */
const MORE = 50;

/** The names of the headers above an account, from the root down. */
const accPath = (account: Account): string => lineage(account).slice(1).map(nm).reverse().join(' › ');

function rowOf([value, name]: Option): Row {
  const record = namedBy(value);
  const text = value === '' ? '' : searchText(`${name} ${record?.ar ?? ''} ${record?.en ?? ''}`);
  return { value: String(value), code: '', name, path: '', balance: 0, names: text, text };
}

function accountRows(options: readonly Option[]): Row[] {
  const balances = balMap({ to: todayISO() });
  return options.flatMap((option): Row[] => {
    const account = acc(String(option[0]));
    if (!account) return option[0] === '' ? [rowOf(option)] : [];
    const { code, ar, en } = account;
    const path = accPath(account);
    return [
      {
        value: code,
        code,
        name: nm(account),
        category: categoryOf(account),
        path,
        balance: signed(code, balances.get(code)),
        names: searchText(`${code} ${ar} ${en}`),
        text: searchText(`${code} ${ar} ${en} ${path}`),
      },
    ];
  });
}

/* Drawing */

/** A text with the search match highlighted. */
function highlighted(text: string, words: readonly string[]): Html {
  const folded = searchText(text);
  const match = folded.length === text.length ? words.findLast((word) => folded.includes(word)) : undefined;
  if (!match) return html`${text}`;
  const start = folded.indexOf(match);
  const end = start + match.length;
  return html`${text.slice(0, start)}<mark>${text.slice(start, end)}</mark>${text.slice(end)}`;
}

/** The buttons that narrow a list of accounts to one category. */
function categoryButtons({ rows, category }: Picker): Html {
  const present = CATEGORIES.filter((key) => rows.some((row) => row.category === key));
  if (!present.length) return NONE;
  const button = (key: string, caption: Html | string): Html => html`
    <button type="button" data-v="${key}" aria-pressed="${String(key === category)}"${key === category && html` class="on"`}>
      ${caption}
    </button>
  `;
  return html`
    ${button('all', L('الكل', 'All'))}
    ${present.map((key) => button(key, html`${accDot(key)}${catLabel(key)}`))}
  `;
}

const categoryHeading = (category: AccountCategory): Html => html`
  <li class="hdr" role="presentation" style="--k:var(--k-${category})">
    ${accDot(category)}
    ${catLabel(category)}
  </li>
`;

function option(picker: Picker, index: number, chosenValue: string): Html {
  const { shown, words, start } = picker;
  const { value, code, name, category, path, balance } = shown[index] as Row;
  const startsCategory = picker.category === 'all' && (index === start || category !== shown[index - 1]?.category);
  const chosen = value === chosenValue;
  return html`
    ${category && startsCategory && categoryHeading(category)}
    <li
      role="option"
      id="ap${index}"
      data-i="${index}"
      aria-selected="${String(chosen)}"
      style="--k:var(--k-${category})"
    >
      <span class="num">${highlighted(code, words)}</span>
      <b>${highlighted(name, words)}</b>
      <span>${balance !== 0 && html`<span class="num">${fmt(balance, 0)}</span>`}</span>
      <span>${chosen && '✓'}</span>
      <small>${path}</small>
    </li>
  `;
}

function drawTo(picker: Picker, end: number): void {
  const { value } = picker.list;
  const rows = picker.shown.slice(picker.end, end).map((_, i) => option(picker, picker.end + i, value));
  picker.options.append(...elementOf(html`<ul>${rows}</ul>`).childNodes);
  picker.end += rows.length;
}

/** Draws more rows above; those in sight stay where they are. */
function drawFrom(picker: Picker, start: number): void {
  const { options, end } = picker;
  const below = options.scrollHeight - options.scrollTop;
  picker.start = picker.end = Math.max(0, start);
  setHtml(options, NONE);
  drawTo(picker, end);
  options.scrollTop = options.scrollHeight - below;
}

function markActive({ options, search, active }: Picker): void {
  options.querySelector('.on')?.classList.remove('on');
  const element = options.querySelector(`#ap${active}`);
  element?.classList.add('on');
  search.setAttribute('aria-activedescendant', element?.id ?? '');
}

function activate(picker: Picker, index: number): void {
  picker.active = Math.max(0, Math.min(index, picker.shown.length - 1));
  if (picker.active >= picker.end) drawTo(picker, picker.active + MORE);
  if (picker.active < picker.start) drawFrom(picker, picker.active - MORE);
  markActive(picker);
  picker.options.querySelector('.on')?.scrollIntoView({ block: 'nearest' });
}

/** Applies search and category. */
function draw(picker: Picker): void {
  const { rows, category, search, options, popup } = picker;
  const words = searchText(search.value).split(' ').filter(Boolean);
  picker.words = words;
  const found = rows.filter(
    (row) => (category === 'all' || row.category === category) && words.every((word) => row.text.includes(word)),
  );
  // Accounts with a word that begins like this come first: "rent" also stands within "Current assets".
  const isNamed = ({ names }: Row): boolean =>
    words.every((word) => [` ${word}`, ` ال${word}`].some((start) => ` ${names}`.includes(start)));
  picker.shown = words.length ? [...found.filter(isNamed), ...found.filter((row) => !isNamed(row))] : found;
  picker.start = picker.end = Math.max(0, picker.active - MORE);
  const records = picker.shown.filter((row) => row.value).length;
  const nothing = html`<li class="muted" role="presentation">${L('لا توجد نتائج', 'Nothing matches')}</li>`;
  setHtml(options, records ? NONE : nothing);
  const count = popup.querySelector('footer > :last-child') as HTMLElement;
  setHtml(count, html`${counted(records, ['نتيجة واحدة', 'نتيجتان', '# نتائج', '# نتيجة'], ['1 result', '# results'])}`);
  activate(picker, picker.active);
}

function build(rows: readonly Row[], typed: string): HTMLElement {
  const placeholder = L('ابحث بالرمز أو الاسم…', 'Search code or name…');
  const codeWidth = rows.reduce((widest, row) => Math.max(widest, row.code.length), 0);
  return elementOf(html`
    <div class="ap${!codeWidth && ' plain'}" role="dialog" aria-label="${placeholder}">
      <div class="search">
        ${ico('search', 16)}
        <input
          class="in"
          role="combobox"
          aria-expanded="true"
          aria-controls="aplist"
          aria-label="${placeholder}"
          placeholder="${placeholder}"
          autocomplete="off"
          value="${typed}"
        >
      </div>
      <div class="seg" role="group"></div>
      <ul role="listbox" id="aplist" style="--code:${codeWidth}ch"></ul>
      <footer>
        <span>${L('↑↓ للتنقل · Enter للاختيار · Esc للإغلاق', '↑↓ to move · Enter to pick · Esc to close')}</span>
        <span></span>
      </footer>
    </div>
  `);
}

/** Places the popup below its button, or above where there is more room. On phones the style sheet makes it a sheet. */
function place({ popup, button }: Picker): void {
  if (isMobile()) return;
  const GAP = 6;
  const MARGIN = 8;
  const HIGHEST = 440;
  const LOWEST = 300;
  const anchor = button.getBoundingClientRect();
  const width = Math.max(anchor.width, 380);
  const left = document.documentElement.dir === 'rtl' ? anchor.right - width : anchor.left;
  const roomBelow = innerHeight - anchor.bottom - GAP - MARGIN;
  const roomAbove = anchor.top - GAP - MARGIN;
  const above = roomBelow < HIGHEST && roomAbove > roomBelow;
  const height = Math.min(HIGHEST, innerHeight - 24, Math.max(LOWEST, above ? roomAbove : roomBelow));
  const furthest = innerHeight - MARGIN - height;
  Object.assign(popup.style, {
    inlineSize: `${width}px`,
    maxBlockSize: `${height}px`,
    left: `${Math.max(MARGIN, Math.min(left, innerWidth - width - MARGIN))}px`,
    top: above ? 'auto' : `${Math.min(anchor.bottom + GAP, furthest)}px`,
    bottom: above ? `${Math.min(innerHeight - anchor.top + GAP, furthest)}px` : 'auto',
  });
}

/* Using it */

let opened: { button: HTMLButtonElement; close: () => void } | undefined;

/** Closes the open picker, if any, and returns the focus to its button. */
const closePicker = (): void => opened?.close();

/** Closes the picker when its button has left the page. */
export function closeOrphan(): void {
  if (opened && !opened.button.isConnected) opened.close();
}

/** Takes the row at an index. One that is chosen already changes nothing. */
function pick({ list, shown }: Picker, index: number | undefined): void {
  const row = shown[index ?? -1];
  if (row && row.value !== list.value) {
    // A list that is filled on use shows only the chosen entry.
    if (list.dataset['list']) setHtml(list, opt(offeredBy(list).filter(([value]) => value === row.value)));
    list.value = row.value;
    list.dispatchEvent(new Event('change', { bubbles: true }));
  }
  closePicker();
}

function listenToSearch(picker: Picker): void {
  const { list, search, button } = picker;
  search.addEventListener('input', () => {
    picker.active = 0;
    picker.keyed = search.value.trim() ? 0 : undefined;
    draw(picker);
  });
  search.addEventListener('keydown', (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      activate(picker, picker.active + step);
      picker.keyed = picker.active;
    } else if (event.key === 'Enter') pick(picker, picker.active);
    else {
      if (event.key !== 'Tab') return;
      // Takes the marked entry, as in a plain list. Accounts are picked by Enter only.
      pick(picker, offersAccounts(list) ? undefined : picker.keyed);
      // Continue as a Tab on the button, so that the dialog keeps the focus within.
      const { key, shiftKey } = event;
      if (button.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }))) return;
    }
    event.preventDefault();
  });
}

function listenToPointer(picker: Picker): void {
  const { popup, search, options } = picker;
  // Keep the focus in the search field.
  popup.addEventListener('mousedown', (event) => {
    if (event.target !== search) event.preventDefault();
  });
  popup.addEventListener('mousemove', (event) => {
    // Browsers also send it when the list changes below a resting mouse.
    if (!event.movementX && !event.movementY) return;
    const index = (event.target as Element).closest<HTMLElement>('[data-i]')?.dataset['i'];
    if (index === undefined || Number(index) === picker.active) return;
    picker.active = Number(index);
    markActive(picker);
  });
  popup.addEventListener('click', (event) => {
    const { i: index, v: category } = (event.target as Element).closest<HTMLElement>('[data-i], [data-v]')?.dataset ?? {};
    if (index) {
      pick(picker, Number(index));
    } else if (category) {
      picker.category = category as AccountCategory | 'all';
      picker.active = 0;
      setHtml(popup.querySelector('.seg') as HTMLElement, categoryButtons(picker));
      draw(picker);
      search.focus();
    }
  });
  options.addEventListener('scroll', () => {
    const { scrollTop, clientHeight, scrollHeight } = options;
    if (scrollTop + 2 * clientHeight > scrollHeight && picker.end < picker.shown.length) drawTo(picker, picker.end + MORE);
    else if (scrollTop < clientHeight && picker.start > 0) drawFrom(picker, picker.start - MORE);
  });
}

/** Follows the page until the picker closes. These listeners run before all others. */
function listenToPage(picker: Picker, signal: AbortSignal): void {
  const { popup, button } = picker;
  const first = { capture: true, signal };
  const closeOnly = (event: Event): void => {
    event.stopPropagation();
    closePicker();
  };
  addEventListener('resize', () => place(picker), first);
  addEventListener('scroll', () => place(picker), first);
  document.addEventListener('keydown', (event) => event.key === 'Escape' && closeOnly(event), first);
  document.addEventListener(
    'mousedown',
    (event) => {
      const target = event.target as Node;
      if (!popup.contains(target) && !button.contains(target)) closeOnly(event);
    },
    first,
  );
}

/** Opens the picker of a button; `typed` is the first character of the search. */
export function openPicker(list: HTMLSelectElement, button: HTMLButtonElement, typed = ''): void {
  closePicker();
  const { value } = list;
  const options = offeredBy(list);
  const rows = offersAccounts(list) ? accountRows(options) : options.map(rowOf);
  const popup = build(rows, typed);
  const picker: Picker = {
    list,
    button,
    popup,
    search: popup.querySelector('input') as HTMLInputElement,
    options: popup.querySelector('ul') as HTMLUListElement,
    rows,
    category: 'all',
    words: [],
    shown: rows,
    start: 0,
    end: 0,
    keyed: typed ? 0 : undefined,
    active: typed ? 0 : rows.findIndex((row) => row.value === value),
  };
  setHtml(popup.querySelector('.seg') as HTMLElement, categoryButtons(picker));

  const listeners = new AbortController();
  listenToSearch(picker);
  listenToPointer(picker);
  listenToPage(picker, listeners.signal);
  opened = {
    button,
    close() {
      opened = undefined;
      listeners.abort();
      popup.remove();
      button.ariaExpanded = 'false';
      button.focus({ preventScroll: true });
    },
  };
  button.ariaExpanded = 'true';
  document.body.append(popup);
  place(picker);
  draw(picker);
  // A search with fewer matches leaves the field that is typed in where it is.
  popup.style.blockSize = typed ? '' : `${popup.offsetHeight}px`;
  picker.search.focus();
  picker.search.setSelectionRange(typed.length, typed.length);
}
