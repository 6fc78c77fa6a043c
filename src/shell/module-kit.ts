import { type Html, html, type Piece } from '../kernel/html.ts';
import { elementOf } from '../kernel/morph.ts';
import { fail, L } from '../kernel/texts.ts';
import { noteRead } from '../kernel/typed.ts';
import { addDays } from '../ledger/dates.ts';
import { fmt } from '../ledger/money.ts';
import type { Right } from '../ledger/rights.ts';
import { ROUTE_PERM } from '../tenancy/rights.ts';
import { closeButton } from './dialog.ts';
import { inCell } from './fields.ts';
import { ico } from './icons.ts';
import { ACT, type Field, type NavGroup, type NavItem, ON } from './registries.ts';
import { addRoute, menuGroup, NAV } from './routes.ts';
import { searchText } from './search-text.ts';

/** What the screens of most modules are built from. Figures at the head of a screen: `kpis` in `cells.ts`. */

/** Puts a screen into a group of the menu, after another one or at the end, with the right that it needs. `null`: none. */
export function xNav(group: string, after: string, item: NavItem, right: Right | null): void {
  addRoute(group, item, after || undefined);
  ROUTE_PERM[item[0]] = right;
}

/** Adds a group to the menu, after another one, with its screens and the right that they need. */
export function xGroup(after: string, group: Required<Omit<NavGroup, 'items'>>, screens: readonly NavItem[], right: Right): void {
  NAV.splice(NAV.indexOf(menuGroup(after)) + 1, 0, { ...group, items: [] });
  for (const screen of screens) xNav(group.k, '', screen, right);
}

/** The footer of an editor: Save, which runs the action, further buttons, and Cancel. */
export const xFoot = (action: string, id = '', more?: Piece): Html => html`
  <button class="btn primary" data-a="${action}" data-id="${id}">${ico('check')}${L('حفظ', 'Save')}</button>
  ${more}
  ${closeButton()}
`;

/** The Monday on or before a date. */
export const xMonday = (date: string): string => addDays(date, -((new Date(`${date}T00:00:00Z`).getUTCDay() + 6) % 7));

const isFigure = (value: number | null | undefined): value is number => Number.isFinite(value);

/** A fraction as a percentage. */
export const pmPct = (fraction: number | null | undefined, decimals = 0): Html =>
  html`<span class="num">${isFigure(fraction) ? `${fmt(fraction * 100, decimals)}%` : '—'}</span>`;

/** Progress as a bar, with a mark at what was planned. */
export function pmbar(done: number | null | undefined, planned?: number | null, bad = false): Html {
  const whole = (fraction: number | null | undefined): string => (isFigure(fraction) ? `${Math.round(fraction * 100)}%` : '—');
  const width = Math.min(100, Math.max(0, (done ?? 0) * 100));
  const tip = `${L('الإنجاز', 'Progress')} ${whole(done)} · ${L('المخطط', 'Planned')} ${whole(planned)}`;
  return html`
    <span class="meter goal pmbar${bad && ' bad'}" title="${tip}">
      <i style="inline-size:${width}%"></i>
      ${isFigure(planned) && html`<u style="inset-inline-start:calc(${Math.min(100, planned * 100)}% - 1px)"></u>`}
    </span>
  `;
}

/** A button that adds a row to the table of an editor. The blank row is markup made by `html`. */
const addRowButton = (table: string, blankRow: Html, caption = L('إضافة سطر', 'Add line')): Html => html`
  <button class="btn sm" type="button" data-a="rowadd" data-t="${table}" data-row="${blankRow.text}">${ico('plus', 15)}${caption}</button>
`;

/** The button that removes its row. */
const removeRowButton = (): Html => html`
  <button class="btn ghost icon sm" data-a="rowrm" aria-label="${L('حذف السطر', 'Remove line')}">${ico('x', 15)}</button>
`;

/** A column of the rows in an editor. */
export interface RowField<T> {
  /** Under this name `readRows` gives what was entered. */
  key: keyof T & string;
  h: string;
  /** Figures, units under units. */
  n?: boolean;
  /** Share of the width; the column without one takes what the others leave. */
  w?: string;
  control: (row: Partial<T>) => Html;
  /** The text by which a search finds the row. Long tables have a search if one of their fields has it. */
  find?: (row: Partial<T>) => string;
}

