/*
 * Builds the markup of the receipt and of the day report for the roll; the printing itself happens
 * elsewhere. A receipt is put together from heading, lines, totals and payment, with all totals
 * taken from one docTotals call. Optional parts yield false or an empty value and are left out.
 * The day report only lays out figures that were computed before, and adds the user and the time
 * of printing.
 */
import { nowISO } from '../../kernel/clock.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { CURU, S } from '../../kernel/state.ts';
import { isolated, L, nm } from '../../kernel/texts.ts';
import { ctyP } from '../../ledger/countries.ts';
import { localTime } from '../../ledger/dates.ts';
import { contact, sale } from '../../ledger/lookups.ts';
import { fmt, fmtQ } from '../../ledger/money.ts';
import { docTotals, lineCalc, pieceWithVat } from '../../ledger/posting/lines.ts';
import type { Sale } from '../../ledger/records.ts';
import { zatcaTLV } from '../../ledger/vat/tax-qr.ts';
import { found } from '../../output/forms/form-parts.ts';
import { qrImage } from '../../output/forms/qr.ts';
import { saleTitle } from '../../output/forms/sale-form.ts';
import { cur } from '../../shell/cells.ts';
import type { DayReport } from './till-report.ts';

/** What the till prints on a roll: receipts and the day report. */

const figure = (text: Piece): Html => html`<span class="n">${text}</span>`;

/**
 * Extra classes need a leading space, as they are joined directly to "r": ' g' gives "r g".
 */
const row = (caption: Piece, amount: number, classes = ''): Html => html`
  <div class="r${classes}"><span>${caption}</span>${figure(fmt(amount))}</div>
`;

function heading(invoice: Readonly<Sale>): Html {
  const { company } = S.settings;
  // In English, address and city each fall back to the other language on their own. Empty parts
  // are filtered out later, so a company with only a city prints no stray separator.
  const place = [L(company.address, company.addressEn || company.address), L(company.city, company.cityEn || company.city)];
  const customer = contact(invoice.ct);
  // Positions 11 to 15 of the local time hold hours and minutes. An invoice without issuedAt shows
  // the current time, so a reprint would differ. The customer line is left out for the walk-in
  // customer and for a contact that no longer exists.
  return html`
    <div class="c">
      <b class="co-name">${nm(company)}</b>
      ${company.vat && html`<div>${L('الرقم الضريبي', 'VAT No.')}: ${figure(company.vat)}</div>`}
      ${place.some(Boolean) && html`<div>${place.filter(Boolean).map(isolated).join(' · ')}</div>`}
      <b class="ttl-r">${L(...saleTitle(invoice))}</b>
      <div>${figure(invoice.no)}</div>
      <div>${figure(invoice.date)} ${figure(localTime(invoice.issuedAt ?? nowISO()).slice(11, 16))}</div>
    </div>
    ${
      customer &&
      !customer.walkin &&
      html`<div class="s">${L('العميل', 'Customer')}: ${nm(customer)}${customer.vat && html` · ${figure(customer.vat)}`}</div>`
    }
  `;
}

/**
 * The small print shows the quantity times the price of one piece with VAT, whereas the sums below
 * the table begin with the net amount.
 */
const lines = (invoice: Readonly<Sale>): Html => html`
  <table>
    ${invoice.lines.map(
      (line) => html`
        <tr>
          <td>
            ${line.desc}
            <small class="n">${fmtQ(line.qty)} × ${fmt(pieceWithVat(line))}</small>
          </td>
          <td class="n">${fmt(lineCalc(line).total)}</td>
        </tr>
      `,
    )}
  </table>
`;

function payment({ posPay }: Readonly<Sale>): Html | false {
  if (!posPay) return false;
  const { cash, card, recv, change } = posPay;
  // The cash row shows what was handed over, so that the change row adds up: cash 46, recv 50 and
  // change 4 print as 50 and 4. Without recv the cash amount itself is printed.
  return html`
    ${cash > 0 && row(L('نقداً', 'Cash'), recv || cash)}
    ${card > 0 && row(L('بطاقة', 'Card'), card)}
    ${change > 0 && row(L('الباقي', 'Change'), change)}
  `;
}

/** The receipt of a sale. The server may have refused the sale since, for goods that another till has sold. */
export function posReceiptHTML(id: string): Html {
  // Looked up again at printing time, as the dialog may have been open for a while. An error
  // raised here is caught and shown by posPrint.
  const invoice = found(sale(id));
  const { net, disc, vat, total } = docTotals(invoice);
  return html`
    ${heading(invoice)}
    <hr>
    ${lines(invoice)}
    <hr>
    ${disc !== 0 && row(L('الخصم', 'Discount'), -disc)}
    ${row(L('الإجمالي قبل الضريبة', 'Total excl. VAT'), net)}
    ${row(L('ضريبة القيمة المضافة', 'VAT'), vat)}
    ${row(html`${L('الإجمالي', 'Total')} ${cur()}`, total, ' g')}
    <hr>
    ${payment(invoice)}
    ${ctyP().qr && html`<div class="qr">${qrImage(zatcaTLV(invoice))}</div>`}
    ${invoice.notes && html`<div class="c s">${invoice.notes}</div>`}
    <div class="c s">${L('شكراً لزيارتكم', 'Thank you')}</div>
  `;
}

/** Day, month, year and the time of the day. */
function printedAt(): string {
  // Turns the day around: 2031-05-09 becomes 09/05/2031. The time part is printed as localTime
  // gives it.
  const [day = '', time = ''] = localTime(nowISO()).split('T');
  return `${day.split('-').reverse().join('/')} ${time}`;
}

/** The printed day report. */
export const dayReportHTML = ({ d0, n, net, vat, cash, card, ret }: DayReport): Html => html`
  <div class="c">
    <b>${nm(S.settings.company)}</b>
    <div>${L('تقرير نهاية اليوم', 'End of day report')}</div>
    <div>${figure(d0)}</div>
  </div>
  <hr>
  <div class="r"><span>${L('عدد الفواتير', 'Invoices')}</span>${figure(n)}</div>
  ${row(L('صافي المبيعات', 'Net sales'), net)}
  ${row(L('الضريبة', 'VAT'), vat)}
  ${row(L('الإجمالي', 'Total'), net + vat)}
  ${row(L('نقداً', 'Cash'), cash)}
  ${row(L('بطاقات', 'Cards'), card)}
  ${ret > 0 && row(L('مرتجعات', 'Returns'), -ret)}
  <hr>
  <div class="c s">${nm(CURU)} · ${figure(printedAt())}</div>
`;
