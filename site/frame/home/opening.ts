/*
 * Draws the top of the home page: the headline, the buttons passed in by the caller, and a sample
 * closing entry for one month. The sample is calculated from the sales and the costs on import,
 * with the profit as what remains, so its two columns agree by construction. Only the buttons vary
 * between calls; the card is a constant.
 */
import { type Html, html } from '../../../src/kernel/html.ts';
import { seal } from '../../../src/kernel/seal.ts';
import { money } from '../figures.ts';
import { ico } from '../icons.ts';
import { words } from './ledger.ts';

/** What visitors see first: what the system is, beside a month that has been closed. */

const SALES = 631_300;
/**
 * These amounts come to 505,052. They are also the credit lines of the table, in this order.
 */
const COSTS: readonly [ar: string, en: string, amount: number][] = [
  ['تكلفة البضاعة المباعة', 'Cost of goods sold', 281_540],
  ['الرواتب', 'Salaries', 89_600],
  ['تكاليف المشاريع', 'Project costs', 73_400],
  ['الإيجار والإهلاك وغيرها', 'Rent, depreciation, other', 60_512],
];
/**
 * Starts from the sales and takes off one cost after another: 631,300 − 505,052 = 126,248. A
 * changed cost moves the profit and leaves the totals equal.
 */
const PROFIT = COSTS.reduce((rest, [, , amount]) => rest - amount, SALES);

const figure = (amount: number): Html => html`<span class="num">${money(amount, 2)}</span>`;

/**
 * A side that is passed as false keeps its cell but has no figure in it, so the columns stay
 * aligned.
 */
const row = (ar: string, en: string, debit: Html | false, credit: Html | false, name = ''): Html => html`
  <tr class="${name}">
    <td>${words(ar, en)}</td>
    <td class="n">${debit}</td>
    <td class="n">${credit}</td>
  </tr>
`;

/**
 * One cell serves both columns, because costs plus profit equal the sales: 505,052 + 126,248 =
 * 631,300. data-count carries the bare number beside the formatted one.
 */
const total = html`<td class="n"><span class="num sum" data-count="${SALES}">${money(SALES, 2)}</span></td>`;

/**
 * Closing reverses the balances of the month: sales are debited, costs are credited, and the
 * profit fills up the credit side.
 */
const closedMonth = html`
  <figure class="close-card sheet" aria-label="مثال لقفل شهر في ترقل">
    <header>
      <h2>${words('قفل شهر سبتمبر 2026', 'September 2026, closed')}</h2>
      <p>${words('شركة رواق الخليج لتجهيز المطابخ', 'Riwaq Gulf Kitchens Co.')}</p>
    </header>
    <table class="led" id="ledger">
      <thead>
        <tr>
          <th scope="col">${words('الحساب', 'Account')}</th>
          <th scope="col" class="n">${words('مدين', 'Debit')}</th>
          <th scope="col" class="n">${words('دائن', 'Credit')}</th>
        </tr>
      </thead>
      <tbody>
        ${row('إيرادات المبيعات', 'Sales', figure(SALES), false)}
        ${COSTS.map(([ar, en, amount]) => row(ar, en, false, figure(amount)))}
        ${row('صافي ربح الشهر', 'Net profit of the month', false, figure(PROFIT), 'tot')}
      </tbody>
      <tfoot>
        <tr>
          <td>${words('الإجمالي', 'Total')}</td>
          ${total}
          ${total}
        </tr>
      </tfoot>
    </table>
    <p class="state">${ico('lock', 17)}${words('لا يُقبل قيد بتاريخ قبل 1 أكتوبر', 'No entry can be dated before 1 October')}</p>
    ${seal(html`class="seal" role="img" aria-label="ترقل"`)}
  </figure>
`;

export const opening = (actions: Html): Html => html`
  <section class="front">
    <div class="in-w">
      <div>
        <h1>
          ${words(
            'محاسبة شركتك، من أول فاتورة إلى إقفال السنة',
            'Your company’s accounts, from the first invoice to the year-end close',
          )}
        </h1>
        <p class="lead">
          ${words(
            'الفواتير والمشتريات والمخزون والرواتب في دفتر واحد. كل حركة قيد متوازن، وكل رقم في القوائم المالية يفتح على مستنده.',
            'Invoices, purchases, stock and payroll in one set of books. Every movement is a balanced entry, and every figure in the statements opens onto its document.',
          )}
        </p>
        <div class="acts">${actions}</div>
      </div>
      ${closedMonth}
    </div>
  </section>
`;
