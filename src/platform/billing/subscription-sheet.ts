/*
 * Builds the HTML of one subscription invoice from the seller, the buyer, the invoice and the
 * values that the caller has prepared. subscriptionSheet puts together the head, the two parties,
 * the table and the totals; the amounts come from bTotals each time, so they agree. The QR code
 * takes a detour: subInvTLV gives its text, the caller turns that into a picture and hands it back
 * in the options. The labels are fixed Arabic text and do not pass through L().
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { isolated } from '../../kernel/texts.ts';
import type { CompanyIdentity } from '../../ledger/records.ts';
import { qrAmount, taxQrText } from '../../ledger/vat/tax-qr.ts';
import { M, mark, Q } from '../../shell/cells.ts';
import { bTotals, curAr, type OwnInvoices, type SellerIdentity, type SubscriptionInvoice } from './billing.rules.ts';

/** The printed subscription invoice: in Arabic and in the operator's colours, whatever the subscriber uses. */

const isAE = ({ country }: SellerIdentity): boolean => country === 'AE';

/** Whether an invoice is a tax invoice: the seller is registered, and the invoice has VAT or is an export from the Emirates. */
const isTaxInvoice = (seller: SellerIdentity, { vatRate }: SubscriptionInvoice): boolean =>
  !!(seller.vat || seller.ksaVat) && (vatRate !== 0 || isAE(seller));

/** The text of the tax authority's QR code; only invoices of Saudi sellers with a VAT number have one. */
export function subInvTLV(seller: SellerIdentity, invoice: SubscriptionInvoice): string | undefined {
  // A seller that has only ksaVat gets no code either, as the text needs seller.vat.
  if (!seller.vat || isAE(seller)) return undefined;
  const { total, vat } = bTotals(invoice);
  // The order of the five fields is fixed by the standard for the code: name, VAT number, time,
  // total with VAT, VAT. An invoice has a date but no time, so noon UTC is used, which is 15:00 on
  // the same day in Saudi Arabia.
  return taxQrText([seller.ar || seller.en, seller.vat, `${invoice.date}T12:00:00Z`, qrAmount(total), qrAmount(vat)]);
}

const code = (text: Piece): Html => html`<span class="num">${text}</span>`;

/** A label and its value on a line of their own; nothing without a value. */
const line = (label: string, value: string | undefined): Html | false => !!value && html`<p>${label}: ${code(value)}</p>`;

/** Address and city, each in its own direction. */
const place = ({ address, city }: Pick<CompanyIdentity, 'address' | 'city'>): string =>
  [address, city].filter(Boolean).map(isolated).join('، ');

function head(seller: SellerIdentity, invoice: SubscriptionInvoice, qr: string | null): Html {
  // At a rate of 0 a registered seller from the Emirates still gets the title of a tax invoice,
  // while one from another country gets the plain title. Without any VAT number the title is plain
  // at every rate.
  const [title, latinTitle] = isTaxInvoice(seller, invoice) ? ['فاتورة ضريبية', 'TAX INVOICE'] : ['فاتورة', 'INVOICE'];
  // The captions of the VAT number and the registration follow the seller's country. Parts without
  // a value come out as false, null or empty text, which the template leaves out.
  return html`
    <header class="pf-head">
      <div class="pf-co">
        ${mark(56)}
        <div>
          <b>${seller.ar}</b>
          <small lang="en">${seller.en}</small>
          ${line(isAE(seller) ? 'رقم التسجيل الضريبي (TRN)' : 'الرقم الضريبي', seller.vat)}
          ${line('الرقم الضريبي السعودي', seller.ksaVat)}
          ${line(isAE(seller) ? 'رقم الرخصة التجارية' : 'السجل التجاري', seller.cr)}
          ${place(seller) && html`<p>${place(seller)}</p>`}
        </div>
      </div>
      <div class="pf-ttl">
        <h1>${title}</h1>
        <small lang="en">${latinTitle}</small>
        ${line('رقم الفاتورة', invoice.no)}
        ${line('تاريخ الإصدار', invoice.date)}
        ${qr && html`<img class="qr" src="${qr}" width="110" height="110" alt="">`}
      </div>
    </header>
    <hr class="pf-rule">
  `;
}

const frame = (title: string, lines: Piece): Html => html`
  <div class="pf-box">
    <dt>${title}</dt>
    <dd>${lines}</dd>
  </div>
`;

/**
 * The buyer's details come from the company's own settings; only the Arabic name falls back to the
 * one delivered with the invoices. The status is taken as given and not worked out again here.
 */
