/*
 * Puts a searchable popup in front of select elements that list accounts, while the select itself
 * goes on holding the value. A page observer finds fitting selects, hides them and sets a button
 * behind each; the button opens the popup, whose rows are built from the options of the select. A
 * choice travels back as a new value and a bubbling change event, which also redraws the button.
 * One module variable holds the open popup, and opening another closes it first. Watching has to
 * begin before the selects are added, since it reacts to additions only.
 */
import { type Html, html, NONE } from '../kernel/html.ts';
import { DRAWN, elementOf, setHtml } from '../kernel/morph.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { balMap, signed } from '../ledger/balances.ts';
import { todayISO } from '../ledger/dates.ts';
import { acc } from '../ledger/lookups.ts';
import { fmt } from '../ledger/money.ts';
import type { Account } from '../ledger/records.ts';
import { type AccountCategory, accDot, CATEGORIES, categoryOf, catLabel, lineage } from './account-categories.ts';
import { CHOICES, fillChoices } from './choices.ts';
import { ico } from './icons.ts';
import { isMobile } from './preferences.ts';
import { searchText } from './search-text.ts';

/**
 * Choice lists of accounts become searchable, without the screens taking part: the list stays where
 * it is and keeps its value, hidden before a button that opens the picker.
 */

/** The names of the headers above an account, from the root down. */
export const accPath = (account: Account): string => lineage(account).slice(1).map(nm).reverse().join(' › ');

/**
 * Tells which lists already have a button, so that a list that is moved or comes back gets its old
 * one. The weak keys let lists that are gone for good be collected.
 */
const buttons = new WeakMap<HTMLSelectElement, HTMLButtonElement>();

/** Fewer accounts than this stay a plain list. */
const LEAST = 4;

/** Whether the list offers accounts and nothing else, and enough of them. */
export function isAccSelect(list: HTMLSelectElement): boolean {
  // Without loaded accounts nothing can be judged. A list opts out with a data-plain attribute,
  // even an empty one.
  if (!S?.accounts || list.multiple || list.dataset['plain'] !== undefined) return false;
  // A list filled from a named source is judged by what the source would offer, not by the options
  // it holds at the moment.
  const source = CHOICES[list.dataset['list'] ?? ''];
  if (source) {
    const { accounts } = source;
    let n = 0;
    // The counter stands last in the chain, so only accounts that pass the other tests raise it,
    // and the search stops at the fourth.
    return !!accounts && S.accounts.some((account) => account.postable && account.active && accounts(account) && ++n >= LEAST);
  }
  // Options without a value, such as a prompt, neither count nor disqualify the list. A single
  // value that is no account does.
  const values = [...list.options].map((option) => option.value).filter(Boolean);
  return values.length >= LEAST && values.every((code) => acc(code));
}

/** What the button of a list shows. */
function pickerLabel(list: HTMLSelectElement): Html {
  const account = acc(list.value);
  if (account)
    return html`
      ${accDot(account.code)}
      <span><span class="num">${account.code}</span> · ${nm(account)}</span>
    `;
  // With no account chosen, the text of a first option without value serves as the prompt; a first
  // option that has a value is not mistaken for one.
  const first = list.options[0];
  return html`<span class="muted">${(!first?.value && first?.text) || L('اختر الحساب', 'Choose account')}</span>`;
}

/**
 * Brings the button in line with its list. Setting the value from code fires no change event, so
 * whoever does that without a redraw has to dispatch one, as pick does.
 */
function drawButton(list: HTMLSelectElement, button: HTMLButtonElement): void {
  button.disabled = list.disabled;
  setHtml(button, html`${pickerLabel(list)}${ico('chev', 14)}`);
  // The aria-label replaces the content of the button for screen readers, so it joins the caption
  // of the field with the text just drawn. The content must therefore be set first.
  const caption = list.labels[0]?.querySelector('span')?.textContent ?? list.ariaLabel ?? '';
  button.setAttribute('aria-label', `${caption} ${button.textContent}`.trim());
}

