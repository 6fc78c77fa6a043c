/*
 * Draws and runs the grid of lines shared by the document editors. LCOLS says which columns a kind
 * of line has and LH how each column draws its cell; the rows themselves live in DOC.lines. Each
 * control carries its row index and field name, with which cellChanged writes the value back into
 * the row and refreshes the figures that depend on it. Before saving, cleanLines picks the rows
 * worth keeping and turns their figures into numbers. DOC and its kind have to be set before the
 * grid is drawn.
 */
import { type Html, html, NONE } from '../kernel/html.ts';
import { elementOf, redraw } from '../kernel/morph.ts';
import { operation } from '../kernel/operation.ts';
import { slot } from '../kernel/slot.ts';
import { DOC, type EditedDocument } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { itemAccs } from '../ledger/company.ts';
import { entryTotals, inboundValue, stockLineValue } from '../ledger/line-totals.ts';
import { docTotals, lineCalc } from '../ledger/lines.ts';
import { assetCat, entry, item } from '../ledger/lookups.ts';
import { fmt } from '../ledger/money.ts';
import type { DocTotals, Item, KeptRate } from '../ledger/records.ts';
import { avgCost, itemQty } from '../ledger/stock.ts';
import { cur, M, Q } from '../shell/cells.ts';
import { lazySel } from '../shell/choices.ts';
import { figure, inCell, inp } from '../shell/fields.ts';
import { ico } from '../shell/icons.ts';
import { ACT, ON } from '../shell/registries.ts';

/** A figure as the user has it in the cell: empty while the cell is. */
type Typed = number | '';

/** A row of the grid. Its fields depend on the kind of line; modules add theirs. */
export interface GridLine extends KeptRate {
  item?: string;
  desc?: string;
  descEn?: string;
  qty?: Typed;
  price?: Typed;
  disc?: Typed;
  tax?: string;
  acc?: string;
  proj?: string;
  asset?: boolean;
  assetCat?: string;
  /**
   * Useful life in months, as the hint in its cell says.
   */
  life?: Typed;
  cost?: Typed;
  note?: string;
  /** Cost centre. */
  cc?: string;
  /**
   * A line has a debit or a credit: a figure other than 0 typed into one sets the other to 0.
   */
  dr?: Typed;
  cr?: Typed;
  ct?: string;
}

declare module '../kernel/state.ts' {
  interface EditedDocument {
    id?: string;
    /** The kind of its lines, a key of `LCOLS`. */
    lk?: string;
    lines: GridLine[];
    ct?: string;
    wh?: string;
    dn?: string;
    grn?: string;
  }
}

/** A column of the grid: its heading and the control of a cell. */
export interface LineColumn {
  h: readonly [ar: string, en: string];
  /** Figures, units under units. */
  n?: boolean;
  /** Share of the width. */
  w?: string;
  /**
   * Cells are drawn from the line alone and its place, so a changed line shows only after a redraw
   * or an update in place.
   */
  cell: (line: GridLine, at: CellPlace) => Html;
}

export interface CellPlace {
  kind: string;
  index: number;
  doc: EditedDocument;
  /** The id and the handler that the control of a field of the line carries. */
  field: (name: string) => { id: string; on: string };
}

/** A kind of line: what its grid shows, how a new row begins, which rows are worth saving. */
export interface LineKind {
  columns: (doc: EditedDocument) => readonly string[];
  /** Columns that have another width here. */
  widths?: Readonly<Record<string, string>>;
  /**
   * Has to return a new object on each call, because cells write straight into the rows.
   */
  blank: () => GridLine;
  keeps: (line: GridLine) => boolean;
  /** What choosing an item fills in. */
  fill?: (line: GridLine, chosen: Item) => void;
  /**
   * A kind without it, such as dn or trn here, leaves the totals box empty.
   */
  totals?: (doc: EditedDocument) => Html;
}

/**
 * An empty cell, a missing field and text that is no number all count as 0.
 */
const n = (value: Typed | undefined): number => Number(value) || 0;

/** The line as the posting rules read it. */
const counted = (line: GridLine) => ({
  ...line,
  qty: n(line.qty),
  price: n(line.price),
  disc: n(line.disc),
  tax: line.tax ?? 'S',
});