function parties(company: CompanyIdentity, buyer: OwnInvoices['buyer'], invoice: SubscriptionInvoice, isPaid: boolean): Html {
  return html`
    <dl class="pf-boxes subs">
      ${frame(
        'العميل',
        html`
          ${company.ar || buyer.ar}
          ${company.en && html`<small lang="en">${company.en}</small>`}
          ${company.vat && html`<small>الرقم الضريبي: ${code(company.vat)}</small>`}
          ${company.cr && html`<small>السجل التجاري: ${code(company.cr)}</small>`}
          ${place(company) && html`<small>${place(company)}</small>`}
        `,
      )}
      ${frame(
        'الاشتراك',
        html`
          ${code(buyer.code)}
          <small>فترة الخدمة: ${code(invoice.from)} ← ${code(invoice.to)}</small>
          <small>الحالة: ${isPaid ? 'مدفوعة' : 'مستحقة'}</small>
        `,
      )}
    </dl>
  `;
}

function table(invoice: SubscriptionInvoice): Html {
  const { sub, vat, total } = bTotals(invoice);
  // The four amounts are mapped in the order of the headings from price to total, so a change to
  // one order needs the same change to the other. An invoice has a single row; its discount has no
  // column and appears in the totals below.
  return html`
    <table class="pf-t">
      <thead>
        <tr>
          <th style="width:auto">الوصف</th>
          <th class="n">الكمية</th>
          <th class="n">السعر</th>
          <th class="n">قبل الضريبة</th>
          <th class="n">الضريبة ${invoice.vatRate}%</th>
          <th class="n">الإجمالي</th>
        </tr>
      </thead>
      <tbody>
        <tr>
          <td><bdi>${invoice.desc}</bdi></td>
          <td class="n">${Q(invoice.qty)}</td>
          ${[invoice.price, sub, vat, total].map((amount) => html`<td class="n">${M(amount, 2)}</td>`)}
        </tr>
      </tbody>
    </table>
  `;
}

function totals(invoice: SubscriptionInvoice, paid: number): Html {
  const { disc, sub, vat, total } = bTotals(invoice);
  // Without a class the whole attribute is left out. It is built with html because it is markup,
  // quotes included, and not text.
  const row = (label: Piece, amount: number, cls = ''): Html => html`
    <div${cls && html` class="${cls}"`}>
      <dt>${label}</dt>
      <dd>${M(amount, 2)} ${curAr(invoice.cur)}</dd>
    </div>
  `;
  // The discount has a row only when there is one, but the paid amount is printed even when it is
  // 0. With 500 paid of 1150 both numbers appear, and the remainder is not spelled out.
  return html`
    <div class="pf-tot">
      <dl class="pf-sum">
        ${disc > 0 && row('الخصم', disc)}
        ${row('الإجمالي قبل الضريبة', sub)}
        ${row(html`ضريبة القيمة المضافة ${invoice.vatRate}%`, vat)}
        ${row('الإجمالي المستحق', total, 'grand')}
        ${row('المدفوع', paid)}
      </dl>
    </div>
  `;
}

interface SheetOptions {
  company: CompanyIdentity;
  /**
   * In the currency of the invoice, which is printed next to it.
   */
  paid: number;
  /**
   * Decided by the caller with its rounding tolerance, so it can be true when paid is a fraction
   * below the total.
   */
  isPaid: boolean;
  /** The picture of the QR code. */
  qr: string | null;
}

/**
 * The tax note depends on its Arabic text; a note in English alone is not printed. In the last
 * line, filter drops a missing name or email before the join, so no separator is left dangling.
 * The host is that of the page on which the sheet is made.
 */
export const subscriptionSheet = (
  { seller, buyer }: OwnInvoices,
  invoice: SubscriptionInvoice,
  { company, paid, isPaid, qr }: SheetOptions,
): Html => html`
  <article class="pf" lang="ar" dir="rtl">
    ${head(seller, invoice, qr)}
    ${parties(company, buyer, invoice, isPaid)}
    ${table(invoice)}
    ${totals(invoice, paid)}
    ${
      invoice.taxNote?.ar &&
      html`
        <p class="pf-words">
          <b>${invoice.taxNote.ar}</b>
          <small lang="en">${invoice.taxNote.en}</small>
        </p>
      `
    }
    <p class="pf-line low">
      ${html.join([seller.ar, seller.email && code(seller.email), code(location.host)].filter(Boolean), ' · ')} — تخضع هذه الفاتورة
      لاتفاقية الاشتراك المنشورة على ${code(`${location.host}/subscription`)}
    </p>
  </article>
`;
