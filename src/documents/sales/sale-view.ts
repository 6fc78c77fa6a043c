/*
 * Builds the modal for one invoice or credit note. openView looks the record up, works out its
 * state, and passes it to small builders; those for notices and panels return false when they have
 * nothing to say, which keeps their part out of the body. The buttons carry an action name and ids
 * in data attributes and change nothing themselves. The builders ask for balances and totals
 * independently of each other, which is why the whole run is wrapped in readingOnce.
 */
import { type Html, html } from '../../kernel/html.ts';
import { readingOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { isCreditedInFull } from '../../ledger/balances/credited.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { receiptsToCancel, saleBalance, saleState } from '../../ledger/documents/sales.ts';
import { item, sale } from '../../ledger/lookups.ts';
import { halfUnit } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Sale } from '../../ledger/records.ts';
import { undelivered } from '../../ledger/stock/awaited-goods.ts';
import { returnable, stillOutWith } from '../../ledger/stock/returned-goods.ts';
import type { StockInput } from '../../ledger/stock/stock.ts';
import { D, docNo, M, pill, Q } from '../../shell/cells.ts';
import { askPlace, openModal } from '../../shell/dialog.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { pendingBanner, withdrawBtn } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import { jeLink } from '../lines/lines.ts';
import { movedButtons } from '../moved-goods.ts';
import { onAccountNote } from '../on-account.ts';
import { paymentsPanel } from '../payments-panel.ts';
import { documentSheet, VIEW_PANELS, viewFoot, viewTitle } from '../places.ts';
import { saleName } from './sale-editor.ts';

/** The view of an invoice or a credit note, with what can be done in its state. */

function creditNotes(invoice: Readonly<Sale>): Html | false {
  // The link is kept on the credit note, in orig, so the notes are found by searching all sales.
  // Drafts are listed too and are told apart by the state column.
  const notes = S.sales.filter((note) => note.orig === invoice.id);
  if (!notes.length) return false;
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('الإشعارات الدائنة', 'Credit notes')}</h2>
      </header>
      ${tbl(
        [
          { h: L('الرقم', 'Number'), f: (note) => docNo(note.no) },
          { h: L('التاريخ', 'Date'), f: (note) => D(note.date) },
          { h: L('الإجمالي', 'Total'), n: true, f: (note) => M(docTotals(note).total) },
          { h: L('الحالة', 'Status'), f: (note) => pill(saleState(note)) },
        ],
        notes,
      )}
    </section>
  `;
}

const draftButtons = (id: string): Html => html`
  <button class="btn primary" data-a="saleissue" data-id="${id}">${L('إصدار', 'Issue')}</button>
  <button class="btn" data-a="saleedit" data-id="${id}">${L('تعديل', 'Edit')}</button>
  <button class="btn danger" data-a="saledelask" data-id="${id}">${L('حذف المسودة', 'Delete draft')}</button>
`;

/**
 * Passes both the customer and the document, so that the new receipt can start from this invoice
 * and not only from its customer.
 */
const paymentButton = ({ id, ct }: Readonly<Sale>): Html => html`
  <button class="btn primary" data-a="newvoucher" data-k="rcpt" data-ct="${ct}" data-doc="${id}">
    ${L('تسجيل تحصيل', 'Record payment')}
  </button>
`;

/**
 * Shown while a balance is open. Once an issued invoice is paid, howToCredit explains the way
 * instead.
 */
const creditButton = (id: string): Html => html`
  <button class="btn" data-a="newcn" data-id="${id}">${L('إشعار دائن', 'Credit note')}</button>
