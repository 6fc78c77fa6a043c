import { type Html, html, NONE } from '../../kernel/html.ts';
import { DOC, type EditedDocument, S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { CENTURY } from '../../ledger/dates.ts';
import { inCurrency } from '../../ledger/documents/exchange.ts';
import { stockLineValue } from '../../ledger/documents/line-totals.ts';
import { fmt } from '../../ledger/money.ts';
import { type CountedLine, docTotals, lineCalc } from '../../ledger/posting/lines.ts';
import type { CreditedPart, DocTotals, KeptRate } from '../../ledger/records.ts';
import { itemQty } from '../../ledger/stock/stock.ts';
import { Q } from '../../shell/cells.ts';
import { lazySel, taxLabel } from '../../shell/choices.ts';
import { inp } from '../../shell/fields.ts';

/** The columns of the line grid, each with the control of its cells. */

/** A number as it stands in a cell: an empty text while the cell is empty. */
export type Typed = number | '';

/** A row of the grid. Its fields depend on the kind of line; modules add theirs. */
export interface GridLine extends KeptRate, CreditedPart {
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
  life?: Typed;
  cost?: Typed;
  note?: string;
  /** Cost centre. */
  cc?: string;
  /** The delivery with which returned goods had left. */
  dn?: string;
  /** The delivery or goods receipt from which the line of an invoice or a bill was loaded. */
  from?: string;
  dr?: Typed;
  cr?: Typed;
  ct?: string;
}

/** A column of the grid: its heading and the control of a cell. */
export interface LineColumn {
  h: readonly [ar: string, en: string];
  /** Figures, units under units. */
  n?: boolean;
  /** Share of the width. */
  w?: string;
  cell: (line: GridLine, at: CellPlace) => Html;
}

export interface CellPlace {
  /** The kind of line, a key of `LCOLS`. */
  kind: string;
  index: number;
  doc: EditedDocument;
  /** The id and the handler that the control of a field of the line carries. */
  field: (name: string) => { id: string; on: string };
}

/** An empty cell counts zero. */
export const numberOf = (value: Typed | undefined): number => Number(value) || 0;

/** The line as the ledger counts it. */
export const counted = (line: GridLine): CountedLine => ({
  ...line,
  qty: numberOf(line.qty),
  price: numberOf(line.price),
  disc: numberOf(line.disc),
  tax: line.tax ?? 'S',
});

/** The total of a line as it is shown, with the decimals of the document's currency. */
export const shownTotal = (doc: EditedDocument, line: GridLine): string =>
  inCurrency(doc.fc?.cur, () => fmt(lineCalc(counted(line)).total));

/** The totals of lines as they stand in a grid. */
export const linesTotal = (lines: readonly GridLine[]): DocTotals => docTotals({ lines: lines.map(counted) });

const textCell = (value: string | undefined, { id, on }: { id: string; on: string }): Html => inp(id, value, { on });

const numberColumn = (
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
    const isShortfall = at.kind === 'adj' && key === 'qty';
    const options = isShortfall ? { ltr: true } : { type: 'number', ...(key === 'disc' && { max: 100 }) };
    const hidesZero = key === 'dr' || key === 'cr';
    return inp(id, hidesZero && !line[key] ? '' : line[key], { on, ...options });
  },
});

/** The box that makes a fixed asset of a bill line; while it is ticked, with category and useful life. */
function assetCell(line: GridLine, at: CellPlace): Html {
  const box = at.field('asset');
  const life = at.field('life');
  const title = L('تسجيل كأصل ثابت', 'Register as fixed asset');
  const months = L('العمر بالأشهر', 'Life (months)');
  const checked = line.asset && html` checked`;
  return html`
    <div class="asset">
      <input type="checkbox" id="${box.id}" data-on="${box.on}" title="${title}" aria-label="${title}"${checked}>
      ${line.asset && lazySel(at.field('assetCat'), 'assetCats', line.assetCat, '—')}
      ${line.asset && inp(life.id, line.life || '', { type: 'number', max: CENTURY, on: life.on, ph: L('شهر', 'mo'), title: months })}
    </div>
  `;
}

const isSale = ({ kind }: CellPlace): boolean => kind === 'sale';

/** The columns by key; modules add their own. */
export const LH: Record<string, LineColumn> = {
  item: {
    h: ['الصنف', 'Item'],
    w: '12%',
    cell(line, at) {
      if (isSale(at)) return lazySel(at.field('item'), 'items', line.item, '—');
      const isEmpty = !S.items.some(({ type }) => type === 'stock');
      const placeholder = isEmpty ? L('لا توجد أصناف مخزنية بعد', 'No stock items yet') : '—';
      return lazySel(at.field('item'), 'stockItems', line.item, placeholder);
    },
  },
  desc: { h: ['الوصف', 'Description'], cell: (line, at) => textCell(line.desc, at.field('desc')) },
  note: { h: ['البيان', 'Line memo'], cell: (line, at) => textCell(line.note, at.field('note')) },
  qty: numberColumn('qty', ['الكمية', 'Qty'], '6%'),
  price: numberColumn('price', ['السعر', 'Price'], '8.5%'),
  disc: numberColumn('disc', ['خصم %', 'Disc %'], '7%'),
  cost: numberColumn('cost', ['تكلفة الوحدة', 'Unit cost'], '14%'),
  dr: numberColumn('dr', ['مدين', 'Debit'], '12%'),
  cr: numberColumn('cr', ['دائن', 'Credit'], '12%'),
  tax: {
    h: ['الضريبة', 'Tax'],
    w: '16.5%',
    cell(line, at) {
      const { rate, rateTax } = line;
      // A credit note has the rate of its invoice.
      const own = rateTax && rate !== undefined ? ([rateTax, taxLabel(rateTax, rate)] as const) : undefined;
      return lazySel({ ...at.field('tax'), own }, isSale(at) ? 'taxes' : 'buyTaxes', line.tax);
    },
  },
  acc: {
    h: ['الحساب', 'Account'],
    w: '12%',
    cell(line, at) {
      if (at.kind === 'jv') return lazySel(at.field('acc'), 'accounts', line.acc, L('اختر الحساب', 'Choose account'));
      return lazySel(at.field('acc'), isSale(at) ? 'revenueAccounts' : 'counterAccounts', line.acc, '—');
    },
  },
  proj: {
    h: ['المشروع', 'Project'],
    w: '9%',
    cell: (line, at) => lazySel(at.field('proj'), 'projects', line.proj, '—'),
  },
  ct: {
    h: ['الطرف', 'Party'],
    w: '14%',
    cell: (line, at) => lazySel(at.field('ct'), 'contacts', line.ct, '—'),
  },
  tot: {
    h: ['الإجمالي', 'Total'],
    n: true,
    w: 'var(--tot)',
    cell: (line, at) => html`<span class="num" id="${at.field('tot').id}">${shownTotal(at.doc, line)}</span>`,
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
    cell: (line, at) => (line.item ? Q(itemQty(line.item, at.doc.wh)) : html`<span class="num muted">—</span>`),
  },
  asset: { h: ['أصل ثابت', 'Fixed asset'], w: '13%', cell: assetCell },
};

/** The control of one cell. */
export function lineCell(kind: string, index: number, column: string, line: GridLine): Html {
  const at: CellPlace = {
    kind,
    index,
    doc: DOC as EditedDocument,
    field: (name) => ({ id: `l_${index}_${name}`, on: `ln:${index}.${name}` }),
  };
  return LH[column]?.cell(line, at) ?? NONE;
}
