/*
 * Builds the revenue tab as HTML: cards, charts, a monthly table and the invoices still to be
 * collected. platDash is the way in. It works out the paid amounts, the billed invoices and the
 * monthly figures once and passes them to the functions that draw the sections, so these agree
 * with each other. Nothing is stored or changed here; buttons and rows only name the actions that
 * they start.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { D, kpis, M } from '../../shell/cells.ts';
import { type ChartSeries, chCard, comboChart, hbars, lg, lineChart } from '../../shell/charts.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { subscribers } from '../subscribers.ts';
import { bTotals, HALF_CENT, paidAmounts } from './billing.rules.ts';
import { BIL, bBal } from './billing.ts';
import { bPill, firstBill, subscriberName } from './billing-parts.ts';
import { booksLink } from './own-books.ts';
import {
  type BilledInvoice,
  billedInvoices,
  bMonths,
  type MonthFigures,
  platMetrics,
  topSubscribers,
} from './revenue-figures.ts';

/** The revenue tab of the operator's console. */

function figures(billed: readonly BilledInvoice[]): Html {
  // No date is passed, so the figures run up to the current day.
  const { soldYtd, soldAll, collYtd, collAll, ar, overdue, earnedYtd, deferred, vatAll } = platMetrics(billed);
  // The receivable card has a second line that depends on the amount: the overdue sum in the class
  // neg when it is above zero, otherwise the text that nothing is overdue.
  return html`
    ${kpis([
      [
        L('المبيعات منذ بداية السنة', 'Sales year to date'),
        M(soldYtd, 0),
        html`${L('الإجمالي منذ الإطلاق ', 'All time ')}${M(soldAll, 0)}`,
      ],
      [
        L('المحصّل منذ بداية السنة', 'Collected year to date'),
        M(collYtd, 0),
        html`${L('شامل الضريبة · الإجمالي ', 'Incl. VAT · all time ')}${M(collAll, 0)}`,
      ],
      [
        L('مستحق على المشتركين', 'Receivable from subscribers'),
        M(ar, 0),
        overdue > 0
          ? html`<span class="neg">${L('متأخر ', 'Overdue ')}${M(overdue, 0)}</span>`
          : L('لا توجد متأخرات', 'Nothing overdue'),
      ],
    ])}
    ${kpis([
      [L('إيراد مكتسب منذ بداية السنة', 'Revenue earned YTD'), M(earnedYtd, 0)],
      [L('إيراد مؤجل (لم يُكتسب بعد)', 'Deferred revenue'), M(deferred, 0)],
      [L('ضريبة القيمة المضافة المحصلة', 'Output VAT invoiced'), M(vatAll, 0)],
    ])}
  `;
}

/**
 * Asks the operator to link books for the platform. platDash shows it only while booksLink() gives
 * nothing.
 */
const linkNote = (): Html => html`
  <div class="warn row">
    <span>
      ${L(
        'لم تُربط دفاتر المنصة بعد. اربطها لتُسجَّل كل فاتورة وتحصيل تلقائياً كقيود محاسبية في شركة تخصك على ترقل نفسه (عملاء، إيراد مؤجل، إيراد اشتراكات، ضريبة، بنك).',
        'Platform books are not linked yet. Link them so every invoice and receipt is posted automatically into your own Tarqel company (receivables, deferred revenue, subscription revenue, VAT, bank).',
      )}
    </span>
    <button class="btn sm" data-a="pbooksnew">${L('إنشاء حسابات شركتي', 'Create my company books')}</button>
  </div>
`;

function charts(billed: readonly BilledInvoice[], months: readonly MonthFigures[]): Html {
  // Labels and data are matched by position, and both come from months in the same order.
  // Filtering or sorting just one of them would put amounts under the wrong month.
  const labels = months.map(({ month }) => monLabel(month));
  // Takes one figure out of each month. Name and colour stay with the data, so that the legend and
  // the chart read them from the same object and cannot drift apart.
  const series = (name: string, color: string, of: (month: MonthFigures) => number): ChartSeries => ({
    name,
    color,
    data: months.map(of),
  });
  const invoiced = series(L('المبيعات', 'Invoiced'), 'var(--c3)', (month) => month.invoiced);
  const collected = series(L('التحصيل', 'Collected'), 'var(--c4)', (month) => month.collected);
  const earned = series(L('الإيراد المكتسب', 'Earned'), 'var(--rev)', (month) => month.earned);
  const deferred = L('الإيراد المؤجل', 'Deferred revenue');
  // The earned series goes to comboChart apart from the other two, and its legend entry has an
  // extra flag, as has the entry of the line chart. The list of subscribers is ranked over all
  // billed invoices, not just over the twelve months beside it.
  return html`
    <div class="charts g3">
      ${chCard(
        L('المبيعات والتحصيل والإيراد المكتسب شهرياً', 'Monthly sales, collections and earned revenue'),
        [lg(invoiced.name, invoiced.color), lg(collected.name, collected.color), lg(earned.name, earned.color, true)],
        comboChart(labels, [invoiced, collected], earned, { w: 900, h: 260 }),
        'span2',
      )}
      ${chCard(
        L('أعلى المشتركين إيراداً', 'Top subscribers by revenue'),
        '',
        hbars(topSubscribers(billed).map(({ tenant, sales }) => ({ k: nm(tenant), v: sales }))),
      )}
      ${chCard(
        L('الإيراد المؤجل نهاية كل شهر', 'Deferred revenue at month end'),
        lg(deferred, 'var(--k-lia)', true),
        lineChart(
          labels,
          months.map((month) => month.deferred),
          { w: 1100, h: 220, color: 'var(--k-lia)', label: deferred },
        ),
        'span3',
      )}
    </div>
  `;
}