/**
 * Expects a list that isAccSelect has accepted and that has no button yet; a second call would add
 * a second button and double the listeners.
 */
function buildPicker(list: HTMLSelectElement): void {
  const button = elementOf<HTMLButtonElement>(
    html`<button class="in pick" type="button" data-own aria-haspopup="listbox"></button>`,
  );
  button.style.minInlineSize = list.style.minInlineSize;
  // Read before hiding, because a hidden element loses the focus and the button could no longer
  // take it over.
  const inUse = list === document.activeElement;
  list.hidden = true;
  // Redrawing the list leaves it hidden.
  list.dataset['keep'] = 'hidden';
  buttons.set(list, button);
  drawButton(list, button);
  // The button must directly follow its list: the redraw hook in watchAccountLists finds the list
  // as the previous sibling.
  list.after(button);
  if (inUse) button.focus();
  list.addEventListener('change', () => drawButton(list, button));
  // A click on the caption of the field.
  list.addEventListener('click', () => button.focus());
  button.addEventListener('click', (event) => {
    event.preventDefault();
    event.stopPropagation();
    openPicker(list, button);
  });
  button.addEventListener('keydown', (event) => {
    // A single character opens the picker with that character in the search. Space is left to the
    // browser, which turns it into a click on the button, and shortcuts with Ctrl or Meta pass
    // through.
    const typed = event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey;
    if (!typed && event.key !== 'ArrowDown' && event.key !== 'Enter') return;
    // Keeps Enter from also clicking the button, and a typed letter from being entered a second
    // time once the search field has the focus.
    event.preventDefault();
    openPicker(list, button, typed ? event.key : '');
  });
}

/** The open picker. There is never more than one. */
let PICK: { button: HTMLButtonElement; close: () => void } | undefined;

/** Closes the open picker, if any; the focus returns to its button. */
export const closePicker = (): void => PICK?.close();

/** A text with the place marked that the search found. */
function marked(text: string, words: readonly string[]): Html {
  // Positions found in the folded text hold for the original only if both have the same length;
  // otherwise nothing is marked. Of several words the last one that occurs is marked, at its first
  // place: "rent" in "Current assets" is found at 3, so characters 3 to 6 are marked.
  const folded = searchText(text);
  const word = folded.length === text.length ? words.findLast((one) => folded.includes(one)) : undefined;
  if (!word) return html`${text}`;
  const at = folded.indexOf(word);
  return html`
    ${text.slice(0, at)}
    <mark>${text.slice(at, at + word.length)}</mark>
    ${text.slice(at + word.length)}
  `;
}

interface Row {
  account: Account;
  category: AccountCategory;
  path: string;
  /** What the search reads. */
  text: string;
  balance: number;
}

/**
 * One row for each option that names an account, in the order of the options; prompts drop out.
 * The search text holds both names and the path, so the name of a header also finds the accounts
 * below it.
 */
function rowsOf(list: HTMLSelectElement): Row[] {
  const map = balMap({ to: todayISO() });
  return [...list.options].flatMap(({ value }) => {
    const account = acc(value);
    if (!account) return [];
    const { code, ar, en } = account;
    const path = accPath(account);
    return {
      account,
      category: categoryOf(account),
      path,
      text: searchText(`${code} ${ar} ${en} ${path}`),
      balance: signed(code, map.get(code)),
    };
  });
}

