import { type Html, html, type Piece } from '../kernel/html.ts';
import { elementOf } from '../kernel/morph.ts';
import { slot } from '../kernel/slot.ts';
import { UI } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { ownOrder } from './cells.ts';
import { inCell } from './fields.ts';
import { ico } from './icons.ts';
import { searchText } from './search-text.ts';

declare module '../kernel/state.ts' {
  interface UiState {
    /** Search text by list. */
    q: Record<string, string>;
    /** Filter value by list. */
    f: Record<string, string>;
    /** Chosen tab by set of tabs. */
    tab: Record<string, string>;
  }
}

/** One column of a table. */
export interface TableColumn<T> {
  h: Piece;
  f: (row: T, index: number) => Piece;
  /** Numeric: digits are aligned, and workbooks get a number. */
  n?: boolean;
  /** Centred. */
  c?: boolean;
  /** A class for its cells. */
  cls?: string;
  /** Left out when the table doesn't fit: first the columns with 1, then those with 2. */
  minor?: 1 | 2;
  /** The value for exports, when the cell shows more than it. A number is an amount. */
  value?: (row: T) => string | number;
  /** The columns that exports have in place of this one, when its cells show several values. */
  parts?: readonly { h: string; value: (row: T) => string }[];
}

export interface TableOptions<T> {
  /** The action of a click on a row. Rows with an empty id can't be clicked. */
  click?: string;
  rowCls?: (row: T) => string;
  /** Keeps its columns on phones, for statements; other tables become a list of cards. */
  grid?: boolean;
  /** A layout of its own in the style sheet, in place of the cards. */
  cls?: string;
  /** How many columns the first cell takes, for headings. */
  span?: (row: T) => number;
  /** Indentation level of the first cell. */
  indent?: (row: T) => number;
  /** One cell for each column. */
  foot?: readonly Piece[];
  /** Whether the list has records at all: a filter that is on from the start may hide them. */
  hasAny?: boolean;
  /** An empty list: its title and the next step. */
  emptyT?: string;
  empty?: Piece;
}

/** A drawn table with all its rows. Search, print and export read it instead of the page. */
export interface DrawnTable {
  columns: readonly TableColumn<unknown>[];
  rows: readonly unknown[];
  options: TableOptions<unknown>;
  labels: string[];
  /** Number of rows on the page. */
  shown: number;
  key: string;
}

/** Marks behind the first cell of a row, such as a currency or a paperclip, by the row's click action. */
export const ROW_MARKS = slot<[action: string, row: unknown], Html>();

/** Rows drawn at first. Statements are usually read to the end. */
const FIRST = { list: 50, statement: 100 };
const MORE = 100;
/** Rows of a list that the browser prints: drawing tens of thousands would freeze the page for many seconds. */
const PRINTED = 1000;
/** Cells drawn at once: fewer rows of a sheet with a column for each day. */
const CELLS = 1200;

const rowsAtOnce = ({ length }: readonly unknown[], most: number): number => Math.min(most, Math.ceil(CELLS / length));

const drawn = new Map<string, DrawnTable>();
/** How many rows a table showed before it was drawn again, by its key. */
const grown = new Map<string, number>();
let count = 0;
/** Keys of the searches and filters that narrow the next table. */
const narrowed = new Set<string>();

