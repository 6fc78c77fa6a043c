/*
 * Builds the dialog that shows one subscription invoice and offers what can be done with it.
 * invView finds the invoice by its id and hands the same record to parties, amounts and receipts,
 * whose markup becomes the body; amounts in turn places notes beside the totals. Paid amount and
 * balance are worked out from the billing when the dialog is built, and they also decide which
 * buttons the foot gets. The buttons carry only an action name and ids in data attributes, so no
 * billing record is changed here.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { D, fact, M, Q } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { bTotals, curAr, HALF_CENT, type SubscriptionInvoice, total } from './billing.rules.ts';
import { BIL, bBal, bPaid, PAYM } from './billing.ts';
import { bPill, labelOf, period, subscriberName, subscriberOf } from './billing-parts.ts';

/** The view of a subscription invoice. */

function parties(invoice: SubscriptionInvoice): Html {
  // The seller comes from the present billing data, not from the invoice, so an older invoice
  // shows the names and VAT number that the seller has now.
  const { seller } = BIL();
  // The subscriber may have been deleted while its invoices remain, hence the optional access to
  // its code and contact below.
  const tenant = subscriberOf(invoice);
  const vatNumber = seller.vat
    ? html`${L('الرقم الضريبي ', 'VAT ')}<span class="num">${seller.vat}</span>`
    : L('أدخل الرقم الضريبي من دفاتر المنصة', 'Set the VAT number in Books');
  // syncBooks writes this mark only once the books are stored, so a dash can still appear for an
  // invoice whose posting is under way.
  const { bk } = invoice;
  return html`
    <dl class="facts">
      ${fact(
        L('البائع', 'Seller'),
        html`
          ${nm(seller)}
          <br>
          <small>${vatNumber}</small>
        `,
        'span2',
      )}
      ${fact(
        L('العميل', 'Customer'),
        html`
          ${subscriberName(invoice)}
          <br>
          <small>
            <span class="num">${tenant?.code}</span>
            ${tenant?.contact.email && html` · <span class="num">${tenant.contact.email}</span>`}
          </small>
        `,
        'span2',
      )}
      ${fact(L('تاريخ الإصدار', 'Issue date'), D(invoice.date))}
      ${fact(L('الاستحقاق', 'Due'), D(invoice.due))}
      ${fact(L('فترة الخدمة', 'Service period'), period(invoice))}
      ${fact(L('الدفاتر', 'Books'), bk ? html`${L('مُرحّلة ', 'Posted ')}<span class="num code">${bk.no}</span>` : '—')}
    </dl>
  `;
}

/**
 * Totals are calculated from the invoice by bTotals, while paid and balance depend on the
 * payments. Twelve months at 100 with a 10 percent discount and 15 percent VAT give a subtotal of
 * 1080, VAT of 162 and 1242 due.
 */
function amounts(invoice: SubscriptionInvoice): Html {
  // Within this function, total is the amount due and hides the imported function of the same
  // name, which receipts uses.
  const { disc, sub, vat, total } = bTotals(invoice);
  // An empty class text is falsy, so the class attribute is left out altogether.
  const row = (name: string, amount: number, classes = ''): Html => html`
    <dt${classes && html` class="${classes}"`}>${name}</dt>
    <dd${classes && html` class="${classes}"`}>${M(amount)}</dd>
  `;
  // The invoice itself is the table's single row. The discount and subtotal columns ignore the row
  // they are given and use the figures from above, which works only as long as there is one row.
  return html`
    ${tbl(
      [
        { h: L('الوصف', 'Description'), f: ({ desc }) => desc },
        { h: L('الكمية (شهر)', 'Qty (months)'), n: true, f: ({ qty }) => Q(qty) },
        { h: L('السعر', 'Price'), n: true, f: ({ price }) => M(price) },
        { h: L('الخصم', 'Discount'), n: true, f: () => M(disc) },
        { h: L('قبل الضريبة', 'Excl. VAT'), n: true, f: () => M(sub) },
      ],
      [invoice],
    )}
    <div class="lfoot">
      <div>${notes(invoice)}</div>
      <dl class="ltot">
        ${row(L('الإجمالي قبل الضريبة', 'Subtotal'), sub)}
        ${row(`${L('ضريبة القيمة المضافة ', 'VAT ')}${invoice.vatRate}%`, vat)}
        ${row(L('الإجمالي المستحق', 'Total due'), total, 'sum')}
        ${row(L('المحصّل', 'Paid'), bPaid(invoice))}
        ${row(L('المتبقي', 'Balance'), bBal(invoice), 'sum')}
      </dl>
    </div>
  `;
}

