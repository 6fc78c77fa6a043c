import { type Html, html } from '../../kernel/html.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { entryTotals, inboundValue } from '../../ledger/documents/line-totals.ts';
import { itemAccs } from '../../ledger/posting/item-accounts.ts';
import { usualTax } from '../../ledger/posting/usual-tax.ts';
import type { Item } from '../../ledger/records.ts';
import { lastCost } from '../../ledger/stock/last-cost.ts';
import { avgCost } from '../../ledger/stock/stock.ts';
import { cur, M } from '../../shell/cells.ts';
import { type GridLine, linesTotal, numberOf } from './line-columns.ts';

/** The kinds of lines: one for invoices, one for bills, one for journal entries, one for each kind of stock document. */

export interface LineKind {
  /** The keys of its columns, in order. */
  columns: (doc: EditedDocument) => readonly string[];
  /** Columns that have another width here. */
  widths?: () => Readonly<Record<string, string>>;
  /** A new line. */
  blank: () => GridLine;
  /** Whether a line holds enough to be saved. */
  keeps: (line: GridLine) => boolean;
  /** Fills in what the item, the customer, the date and the quantity give. `refill` replaces it when one of them changes. */
  fill?: (line: GridLine, chosen: Item) => void;
  /** The tax code that a line gets unless somebody chooses another one, where that depends on the supplier. */
  tax?: (line: GridLine, supplier: string | undefined) => string;
  /** The totals under the grid. */
  totals?: (doc: EditedDocument) => Html;
}

/** One line of the totals box. */
export const totalRow = (label: string, amount: Html, main = false): Html => {
  const classes = main && html` class="sum"`;
  return html`
    <dt${classes}>${label}</dt>
    <dd${classes}>${amount}</dd>
  `;
};

/** The totals of a sale or a bill in the given currency. */
export function moneyTotals(doc: EditedDocument, currency: string): Html {
  const { gross, disc, vat, total } = linesTotal(doc.lines);
  return html`
    ${totalRow(L('الإجمالي قبل الضريبة', 'Subtotal'), M(gross))}
    ${disc !== 0 && totalRow(L('الخصم', 'Discount'), M(-disc))}
    ${totalRow(L('ضريبة القيمة المضافة', 'VAT'), M(vat))}
    ${totalRow(`${L('الإجمالي', 'Total')} ${currency}`, M(total), true)}
  `;
}

function journalTotals(doc: EditedDocument): Html {
  const { dr, cr, difference } = entryTotals(doc.lines);
  const balance = difference
    ? html`<span class="num neg">${M(difference)}</span>`
    : html`<span class="good">✓ ${L('متوازن', 'Balanced')}</span>`;
  return html`
    ${totalRow(L('إجمالي المدين', 'Total debit'), M(dr))}
    ${totalRow(L('إجمالي الدائن', 'Total credit'), M(cr))}
    ${totalRow(L('الفرق', 'Difference'), balance, true)}
  `;
}

const inboundTotal = (doc: EditedDocument): Html => totalRow(L('قيمة الوارد', 'Inbound value'), M(inboundValue(doc.lines)), true);

const fillSale = (line: GridLine, chosen: Item): void => {
  Object.assign(line, { desc: nm(chosen), price: chosen.price || 0, tax: chosen.tax || 'S', acc: itemAccs(chosen.id).rev });
};
const fillAverageCost = (line: GridLine, chosen: Item): void => {
  line.cost = avgCost(chosen.id);
};
const fillReceiptCost = (line: GridLine, chosen: Item): void => {
  line.cost = lastCost(chosen.id) ?? (chosen.cost || avgCost(chosen.id));
};

const hasText = (line: GridLine): boolean => !!line.desc || !!line.item || numberOf(line.price) !== 0;
/** A new line of goods has a quantity of one. */
const hasGoods = (line: GridLine): boolean => !!line.item || numberOf(line.cost) !== 0 || Math.abs(numberOf(line.qty)) > 1;
const hasAmount = (line: GridLine): boolean => !!line.acc || numberOf(line.dr) !== 0 || numberOf(line.cr) !== 0;

const blankStock = (qty: number) => (): GridLine => ({ item: '', qty, cost: 0 });

/** The kinds by their key. A module that adds a kind or a column of its own changes nothing else. */
export const LCOLS: Record<string, LineKind> = {
  sale: {
    columns: () => ['item', 'desc', 'qty', 'price', 'disc', 'tax', 'acc', 'proj', 'tot'],
    blank: () => ({ item: '', desc: '', qty: 1, price: 0, disc: 0, tax: 'S', acc: '', proj: '' }),
    keeps: hasText,
    fill: fillSale,
    totals: (doc) => moneyTotals(doc, cur()),
  },
  bill: {
    columns: () => ['desc', 'acc', 'qty', 'price', 'tax', 'proj', 'asset', 'tot'],
    blank: () => ({ desc: '', acc: '', qty: 1, price: 0, tax: 'S', proj: '', asset: false, assetCat: '', life: '' }),
    keeps: hasText,
    tax: usualTax,
    totals: (doc) => moneyTotals(doc, cur()),
  },
  grn: {
    columns: () => ['item', 'qty', 'cost', 'val'],
    blank: blankStock(1),
    keeps: hasGoods,
    fill: fillReceiptCost,
    totals: inboundTotal,
  },
  dn: { columns: () => ['item', 'qty', 'avail'], blank: blankStock(1), keeps: hasGoods, fill: fillAverageCost },
  trn: { columns: () => ['item', 'qty', 'avail'], blank: blankStock(1), keeps: hasGoods, fill: fillAverageCost },
  adj: {
    // Returned goods come in at what their delivery has cost.
    columns: ({ creditNote }) => ['item', 'qty', ...(creditNote ? [] : ['cost']), 'avail'],
    blank: blankStock(-1),
    keeps: hasGoods,
    fill: fillAverageCost,
    totals: inboundTotal,
  },
  jv: {
    columns: () => ['acc', 'note', 'dr', 'cr', 'proj', 'ct'],
    widths: () => ({ acc: '26%' }),
    blank: () => ({ acc: '', note: '', dr: 0, cr: 0, proj: '', ct: '' }),
    keeps: hasAmount,
    totals: journalTotals,
  },
};

export const lineKind = (name: string): LineKind => LCOLS[name] as LineKind;

/** A new line of a document with the given party, by default that of the edited one. */
export function blankLine(kind: string, party = DOC?.ct): GridLine {
  const { blank, tax } = lineKind(kind);
  const line = blank();
  return tax ? { ...line, tax: tax(line, party) } : line;
}
