import { html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { L } from '../../kernel/texts.ts';
import { type DrawnTable, drawnTable, grown, rowsAtOnce, rowsOf } from './tables.ts';

/** Long tables draw their first rows at once and more as the user scrolls, or as somebody prints them. */

const MORE = 100;
/** Rows of a list that the browser prints: drawing tens of thousands would freeze the page for many seconds. */
const PRINTED = 1000;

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
export function growInSight(): void {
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
export function drawPrinted(): void {
  for (const element of document.querySelectorAll('[data-table]')) {
    const table = drawnTable(element);
    if (!table) continue;
    grow(element, Math.max(table.shown, PRINTED));
    const left = table.rows.length - table.shown;
    if (!left) continue;
    const count = left.toLocaleString('en');
    const note = html`
      <p class="unprinted">
        ${L(`لم يُطبع ${count} من الصفوف. صدّر القائمة إلى Excel لتراها كلها`, `Rows that are not printed: ${count}. Export the list to Excel to see them all`)}
      </p>
    `;
    element.after(elementOf(note));
  }
}

export function removeNotes(): void {
  for (const note of document.querySelectorAll('.unprinted')) note.remove();
}