/**
 * Shows the newest month first. reverse() works in place, so it is applied to a copy: months has
 * to stay oldest first for the charts.
 */
const monthTable = (months: readonly MonthFigures[]): Html => html`
  <section class="panel">
    <header class="ph"><h2>${L('الملخص الشهري للإيرادات', 'Monthly revenue summary')}</h2></header>
    ${tbl(
      [
        { h: L('الشهر', 'Month'), f: ({ month }) => monLabel(month, true) },
        { h: L('جديد', 'New'), n: true, f: ({ fresh }) => html`<span class="num">${fresh}</span>` },
        { h: L('تجديد', 'Renewals'), n: true, f: ({ renewals }) => html`<span class="num">${renewals}</span>` },
        { h: L('المبيعات قبل الضريبة', 'Invoiced excl. VAT'), n: true, f: ({ invoiced }) => M(invoiced) },
        { h: L('الضريبة', 'VAT'), n: true, f: ({ vat }) => M(vat) },
        { h: L('المحصّل', 'Collected'), n: true, f: ({ collected }) => M(collected) },
        { h: L('الإيراد المكتسب', 'Earned revenue'), n: true, f: ({ earned }) => M(earned) },
        { h: L('الإيراد المؤجل آخر الشهر', 'Deferred at month end'), n: true, f: ({ deferred }) => M(deferred) },
      ],
      [...months].reverse(),
    )}
  </section>
`;

/**
 * The map of paid amounts has to be the one that the balances in billed were made with. The filter
 * uses the stored balance, while the balance and status columns work theirs out again from the
 * map; with another map an invoice could be listed as open and show nothing left to pay.
 */
function openInvoices(billed: readonly BilledInvoice[], paid: Map<string, number>): Html {
  // An invoice of 115 with 100 paid leaves 15 and is listed; one that is fully paid, overpaid or
  // short by no more than HALF_CENT is not. Void invoices are already gone from billed. Due dates
  // are ISO text, so localeCompare puts the one due longest first.
  const open = billed
    .filter(({ balance }) => balance > HALF_CENT)
    .map(({ invoice }) => invoice)
    .sort((a, b) => a.due.localeCompare(b.due));
  // The number in the heading is the length of the same list that fills the table, so the two
  // match.
  return html`
    <section class="panel">
      <header class="ph"><h2>${L('فواتير مستحقة التحصيل', 'Invoices awaiting collection')} (${open.length})</h2></header>
      ${tbl(
        [
          {
            h: L('الفاتورة', 'Invoice'),
            f: (invoice) => html`
              <span class="num code">${invoice.no}</span>
              <span class="s">${subscriberName(invoice)}</span>
            `,
          },
          { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
          { h: L('الاستحقاق', 'Due'), f: ({ due }) => D(due) },
          { h: L('الإجمالي', 'Total'), n: true, f: (invoice) => M(bTotals(invoice).total) },
          { h: L('المتبقي', 'Balance'), n: true, f: (invoice) => M(bBal(invoice, paid)) },
          { h: L('الحالة', 'Status'), f: (invoice) => bPill(invoice, paid) },
        ],
        open,
        {
          click: 'pinvview',
          emptyT: L('لا توجد مستحقات', 'Nothing to collect'),
          empty: L('كل الفواتير محصلة', 'All invoices are collected'),
        },
      )}
    </section>
  `;
}

export function platDash(): Html {
  // The empty screen needs both lists to be empty. A subscriber without invoices, or invoices
  // without a subscriber, lead to the full tab, possibly with zeros. Void invoices count here too,
  // as the list is not filtered yet.
  if (!subscribers().length && !BIL().invoices.length)
    return emptyList(
      L('لا توجد إيرادات بعد', 'No revenue yet'),
      html`
        <p>${L('تظهر هنا المبيعات والتحصيل بعد إضافة أول شركة مشتركة.', 'Sales and collections appear here once the first company has subscribed.')}</p>
        ${firstBill()}
      `,
    );
  // The order matters: the balances in billed need the paid amounts, and the months need billed.
  // The map is kept because openInvoices needs it as well.
  const paid = paidAmounts(BIL().payments);
  const billed = billedInvoices(paid);
  const months = bMonths(billed);
  // When the books are linked, the condition gives false, which the template has to leave out; the
  // other sections are shown in either case.
  return html`
    ${figures(billed)}
    ${!booksLink() && linkNote()}
    ${charts(billed, months)}
    ${monthTable(months)}
    ${openInvoices(billed, paid)}
    <p class="hint">
      ${L(
        'المبيعات = قيمة الفواتير قبل الضريبة. الإيراد المكتسب = الجزء الذي مضت مدته من كل اشتراك (يوزع يومياً على فترة الاشتراك) وهو ما يظهر في قائمة الدخل. الإيراد المؤجل = ما دُفع أو فُوتر عن فترات لم تأتِ بعد، ويظهر كالتزام.',
        'Sales = invoice value before VAT. Earned revenue = the elapsed part of each subscription (spread daily over its term), which is what the income statement shows. Deferred revenue = invoiced for future periods, shown as a liability.',
      )}
    </p>
  `;
}
