/*
 * Builds the printed form of a sale, be it an invoice, a credit note or an opening balance. The
 * record is looked up first, and its kind, status and tax rates then decide the title, the boxes,
 * the QR area and the balance. The line table stands apart in pricedLines, which takes any counted
 * lines and a callback for their description. Amounts come from the ledger's own calculations, so
 * the form only arranges them.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { P } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { ctyP } from '../../ledger/countries.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { saleBalance } from '../../ledger/documents/sales.ts';
import { contact, item, project, sale } from '../../ledger/lookups.ts';
import { halfUnit } from '../../ledger/money.ts';
import { type CountedLine, docTotals, lineCalc, withRates } from '../../ledger/posting/lines.ts';
import type { Sale } from '../../ledger/records.ts';
import { tax } from '../../ledger/taxes.ts';
import { zatcaTLV } from '../../ledger/vat/tax-qr.ts';
import { M, Q, unitPrices } from '../../shell/cells.ts';
import { bl, boxes, docPeople, type Form, latin, linesTable, partyBox, pfBox, pfDate, typed, wordsBox } from './form.ts';
import { asTyped, code, DRAFT, found, note, numbered, sumRow, totalRows } from './form-parts.ts';
import { qrImage } from './qr.ts';

/** The title that the tax authority asks for. The invoice behind an opening balance was issued by the previous software. */
export function saleTitle(invoice: Readonly<Sale>): Form['t'] {
  // The order of these tests matters: a credit note keeps its title even when it is marked as
  // opening, and an opening balance never reaches the tax titles.
  if (invoice.kind === 'cn') return ['إشعار دائن', 'Credit Note'];
  if (invoice.opening) return ['رصيد افتتاحي', 'Opening Balance'];
  // A company that isn't registered for VAT has a standard rate of 0%. An issued invoice keeps the one of its own lines.
  const standard = withRates(invoice.lines).find((line) => line.tax === 'S')?.rate ?? tax('S').rate;
  // The ?? above keeps a rate of 0 found on the lines and asks for the current rate only when no
  // line has tax S. An invoice whose S lines carry 0 is therefore a plain invoice here, whatever
  // the current rate is.
  if (!ctyP().vat || !standard) return ['فاتورة', 'Invoice'];
  // A customer without a VAT number, or one that is not found, gets the simplified title.
  return contact(invoice.ct)?.vat ? ['فاتورة ضريبية', 'Tax Invoice'] : ['فاتورة ضريبية مبسطة', 'Simplified Tax Invoice'];
}

/** The lines of a sale with their discounts and VAT. */
export function pricedLines<T extends CountedLine>(lines: readonly T[], describe: (line: T) => Piece): Html {
  // Made once from all the lines, before any row is drawn, so that the column is formatted with
  // every price in view.
  const priceCell = unitPrices(lines, (line) => line.price);
  // Headings and cells are matched by position, so a new column needs its place in both lists.
  return linesTable(
    [
      ['#', ''],
      ['الوصف', 'Description'],
      ['الكمية', 'Qty', true],
      ['السعر', 'Unit price', true],
      ['الخصم', 'Discount', true],
      ['النسبة', 'Rate', true],
      ['الضريبة', 'VAT', true],
      ['الإجمالي', 'Total', true],
    ],
    withRates(lines).map((line, i) => {
      // The line already has its rate from withRates, so the printed percentage and the calculated
      // VAT rest on the same figure.
      const amounts = lineCalc(line);
      return [
        latin(i + 1),
        describe(line),
        Q(line.qty),
        priceCell(line),
        amounts.disc ? M(amounts.disc) : '—',
        latin(`${line.rate}%`),
        M(amounts.vat),
        M(amounts.total),
      ];
    }),
  );
}

/** What is left to pay, after what the customer has on account. */
function balanceRows(invoice: Readonly<Sale>): Html {
  const owed = leftOf(invoice);
  // The part of the balance that the customer's account covers. With a balance of 100 and 70 left,
  // used is 30: the form shows -30 and then 70 due. A difference of up to half a unit counts as
  // rounding and gets no row.
  const used = saleBalance(invoice) - owed;
  return html`
    ${used > halfUnit() && sumRow('من رصيد العميل على الحساب', "On the customer's account", -used)}
    ${sumRow('المتبقي', 'Balance due', owed)}
  `;
}

/**
 * Draws the sale for the screen or for paper: only with screen set does it show item codes and the
 * balance. An unknown id ends in found, before anything is drawn.
 */
export function saleForm(id: string, screen: boolean): Form {
  const invoice = found(sale(id));
  const issued = invoice.status === 'issued';
  const total = docTotals(invoice);
  const { prepared, approved } = docPeople(invoice);
  // False unless this is an issued invoice on screen, and the template then leaves the rows out.
  // Drafts and credit notes thus show their totals without a balance due.
  const balance = screen && issued && invoice.kind === 'inv' && balanceRows(invoice);
  // The QR area needs a country that uses the code and a sale that is not an opening balance. A
  // draft gets the word for draft in that place, since the code is built for issued documents
  // only.
  return {
    t: saleTitle(invoice),
    ...numbered(invoice),
    stamp: !issued && DRAFT(),
    body: html`
      ${boxes(
        partyBox(contact(invoice.ct), 'العميل', 'Customer') || pfBox(bl('العميل', 'Customer'), '', 'wide'),
        pfBox(bl('تاريخ الإصدار', 'Issue date'), pfDate(invoice.date)),
        invoice.kind === 'cn'
          ? pfBox(bl('الفاتورة الأصلية', 'Original invoice'), code(sale(invoice.orig)?.no))
          : pfBox(bl('تاريخ الاستحقاق', 'Due date'), pfDate(invoice.due)),
        invoice.proj && pfBox(bl('المشروع', 'Project'), nm(project(invoice.proj))),
        invoice.ref && invoice.ref !== invoice.no && pfBox(bl('مرجع العميل', 'Customer ref'), code(invoice.ref)),
      )}
      ${pricedLines(
        invoice.lines,
        (line) => html`
          ${typed((P.lang === 'en' && line.descEn) || line.desc)}
          ${screen && line.item && html`<small>${latin(item(line.item)?.code)}</small>`}
        `,
      )}
      <div class="pf-tot">
        ${ctyP().qr && !invoice.opening && html`<div class="pf-qr">${issued ? qrImage(zatcaTLV(invoice)) : L('مسودة', 'Draft')}</div>`}
        ${ctyP().qr && invoice.uuid && !invoice.opening && html`<p class="pf-id">${latin(`UUID: ${invoice.uuid}`)}${latin(`ICV: ${invoice.icv}`)}</p>`}
        <dl class="pf-sum">
          ${totalRows(total)}
          ${balance}
        </dl>
      </div>
      ${wordsBox(total.total)}
      ${invoice.notes && note(asTyped(invoice.notes))}
    `,
    sig: [
      ['أعدّه', 'Prepared by', prepared],
      ['اعتمده', 'Approved by', approved],
      ['ختم الشركة', 'Company stamp'],
      ['استلمه العميل', 'Received by customer'],
    ],
  };
}
