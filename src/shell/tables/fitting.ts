import { narrowed, showChosen } from './filters.ts';
import { drawPrinted, growInSight, removeNotes } from './more-rows.ts';
import { drawn, FIRST } from './tables.ts';

/** Fits tables to the room they have. */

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