/** A row of an editor. The key tells rows apart when the screen is drawn again. */
export const editorRow = <T>(
  fields: readonly RowField<T>[],
  row: Partial<T>,
  removeButton = removeRowButton(),
  rowKey = '',
): Html => html`
  <tr${rowKey && html` data-key="${rowKey}"`}>
    <td class="k1" data-label="${L('سطر', 'Line')}"></td>
    ${fields.map(({ key, h, n, control }) => {
      const cell = inCell(
        () => h,
        () => control(row),
      );
      return html`<td data-field="${key}"${n && html` class="n"`} data-label="${h}">${cell}</td>`;
    })}
    <td class="rm">${removeButton}</td>
  </tr>
`;

/** The rows of an editor under their headings, and the button that adds one. */
export const editorTable = <T>(fields: readonly RowField<T>[], rows: readonly Html[], addButton: Html, id = ''): Html => html`
  <div>
    <div class="tw">
      <table class="t cards lines${fields.length < 5 && ' few'}"${id && html` id="${id}"`}>
        <thead>
          <tr>
            <th class="k1">#</th>
            ${fields.map(({ h, n, w }) => html`<th${n && html` class="n"`}${w && html` style="inline-size:${w}"`}>${h}</th>`)}
            <th class="rm"></th>
          </tr>
        </thead>
        <tbody>${rows}</tbody>
      </table>
    </div>
    <div class="lfoot">${addButton}</div>
  </div>
`;

/** A row with its place among the others. */
interface PlacedRow {
  at: number;
  row: Record<string, unknown>;
}

interface LongTable {
  fields: readonly RowField<Record<string, unknown>>[];
  /** Rows that are still to be drawn. */
  waiting: PlacedRow[];
  /** Rows that the search leaves out. */
  hidden: PlacedRow[];
}

/** Rows that are drawn at once. */
const AT_ONCE = 100;

/** The tables of the open dialogs that have more rows than the page shows. */
const longTables = new Map<string, LongTable>();

const placedRow = ({ fields }: LongTable, { at, row }: PlacedRow): Html => editorRow(fields, row, undefined, String(at));

/** The button that draws more rows; without any, nothing. */
const moreRows = (id: string, { waiting }: LongTable): Html => html`
  <div id="${id}_more">
    ${
      waiting.length > 0 &&
      html`
        <button class="btn sm" type="button" data-a="rowmore" data-t="${id}">
          ${L('عرض المزيد', 'Show more')} (<span class="num">${waiting.length}</span>)
        </button>
      `
    }
  </div>
`;

const rowSearch = (id: string): Html => {
  const caption = L('بحث في السطور…', 'Search lines…');
  return html`
    <label class="search">
      ${ico('search', 16)}
      <input class="in" type="search" placeholder="${caption}" aria-label="${caption}" data-on="rowfind:${id}" autocomplete="off">
    </label>
  `;
};

/**
 * Rows that stay in the page until the dialog is saved; `readRows` reads them. Of thousands of rows, the first are drawn,
 * and more on demand.
 */
export function rowTable<T>(
  id: string,
  fields: readonly RowField<T>[],
  rows: readonly Partial<T>[],
  blank: Partial<T>,
  caption: string,
): Html {
  const placed = rows.map((row, at): PlacedRow => ({ at, row }));
  const table = { fields, waiting: placed.slice(AT_ONCE), hidden: [] } as unknown as LongTable;
  longTables.delete(id);
  if (table.waiting.length) longTables.set(id, table);
  return html`
    ${table.waiting.length > 0 && fields.some(({ find }) => find) && rowSearch(id)}
    ${editorTable(
      fields,
      placed.slice(0, AT_ONCE).map((row) => placedRow(table, row)),
      html`
        ${addRowButton(`#${id}`, editorRow(fields, blank), caption)}
        ${table.waiting.length > 0 && moreRows(id, table)}
      `,
      id,
    )}
  `;
}

const cellsOf = (row: HTMLElement): HTMLElement[] => [...row.querySelectorAll<HTMLElement>('[data-field]')];