`;

/** How a paid invoice can be credited: a credit note takes no more than the open balance. */
function howToCredit(document: Readonly<Sale>): Html | false {
  // A remainder of up to halfUnit() counts as paid. If that is 0.005, 0.004 left over is settled
  // and 0.01 is still open. The payment and credit buttons in openView use the same limit; keep
  // them equal, or the hint and the credit button could appear together.
  const isOpen = saleBalance(document) > halfUnit();
  if (document.kind !== 'inv' || document.status !== 'issued' || isOpen || isCreditedInFull(document)) return false;
  // An empty Arabic text means there is no hint. The !! below turns it into false, which the
  // return type needs.
  const [ar, en] = receiptsToCancel(document);
  return !!ar && html`<p class="hint">${L(ar, en)}</p>`;
}

/** The cost of goods reaches the profit when they leave the warehouse. Until then the invoice says what is missing. */
function awaitedGoods(invoice: Readonly<Sale>): Html | false {
  // Called for every document that is opened, whatever its kind or state, so the empty list is
  // what hides the notice.
  const goods = undelivered(invoice);
  if (!goods.length) return false;
  const names = goods.map(({ item: id, qty }) => html`${nm(item(id))} × ${Q(qty)}`);
  const listed = html.join(names, L('، ', ', '));
  const moved = movedButtons(invoice);
  const deliver = (caption: string): Html =>
    html`<button class="btn sm" data-a="saledeliver" data-id="${invoice.id}">${caption}</button>`;
  // With moved goods to offer, the notice becomes a question: those buttons are the ways to say
  // yes, and delivering is the no. This branch returns first, so the advice about a credited
  // invoice below isn't given with it.
  if (moved.length)
    return html`
      <div class="warn row">
        <span>
          ${L('بضاعة بلا سند تسليم: ', 'Goods without a delivery note: ')}${listed}${L('. هل خرجت من قبل؟', '. Have they left already?')}
        </span>
        ${moved}
        ${deliver(L('لا، تسليم البضاعة', 'No, deliver goods'))}
      </div>
    `;
  // When stillOutWith finds nothing, no falls back to an empty text and the extra sentence is left
  // out.
  const { no = '' } = stillOutWith(goods) ?? {};
  return html`
    <div class="warn row">
      <span>
        ${L(
          'بضاعة لم تخرج من المستودع بعد، فتكلفتها ليست في الربح: ',
          'Goods have not left the warehouse yet, so their cost is not in the profit: ',
        )}
        ${listed}
        ${
          no &&
          L(
            `. إذا خرجت من قبل بالفاتورة الملغاة بالإشعار ${ltr(no)}، فاضغط فيه «رجعت البضاعة» ثم سلّمها هنا.`,
            `. If they have left already with the invoice that ${no} credits, press "The goods came back" there, then deliver them here.`,
          )
        }
      </span>
      ${deliver(L('تسليم البضاعة', 'Deliver goods'))}
    </div>
  `;
}

/** A credit note doesn't move stock: adjustments that name it bring the goods back. */
function returnedGoods(document: Readonly<Sale>): Html | false {
  const { id } = document;
  if (!returnable(document).length) return false;
  // Requests of other kinds share this list and their payload can be null, hence the Partial type
  // and the optional access. Only a pending one counts: after a decision the button below is
  // offered again, as long as something is still returnable.
  const asked = S.requests.find(
    ({ status, payload }) => status === 'pending' && (payload as Partial<StockInput> | null)?.creditNote === id,
  );
  // The link to the waiting request replaces the return button, so the same return isn't asked for
  // twice from here.
  if (asked)
    return html`
      <div class="hint row">
        <span>${L('رجوع البضاعة إلى المخزون بانتظار الاعتماد:', 'The return of the goods into stock awaits approval:')}</span>
        <button class="btn sm num" data-a="aprview" data-id="${asked.id}">${asked.no}</button>
      </div>
    `;
  return html`
    <div class="hint row">
      <span>${L('الإشعار لا يعيد البضاعة إلى المخزون.', 'A credit note brings no goods back into stock.')}</span>
      <button class="btn sm" data-a="salereturn" data-id="${id}">${L('رجعت البضاعة', 'The goods came back')}</button>
    </div>
  `;
}

/** Without the company's VAT number an invoice with VAT is no tax invoice. */
function missingVatNumber(document: Readonly<Sale>): Html | false {
  // The warning needs a missing company number, a document that isn't an opening one, and VAT in
  // its totals. An invoice of 100 with 15 VAT shows it; one with 0 VAT doesn't. Credit notes and
  // drafts are checked in the same way.
  if (S.settings.company.vat || document.opening || !docTotals(document).vat) return false;
  return html`
    <div class="warn row">
      <span>
        ${L(
          'في هذه الفاتورة ضريبة، وليس عليها الرقم الضريبي لشركتك.',
          "This document charges VAT, but your company's VAT number is missing on it.",
        )}
      </span>
      ${can('setup.manage') && html`<button class="btn sm" data-a="go" data-r="setup">${L('أضف الرقم الضريبي', 'Add the VAT number')}</button>`}
    </div>
  `;
}

/** Shows the document. What several of its parts ask of the books is read once. */
export const saleView = (id: string): void => readingOnce(() => openView(id));

/**
 * An unknown id opens nothing and raises no error.
 */
function openView(id: string): void {
  const document = sale(id);
  if (!document) return;
  // The state shown here also takes account of what leftOf returns, unlike the states in the list
  // of credit notes, which are worked out from the note alone.
  const state = saleState(document, undefined, undefined, leftOf(document));
  const payments = paymentsPanel(id, L('التحصيلات', 'Payments received'));
  const notes = creditNotes(document);
  // Editing, issuing and deleting depend on the draft state, while payment and credit depend on
  // the open balance alone. What saleBalance returns for a draft or a credit note therefore
  // decides whether they get the last two buttons.
  const buttons = html`
    ${withdrawBtn(document)}
    ${state === 'draft' && draftButtons(id)}
    ${saleBalance(document) > halfUnit() && paymentButton(document)}
    ${saleBalance(document) > halfUnit() && creditButton(id)}
  `;
  // The two-column block is made only if there are payments or credit notes, so that neither
  // leaves an empty frame behind.
  openModal({
    cls: 'wide',
    att: ['sale', id],
    title: viewTitle(saleName(document.kind), document.no, state),
    body: html`
      ${VIEW_PANELS('sale', document)}
      ${pendingBanner(document)}
      ${missingVatNumber(document)}
      ${onAccountNote(document)}
      ${awaitedGoods(document)}
      ${returnedGoods(document)}
      ${documentSheet('sale', id)}
      ${(payments || notes) && html`<div class="cols">${payments}${notes}</div>`}
      ${howToCredit(document)}
      ${askPlace}
    `,
    foot: viewFoot('sale', document, buttons, jeLink(document.je)),
  });
}
