/** A sheet in pixels. */
export const WIDTH = 794;
const HEIGHT = 1123;

/** A table whose figures need more than the width of the sheet is drawn smaller, so that none is cut. */
function shrink(table: HTMLElement, room: number): void {
  const { marginLeft, marginRight } = getComputedStyle(table);
  const width = room - Number.parseFloat(marginLeft) - Number.parseFloat(marginRight);
  const needed = table.offsetWidth;
  if (needed > width + 1) table.style.zoom = String(width / needed);
}

/**
 * Deals a form that is longer than its sheet out to several. A row stays whole, the head of its table
 * comes again, and totals and signatures never stand without the last two rows.
 */
export function deal(sheet: HTMLElement): void {
  const { paddingTop, paddingBottom, paddingLeft, paddingRight } = getComputedStyle(sheet);
  const width = WIDTH - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  for (const table of sheet.querySelectorAll('table')) shrink(table, width);
  if (sheet.offsetHeight <= HEIGHT) return;
  for (const table of sheet.querySelectorAll<HTMLTableElement>('table:has(th)')) {
    const heads = [...table.querySelectorAll('th')];
    const widths = heads.map((head) => head.offsetWidth);
    heads.forEach((head, i) => {
      head.style.width = `${widths[i]}px`;
    });
    table.style.tableLayout = 'fixed'; // the columns keep their places on every sheet
  }
  const head = Number.parseFloat(paddingTop);
  // A letterhead at the bottom reaches into the margin; the sheets before the last have none.
  const foot = Math.max(40, Number.parseFloat(paddingBottom));
  const room = HEIGHT - head - foot;
  // Measured once, before anything moves: a ledger has thousands of rows. All places below are those of the long sheet.
  const boxes = new Map<Element, DOMRect>();
  for (const part of sheet.querySelectorAll(':not(td, th, td *, th *)')) boxes.set(part, part.getBoundingClientRect());
  const top = (part: Element): number => boxes.get(part)?.top ?? 0;
  const bottom = (part: Element): number => boxes.get(part)?.bottom ?? 0;

  const divided = new Set<Element>();

  /** Where the sheet ends that would reach down to `end`; nothing when all that is left fits. */
  function cut(rest: HTMLElement, end: number): number | undefined {
    const last = Math.max(...[...rest.children].map(bottom));
    if (last <= end) return undefined;
    const notes = rest.querySelector('.pf-note > p');
    for (const kind of ['tbody tr', '.pf-note > p', '.pf-sign']) {
      const rows = [...rest.querySelectorAll(kind)];
      const final = rows.at(-1);
      if (!final) continue;
      if (bottom(rows.at(-2) ?? final) > end) return end;
      // What closes the form takes the last two rows along, or the whole of a short table.
      const third = rows.at(-3);
      if (!third && rest.firstElementChild?.contains(final)) continue;
      const at = third ? bottom(third) : top(final.closest('table, .pf-note') ?? final);
      const heads = final.closest('table')?.tHead;
      const needed = last - at + (heads ? bottom(heads) - top(heads) : 0);
      // Notes that are too long for that begin here, under the totals.
      if (needed <= room || !notes || bottom(notes) > end) return at;
    }
    return end;
  }

  /** Takes what reaches below `end` out of the element and gives it back in one of the same kind. */
  function split<E extends HTMLElement>(element: E, end: number): E {
    const rest = element.cloneNode(false) as E;
    boxes.set(rest, boxes.get(element) as DOMRect);
    divided.add(rest);
    const parts = [...element.children] as HTMLElement[];
    let at = parts.findIndex((part) => bottom(part) > end);
    const part = parts[at];
    const row = part?.querySelector('tbody tr, .pf-note > p');
    if (part && row && bottom(row) <= end) {
      rest.append(split(part, end));
      at++;
    } else {
      while (parts[at - 1]?.matches('h2, .hdr, :has(> h2):not(:has(table))')) at--; // a heading stays with what it heads
      at ||= 1; // a part taller than a sheet has one to itself
    }
    rest.append(...parts.slice(at));
    if (element instanceof HTMLTableElement && element.tHead) {
      const again = element.tHead.cloneNode(true) as HTMLElement;
      boxes.set(again, boxes.get(element.tHead) as DOMRect);
      rest.prepend(again);
    }
    return rest;
  }

  /** Where in the long sheet the content of a part begins; what has been divided begins with its heads again. */
  function begin(part: Element): number {
    if (!divided.has(part)) return top(part);
    const heads = part instanceof HTMLTableElement && part.tHead;
    const first = heads ? heads.nextElementSibling : part.firstElementChild;
    return first ? begin(first) - (heads ? (boxes.get(heads)?.height ?? 0) : 0) : 0;
  }

  const more: HTMLElement[] = [];
  let end = sheet.getBoundingClientRect().top + HEIGHT - foot;
  for (let rest = sheet; ; more.push(rest)) {
    const at = cut(rest, end);
    if (at === undefined) break;
    rest = split(rest, at);
    if (!rest.childElementCount) break;
    end = begin(rest) + room;
  }
  const stamp = sheet.querySelector('.pf-stamp');
  if (stamp) for (const next of more) next.prepend(stamp.cloneNode(true)); // the totals are on the last sheet
  sheet.after(...more);
}
