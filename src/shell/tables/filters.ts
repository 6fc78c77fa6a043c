import { type Html, html, type Piece } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { ico } from '../icons.ts';
import { searchText } from '../search-text.ts';

/** What narrows a list: its search, filters and tabs. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** Search text by list. */
    q: Record<string, string>;
    /** Filter value by list. */
    f: Record<string, string>;
    /** Chosen tab by set of tabs. */
    tab: Record<string, string>;
  }
}

/** Keys of the searches and filters that narrow the next table. */
export const narrowed = new Set<string>();

export function showAll(keys: string): void {
  for (const key of keys.split(' ')) {
    delete UI.q[key];
    delete UI.f[key];
  }
}

/** Scrolls the chosen button of a long row to the middle. */
export function showChosen(): void {
  for (const chosen of document.querySelectorAll('#view :is(.seg, .setnav, .tabs) > .on')) {
    const row = chosen.parentElement as HTMLElement;
    if (row.scrollWidth <= row.clientWidth) continue;
    const [at, around] = [chosen.getBoundingClientRect(), row.getBoundingClientRect()];
    row.scrollBy({ left: at.left + at.width / 2 - around.left - around.width / 2 });
  }
}

/** The search field of a list. Search and filters are kept by key until the page is closed. */
export const searchBox = (key: string, placeholder = L('بحث…', 'Search…')): Html => html`
  <label class="search">
    ${ico('search', 16)}
    <input
      class="in"
      id="q_${key}"
      type="search"
      value="${UI.q[key] ?? ''}"
      placeholder="${placeholder}"
      aria-label="${placeholder}"
      data-on="search:${key}"
      autocomplete="off"
    >
  </label>
`;

/** The last search, as `searchText` gives it: a list of thousands of records asks for it once a record. */
let search = { typed: '', wanted: '' };

export const match = (key: string, ...fields: readonly (string | number | null | undefined)[]): boolean => {
  const typed = UI.q[key] ?? '';
  if (typed !== search.typed) search = { typed, wanted: searchText(typed) };
  if (!search.wanted) return true;
  narrowed.add(key);
  return searchText(fields.join('\0')).includes(search.wanted);
};

/** The chosen value of a filter. */
export const fv = (key: string, preset = ''): string => {
  const value = UI.f[key] ?? preset;
  if (value !== preset) narrowed.add(key);
  return value;
};

type Choices = readonly (readonly [value: string, caption: Piece])[];

/**
 * A group of buttons with one chosen. A press runs the action with the button's value; `key` tells groups apart
 * that share an action.
 */
export const seg = (action: string, options: Choices, chosen: string, { key = '', label = '' } = {}): Html => html`
  <div class="seg" role="group"${label && html` aria-label="${label}"`}>
    ${options.map(
      ([value, caption]) => html`
        <button
          type="button"
          data-a="${action}"${key && html` data-k="${key}"`}
          data-v="${value}"${value === chosen && html` class="on" aria-pressed="true"`}
        >
          ${caption}
        </button>
      `,
    )}
  </div>
`;

export const segF = (key: string, options: Choices, preset = ''): Html => seg('filt', options, fv(key, preset), { key });

/** The heading of a single table, in the style of tabs. */
export const tabHeading = (caption: string): Html =>
  html`<div class="tabs"><b class="on" role="heading" aria-level="3">${caption}</b></div>`;

/** A row of tabs. The choice is kept in the screen state. */
export const tabs = (key: string, options: Choices, preset: string): Html => html`
  <div class="tabs" role="tablist">
    ${options.map(([value, caption]) => {
      const on = (UI.tab[key] ?? preset) === value;
      return html`
        <button
          role="tab"
          data-a="tab"
          data-k="${key}"
          data-v="${value}"
          aria-selected="${String(on)}"${on && html` class="on"`}
        >
          ${caption}
        </button>
      `;
    })}
  </div>
`;
