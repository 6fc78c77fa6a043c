/*
 * Puts the lists, field handlers and button actions for stock documents into the shared
 * registries, and opens editors already filled from another document. Control comes in through
 * those registries: a button carries an id, its handler looks the record up, and then either opens
 * an editor or runs a ledger call through finish with the message to show. The field handlers work
 * on the document being edited, which is the shared DOC. Two handlers that exist already are
 * wrapped, not replaced, so that quantities are followed up after the earlier handler has done its
 * part.
 */
import { DOC } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { bill, sale, stockDoc } from '../../ledger/lookups.ts';
import type { StockKind } from '../../ledger/records.ts';
import { assignGoods, closeDelivery } from '../../ledger/stock/awaited-goods.ts';
import { cancelStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { confirmed } from '../../shell/dialog.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { request } from '../../tenancy/approvals/approvals.ts';
import { billDue, billEditor, takeReceipt } from '../bills/bill-editor.ts';
import { askCancelDate, chosenCancelDate } from '../cancel-date.ts';
import type { GridLine } from '../lines/line-columns.ts';
import { redrawLines } from '../lines/lines.ts';
import { PARTY_LINKS } from '../party-change.ts';
import { saleDue, saleEditor, takeDelivery } from '../sales/sale-editor.ts';
import {
  chooseParty,
  deliveryOf,
  dropOwner,
  followQuantities,
  loadGoods,
  receiptOfBill,
  returnOf,
  saveEdited,
  stockEditor,
} from './stock-editor.ts';
import { stockList } from './stock-list.ts';
import { stockOnHand } from './stock-on-hand.ts';
import { stockDocView } from './stock-view.ts';

/** What can be done with stock documents. */

/** Opens the editor again on what a refused or withdrawn request was to post. */
function editAgain(requestId: string): void {
  // The lines are cloned, so that edits to them leave the payload of the request as it was. The id
  // goes along as again, which ties the new input to that request.
  const asked = request(requestId)?.payload as StockInput;
  stockEditor(asked.kind, { ...asked, lines: structuredClone(asked.lines) as GridLine[], again: requestId });
}

function billReceipt(id: string): void {
  const receipt = stockDoc(id);
  if (!receipt) return;
  const date = todayISO();
  // The editor opens without lines, and takeReceipt comes after it with the receipt itself. The
  // bill is dated today, not on the date of the receipt, and its due date is worked out from today
  // as well.
  billEditor({ ct: receipt.ct ?? '', date, due: billDue(receipt.ct, date), grn: receipt.id, proj: '', lines: [] });
  takeReceipt(receipt);
}

function invoiceDelivery(id: string): void {
  const note = stockDoc(id);
  if (!note) return;
  const date = todayISO();
  // Unlike the bill made from a receipt, the invoice takes over the project of the delivery.
  saleEditor({
    kind: 'inv',
    ct: note.ct ?? '',
    date,
    due: saleDue(note.ct, date),
    proj: note.proj ?? '',
    dn: note.id,
    lines: [],
  });
  takeDelivery(note);
}

export function install(): void {
  VIEWS.add({
    grn: () => stockList('grn'),
    dn: () => stockList('dn'),
    transfers: () => stockList('trn'),
    adjust: () => stockList('adj'),
    stock: stockOnHand,
  });
  PARTY_LINKS.add('goods', dropOwner);
  ON.add({
    sdct: ({ value }) => chooseParty(value),
    sdwh(field, _argument, kind) {
      // Without an open document there is nowhere to keep the warehouse. DOC.wh is set before the
      // lines are redrawn, so that they are drawn for the new warehouse.
      if (!DOC || kind !== 'change') return;
      DOC.wh = field.value;
      redrawLines();
    },
  });
  // The earlier handler runs first, so that followQuantities finds the line as that handler has
  // left it. Events other than a change go to the earlier handler alone.
  ON.wrap('ln', 'offset account', (earlier) => (field, argument, kind) => {
    earlier(field, argument, kind);
    if (kind === 'change') followQuantities();
  });
  // Removing a line changes the quantities too, so the same step follows here, with no kind of
  // event to test.
  ACT.wrap('lrm', 'offset account', (earlier) => (button, event) => {
    earlier(button, event);
    followQuantities();
  });
  ACT.add('inv.view', {
    sdview: (element) => stockDocView(idOf(element)),
  });
  ACT.add('inv.create', {
    newsd: (element) => stockEditor((element.dataset['k'] ?? 'grn') as StockKind),
    sdsave: saveEdited,
    loadinvoiced: loadGoods,
    loadbilled: loadGoods,
    saledeliver(element) {
      const invoice = sale(idOf(element));
      if (invoice) stockEditor('dn', deliveryOf(invoice));
    },
    // A return is entered as an adjustment, not as a receipt. If the id finds no sale, no editor
    // opens.
    salereturn(element) {
      const note = sale(idOf(element));
      if (note) stockEditor('adj', returnOf(note));
    },
    billreceive(element) {
      const document = bill(idOf(element));
      if (document) stockEditor('grn', receiptOfBill(document));
    },
    // The id of the button is the stock document; its owner is the invoice or bill that the goods
    // are assigned to.
    sdassign: (element) => finish(() => assignGoods(idOf(element), element.dataset['owner'] ?? ''), L('تم الربط', 'Linked')),
    sdagain: (element) => editAgain(idOf(element)),
  });
  ACT.add('purch.create', {
    grnbill: (element) => billReceipt(idOf(element)),
  });
  ACT.add('sales.create', {
    dninv: (element) => invoiceDelivery(idOf(element)),
    sdclose(element) {
      if (confirmed(element, L('تأكيد أن الباقي لن يُفوتر', "Confirm that the rest won't be invoiced")))
        finish(() => closeDelivery(idOf(element)), L('تم الحفظ', 'Saved'));
    },
  });
  ACT.add('inv.cancel', {
    sdcancelask(element) {
      const cancelled = stockDoc(idOf(element));
      if (!cancelled) return;
      const effect = L('سيتم عكس الحركة المخزنية والقيد.', 'Stock movements and the entry will be reversed.');
      // Cancelling takes two steps. This one asks for the date and names sdcancel as the action to
      // go on with, which then reads the chosen date.
      askCancelDate(cancelled, effect, 'sdcancel');
    },
    sdcancel: (element) => finish(() => cancelStockDoc(idOf(element), chosenCancelDate()), L('تم الإلغاء', 'Cancelled')),
  });
}
