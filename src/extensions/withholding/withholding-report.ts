/*
 * Lists the tax withheld from supplier bills in a period, on screen and as CSV. withheldTaxes
 * turns the stored bills into rows, and withholdingReport hands the same rows to the table, its
 * total and the export, so the three agree. The closing note shows the ledger balance of the
 * payable account at period end, which is not the sum of the rows: other periods and payments move
 * it too. The report can be opened once install has put it into REP.
 */
import { html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { periodCount } from '../../ledger/balances/period-count.ts';
import { contact, entry, openBooks } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { type DatedOptions, dateBar, periodText, REP, type ReportResult, reportData } from '../../reports/catalogue.ts';
import type { Period } from '../../reports/periods.ts';
import { D, docNo, M } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { whtCat, whtCats } from './withholding.rules.ts';

/** The tax withheld from suppliers in a period. */

interface WithheldTax {
  /**
   * The bill's own date, or the date of the reversing entry when the count is negative. It stays
   * empty if that entry isn't found, and such a row sorts first.
   */
  date: string;
  no: string;
  supplier: string;
  /**
   * Falls back to the stored key when the country's categories don't have it, so the row still
   * says what was chosen.
   */
  type: string;
  /**
   * Before VAT and signed by the count, as is the amount. The rate keeps its plus sign.
   */
  net: number;
  rate: number;
  /**
   * A bill over 200 at 5% gives 10 in its own period and -10 in a later one that cancels it. A
   * period that covers both has a count of 0 and no row.
   */
  amount: number;
}

/**
 * The bills of the period that tax was withheld from, by date. One of an earlier period that was cancelled in this one
 * has negative amounts.
 */
export const withheldTaxes = (period: Period): WithheldTax[] =>
  S.bills
    .filter(({ wht = 0 }) => wht > 0)
    .map((bill) => ({ bill, count: periodCount(bill, period) }))
    .filter(({ count }) => count)
    .map(({ bill, count }) => ({
      date: count > 0 ? bill.date : (entry(entry(bill.je)?.reversedBy)?.date ?? ''),
      no: bill.no,
      supplier: nm(contact(bill.ct)),
      type: nm(whtCat(bill.whtCat)) || (bill.whtCat ?? ''),
      net: count * docTotals(bill).net,
      rate: bill.whtRate ?? 0,
      amount: count * (bill.wht ?? 0),
    }))
    .sort((a, b) => a.date.localeCompare(b.date));

function withholdingReport(options: DatedOptions): ReportResult {
  const taxes = withheldTaxes(options);
  // Only looks the account up and doesn't open it. Before the first bill that withholds there is
  // none, and the note shows 0.
  const account = openBooks.role('wht_pay');
  // Six cells for the columns before the last one, so that the sum stands under the withheld
  // amounts. A new column needs another blank here.
  const total: Piece[] = [L('إجمالي المستقطع في الفترة', 'Total withheld in the period'), '', '', '', '', ''];
  return {
    title: L('ضريبة الاستقطاع', 'Withholding tax'),
    period: periodText(options),
    bar: dateBar(options),
    body: html`
      ${
        !whtCats().length &&
        html`
          <div class="note">
            ${L('لا تُطبق ضريبة استقطاع على المدفوعات في دولة الشركة.', 'Withholding tax does not apply in the company country.')}
          </div>
        `
      }
      ${tbl(
        [
          { h: L('التاريخ', 'Date'), f: (tax) => D(tax.date) },
          { h: L('الفاتورة', 'Bill'), f: (tax) => docNo(tax.no) },
          { h: L('المورد', 'Supplier'), f: (tax) => tax.supplier },
          { h: L('النوع', 'Type'), f: (tax) => tax.type },
          { h: L('المبلغ قبل الضريبة', 'Amount excl. VAT'), n: true, f: (tax) => M(tax.net) },
          { h: '%', n: true, f: (tax) => html`<span class="num">${tax.rate}</span>` },
          { h: L('المستقطع', 'Withheld'), n: true, f: (tax) => M(tax.amount) },
        ],
        taxes,
        { foot: [...total, M(sum(taxes, (tax) => tax.amount))] },
      )}
      <div class="note">
        ${L('رصيد حساب ضريبة الاستقطاع المستحقة في نهاية الفترة: ', 'Withholding tax payable at period end: ')}
        <b>${M(account ? bal(account, { to: options.to }) : 0)}</b>. ${L(
          'سدّده بسند صرف على هذا الحساب بعد تقديم النموذج للجهة الضريبية.',
          'Pay it with a payment voucher on this account after filing the return.',
        )}
      </div>
    `,
    csv: reportData('withholding-tax.csv', taxes, {
      // The export takes the bare values, without the cell formatting of the table.
      date: (tax) => tax.date,
      bill: (tax) => tax.no,
      supplier: (tax) => tax.supplier,
      type: (tax) => tax.type,
      net: (tax) => tax.net,
      rate: (tax) => tax.rate,
      withheld: (tax) => tax.amount,
    }),
  };
}

/**
 * The key has to equal the id under which the report is listed in REPORTS.
 */
export const install = (): void => void Object.assign(REP, { wht: withholdingReport });
