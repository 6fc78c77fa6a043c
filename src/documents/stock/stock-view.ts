/*
 * Draws one stock document in a dialog and offers the steps that can follow from it. stockDocView
 * looks the document up, chooses the buttons by its kind and status, and puts together the facts,
 * the lines and the notes, which small functions return as markup. Parts that don't apply come
 * back as false or NONE and leave no trace in the dialog. The buttons carry an action name and
 * ids, so the changes themselves are made by the handlers of those actions.
 */
import { type Html, html, NONE } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { L, nm } from '../../kernel/texts.ts';
import { bill, contact, item, project, sale, stockDoc, wh } from '../../ledger/lookups.ts';
import { countedValue } from '../../ledger/posting/stock-entry.ts';
import type { StockDoc, StockDocLine } from '../../ledger/records.ts';
import { ownersOf } from '../../ledger/stock/awaited-goods.ts';
import { partialInvoices, uninvoicedLines } from '../../ledger/stock/returned-goods.ts';
import { D, fact, M, ownOrder, Q, unitPrices } from '../../shell/cells.ts';
import { askPlace, openModal } from '../../shell/dialog.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { jeLink } from '../lines/lines.ts';
import { VIEW_PANELS, viewFoot, viewTitle } from '../places.ts';
import { partyName, stockName } from './stock-names.ts';

/** The view of a stock document, with the invoice or bill that can follow from it. */

/** What modules show under the item of a line: lot, bins, serial numbers. */
export const STOCK_LINE_NOTE = slot<[line: StockDocLine], Html>();

/**
 * The same invoice can be among the partial ones and also be the one in invoiced, so the Set keeps
 * its number once: partial invoices A and B with B as invoiced give A, B. A sale that isn't found
 * gives an empty array, which flatMap drops.
 */
const invoicesOf = ({ id, invoiced }: Readonly<StockDoc>): string[] => [
  ...new Set([...partialInvoices(id), sale(invoiced)].flatMap((invoice) => invoice?.no ?? [])),
];

/**
 * One list serves all kinds of document, so some lookups find nothing, such as the second
 * warehouse of a document that has only one.
 */
const facts = (document: Readonly<StockDoc>): Html => html`
  <dl class="facts">
    ${fact(L('التاريخ', 'Date'), D(document.date))}
    ${fact(partyName(document.kind), nm(contact(document.ct)))}
    ${fact(L('المستودع', 'Warehouse'), nm(wh(document.wh)))}
    ${fact(L('إلى', 'To'), nm(wh(document.wh2)))}
    ${fact(L('المشروع', 'Project'), nm(project(document.proj)))}
    ${fact(L('فاتورة المورد', 'Supplier bill'), bill(document.billed)?.no)}
    ${fact(L('فاتورة المبيعات', 'Sales invoice'), invoicesOf(document).join(L('، ', ', ')))}
  </dl>
`;

const itemCell = (line: StockDocLine): Html => html`
  <span class="num">${item(line.item)?.code}</span> · ${nm(item(line.item))}
  ${STOCK_LINE_NOTE(line)}
`;

/**
 * The foot shows the total kept on the document, not a sum of the rows, and needs one cell for
 * each of the four columns. unitPrices gets all lines at once and returns the function that draws
 * a single cell.
 */
const linesTable = (document: Readonly<StockDoc>): Html =>
  tbl(
    [
      { h: L('الصنف', 'Item'), f: itemCell },
      { h: L('الكمية', 'Qty'), n: true, f: (line) => Q(line.qty) },
      { h: L('تكلفة الوحدة', 'Unit cost'), n: true, f: unitPrices(document.lines, (line) => line.cost) },
      { h: L('القيمة', 'Value'), n: true, f: (line) => M(countedValue(line)) },
    ],
    document.lines,
    { foot: [L('الإجمالي', 'Total'), '', '', M(document.total)] },
  );

const billButton = (id: string): Html => html`
  <button class="btn primary" data-a="grnbill" data-id="${id}">${L('إنشاء فاتورة المورد', 'Create supplier bill')}</button>
`;

const invoiceButton = (id: string): Html => html`
  <button class="btn primary" data-a="dninv" data-id="${id}">${L('إصدار فاتورة', 'Create invoice')}</button>
`;

const cancelButton = (id: string): Html => html`
  <button class="btn danger" data-a="sdcancelask" data-id="${id}">${L('إلغاء المستند', 'Cancel document')}</button>
`;

/** The invoices or bills that were there before and whose goods these can be. */
function ownerButtons(document: Readonly<StockDoc>): Html {
  // Only the first three are offered, in the order in which ownersOf returns them. Each button
  // needs both ids, as the assignment joins this document to that owner.
  const buttons = ownersOf(document)
    .slice(0, 3)
    .map(
      ({ id, no }) => html`
        <button class="btn sm" data-a="sdassign" data-id="${document.id}" data-owner="${id}">
          <span class="num">${no}</span>
        </button>
      `,
    );
  if (!buttons.length) return NONE;
  // A delivery is asked about an invoice; any other kind that has possible owners is asked about a
  // supplier bill.
  return html`
    <div class="note row">
      <span>
        ${
          document.kind === 'dn'
            ? L('هل هذه بضاعة فاتورة صدرت من قبل؟', 'Are these the goods of an invoice that is already issued?')
            : L('هل هذه بضاعة فاتورة مورد مسجلة من قبل؟', 'Are these the goods of a bill that is already entered?')
        }
      </span>
      ${buttons}
    </div>
  `;
}

/** What partial invoices have left of a delivery. Samples and the like are not invoiced. */
function leftToInvoice(document: Readonly<StockDoc>): Html | false {
  const { id, status } = document;
  // Before the first partial invoice there is no rest to speak of, and the invoice button in the
  // foot of the view is enough.
  if (status !== 'posted' || !partialInvoices(id).length) return false;
  const left = uninvoicedLines(document).map((line) => html`${nm(item(line.item))} × ${Q(line.qty)}`);
  // With nothing left, the comparison itself gives false, so the hint and its button disappear
  // together.
  return (
    left.length > 0 &&
    html`
      <div class="hint row">
        <span>${L('بقي للفوترة: ', 'Left to invoice: ')}${html.join(left, L('، ', ', '))}</span>
        <button class="btn sm" data-a="sdclose" data-id="${id}">${L('لن يُفوتر الباقي', "The rest won't be invoiced")}</button>
      </div>
    `
  );
}

export function stockDocView(id: string): void {
  const document = stockDoc(id);
  if (!document) return;
  const { kind, no, status, memo, billed } = document;
  const posted = status === 'posted';
  // A receipt can be billed as long as billed is empty. A delivery can be invoiced as long as it
  // has uninvoiced lines, so one that is partly invoiced still gets the button. As a document has
  // one kind, at most one of the two appears.
  const followUps = html`
    ${posted && kind === 'grn' && !billed && billButton(id)}
    ${posted && kind === 'dn' && uninvoicedLines(document).length > 0 && invoiceButton(id)}
  `;
  openModal({
    cls: 'mid',
    att: ['stock', id],
    title: viewTitle(stockName(kind), no, status),
    body: html`
      ${VIEW_PANELS('stock', document)}
      ${facts(document)}
      ${memo && html`<p>${ownOrder(memo)}</p>`}
      ${linesTable(document)}
      ${ownerButtons(document)}
      ${leftToInvoice(document)}
      ${askPlace}
    `,
    foot: viewFoot('stock', document, followUps, jeLink(document.je), posted && cancelButton(id)),
  });
}
