/*
 * Shows one order in a dialog and writes the message with which it is shared. `orderView` looks
 * the order up and puts together its facts, the links to related documents, the line table and the
 * buttons. The buttons carry only an action name and ids in data attributes; `orders-screen.ts`
 * handles the order actions under the same names, so a name has to change in both places. Which
 * steps are offered follows from `canBecome`, `canMoveTo` and `isEditable`.
 */
import { printBtns } from '../../documents/places.ts';
import { type Html, html, NONE } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { contact, item } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import { docTotals, lineCalc } from '../../ledger/posting/lines.ts';
import { asTyped } from '../../output/forms/form-parts.ts';
import { cur, D, fact, M, Q, unitPrices } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { ico } from '../../shell/icons.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { waOpen } from '../chat-link.ts';
import { linkName, madeFrom, orderPill, partyCaption, validCaption } from './order-cells.ts';
import './orders.css';
import { canBecome, canMoveTo, isEditable, ORD, type Order, type OrderStatus, orderTotal } from './orders.rules.ts';
import { order, storedOrder } from './orders.ts';

/** The dialog of a quotation or an order, with what can be done in its state. */

type Stored = Readonly<Order>;

const facts = (stored: Stored): Html => html`
  <dl class="facts">
    ${fact(partyCaption(stored), nm(contact(stored.ct)) || '—')}
    ${fact(L('التاريخ', 'Date'), D(stored.date))}
    ${fact(validCaption(stored), D(stored.valid))}
    ${fact(L('الإجمالي', 'Total'), html`${M(orderTotal(stored))} ${cur()}`)}
  </dl>
`;

/**
 * An empty text stays empty, since `charAt(0)` gives '' there. `links` relies on this for the
 * source order, whose draft is ''.
 */
const capital = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/** Buttons that open the documents to which the order is tied. */
function links(stored: Stored): Html | false {
  const source = order(stored.from);
  // The order from which this one was made comes first, then what was made from this one. Each
  // entry brings its own action, so the same button markup serves for orders and other documents.
  const all = [...(source ? [{ id: source.id, no: source.no, action: 'ordview', draft: '' }] : []), ...madeFrom(stored)];
  if (!all.length) return false;
  return html`
    <div class="row">
      ${all.map(
        (link) => html`
          <button class="btn sm" data-a="${link.action}" data-id="${link.id}">
            ${ico('doc', 15)}${linkName({ ...link, draft: capital(link.draft) })}
          </button>
        `,
      )}
    </div>
  `;
}

function lines(stored: Stored): Html {
  // Takes all lines at once and gives back the cell function of the price column, whereas the
  // other cells are worked out from their own line.
  const priceCell = unitPrices(stored.lines, (line) => line.price);
  // The printed form totals with `docTotals` too, so the dialog and the paper show the same sums.
  const { disc, net, vat, total } = docTotals(stored);
  return html`
    <section class="ordered">
      ${tbl(
        [
          { h: '#', f: (_, index) => index + 1 },
          {
            h: L('الوصف', 'Description'),
            f: (line) => {
              const code = item(line.item)?.code;
              return html`${line.desc}${code && html`<span class="s num">${code}</span>`}`;
            },
          },
          { h: L('الكمية', 'Qty'), n: true, f: (line) => Q(line.qty) },
          { h: L('السعر', 'Price'), n: true, f: priceCell },
          { h: L('الضريبة', 'VAT'), n: true, f: (line) => M(lineCalc(line).vat) },
          { h: L('الإجمالي', 'Total'), n: true, f: (line) => M(lineCalc(line).total) },
        ],
        stored.lines,
      )}
      <dl class="ltot">
        ${disc !== 0 && html`<dt>${L('الخصم', 'Discount')}</dt><dd>${M(disc)}</dd>`}
        <dt>${L('قبل الضريبة', 'Subtotal')}</dt>
        <dd>${M(net)}</dd>
        <dt>${L('الضريبة', 'VAT')}</dt>
        <dd>${M(vat)}</dd>
        <dt class="sum">${L('الإجمالي', 'Total')}</dt>
        <dd class="sum">${M(total)}</dd>
      </dl>
    </section>
  `;
}

const button = (id: string, action: string, caption: string, primary = false): Html =>
  html`<button class="btn${primary && ' primary'}" data-a="${action}" data-id="${id}">${caption}</button>`;

