import { WIDTH } from '../pdf/drawing.ts';

/** Height of an A4 page in pixels. */
const HEIGHT = 1123;

/** Scales down a table that is wider than the page. Some widths don't shrink with its text, so this takes a few steps. */
function shrink(table: HTMLElement, room: number): void {
  const { marginLeft, marginRight } = getComputedStyle(table);
  const width = room - Number.parseFloat(marginLeft) - Number.parseFloat(marginRight);
  for (let size = 1, step = 0; step < 5 && table.offsetWidth > width + 1; step++) {
    size *= width / table.offsetWidth;
    table.style.setProperty('--px', `${size}px`);
  }
}

const TOTAL = '.tot, .grand';

/** Totals don't begin a page: a total takes its section along when that is short, otherwise the line above it. */
function withLines(rows: readonly Element[], total: number): number {
  const section = rows.findLastIndex((row, i) => i < total && row.matches('.hdr'));
  const line = rows.findLastIndex((row, i) => i < total && !row.matches(TOTAL));
  return [section, line].find((at) => at > 0 && total - at < 8) ?? total;
}

/** The most rows of a table that are laid out at once. */
const ROWS = 200;

/** How many rows of each column are tried to find its width. */
const TRIED = 20;

/** The rows with the longest texts of each column: they alone decide how wide the columns are. */
function longestRows(rows: readonly HTMLTableRowElement[]): HTMLTableRowElement[] {
  const lengths = rows.map((row) => Array.from(row.cells, (cell) => cell.textContent.length));
  const columns = Math.max(...lengths.map((cells) => cells.length));
  const order = [...rows.keys()];
  const found = new Set<number>();
  for (let column = 0; column < columns; column++) {
    const length = (row: number): number => lengths[row]?.[column] ?? 0;
    for (const row of order.sort((a, b) => length(b) - length(a)).slice(0, TRIED)) found.add(row);
  }
  return [...found].map((row) => rows[row] as HTMLTableRowElement);
}

/** Keeps the widths of a table's columns: they are the same on every page. */
function fixColumns(table: HTMLTableElement): void {
  const heads = [...table.querySelectorAll('th')];
  const widths = heads.map((head) => head.offsetWidth);
  heads.forEach((head, i) => {
    head.style.width = `${widths[i]}px`;
  });
  table.style.tableLayout = 'fixed';
}

/**
 * Splits a form that is longer than a page into several pages. Rows are never cut, table headers are repeated, and
 * the last page has at least two rows beside totals and signatures. Thousands of rows are laid out bit by bit; the work
 * can be interrupted in between.
 */