export const plainText = (piece: Piece): string =>
  String(html`${piece}`)
    .replace(/<[^>]*>/g, '')
    .replace(/&(amp|lt|gt|quot|#39);/g, (_, name: string) => ({ amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" })[name] ?? '')
    .trim();

const isBlank = (content: Piece): boolean =>
  content === undefined || content === null || content === false || String(html`${content}`) === '';

/** A table cell. On phones its label stands beside it. */
const cell = (content: Piece, classes: string, label?: string, span = 1, indent = 0): Html => {
  const blank = isBlank(content);
  const names = `${classes}${blank ? ' e' : ''}`.trim();
  return html`
    <td${names && html` class="${names}"`}${span > 1 && html` colspan="${span}"`}${label !== undefined && html` data-label="${label}"`}>
      ${
        !blank &&
        html`<div class="cv"${indent > 0 && html` style="padding-inline-start:${14 * indent}px"`}>${ownOrder(content)}</div>`
      }
    </td>
  `;
};

/** Tells the rows without a click action apart when the table is drawn again. */
function rowKey(row: unknown): string | undefined {
  if (typeof row === 'string') return row;
  const { id, code } = (row ?? {}) as { id?: string; code?: string };
  return id ?? code;
}

const classOf = (column: TableColumn<never>, first: boolean): string =>
  [first && 'k1', column.n && 'n', column.c && 'c', column.cls, column.minor && `minor${column.minor}`].filter(Boolean).join(' ');

function rowsOf(table: DrawnTable, from: number, to: number): Html[] {
  const { columns, options, labels } = table;
  const classes = columns.map((column, i) => classOf(column, i === 0));
  return table.rows.slice(from, to).map((row, i) => {
    const at = from + i;
    const own = options.rowCls?.(row) ?? '';
    const id = (row as { id?: string } | null)?.id ?? at;
    const open = options.click && id !== '' && html` data-a="${options.click}" data-id="${id}" tabindex="0"`;
    const key = open ? undefined : rowKey(row);
    const span = options.span?.(row) ?? 1;
    let first: Piece;
    return html`
      <tr${(own || open) && html` class="${`${open ? 'click ' : ''}${own}`.trim()}"`}${open}${key !== undefined && html` data-key="${key}"`}>
        ${columns.map((column, c) => {
          if (c && c < span) return '';
          const content = inCell(
            () => [labels[c], plainText(first)].filter(Boolean).join(L('، ', ', ')),
            () => column.f(row, at),
          );
          if (!c) first = content;
          return cell(
            c || !options.click ? content : html`${content}${ROW_MARKS(options.click, row)}`,
            classes[c] as string,
            options.grid ? undefined : labels[c],
            c ? 1 : span,
            c ? 0 : options.indent?.(row),
          );
        })}
      </tr>
    `;
  });
}

/** The empty state of a list: a title and the next step. */
export const emptyList = (title = L('لا توجد بيانات', 'Nothing here yet'), next?: Piece): Html => html`
  <div class="empty">
    <b>${title}</b>
    ${next}
  </div>
`;

/** The next step of an empty list: the button that creates its first record. */
export const addFirst = (action: string, ar: string, en: string, kind = ''): Html => html`
  <button class="btn primary" data-a="${action}" data-k="${kind}">${L(`أضف أول ${ar}`, `Add the first ${en}`)}</button>
`;

/** The empty state of a list when search or filters exclude every record. */
const nothingFound = (keys: readonly string[]): Html =>
  emptyList(
    L('لا توجد نتائج', 'Nothing matches'),
    html`
      <button class="btn" data-a="showall" data-k="${keys.join(' ')}">
        ${L('مسح البحث والتصفية', 'Clear search and filters')}
      </button>
    `,
  );

export function showAll(keys: string): void {
  for (const key of keys.split(' ')) {
    delete UI.q[key];
    delete UI.f[key];
  }
}

/** A data table. It draws its first rows at once and more as the user scrolls. */
export function tbl<T>(columns: readonly TableColumn<T>[], rows: readonly T[], o: TableOptions<T> = {}): Html {
  const choice = [...narrowed];
  narrowed.clear();
  if (!rows.length) {
    if (choice.length) return nothingFound(choice);
    return o.hasAny ? emptyList(L('لا شيء بهذه الحالة', 'None with this status')) : emptyList(o.emptyT, o.empty);
  }
  const labels = columns.map((column) => plainText(column.h));
  const key = `${UI.route}|${o.click ?? ''}|${labels.join('|')}`;
  const table = {
    columns,
    rows,
    options: o,
    labels,
    key,
    shown: Math.min(rows.length, grown.get(key) ?? rowsAtOnce(columns, FIRST[o.grid ? 'statement' : 'list'])),
  } as DrawnTable;
  const id = `t${++count}`;
  drawn.set(id, table);
  return html`
    <div class="tw" data-keep="data-fits data-narrow tabindex role aria-label">
      <table class="t${o.cls ? ` ${o.cls}` : !o.grid && ' cards'}${labels.length > 11 && ' many'}" data-table="${id}">
        ${
          labels.some(Boolean) &&
          html`
            <thead>
              <tr>
                ${columns.map(
                  (column, i) =>
                    html`<th${classOf(column, i === 0) && html` class="${classOf(column, i === 0)}"`}>${column.h}</th>`,
                )}
              </tr>
            </thead>
          `
        }
        <tbody>${rowsOf(table, 0, table.shown)}</tbody>
        ${
          o.foot &&
          html`
            <tfoot>
              <tr>
                ${columns.map((column, i) => cell(o.foot?.[i], classOf(column, i === 0), i && !o.grid ? labels[i] : undefined))}
              </tr>
            </tfoot>
          `
        }
      </table>
    </div>
  `;
}

/** The table around an element, or the first one inside it. */
export function drawnTable(element: Element | null): DrawnTable | undefined {
  const table = element?.closest('[data-table]') ?? element?.querySelector('[data-table]');
  return drawn.get(table?.getAttribute('data-table') ?? '');
}

/** Draws rows up to a number and returns them. */
function grow(element: Element, to: number, table = drawnTable(element)): Element[] {
  if (!table || table.shown >= table.rows.length) return [];
  const rows = rowsOf(table, table.shown, to);
  const added = [...elementOf(html`<table><tbody>${rows}</tbody></table>`).querySelectorAll('tr')];
  element.querySelector('tbody')?.append(...added);
  table.shown = Math.min(to, table.rows.length);
  return added;
}

function growFurther(element: Element, table: DrawnTable): void {
  grow(element, table.shown + rowsAtOnce(table.columns, MORE));
  grown.set(table.key, table.shown);
}

/** Whether a section with a heading of its own stands below a list. */
function isFollowed(element: Element): boolean {
  const { bottom } = element.getBoundingClientRect();
  for (let part = element.parentElement; part && !part.matches('#view, .mb'); part = part.parentElement)
    for (let next = part.nextElementSibling; next; next = next.nextElementSibling)
      if (next.matches(':is(h2, h3), :has(h2, h3)') && next.getBoundingClientRect().top >= bottom) return true;
  return false;
}

/** Keeps the button for more rows below a list; without more, it goes. */
function offerMore(element: Element, left: number): void {
  const known = element.nextElementSibling;
  if (!left) {
    known?.remove();
    return;
  }
  const button = known ?? elementOf(html`<button class="btn sm more" type="button" data-own></button>`);
  const caption = `${L('عرض المزيد', 'Show more')} (${left})`;
  if (button.textContent !== caption) button.textContent = caption;
  if (known) return;
  element.after(button);
  button.addEventListener('click', () => {
    const table = drawnTable(element);
    if (!table) return;
    growFurther(element, table);
    offerMore(element, table.rows.length - table.shown);
  });
}

/**
 * Draws more rows of tables whose end is near the visible part, but not above it. A list with other sections below it
 * grows on request: otherwise it would push them away from users who scroll to them.
 */
function growInSight(): void {
  for (const element of document.querySelectorAll('[data-table]')) {
    const table = drawnTable(element);
    if (!table) continue;
    const left = table.rows.length - table.shown;
    const { bottom } = element.getBoundingClientRect();
    if (left && (bottom < 0 || bottom > innerHeight * 2)) continue;
    const isOnRequest = left > 0 && !table.options.grid && isFollowed(element);
    offerMore(element, isOnRequest ? left : 0);
    if (left && !isOnRequest) growFurther(element, table);
  }
}

/** Lists start with their first rows again on another screen, and in a dialog that is opened again. */
export function forgetGrown(dialog?: Element): void {
  if (!dialog) grown.clear();
  for (const element of dialog?.querySelectorAll('[data-table]') ?? []) grown.delete(drawnTable(element)?.key ?? '');
}

/** Draws the remaining rows of all tables inside, for printed forms. */
export function drawAll(within: ParentNode): void {
  for (const element of within.querySelectorAll('[data-table]')) grow(element, Number.POSITIVE_INFINITY);
}

export const tablesIn = (within: ParentNode): (DrawnTable | undefined)[] =>
  [...within.querySelectorAll('[data-table]')].map(drawnTable);

/** Draws the remaining rows of `tables` in a copy of the element they come from, a hundred at a time. */
export function* drawRest(copy: ParentNode, tables: readonly (DrawnTable | undefined)[]): Generator<Element[], void> {
  for (const [i, element] of [...copy.querySelectorAll('[data-table]')].entries()) {
    const table = tables[i];
    while (table && table.shown < table.rows.length) yield grow(element, table.shown + MORE, table);
  }
}

/** Draws the rows that the browser prints with the page. Below a longer list stands where to find the others. */
function drawPrinted(): void {
  for (const element of document.querySelectorAll('[data-table]')) {
    const table = drawnTable(element);
    if (!table) continue;
    grow(element, Math.max(table.shown, PRINTED));
    const left = table.rows.length - table.shown;
    if (!left) continue;
    const count = left.toLocaleString('en');
    const note = html`
      <p class="unprinted">
        ${L(`لم يُطبع ${count} من الصفوف. صدّر القائمة إلى Excel لتراها كلها`, `${count} more rows are not printed. Export the list to Excel to see them all`)}
      </p>
    `;
    element.after(elementOf(note));
  }
}

function removeNotes(): void {
  for (const note of document.querySelectorAll('.unprinted')) note.remove();
}

/** Whether a table needs more room than its place has. On phones, tables shown as lists of entries always fit. */
function isTooWide(box: HTMLElement): boolean {
  const table = box.firstElementChild as HTMLElement | null;
  // Not `scrollWidth`, which includes the closing brackets that hang outside.
  return !!table && getComputedStyle(table).display === 'table' && table.offsetWidth > box.clientWidth - 20 + 1;
}

const CONTROLS = 'a[href], button, input, select, textarea, [tabindex="0"]';

/** Lets the focus, and with it the arrow keys, reach a scrolling part of the page that has no controls. */
function reachScrolling(): void {
  for (const part of document.querySelectorAll<HTMLElement>('.mb, .tw, .m .span3')) {
    const isLonger = part.scrollWidth > part.clientWidth + 1 || part.scrollHeight > part.clientHeight + 1;
    if (isLonger && !part.hasAttribute('data-fits') && !part.querySelector(CONTROLS)) {
      part.tabIndex = 0;
      part.role = 'group';
      part.ariaLabel = part.closest('section, .dlg')?.querySelector('h2')?.textContent ?? document.title;
    } else if (part.tabIndex === 0) part.tabIndex = -1;
  }
}

/** What the layout of a table follows from: its headings, the longest text of each column and the room it has. */
interface Measured {
  texts: string;
  width: number;
}

let measured = new WeakMap<HTMLElement, Measured>();

/** Like `grow`, it goes by the rows that are drawn first, and by the sums. */
function textsOf({ tHead, tBodies, tFoot }: HTMLTableElement): string {
  const longest: number[] = [];
  for (const { cells } of [...[...(tBodies[0]?.rows ?? [])].slice(0, FIRST.list), ...(tFoot?.rows ?? [])])
    for (const [i, { textContent }] of [...cells].entries()) longest[i] = Math.max(longest[i] ?? 0, textContent.length);
  return [tHead?.textContent, ...longest].join('|');
}

/**
 * Runs after each drawing. A table that is too wide leaves out minor columns. One that fits gets a sticky head and
 * foot, any other scrolls sideways. To find out, all rows are laid out several times: a table that looks as before stays
 * as it is. Tables that have left the page are dropped. A dialog passes itself, as the tables behind it keep their size.
 */
export function fitTables(within: ParentNode = document): void {
  narrowed.clear();
  const texts = new Map<HTMLElement, string>();
  for (const table of within.querySelectorAll<HTMLTableElement>('.tw > [data-table]'))
    texts.set(table.parentElement as HTMLElement, textsOf(table));
  const boxes = [...within.querySelectorAll<HTMLElement>('.tw')].filter((box) => {
    const last = measured.get(box);
    return !last || last.texts !== texts.get(box) || last.width !== box.clientWidth;
  });
  for (const box of boxes) {
    box.removeAttribute('data-fits');
    box.removeAttribute('data-narrow');
  }
  let wide = boxes.filter(isTooWide);
  for (const [level, columns] of [
    ['1', '.minor1'],
    ['2', '.minor1, .minor2'], // also has narrower texts
  ] as const) {
    const narrower = wide.filter((box) => box.querySelector(columns));
    for (const box of narrower) box.setAttribute('data-narrow', level);
    if (narrower.length) wide = wide.filter(isTooWide);
  }
  for (const box of boxes) box.toggleAttribute('data-fits', !wide.includes(box));
  for (const [box, own] of texts) measured.set(box, { texts: own, width: box.clientWidth });
  const here = new Set([...document.querySelectorAll('[data-table]')].map((element) => element.getAttribute('data-table')));
  for (const id of drawn.keys()) if (!here.has(id)) drawn.delete(id);
  // On a tall screen nothing scrolls, so draw what is missing now.
  growInSight();
  reachScrolling();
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

export function watchTables(): void {
  addEventListener('click', ({ target }) => {
    if ((target as Element).closest?.('.seg, .setnav, .tabs')) showChosen();
  });
  addEventListener('scroll', growInSight, { capture: true, passive: true });
  addEventListener('resize', () => fitTables());
  addEventListener('beforeprint', drawPrinted);
  addEventListener('afterprint', removeNotes);
  document.fonts?.ready.then(() => {
    measured = new WeakMap();
    fitTables();
  });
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