/** Beside its button, which stays in sight: below it, or above where there is more room. On the phone the look makes it a sheet. */
function place(popup: HTMLElement, button: HTMLElement): void {
  if (isMobile()) {
    popup.removeAttribute('style');
    return;
  }
  const GAP = 6;
  const EDGE = 8;
  const HIGHEST = 440;
  const LOWEST = 300;
  const at = button.getBoundingClientRect();
  // At least 380 wide, even behind a narrow button. The edges meet where reading starts: the right
  // ones in a right-to-left page, the left ones otherwise.
  const width = Math.max(at.width, 380);
  const left = document.documentElement.dir === 'rtl' ? at.right - width : at.left;
  const below = innerHeight - at.bottom - GAP - EDGE;
  const over = at.top - GAP - EDGE;
  // Goes above only if the full height does not fit below and there is more room over the button.
  // In a window 800 high with the button from 600 to 640, 146 remain below and 586 above, so it
  // opens upwards at the full 440.
  const above = below < HIGHEST && over > below;
  // May be higher than the free room, since it never asks for less than 300 unless the window is
  // too low. The limit in furthest then shifts it over the button rather than out of the window.
  const height = Math.min(HIGHEST, innerHeight - 24, Math.max(LOWEST, above ? over : below));
  const furthest = innerHeight - EDGE - height;
  Object.assign(popup.style, {
    inlineSize: `${width}px`,
    maxBlockSize: `${height}px`,
    left: `${Math.max(EDGE, Math.min(left, innerWidth - width - EDGE))}px`,
    top: above ? 'auto' : `${Math.min(at.bottom + GAP, furthest)}px`,
    bottom: above ? `${Math.min(innerHeight - at.top + GAP, furthest)}px` : 'auto',
  });
}