const calc = (line: GridLine): DocTotals => lineCalc(counted(line));

/** The totals of lines as they stand in a grid. */
export const linesTotal = (lines: readonly GridLine[]): DocTotals => docTotals({ lines: lines.map(counted) });

const words = (value: string | undefined, { id, on }: { id: string; on: string }): Html => inp(id, value, { on });

/**
 * The key serves as the field of the line, as part of the control's id and as the name in its
 * handler, so all three stay in step.
 */
const figureColumn = (
  key: 'qty' | 'price' | 'disc' | 'cost' | 'dr' | 'cr',
  h: readonly [string, string],
  w: string,
): LineColumn => ({
  h,
  n: true,
  w,
  cell(line, at) {
    const { id, on } = at.field(key);
    // A count may fall short, and the keypad of a phone has no minus.
    const keys = at.kind === 'adj' && key === 'qty' ? { ltr: true } : { type: 'number' };
    // Only a debit or credit of 0 is shown as an empty cell; a price or discount of 0 stays
    // visible.
    return inp(id, (key === 'dr' || key === 'cr') && !line[key] ? '' : line[key], { on, ...keys });
  },
});

const isSale = (kind: string): boolean => kind === 'sale';

/** The columns by key; modules add their own. */
export const LH: Record<string, LineColumn> = {
  item: {
    h: ['الصنف', 'Item'],
    w: '12%',
    cell: (line, at) => lazySel(at.field('item'), isSale(at.kind) ? 'items' : 'stockItems', line.item, '—'),
  },
  desc: { h: ['الوصف', 'Description'], cell: (line, at) => words(line.desc, at.field('desc')) },
  note: { h: ['البيان', 'Line memo'], cell: (line, at) => words(line.note, at.field('note')) },
  qty: figureColumn('qty', ['الكمية', 'Qty'], '6%'),
  price: figureColumn('price', ['السعر', 'Price'], '8.5%'),
  disc: figureColumn('disc', ['خصم %', 'Disc %'], '6%'),
  cost: figureColumn('cost', ['تكلفة الوحدة', 'Unit cost'], '14%'),
  dr: figureColumn('dr', ['مدين', 'Debit'], '12%'),
  cr: figureColumn('cr', ['دائن', 'Credit'], '12%'),
  tax: {
    h: ['الضريبة', 'Tax'],
    w: '16%',
    cell: (line, at) => lazySel(at.field('tax'), isSale(at.kind) ? 'taxes' : 'buyTaxes', line.tax),
  },
  acc: {
    h: ['الحساب', 'Account'],
    w: '12%',
    cell: (line, at) =>
      lazySel(
        at.field('acc'),
        isSale(at.kind) ? 'revenueAccounts' : 'accounts',
        line.acc,
        at.kind === 'jv' ? L('اختر الحساب', 'Choose account') : '—',
      ),
  },
  proj: { h: ['المشروع', 'Project'], w: '9%', cell: (line, at) => lazySel(at.field('proj'), 'projects', line.proj, '—') },
  ct: { h: ['الطرف', 'Party'], w: '14%', cell: (line, at) => lazySel(at.field('ct'), 'contacts', line.ct, '—') },
  tot: {
    h: ['الإجمالي', 'Total'],
    n: true,
    w: 'var(--tot)',
    // The id lets cellChanged replace this figure while the user types, without redrawing the row.
    cell: (line, at) => html`<span class="num" id="${at.field('tot').id}">${fmt(calc(line).total)}</span>`,
  },
  val: {
    h: ['القيمة', 'Value'],
    n: true,
    w: 'var(--tot)',
    cell: (line, at) => html`<span class="num" id="${at.field('val').id}">${fmt(stockLineValue(line))}</span>`,
  },
  avail: {
    h: ['المتاح', 'Available'],
    n: true,
    w: '12%',
    // The quantity is that of the document's warehouse in doc.wh, read when the cell is drawn.
    cell: (line, at) => (line.item ? Q(itemQty(line.item, at.doc.wh)) : html`<span class="num muted">—</span>`),
  },
  asset: {
    h: ['أصل ثابت', 'Fixed asset'],
    w: '13%',
    // Category and life appear only while the box is ticked, which is why a change of 'asset'
    // redraws the grid.
    cell(line, at) {
      const box = at.field('asset');
      const life = at.field('life');
      const title = L('تسجيل كأصل ثابت', 'Register as fixed asset');
      return html`<div class="asset"><input type="checkbox" id="${box.id}" data-on="${box.on}" title="${title}" aria-label="${title}"${line.asset && html` checked`}>${
        line.asset &&
        html`${lazySel(at.field('assetCat'), 'assetCats', line.assetCat, '—')}${inp(life.id, line.life, { type: 'number', on: life.on, ph: L('شهر', 'mo') })}`
      }</div>`;
    },
  },
};

