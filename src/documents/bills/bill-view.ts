/*
 * Opens the dialog of one supplier bill and puts together its warnings, facts, lines, withheld
 * tax, registered assets and payments. The helpers return markup, or false where their part does
 * not apply, and openView places them in order and picks the buttons. The buttons carry only an
 * action name and ids in data attributes; the work is done by handlers registered elsewhere, some
 * of which open this view again so that it is drawn from the changed books.
 */
import { type Html, html } from '../../kernel/html.ts';
import { readingOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { billBalance, withheldTax } from '../../ledger/documents/bills.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { accLabel, bill, contact, stockDoc } from '../../ledger/lookups.ts';
import { halfUnit } from '../../ledger/money.ts';
import { docTotals, lineCalc } from '../../ledger/posting/lines.ts';
import type { Bill, BillLine } from '../../ledger/records.ts';
import { goodsOf, hasAllPieces, unreceived } from '../../ledger/stock/awaited-goods.ts';
import { unbilledDocs } from '../../ledger/stock/stock.ts';
import { D, fact, M, Q, unitPrices } from '../../shell/cells.ts';
import { askPlace, openModal } from '../../shell/dialog.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { pendingBanner, withdrawBtn } from '../../tenancy/approvals/approvals.ts';
import { totalRow } from '../lines/line-kinds.ts';
import { jeLink } from '../lines/lines.ts';
import { movedButtons } from '../moved-goods.ts';
import { onAccountNote } from '../on-account.ts';
import { paymentsPanel } from '../payments-panel.ts';
import { VIEW_PANELS, viewFoot, viewTitle } from '../places.ts';
import { shownState } from './bill-list.ts';

/** The view of a supplier bill, with what can be done in its state. */

/** The receipt that the bill has taken over, or those that came after it. */
const receiptNumbers = ({ id, grn }: Readonly<Bill>): string =>
  (grn ? [stockDoc(grn)] : goodsOf(id)).map((receipt) => receipt?.no).join(L('، ', ', '));

/**
 * The balance is given for approved bills only. It comes from leftOf, the same figure that
 * openView uses to judge the state, so the two cannot disagree.
 */
const facts = (document: Readonly<Bill>): Html => html`
  <dl class="facts">
    ${fact(L('المورد', 'Supplier'), nm(contact(document.ct)))}
    ${fact(L('رقم فاتورة المورد', 'Supplier ref'), html`<span class="num">${document.supRef || '—'}</span>`)}
    ${fact(L('التاريخ', 'Date'), D(document.date))}
    ${fact(L('الاستحقاق', 'Due'), D(document.due))}
    ${fact(L('سند الاستلام', 'Goods receipt'), receiptNumbers(document))}
    ${fact(L('المتبقي', 'Balance'), document.status === 'approved' && M(leftOf(document)))}
  </dl>
`;

/**
 * A line without an English description falls back to `desc`, so the cell is not left blank in
 * English.
 */
const descriptionCell = (line: BillLine): Html => html`
  ${L(line.desc, line.descEn || line.desc)}
  ${line.asset && html` <span class="tag">${L('أصل ثابت', 'Fixed asset')}</span>`}
`;

function linesTable(document: Readonly<Bill>): Html {
  // The footer takes the document's own totals instead of adding up the cells, so it agrees with
  // the withholding block below the table. The four empty entries in the footer put VAT and total
  // under their columns.
  const { vat, total } = docTotals(document);
  return tbl(
    [
      { h: L('الوصف', 'Description'), f: descriptionCell },
      { h: L('الحساب', 'Account'), f: (line) => accLabel(line.acc) },
      { h: L('الكمية', 'Qty'), n: true, f: (line) => Q(line.qty) },
      { h: L('السعر', 'Price'), n: true, f: unitPrices(document.lines, (line) => line.price) },
      { h: L('الضريبة', 'VAT'), n: true, f: (line) => M(lineCalc(line).vat) },
      { h: L('الإجمالي', 'Total'), n: true, f: (line) => M(lineCalc(line).total) },
    ],
    document.lines,
    { foot: ['', '', '', '', M(vat), M(total)] },
  );
}

/** What the supplier gets when tax is withheld. */
function withheldPart(document: Readonly<Bill>): Html | false {
  const { net, total } = docTotals(document);
  // The tax is worked out from the net amount, without VAT. With a net of 100, a total of 115 and
  // 5 withheld, the rows read 115, -5 and 110.
  const withheld = withheldTax(document, net);
  // Without withheld tax the block would only repeat the total of the lines table, so it is left
  // out.
  if (!withheld) return false;
  return html`
    <div class="lfoot">
      <span class="sp"></span>
      <dl class="ltot">
        ${totalRow(L('الإجمالي', 'Total'), M(total))}
        ${totalRow(L('ضريبة الاستقطاع', 'Withholding tax'), M(-withheld))}
        ${totalRow(L('المستحق للمورد', 'Due to the supplier'), M(total - withheld), true)}
      </dl>
    </div>
  `;
}

/** A bill brings nothing into stock: the goods come in with a receipt. */
function awaitedGoods(document: Readonly<Bill>): Html | false {
  const value = unreceived(document);
  const moved = movedButtons(document);
  // Both branches below offer the same action and differ only in the caption, which in the first
  // one has to read as the answer "no" to a question.
  const receive = (caption: string): Html =>
    html`<button class="btn sm" data-a="billreceive" data-id="${document.id}">${caption}</button>`;
  // This question comes before the plain reminder: if the goods came in earlier, a new receipt
  // would count them twice. The user either links an earlier movement through one of the `moved`
  // buttons or says no and receives the goods.
  if (moved.length)
    return html`
      <div class="warn row">
        <span>
          ${L(
            'بضاعة هذه الفاتورة بلا سند استلام. هل دخلت المخزون من قبل؟',
            'Goods on this bill have no goods receipt. Have they come in already?',
          )}
        </span>
        ${moved}
        ${receive(L('لا، استلام البضاعة', 'No, receive goods'))}
      </div>
    `;
  // Nothing is said when no value is awaited, or when hasAllPieces finds the bill complete even
  // though some value is left.
  if (!value || hasAllPieces(document)) return false;
  // Receipts are matched by supplier alone, not by item or quantity. They may belong to another
  // bill, which is why the text below says "if they are the same".
  const receipts = unbilledDocs('grn').filter(({ ct }) => ct === document.ct);
  // With no such receipt this is an empty string, which is falsy and drops the second warning.
  const numbers = receipts.map(({ no }) => ltr(no)).join(L('، ', ', '));
  // The colour depends on whether any receipt is already tied to the bill: a warning while there
  // is none, a milder note once part of the goods has come in.
  return html`
    <div class="${goodsOf(document.id).length ? 'note' : 'warn'} row">
      <span>
        ${L('بضاعة هذه الفاتورة لم تدخل المخزون بعد، وتدخله بسند استلام: ', 'Goods on this bill are not in stock yet; they come in with a goods receipt: ')}
        ${M(value)}
      </span>
      ${receive(L('استلام البضاعة', 'Receive goods'))}
    </div>
    ${
      numbers &&
      html`
        <p class="warn">
          ${L(
            `لهذا المورد بضاعة مستلمة بلا فاتورة: ${numbers}. إن كانت هي بضاعة هذه الفاتورة فألغِ الفاتورة وأنشئها من سند الاستلام.`,
            `Goods of this supplier were received without a bill: ${numbers}. If they are the same, cancel the bill and create it from the receipt.`,
          )}
        </p>
      `
    }
  `;
}

/** The assets that the bill has brought into the register. */
function registeredAssets(id: string): Html | false {
  // The type is compared as well as the id, so an asset that came from another kind of record is
  // not listed. Assets without a source are skipped.
  const codes = S.assets
    .filter(({ src }) => src?.t === 'bill' && src.id === id)
    .map((asset) => html`<span class="num">${asset.code}</span>`);
  if (!codes.length) return false;
  return html`
    <p class="note">
      ${L('أصول ثابتة مسجلة من هذه الفاتورة: ', 'Fixed assets registered from this bill: ')}
      ${html.join(codes, L('، ', ', '))}
    </p>
  `;
}

const draftButtons = (id: string): Html => html`
  <button class="btn primary" data-a="billapprove" data-id="${id}">${L('اعتماد', 'Approve')}</button>
  <button class="btn" data-a="billedit" data-id="${id}">${L('تعديل', 'Edit')}</button>
  <button class="btn danger" data-a="billdel" data-id="${id}">${L('حذف المسودة', 'Delete draft')}</button>
`;

/**
 * Passes the supplier and the bill along with the voucher kind, where the other buttons here pass
 * the bill alone as `data-id`.
 */
const payButton = ({ id, ct }: Readonly<Bill>): Html => html`
  <button class="btn primary" data-a="newvoucher" data-k="pay" data-ct="${ct}" data-doc="${id}">${L('سداد', 'Pay')}</button>
`;

const dueButton = (id: string): Html => html`
  <button class="btn" data-a="billdueask" data-id="${id}">${L('تغيير الاستحقاق', 'Change due date')}</button>
`;

/**
 * Shown for approved bills only. The action first asks for a reversal date, whereas a draft is
 * deleted without a posting to reverse.
 */
const cancelButton = (id: string): Html => html`
  <button class="btn danger" data-a="billvoidask" data-id="${id}">${L('إلغاء الفاتورة', 'Cancel bill')}</button>
`;

/** Shows the bill. What several of its parts ask of the books is read once. */
export const billView = (id: string): void => readingOnce(() => openView(id));

function openView(id: string): void {
  const document = bill(id);
  // An id that matches no bill opens nothing.
  if (!document) return;
  // Passing leftOf makes money on account count towards the state, as in the list; the default in
  // shownState would leave it out.
  const state = shownState(document, leftOf(document));
  // Each group of buttons has its own test. Draft buttons follow the shown state, while paying and
  // moving the due date need a billBalance above half a unit, which does not take off money on
  // account. A fully paid bill therefore loses those two but, being approved, can still be
  // cancelled.
  const buttons = html`
    ${withdrawBtn(document)}
    ${state === 'draft' && draftButtons(id)}
    ${billBalance(document) > halfUnit() && html`${payButton(document)}${dueButton(id)}`}
    ${document.status === 'approved' && cancelButton(id)}
  `;
  openModal({
    cls: 'wide',
    att: ['bill', id],
    title: viewTitle(L('فاتورة مورد', 'Supplier bill'), document.no, state),
    body: html`
      ${VIEW_PANELS('bill', document)}
      ${pendingBanner(document)}
      ${onAccountNote(document)}
      ${awaitedGoods(document)}
      ${facts(document)}
      ${linesTable(document)}
      ${withheldPart(document)}
      ${registeredAssets(id)}
      ${paymentsPanel(id, L('المدفوعات', 'Payments'), L('سند الصرف', 'Payment'))}
      ${askPlace}
    `,
    foot: viewFoot('bill', document, buttons, jeLink(document.je)),
  });
}