/** Opens the list of accounts behind a button; a first letter goes into the search. */
function openPicker(list: HTMLSelectElement, button: HTMLButtonElement, typed = ''): void {
  // Must come before the new popup is stored in PICK, or the old one would stay on the page with
  // its listeners and no way to close it.
  closePicker();
  // The rows are read from the options, so these have to be up to date first.
  fillChoices(list);
  const rows = rowsOf(list);
  const categories = CATEGORIES.filter((category) => rows.some((row) => row.category === category));
  let chosen: AccountCategory | 'all' = 'all';
  let shown = rows;
  // An index into shown, not into the drawn items. Without a typed letter the picker starts at the
  // chosen account; if that is not found, -1 becomes 0.
  let active = typed
    ? 0
    : Math.max(
        0,
        rows.findIndex(({ account }) => account.code === list.value),
      );

  const chips = (): Html =>
    html`${(['all', ...categories] as const).map(
      (one) => html`
        <button type="button" data-v="${one}" aria-pressed="${String(one === chosen)}"${one === chosen && html` class="on"`}>
          ${one === 'all' ? L('الكل', 'All') : html`${accDot(one)}${catLabel(one)}`}
        </button>
      `,
    )}`;
  const placeholder = L('ابحث برقم الحساب أو اسمه…', 'Search account code or name…');
  const popup = elementOf(html`
    <div class="ap" role="dialog" aria-label="${L('الحساب', 'Account')}">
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
      <div class="seg" role="group">${chips()}</div>
      <ul role="listbox" id="aplist" style="--code:${Math.max(...rows.map(({ account }) => account.code.length))}ch"></ul>
      <footer>
        <span>${L('↑↓ للتنقل · Enter للاختيار · Esc للإغلاق', '↑↓ to move · Enter to pick · Esc to close')}</span>
        <span></span>
      </footer>
    </div>
  `);
  const search = popup.querySelector('input') as HTMLInputElement;
  const items = popup.querySelector('ul') as HTMLUListElement;

  let words: string[] = [];
  /** How many of the shown accounts stand in the list; the others follow as the reader comes near. */
  let drawn = 0;

  // The index is the place in shown and ends up in the id and data-i, by which mark and the
  // pointer handlers find the row again. A heading appears where the category differs from the row
  // before, hence also at the first row.
  const item = (row: Row, index: number): Html => {
    const { account, category, path, balance } = row;
    const heading = chosen === 'all' && category !== shown[index - 1]?.category;
    return html`
      ${
        heading &&
        html`<li class="hdr" role="presentation" style="--k:var(--k-${category})">${accDot(category)}${catLabel(category)}</li>`
      }
      <li
        role="option"
        id="ap${index}"
        data-i="${index}"
        aria-selected="${String(account.code === list.value)}"
        style="--k:var(--k-${category})"
      >
        <span class="num">${marked(account.code, words)}</span>
        <b>${marked(nm(account), words)}</b>
        <span>${balance !== 0 && html`<span class="num">${fmt(balance, 0)}</span>`}</span>
        <span>${account.code === list.value && '✓'}</span>
        <small>${path}</small>
      </li>
    `;
  };
  // Appends the rows from drawn up to count. Too high a count does no harm: with 250 shown and 200
  // drawn, drawTo(300) adds 50 and drawn becomes 250.
  const drawTo = (count: number): void => {
    const more = shown.slice(drawn, count).map((row, i) => item(row, drawn + i));
    items.append(...elementOf(html`<ul>${more}</ul>`).childNodes);
    drawn += more.length;
  };
  // The focus stays in the search field, so the active row is a class for the eye and
  // aria-activedescendant for screen readers.
  const mark = (): void => {
    items.querySelector('.on')?.classList.remove('on');
    const element = items.querySelector(`#ap${active}`);
    element?.classList.add('on');
    search.setAttribute('aria-activedescendant', element?.id ?? '');
  };
  const activate = (index: number): void => {
    // Keeps the index within the rows, so arrows stop at both ends. With no rows it becomes 0, and
    // mark then finds nothing to highlight.
    active = Math.max(0, Math.min(index, shown.length - 1));
    // A row has to exist before it can be marked: starting at account 150 first draws up to 250.
    if (active >= drawn) drawTo(active + 100);
    mark();
    items.querySelector('.on')?.scrollIntoView({ block: 'nearest' });
  };
  // Filters and starts the list afresh: every word must occur somewhere in the text of a row.
  // Emptying the list and setting drawn to 0 belong together, for drawTo appends from there;
  // activate then draws the first rows.
  const draw = (): void => {
    words = searchText(search.value).split(' ').filter(Boolean);
    shown = rows.filter((row) => (chosen === 'all' || row.category === chosen) && words.every((word) => row.text.includes(word)));
    drawn = 0;
    setHtml(
      items,
      shown.length ? NONE : html`<li class="muted" role="presentation">${L('لا يوجد حساب مطابق', 'No matching account')}</li>`,
    );
    setHtml(
      popup.querySelector('footer > :last-child') as HTMLElement,
      html`<span class="num">${shown.length}</span> ${L('حساب', 'accounts')}`,
    );
    activate(active);
  };
  const pick = (): void => {
    const row = shown[active];
    if (!row) return;
    // A redraw meanwhile may have left the chosen account alone in the list.
    fillChoices(list);
    // The value has to be set before the event, since listeners read it from the list. Closing
    // comes last and gives the focus back to the button.
    list.value = row.account.code;
    list.dispatchEvent(new Event('change', { bubbles: true }));
    closePicker();
  };

  search.addEventListener('input', () => {
    // Comes first because the search for the best row runs over the new shown. The space put
    // before the names and before the word makes only beginnings of words count; if no row fits,
    // -1 ends up at the first.
    draw();
    // A word may also stand within others or in the path: "rent" in "Current assets". Enter takes the account that is named so.
    activate(
      shown.findIndex(({ account: { code, ar, en } }) =>
        words.every((word) => ` ${searchText(`${code} ${ar} ${en}`)}`.includes(` ${word}`)),
      ),
    );
  });
  items.addEventListener('scroll', () => {
    // Draws more as soon as less than one visible height remains below: with 4000 of content and
    // 400 visible, from a scroll position beyond 3200.
    if (drawn < shown.length && items.scrollTop + 2 * items.clientHeight > items.scrollHeight) drawTo(drawn + 100);
  });
  search.addEventListener('keydown', (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) activate(active + step);
    else if (event.key === 'Enter') pick();
    else {
      // Other keys keep their normal effect, so typing reaches the field.
      if (event.key !== 'Tab') return;
      closePicker();
      // From here on it is a Tab on the button: the dialog around it keeps the focus within.
      const { key, shiftKey } = event;
      // The browser moves on from the button unless a handler cancels the copied event; in that
      // case the real Tab is cancelled too.
      if (button.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }))) return;
    }
    event.preventDefault();
  });
  // The search field keeps the focus whatever is pressed.
  popup.addEventListener('mousedown', (event) => {
    if (event.target !== search) event.preventDefault();
  });
  popup.addEventListener('mousemove', (event) => {
    const index = (event.target as Element).closest<HTMLElement>('[data-i]')?.dataset['i'];
    if (index === undefined || Number(index) === active) return;
    active = Number(index);
    // Marks without scrolling, unlike activate; otherwise the list could move away under the
    // pointer.
    mark();
  });
  popup.addEventListener('click', (event) => {
    const pressed = (event.target as Element).closest<HTMLElement>('[data-i], [data-v]');
    // The attribute is text, so the first row's "0" counts as present.
    if (pressed?.dataset['i']) {
      active = Number(pressed.dataset['i']);
      pick();
    } else if (pressed) {
      chosen = pressed.dataset['v'] as AccountCategory | 'all';
      active = 0;
      setHtml(popup.querySelector('.seg') as HTMLElement, chips());
      draw();
      search.focus();
    }
  });

  const listening = new AbortController();
  // Scroll events do not bubble; capturing lets the window see the scrolling of inner areas too.
  // The shared signal removes all four listeners at once on closing.
  const on = { capture: true, signal: listening.signal };
  addEventListener('resize', () => place(popup, button), on);
  addEventListener('scroll', () => place(popup, button), on);
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      closePicker();
    },
    on,
  );
  // A press beside the picker closes it and nothing else.
  document.addEventListener(
    'pointerdown',
    (event) => {
      // A press on the button is left to its own click handler, which closes the picker and opens
      // it anew.
      if (popup.contains(event.target as Node) || button.contains(event.target as Node)) return;
      event.stopPropagation();
      closePicker();
    },
    on,
  );
  PICK = {
    button,
    close() {
      // Cleared first, so that a further closePicker during the steps below does nothing.
      PICK = undefined;
      listening.abort();
      popup.remove();
      button.setAttribute('aria-expanded', 'false');
      button.focus({ preventScroll: true });
    },
  };
  button.setAttribute('aria-expanded', 'true');
  // The order matters: the popup must be in the page to take the focus, and must have its height
  // before draw scrolls the active row into view.
  document.body.append(popup);
  place(popup, button);
  draw();
  search.focus();
  // Puts the caret behind the letter that opened the picker, so typing goes on from there.
  search.setSelectionRange(typed.length, typed.length);
}

