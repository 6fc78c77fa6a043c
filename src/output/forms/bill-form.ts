/*
 * Builds the printed form of one supplier bill from the stored record. Document totals and
 * withheld tax are worked out first, then the amounts of the separate lines, and the result goes
 * back as a `Form` whose body combines header boxes, the line table, the totals and the amount in
 * words. Nothing is stored or changed here.
 */
import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { withheldTax } from '../../ledger/documents/bills.ts';
import { bill, contact, stockDoc } from '../../ledger/lookups.ts';
import { docTotals, lineCalc } from '../../ledger/posting/lines.ts';
import { M, Q, unitPrices } from '../../shell/cells.ts';
import { bl, boxes, docPeople, type Form, latin, linesTable, partyBox, pfBox, pfDate, typed, wordsBox } from './form.ts';
import { account, code, DRAFT, found, grandRow, numbered, sumRow } from './form-parts.ts';

/**
 * Throws through `found` when the id has no bill, so the code below can rely on a record. A draft
 * gets the draft stamp, a void bill the cancelled one, and other states none.
 */
export function billForm(id: string): Form {
  const doc = found(bill(id));
  const total = docTotals(doc);
  // The two withholding rows appear only above zero. With a total of 1,150 and 50 withheld they
  // read -50 and 1,100; the amount in words still spells out 1,150.
  const withheld = withheldTax(doc, total.net);
  // Takes the whole list of lines up front and gives back the function that fills the price cell
  // of a row.
  const priceCell = unitPrices(doc.lines, (line) => line.price);
  const { prepared, approved } = docPeople(doc);
  return {
    t: ['فاتورة مورد', 'Supplier Bill'],
    ...numbered(doc),
    stamp: doc.status === 'draft' ? DRAFT() : doc.status === 'void' && L('ملغاة', 'CANCELLED'),
    body: html`
      ${boxes(
        partyBox(contact(doc.ct), 'المورد', 'Supplier'),
        pfBox(bl('رقم فاتورة المورد', 'Supplier invoice no.'), code(doc.supRef)),
        pfBox(bl('التاريخ', 'Date'), pfDate(doc.date)),
        pfBox(bl('الاستحقاق', 'Due'), pfDate(doc.due)),
        doc.grn && pfBox(bl('سند الاستلام', 'Goods receipt'), code(stockDoc(doc.grn)?.no)),
      )}
      ${linesTable(
        [
          ['#', ''],
          ['الوصف', 'Description'],
          ['الحساب', 'Account'],
          ['الكمية', 'Qty', true],
          ['السعر', 'Price', true],
          ['الضريبة', 'VAT', true],
          ['الإجمالي', 'Total', true],
        ],
        doc.lines.map((line, i) => {
          const amounts = lineCalc(line);
          return [
            latin(i + 1),
            html`${typed(line.desc)}${line.asset && html` <b>(${L('أصل ثابت', 'Fixed asset')})</b>`}`,
            account(line.acc),
            Q(line.qty),
            priceCell(line),
            M(amounts.vat),
            M(amounts.total),
          ];
        }),
      )}
      <div class="pf-tot">
        <dl class="pf-sum">
          ${sumRow('قبل الضريبة', 'Net', total.net)}
          ${sumRow('الضريبة', 'VAT', total.vat)}
          ${grandRow(total.total)}
          ${withheld > 0 && sumRow('ضريبة الاستقطاع', 'Withholding tax', -withheld)}
          ${withheld > 0 && sumRow('المستحق للمورد', 'Due to the supplier', total.total - withheld)}
        </dl>
      </div>
      ${wordsBox(total.total)}
    `,
    sig: [
      ['أعدّه', 'Prepared by', prepared],
      ['راجعه', 'Reviewed by'],
      ['اعتمده', 'Approved by', approved],
      ['المدير المالي', 'Finance manager'],
    ],
  };
}