/**
 * One payment can be split over several invoices, so the applied column adds up only the parts for
 * this one: a receipt of 1000 with 700 for this invoice and 300 for another shows 700.
 */
function receipts({ id }: SubscriptionInvoice): Html | false {
  // Voided payments are left out even though they keep their allocations.
  const applied = BIL().payments.filter((payment) => !payment.void && payment.alloc.some(({ inv }) => inv === id));
  return (
    applied.length > 0 &&
    html`
      <section class="panel">
        <header class="ph"><h2>${L('التحصيلات', 'Receipts')}</h2></header>
        ${tbl(
          [
            { h: L('السند', 'Receipt'), f: ({ no }) => html`<span class="num code">${no}</span>` },
            { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
            { h: L('الطريقة', 'Method'), f: ({ method }) => labelOf(PAYM, method) },
            {
              h: L('المخصص لهذه الفاتورة', 'Applied'),
              n: true,
              f: ({ alloc }) => M(total(alloc, ({ inv, amt }) => (inv === id ? amt : 0))),
            },
          ],
          applied,
        )}
      </section>
    `
  );
}

/**
 * The notes are independent of each other, and none may apply. The hint about the official invoice
 * needs a posted invoice, since it quotes the number in the books, and a seller in Saudi Arabia.
 */
function notes({ taxNote, cur, bk }: SubscriptionInvoice): Html {
  return html`
    ${taxNote && html`<p class="note">${nm(taxNote)}</p>`}
    ${cur !== 'SAR' && html`<p class="hint">${L('عملة الفاتورة: ', 'Invoice currency: ')}${curAr(cur)}</p>`}
    ${
      bk &&
      BIL().seller.country === 'SA' &&
      html`
        <p class="hint">
          ${L(
            'الفاتورة الضريبية الرسمية برمز QR متوافق مع هيئة الزكاة تُطبع من دفاتر المنصة: المبيعات ← الفاتورة ',
            'The official ZATCA tax invoice with QR is printed from the platform books: Sales → invoice ',
          )}<span class="num code">${bk.no}</span>
        </p>
      `
    }
  `;
}

/**
 * An unknown id opens nothing and reports nothing.
 */
export function invView(id: string): void {
  const invoice = BIL().invoices.find((invoice) => invoice.id === id);
  if (!invoice) return;
  const { tid, no } = invoice;
  // HALF_CENT keeps rounding remainders from counting as money. For an issued invoice of 1242,
  // nothing paid offers both recording a payment and voiding; 1000 paid offers only the payment;
  // paid in full offers neither. The subscriber card needs an existing subscriber, but recording a
  // payment does not, because invoices of a deleted one can still be paid.
  openModal({
    cls: 'wide',
    title: html`${L('فاتورة ضريبية', 'Tax invoice')} <span class="num code">${no}</span> ${bPill(invoice)}`,
    body: html`
      ${parties(invoice)}
      ${amounts(invoice)}
      ${receipts(invoice)}
    `,
    foot: html`
      ${
        bBal(invoice) > HALF_CENT &&
        html`
          <button class="btn primary" data-a="ppaynew" data-id="${tid}" data-inv="${id}">
            ${L('تسجيل تحصيل', 'Record payment')}
          </button>
        `
      }
      ${subscriberOf(invoice) && html`<button class="btn" data-a="ptview" data-id="${tid}">${L('بطاقة المشترك', 'Subscriber card')}</button>`}
      <span class="sp"></span>
      ${
        invoice.status !== 'void' &&
        bPaid(invoice) <= HALF_CENT &&
        html`<button class="btn danger" data-a="pinvvoid" data-id="${id}">${L('إلغاء الفاتورة', 'Void invoice')}</button>`
      }
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}