/** Watches the page: new lists get their button, lists that go or move take it along. */
export function watchAccountLists(): void {
  DRAWN.add('account picker', (element) => {
    for (const button of element.querySelectorAll<HTMLButtonElement>('.pick[data-own]')) {
      const list = button.previousElementSibling;
      if (list instanceof HTMLSelectElement) drawButton(list, button);
    }
  });
  const lists = (nodes: NodeList): HTMLSelectElement[] =>
    [...nodes].flatMap((node) =>
      node instanceof HTMLSelectElement ? [node] : node instanceof Element ? [...node.querySelectorAll('select')] : [],
    );
  new MutationObserver((changes) => {
    for (const { addedNodes, removedNodes } of changes) {
      // A move is reported as removal and addition. The observer runs after the changes, so a list
      // that is still connected was only moved and keeps its button.
      for (const list of lists(removedNodes)) if (!list.isConnected) buttons.get(list)?.remove();
      for (const list of lists(addedNodes)) {
        const button = buttons.get(list);
        if (button) list.after(button);
        else if (isAccSelect(list)) buildPicker(list);
      }
    }
    // If the screen is replaced under an open picker, its button is gone and the popup would be
    // left behind.
    if (PICK && !PICK.button.isConnected) PICK.close();
  }).observe(document.body, { childList: true, subtree: true });
}
