import { type Html, html, type Piece } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { ownOrder } from '../cells.ts';
import { inCell } from '../fields.ts';
import { narrowed } from './filters.ts';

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
export const FIRST = { list: 50, statement: 100 };
/** Cells drawn at once: fewer rows of a sheet with a column for each day. */
const CELLS = 1200;

export const rowsAtOnce = ({ length }: readonly unknown[], most: number): number => Math.min(most, Math.ceil(CELLS / length));

export const drawn = new Map<string, DrawnTable>();
/** How many rows a table showed before it was drawn again, by its key. */
export const grown = new Map<string, number>();
let count = 0;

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

export function rowsOf(table: DrawnTable, from: number, to: number): Html[] {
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