/** One line of the totals box. */
export const totalRow = (label: string, amount: Html, main = false): Html =>
  html`<dt${main && html` class="sum"`}>${label}</dt><dd${main && html` class="sum"`}>${amount}</dd>`;

/** The totals of a sale or a bill in the given currency. */
export function moneyTotals(doc: EditedDocument, currency: string): Html {
  // The discount is shown as a negative amount, and its row is left out when there is none.
  const total = linesTotal(doc.lines);
  return html`${totalRow(L('الإجمالي قبل الضريبة', 'Subtotal'), M(total.gross))}${total.disc !== 0 && totalRow(L('الخصم', 'Discount'), M(-total.disc))}${totalRow(
    L('ضريبة القيمة المضافة', 'VAT'),
    M(total.vat),
  )}${totalRow(`${L('الإجمالي', 'Total')} ${currency}`, M(total.total), true)}`;
}

function journalTotals(doc: EditedDocument): Html {
  const { dr, cr, difference } = entryTotals(doc.lines);
  return html`${totalRow(L('إجمالي المدين', 'Total debit'), M(dr))}${totalRow(L('إجمالي الدائن', 'Total credit'), M(cr))}${totalRow(
    L('الفرق', 'Difference'),
    difference
      ? html`<span class="num neg">${M(difference)}</span>`
      : html`<span class="good">✓ ${L('متوازن', 'Balanced')}</span>`,
    true,
  )}`;
}

const inbound = (doc: EditedDocument): Html => totalRow(L('قيمة الوارد', 'Inbound value'), M(inboundValue(doc.lines)), true);

/**
 * Choosing an item replaces description, price, tax and account even if they were typed before;
 * quantity, discount and project stay.
 */
const saleFill = (line: GridLine, chosen: Item): void => {
  Object.assign(line, { desc: nm(chosen), price: chosen.price || 0, tax: chosen.tax || 'S', acc: itemAccs(chosen.id).rev });
};
const stockFill = (line: GridLine, chosen: Item): void => {
  line.cost = avgCost(chosen.id);
};
/**
 * The quantity doesn't count, since a new row already starts with 1. A negative price does, as
 * anything but 0 passes.
 */
const hasWords = (line: GridLine): boolean => !!line.desc || !!line.item || n(line.price) !== 0;
const hasItem = (line: GridLine): boolean => !!line.item;
/**
 * Returns the function that makes the row, so the kinds can share it with their own starting
 * quantity: 1 for goods that move, -1 for adjustments.
 */
const stockBlank = (qty: number) => (): GridLine => ({ item: '', qty, cost: 0 });