/**
 * Gives false when the status can't be set by hand, and `moves` then has no button in that place.
 * `changeStatus` reads the target status from `data-st`.
 */
const moveButton = (stored: Stored, status: OrderStatus, caption: string): Html | false =>
  canMoveTo(stored, status) &&
  html`<button class="btn" data-a="ordst" data-id="${stored.id}" data-st="${status}">${caption}</button>`;

/** What the order can become in its state. */
function moves(stored: Stored): Html {
  const { id, kind, status } = stored;
  const invoice = kind === 'qt' ? L('تحويل إلى فاتورة', 'Convert to invoice') : L('إصدار الفاتورة', 'Create invoice');
  // A purchase order can be billed before its goods arrive, but the bill button is highlighted
  // only after the receipt. Until then the highlight belongs to receiving goods, which is offered
  // if some line has an item.
  const isReceived = status === 'received';
  // For example, a draft sales order gets invoice, end, edit, cancel and duplicate, while a
  // received purchase order gets bill, end and duplicate. Duplicating has no condition and is
  // offered in every state.
  return html`
    ${canBecome(stored, 'sale') && button(id, 'ordtoinv', invoice, true)}
    ${canBecome(stored, 'stock') && button(id, 'ordtogrn', L('استلام البضاعة', 'Receive goods'), true)}
    ${canBecome(stored, 'bill') && button(id, 'ordtobill', L('تسجيل فاتورة المورد', 'Record supplier bill'), isReceived)}
    ${canBecome(stored, 'order') && button(id, 'ordtoso', L('تحويل إلى أمر بيع', 'Convert to sales order'))}
    ${moveButton(stored, 'sent', L('تعليم كمُرسل', 'Mark as sent'))}
    ${moveButton(stored, 'accepted', L('قبول العميل', 'Customer accepted'))}
    ${moveButton(stored, 'rejected', L('رفض', 'Rejected'))}
    ${moveButton(stored, 'closed', L('إنهاء الأمر', 'End order'))}
    ${isEditable(stored) && button(id, 'ordedit', L('تعديل', 'Edit'))}
    ${moveButton(stored, 'cancelled', L('إلغاء', 'Cancel'))}
    ${button(id, 'orddup', L('نسخ', 'Duplicate'))}
  `;
}

export function orderView(id: string): void {
  const stored = order(id);
  // An id that leads to no order opens nothing.
  if (!stored) return;
  // A purchase order is never shared this way, and a customer needs a phone number for the button
  // to appear.
  const canShare = stored.kind !== 'po' && !!contact(stored.ct)?.phone;
  openModal({
    cls: 'wide',
    title: html`${nm(ORD[stored.kind])} <span class="num">${stored.no}</span> ${orderPill(stored)}`,
    body: html`
      ${facts(stored)}
      ${links(stored)}
      ${lines(stored)}
      ${stored.notes && html`<div>${asTyped(stored.notes)}</div>`}
    `,
    foot: html`
      ${moves(stored)}
      ${canShare && button(id, 'ordwa', L('واتساب', 'WhatsApp'))}
      ${printBtns('order', id) ?? NONE}
      <span class="sp"></span>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/** The message that goes with the printed order. */
function shareText(stored: Stored): string {
  const { kind, no, valid, ct } = stored;
  const company = nm(S.settings.company);
  const total = fmt(orderTotal(stored));
  // Holds only for a quotation with a date. The expected delivery date of a sales order is not
  // mentioned in the message.
  const isValidUntil = kind === 'qt' && valid;
  // The line breaks inside the templates are part of the message, so indenting the text would show
  // up in it.
  return L(
    `السلام عليكم ${nm(contact(ct))}،
نرفق لكم ${ORD[kind].ar} رقم ${no} بإجمالي ${total} ${cur()}${isValidUntil ? `، صالح حتى ${valid}` : ''}.
${company}`,
    `Dear ${nm(contact(ct))},
Please find ${ORD[kind].en} ${no} totalling ${cur()} ${total}${isValidUntil ? `, valid until ${valid}` : ''}.
${company}`,
  );
}

export function shareOrder(id: string): void {
  const stored = storedOrder(id);
  waOpen(contact(stored.ct), shareText(stored));
}