export function* paginate(sheet: HTMLElement): Generator<void> {
  /** Tables with the rows that aren't laid out yet. */
  const waiting = new Map<HTMLTableSectionElement, HTMLTableRowElement[]>();
  for (const body of sheet.querySelectorAll('tbody')) {
    const rows = [...body.rows];
    if (rows.length <= ROWS) continue;
    body.replaceChildren(...longestRows(rows));
    waiting.set(body, rows);
  }
  yield;
  const { paddingTop, paddingBottom, paddingLeft, paddingRight } = getComputedStyle(sheet);
  const width = WIDTH - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  for (const table of sheet.querySelectorAll('table')) shrink(table, width);
  if (!waiting.size && sheet.offsetHeight <= HEIGHT) return;
  for (const table of sheet.querySelectorAll<HTMLTableElement>('table:has(th)')) fixColumns(table);
  for (const [body, rows] of waiting) body.replaceChildren(...rows.splice(0, ROWS));
  yield;
  const head = Number.parseFloat(paddingTop);
  // Letterhead images at the foot reach into the margin; only the last page has one.
  const foot = Math.max(40, Number.parseFloat(paddingBottom));
  const room = HEIGHT - head - foot;
  // Measure everything once before moving anything: all positions below refer to the long page as it was then.
  const boxes = new Map<Element, DOMRect>();
  const top = (part: Element): number => boxes.get(part)?.top ?? 0;
  const bottom = (part: Element): number => boxes.get(part)?.bottom ?? 0;

  const divided = new Set<Element>();

  /** The position where the current page ends; undefined when the rest fits. */
  function cut(rest: HTMLElement, end: number): number | undefined {
    const last = Math.max(...[...rest.children].map(bottom));
    if (last <= end) return undefined;
    const notes = rest.querySelector('.pf-note > p');
    for (const kind of ['tbody tr', '.pf-note > p', '.pf-sign']) {
      const rows = [...rest.querySelectorAll(kind)];
      const final = rows.at(-1);
      if (!final) continue;
      if (bottom(rows.at(-2) ?? final) > end) return end;
      // Totals and signatures take the last two rows with them, or the whole table if it is short.
      const third = rows.at(-3);
      if (!third && rest.firstElementChild?.contains(final)) continue;
      const at = third ? bottom(third) : top(final.closest('table, .pf-note') ?? final);
      const heads = final.closest('table')?.tHead;
      const needed = last - at + (heads ? bottom(heads) - top(heads) : 0);
      // Notes too long for that start below the totals and continue on the next page.
      if (needed <= room || !notes || bottom(notes) > end) return at;
    }
    return end;
  }

  /** Moves everything above `end` into a copy of the element and returns the copy: what stays is moved only once. */
  function split<E extends HTMLElement>(element: E, end: number): E {
    const page = element.cloneNode(false) as E;
    const parts = [...element.children] as HTMLElement[];
    let at = parts.findIndex((part) => bottom(part) > end);
    const part = parts[at];
    const row = part?.querySelector('tbody tr, .pf-note > p');
    const isDivided = part && row && bottom(row) <= end;
    if (!isDivided) {
      if (part?.matches(TOTAL)) at = withLines(parts, at);
      while (parts[at - 1]?.matches('h2, .hdr, :has(> h2):not(:has(table))')) at--; // keep a heading with its content
      at ||= 1; // a part taller than a page gets its own page
    }
    page.append(...parts.slice(0, at));
    if (isDivided) page.append(split(part, end));
    divided.add(element);
    const heads = page instanceof HTMLTableElement && page.tHead;
    if (heads) {
      const again = heads.cloneNode(true) as HTMLElement;
      boxes.set(again, boxes.get(heads) as DOMRect);
      element.prepend(again);
    }
    return page;
  }

  /** The position where the content of an element starts, counting the table header repeated in a split table. */
  function begin(part: Element): number {
    if (!divided.has(part)) return top(part);
    const heads = part instanceof HTMLTableElement && part.tHead;
    const first = heads ? heads.nextElementSibling : part.firstElementChild;
    return first ? begin(first) - (heads ? (boxes.get(heads)?.height ?? 0) : 0) : 0;
  }

  // Outside the document, moving many rows changes no styles.
  const place = new Comment();
  const pages: HTMLElement[] = [];
  for (;;) {
    const [next] = waiting;
    boxes.clear();
    divided.clear();
    for (const part of sheet.querySelectorAll(':not(td, th, td *, th *)')) boxes.set(part, part.getBoundingClientRect());
    let end = sheet.getBoundingClientRect().top + HEIGHT - foot;
    const known = next ? top(next[0].lastElementChild as Element) : Number.POSITIVE_INFINITY;
    sheet.replaceWith(place);
    while (end < known) {
      const at = cut(sheet, end);
      if (at === undefined) break;
      pages.push(split(sheet, at));
      if (!sheet.childElementCount) break;
      end = begin(sheet) + room;
    }
    if (!next) break;
    const [body, rows] = next;
    body.append(...rows.splice(0, ROWS));
    if (!rows.length) waiting.delete(body);
    place.replaceWith(sheet);
    yield;
  }
  if (sheet.childElementCount) pages.push(sheet);
  const stamp = pages[0]?.querySelector('.pf-stamp');
  if (stamp) for (const next of pages.slice(1)) next.prepend(stamp.cloneNode(true));
  place.replaceWith(...pages);
}