/** The kinds of lines. A module that adds a kind or a column of its own changes nothing else. */
export const LCOLS: Record<string, LineKind> = {
  sale: {
    columns: () => ['item', 'desc', 'qty', 'price', 'disc', 'tax', 'acc', 'proj', 'tot'],
    blank: () => ({ item: '', desc: '', qty: 1, price: 0, disc: 0, tax: 'S', acc: '', proj: '' }),
    keeps: hasWords,
    fill: saleFill,
    totals: (doc) => moneyTotals(doc, cur()),
  },
  bill: {
    columns: () => ['desc', 'acc', 'qty', 'price', 'tax', 'proj', 'asset', 'tot'],
    blank: () => ({ desc: '', acc: '', qty: 1, price: 0, tax: 'S', proj: '', asset: false, assetCat: '', life: '' }),
    keeps: hasWords,
    totals: (doc) => moneyTotals(doc, cur()),
  },
  grn: {
    columns: () => ['item', 'qty', 'cost', 'val'],
    blank: stockBlank(1),
    keeps: hasItem,
    // The item's own cost comes first; if it is 0 or missing, the average cost is used.
    fill: (line, chosen) => {
      line.cost = chosen.cost || avgCost(chosen.id);
    },
    totals: inbound,
  },
  dn: { columns: () => ['item', 'qty', 'avail'], blank: stockBlank(1), keeps: hasItem, fill: stockFill },
  trn: { columns: () => ['item', 'qty', 'avail'], blank: stockBlank(1), keeps: hasItem, fill: stockFill },
  adj: {
    columns: () => ['item', 'qty', 'cost', 'avail'],
    blank: stockBlank(-1),
    keeps: hasItem,
    fill: stockFill,
    totals: inbound,
  },
  jv: {
    columns: () => ['acc', 'note', 'dr', 'cr', 'proj', 'ct'],
    widths: { acc: '26%' },
    blank: () => ({ acc: '', note: '', dr: 0, cr: 0, proj: '', ct: '' }),
    // A row with only a memo, project or party is dropped when the entry is saved.
    keeps: (line) => !!line.acc || n(line.dr) !== 0 || n(line.cr) !== 0,
    totals: journalTotals,
  },
};

/** Buttons before "Add line", such as the one that scans. */
export const LINE_BUTTONS = slot<[doc: EditedDocument], Html>();

/**
 * The cast hides a missing kind: a name that isn't in LCOLS fails at the first use of the result.
 * A module has to add its kind before a document uses it.
 */
const kindOf = (name: string): LineKind => LCOLS[name] as LineKind;

export const blankLine = (kind: string): GridLine => kindOf(kind).blank();

/**
 * Builds the names that cellChanged takes apart again. The quantity in the third row has the id
 * l_2_qty and the handler ln:2.qty, where ln is the handler and 2.qty its argument. A column
 * unknown to LH gives an empty cell.
 */
export function lineCell(kind: string, index: number, column: string, line: GridLine): Html {
  return (
    LH[column]?.cell(line, {
      kind,
      index,
      doc: DOC as EditedDocument,
      field: (name) => ({ id: `l_${index}_${name}`, on: `ln:${index}.${name}` }),
    }) ?? NONE
  );
}

/** A cell of a grid under its heading. */
export const gridCell = (heading: string, index: number, control: () => Html, figures = false): Html =>
  html`<td${figures && html` class="n"`} data-label="${heading}">${inCell(() => `${heading}${L('، سطر ', ', line ')}${index + 1}`, control)}</td>`;

/**
 * The index is part of every control and of the remove button, so rows behind a removed one have
 * to be drawn again. The number shown is the index plus 1.
 */
function lineRow(doc: EditedDocument, index: number): Html {
  const kind = doc.lk as string;
  return html`<tr data-key="${index}"><td class="k1"><b>${L('سطر', 'Line')} </b>${index + 1}</td>${kindOf(kind)
    .columns(doc)
    .map((key) =>
      gridCell(L(...(LH[key]?.h ?? ['', ''])), index, () => lineCell(kind, index, key, doc.lines[index] as GridLine), LH[key]?.n),
    )}<td class="rm"><button class="btn ghost icon sm" type="button" data-a="lrm" data-i="${index}" aria-label="${L('حذف السطر', 'Remove line')}">${ico('x', 15)}</button></td></tr>`;
}

/**
 * Gives nothing when no document is open, when it has no kind of line, or when its kind has no
 * totals.
 */
export const totalsHTML = operation('totalsHTML', (): Html => (DOC?.lk && kindOf(DOC.lk).totals?.(DOC)) || NONE);