const enteredIn = (row: HTMLElement): Record<string, string> =>
  Object.fromEntries(
    cellsOf(row).map((cell) => {
      const field = cell.querySelector<Field>('input, select');
      if (field) noteRead(field);
      return [cell.dataset['field'], field?.value.trim() ?? ''];
    }),
  );

/** The rows on the page. Added ones come last. */
const drawnRows = (id: string): PlacedRow[] =>
  [...document.querySelectorAll<HTMLElement>(`#${id} tbody tr`)].map((row) => ({
    at: Number(row.dataset['key'] ?? Number.POSITIVE_INFINITY),
    row: enteredIn(row),
  }));

/** All rows in their order. Those that are not on the page are as they were. */
function allRows(id: string): PlacedRow[] {
  const { waiting = [], hidden = [] } = longTables.get(id) ?? {};
  return [...drawnRows(id), ...waiting, ...hidden].sort((a, b) => (a.at === b.at ? 0 : a.at - b.at));
}

/** What stands in the rows of such a table, by the keys of its fields. */
export function readRows<T>(id: string): Record<keyof T & string, string>[] {
  const keys = longTables.get(id)?.fields.map(({ key }) => key);
  const textsOf = (row: Record<string, unknown>) =>
    Object.fromEntries((keys ?? Object.keys(row)).map((key) => [key, String(row[key] ?? '')]));
  return allRows(id).map(({ row }) => textsOf(row) as Record<keyof T & string, string>);
}

/** The rows in which something was entered. Refuses one that lacks a needed field: it would be left out in silence. */
export function filledRows<T>(id: string, needed: readonly (keyof T & string)[]): Record<keyof T & string, string>[] {
  const blankRow = elementOf(
    html.trusted(document.querySelector<HTMLElement>(`[data-t="#${id}"][data-row]`)?.dataset['row'] ?? ''),
  );
  const blank = enteredIn(blankRow);
  return readRows<T>(id).filter((row, at) => {
    if (Object.entries(row).every(([key, text]) => text === blank[key])) return false;
    const missing = needed.find((key) => !row[key]);
    const name = cellsOf(blankRow).find(({ dataset }) => dataset['field'] === missing)?.dataset['label'] ?? '';
    if (missing) fail(`السطر ${at + 1} ينقصه: ${name}`, `Line ${at + 1} lacks: ${name}`);
    return true;
  });
}

/** Draws the next rows that are waiting. */
function drawMore(id: string): void {
  const table = longTables.get(id);
  if (!table) return;
  const rows = table.waiting.splice(0, AT_ONCE).map((row) => placedRow(table, row));
  document
    .querySelector(`#${id} tbody`)
    ?.append(...elementOf(html`<table><tbody>${rows}</tbody></table>`).querySelectorAll('tr'));
  document.getElementById(`${id}_more`)?.replaceWith(elementOf(moreRows(id, table)));
}

/** Shows the rows with this text; without a text, all of them. */
function findRows(id: string, text: string): void {
  const table = longTables.get(id);
  if (!table) return;
  const wanted = searchText(text);
  // Rows that were added get their place, as they are drawn again.
  const rows = allRows(id).map(({ row }, at) => ({ at, row }));
  const isFound = ({ row }: PlacedRow): boolean =>
    table.fields.some(({ find }) => find && searchText(find(row)).includes(wanted));
  table.waiting = wanted ? rows.filter(isFound) : rows;
  const found = new Set(table.waiting);
  table.hidden = rows.filter((row) => !found.has(row));
  document.querySelector(`#${id} tbody`)?.replaceChildren();
  drawMore(id);
}

export function install(): void {
  ACT.add(null, {
    rowadd({ dataset }) {
      const body = document.querySelector(`${dataset['t']} tbody`);
      const row = elementOf(html.trusted(dataset['row'] ?? ''));
      body?.append(row);
      row.querySelector<HTMLElement>('input, select')?.focus();
    },
    rowrm: (button) => button.closest('tr')?.remove(),
    rowmore: ({ dataset }) => drawMore(dataset['t'] ?? ''),
  });
  ON.add({ rowfind: ({ value }, id, kind) => kind === 'input' && findRows(id, value) });
}