/** The grid of the edited document. */
export const linesHTML = operation('linesHTML', (): Html => {
  const doc = DOC as EditedDocument;
  const kind = kindOf(doc.lk as string);
  const columns = kind.columns(doc);
  // A width of the kind goes before that of the column: accounts take 26% in a journal entry and
  // 12% elsewhere.
  const widthOf = (key: string): string | undefined => kind.widths?.[key] ?? LH[key]?.w;
  const few = columns.length < 5 && ' few';
  // One column takes the width that the others leave.
  const widest = columns.find((key) => !widthOf(key)) ?? columns[0];
  // The widest column gets no width: desc in a sale, note in a journal entry. In a grn every
  // column has one, so the first, item, gives up its 12%.
  return html`<div class="tw"><table class="t cards lines${few}"><thead><tr><th class="k1">#</th>${columns.map((key) => {
    const column = LH[key];
    return html`<th${column?.n && html` class="n"`}${key !== widest && html` style="inline-size:${widthOf(key)}"`}>${L(...(column?.h ?? ['', '']))}</th>`;
  })}<th class="rm"></th></tr></thead><tbody>${doc.lines.map((_, index) => lineRow(doc, index))}</tbody></table></div>
<div class="lfoot"><div class="row">${LINE_BUTTONS(doc)}<button class="btn sm" type="button" data-a="ladd">${ico('plus', 15)}${L('إضافة سطر', 'Add line')}</button></div><dl class="ltot" id="ltot">${totalsHTML()}</dl></div>`;
});

/** The place of the grid in an editor. */
export const linesBox = (): Html => html`<div id="lines">${linesHTML()}</div>`;

export const redrawLines = (): void => redraw('lines', linesHTML(), true);

/**
 * Replaces only the totals box, so the cell being typed in keeps its cursor.
 */
export const redrawTotals = (): void => redraw('ltot', totalsHTML());

/** Puts the cursor into the first cell of a line; the last one when no index is given. */
export const focusLine = (index?: number): void =>
  document
    .querySelector<HTMLElement>(
      `.lines tbody tr:${index === undefined ? 'last-child' : `nth-child(${index + 1})`} :is(.pick, .in:not([hidden]))`,
    )
    ?.focus();

/**
 * Appends a single row and leaves the others as they are. The totals needn't follow, since the
 * blank rows defined here have no price, cost or amount.
 */
function addLine(): void {
  const doc = DOC as EditedDocument;
  doc.lines.push(blankLine(doc.lk as string));
  const index = doc.lines.length - 1;
  // The row is wrapped in a table because HTML parsing can drop tr and td tags that stand outside
  // one.
  const row = elementOf(html`<table><tbody>${lineRow(doc, index)}</tbody></table>`).querySelector('tr') as HTMLElement;
  document.querySelector('#lines tbody')?.append(row);
  focusLine(index);
}

const NUMERIC = ['qty', 'price', 'cost', 'disc', 'dr', 'cr', 'life'];

/**
 * Does nothing when the grid has no such cell, so callers needn't know which columns a kind has.
 */
const show = (id: string, amount: number): void => {
  const place = document.getElementById(id);
  if (place) place.textContent = fmt(amount);
};

/** What happens in a cell: the line takes the value, and the figures that follow from it change in place. */
function cellChanged(
  field: HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement,
  argument: string,
  kind: 'input' | 'change',
): void {
  // The argument is the row index and the field, such as 2.qty.
  const [at = '', column = ''] = argument.split('.');
  const index = Number(at);
  const line = DOC?.lines[index];
  // An event may still come from a row that is no longer in the document; it is ignored.
  if (!DOC || !line) return;
  // An emptied figure stays an empty string instead of becoming 0, so that a redraw doesn't put a
  // 0 where the user cleared the cell.
  const value =
    field instanceof HTMLInputElement && field.type === 'checkbox'
      ? field.checked
      : NUMERIC.includes(column)
        ? field.value.trim() === ''
          ? ''
          : figure(field.value)
        : field.value;
  (line as Record<string, unknown>)[column] = value;
  // The steps that redraw the grid wait for the finished change. On input they would replace the
  // cells while the user is still typing.
  if (kind === 'change') {
    if (column === 'item') {
      const chosen = item(line.item);
      if (chosen) kindOf(DOC.lk as string).fill?.(line, chosen);
      // Needed because the fill changes other cells of the row. The grid brings its totals along,
      // so nothing is left to update after it.
      redrawLines();
      return;
    }
    // The category sets the account, but a life already typed is kept: 24 stays 24, while an empty
    // one or 0 takes that of the category. The redraw follows in the next step.
    if (column === 'assetCat') {
      const category = assetCat(line.assetCat);
      if (category) Object.assign(line, { acc: category.assetAcc, life: line.life || category.life });
    }
    if (['asset', 'assetCat', 'acc'].includes(column)) {
      redrawLines();
      return;
    }
  }
  // With 50 in credit, typing 100 as debit sets credit to 0 and empties its cell in place, so the
  // cursor stays. Clearing the debit or typing 0 leaves the credit alone.
  const other = column === 'dr' ? 'cr' : column === 'cr' ? 'dr' : undefined;
  if (other && n(line[column as 'dr' | 'cr'])) {
    line[other] = 0;
    const cell = document.getElementById(`l_${index}_${other}`) as HTMLInputElement | null;
    if (cell) cell.value = '';
  }
  // Both figures are worked out for any kind; show ignores the one that has no cell here.
  show(`l_${index}_tot`, calc(line).total);
  show(`l_${index}_val`, stockLineValue(line));
  redrawTotals();
}

/** The rows worth saving, with numbers in their number fields. */
export function cleanLines(kind: string): GridLine[] {
  // Works on copies, so the rows on screen, including those not worth saving, stay as the user
  // left them.
  return (DOC?.lines ?? []).filter(kindOf(kind).keeps).map((line) => {
    const clean: Record<string, unknown> = { ...line };
    // An empty life stays empty instead of becoming 0, and fields that a line doesn't have aren't
    // added.
    for (const name of NUMERIC) if (name !== 'life' && name in clean) clean[name] = n(clean[name] as Typed);
    return clean;
  });
}

/** Enter goes down: to the next line, which is added behind the last one as soon as that holds something. */
function enter(event: KeyboardEvent): void {
  const row = (event.target as Element).closest?.('.lines tbody tr');
  // Limited to inputs inside a grid row, so Enter keeps its usual effect on buttons, lists and
  // text areas.
  if (event.key !== 'Enter' || !row || (event.target as Element).tagName !== 'INPUT' || !DOC) return;
  event.preventDefault();
  // The position among the rows on screen has to match that in DOC.lines.
  const index = [...(row.parentElement?.children ?? [])].indexOf(row);
  const line = DOC.lines[index] as GridLine;
  // On the last row the button for adding is clicked, but only if that row holds something, so
  // repeated Enter doesn't pile up blank rows. Documents without a kind of line are judged by
  // their amt instead.
  if (index < DOC.lines.length - 1) focusLine(index + 1);
  else if (DOC.lk ? kindOf(DOC.lk).keeps(line) : line.amt)
    document.querySelector<HTMLElement>('.lfoot [data-a="ladd"], .lfoot [data-a="vladd"]')?.click();
}

/** The button that opens a journal entry; nothing when there is none. */
export const jeLink = (id: string | undefined): Html | false => {
  const found = entry(id);
  return (
    !!found &&
    html`<button class="btn" data-a="jeview" data-id="${found.id}">${ico('book', 16)}${L('القيد', 'Entry')} <span class="num">${found.no}</span></button>`
  );
};

export function install(): void {
  // The name has to match the ln: prefix that lineCell gives the controls. The journal screen
  // wraps this handler and lrm.
  ON.add({ ln: cellChanged });
  ACT.add(null, {
    ladd: addLine,
    lrm(button) {
      const doc = DOC as EditedDocument;
      const index = Number(button.dataset['i']);
      doc.lines.splice(index, 1);
      // The grid keeps at least one row, so there is a place to type.
      if (!doc.lines.length) doc.lines.push(blankLine(doc.lk as string));
      redrawLines();
      // The row that moves up gets the cursor. After removing the last of three, index 2, two are
      // left and the cursor goes to index 1.
      focusLine(Math.min(index, doc.lines.length - 1));
    },
  });
  // Listening on the document also covers rows that are drawn later.
  document.addEventListener('keydown', enter);
}
