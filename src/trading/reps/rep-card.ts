/*
 * Opens a dialog with one representative's results for the current calendar year. The key figures
 * run from 1 January through today, the chart shows the months of the year one by one, and two
 * tables list the assigned customers and the latest invoices. Achievement and commission follow
 * the basis chosen in the performance report, since the basis is not passed here.
 */
import { newestFirst } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { contactBals } from '../../ledger/balances/balances.ts';
import { monLabel, todayISO } from '../../ledger/dates.ts';
import { contact, employee } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { monthPeriod } from '../../reports/periods.ts';
import { D, docNo, fact, kpis, M } from '../../shell/cells.ts';
import { chCard, comboChart, lg } from '../../shell/charts.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { tabHeading } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { performanceIn, type RepPerformance, repPerf } from './rep-performance.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import { rep, saleRep } from './sales-reps.ts';
import { monthsOfYear, repTarget, yearTarget } from './sales-targets.ts';

/** The card of a sales representative: the current calendar year. */

const LATEST = 8;

/**
 * Two values are called comm: the rate in percent from the record, and the amount earned from the
 * performance. The target in the first figure covers the days so far, while annual covers the
 * whole year. With 120,000 for the year and 50,000 achieved, 70,000 remains; an achievement above
 * the annual target shows 0 instead of a negative amount.
 */
function figures({ comm: rate }: SalesRep, { ach, target, pct, collGross, ar, comm }: RepPerformance, annual: number): Html {
  // The share is undefined when the period has no target, and then a dash takes its place.
  const percentage = pct === undefined ? '—' : html`<span class="num">${Math.round(pct * 100)}%</span>`;
  return kpis([
    [
      L('المحقق منذ بداية السنة', 'Achieved YTD'),
      M(ach, 0),
      html`${L('من تارجت الفترة ', 'Of YTD target ')}${M(target, 0)} · ${percentage}`,
    ],
    [
      L('المتبقي من تارجت السنة', 'Remaining of annual target'),
      M(Math.max(0, r2(annual - ach)), 0),
      html`${L('تارجت السنة ', 'Annual target ')}${M(annual, 0)}`,
    ],
    [L('التحصيل منذ بداية السنة', 'Collected YTD'), M(collGross, 0), html`${L('رصيد العملاء ', 'Customer balance ')}${M(ar, 0)}`],
    [
      L('العمولة المستحقة', 'Commission earned'),
      M(comm),
      rate
        ? html`<span class="num">${rate}%</span> ${L('من المحقق', 'of achieved')}`
        : L('بدون نسبة عمولة', 'No commission rate'),
    ],
  ]);
}

function monthlyChart(id: string, year: string, today: string): Html {
  const months = monthsOfYear(year);
  // Each month that has begun is measured separately, with its own pass over the sales and
  // receipts. Later months are 0 without measuring, so in March the bars from April on show a
  // target but no achievement.
  const achieved = (ym: string): number => {
    const { from, to } = monthPeriod(ym, today);
    return from <= today ? performanceIn(from, to)(id).ach : 0;
  };
  const series = [
    { name: L('التارجت', 'Target'), color: 'var(--c4)', data: months.map((ym) => repTarget(id, ym)) },
    { name: L('المحقق', 'Achieved'), color: 'var(--c3)', data: months.map(achieved) },
  ];
  return chCard(
    `${L('التارجت مقابل المحقق شهرياً · ', 'Monthly target vs achieved · ')}${year}`,
    series.map(({ name, color }) => lg(name, color)),
    comboChart(
      months.map((ym) => monLabel(ym)),
      series,
      null,
      { w: 1030, h: 230 },
    ),
  );
}

/**
 * The assignment on the customer decides here, not the representative on an invoice. The balances
 * are therefore those of the whole customer and need not add up to the customer balance in the key
 * figures, which goes by invoice.
 */
function assignedCustomers(id: string): Html {
  const customers = S.contacts.filter((customer) => customer.rep === id);
  const balances = contactBals();
  return html`
    ${tabHeading(`${L('العملاء المسندون', 'Assigned customers')} (${customers.length})`)}
    ${tbl(
      [
        { h: L('العميل', 'Customer'), f: nm },
        { h: L('الرصيد', 'Balance'), n: true, f: (customer) => M(balances.get(customer.id) ?? 0) },
      ],
      customers,
      {
        emptyT: L('لا يوجد عملاء مسندون', 'No customers assigned'),
        empty: L('حدد المندوب المسؤول من بطاقة العميل', 'Set the account rep on the customer card'),
      },
    )}
  `;
}

function latestInvoices(id: string): Html {
  // An invoice belongs to the representative that saleRep finds, so one sold to somebody else's
  // customer can appear here. Drafts and credit notes are left out.
  const invoices = S.sales.filter((sale) => sale.kind === 'inv' && sale.status === 'issued' && saleRep(sale) === id);
  return html`
    ${tabHeading(L('آخر الفواتير', 'Latest invoices'))}
    ${tbl(
      [
        { h: L('الرقم', 'No.'), f: ({ no }) => docNo(no) },
        { h: L('العميل', 'Customer'), f: ({ ct }) => nm(contact(ct)) },
        { h: L('التاريخ', 'Date'), minor: 1, f: ({ date }) => D(date) },
        { h: L('قبل الضريبة', 'Excl. VAT'), n: true, f: (invoice) => M(docTotals(invoice).net) },
      ],
      newestFirst(invoices).slice(0, LATEST),
      { click: 'saleview', emptyT: L('لا توجد فواتير', 'No invoices') },
    )}
  `;
}

/**
 * Does nothing for an unknown id, so a stale link opens no dialog.
 */
export function repCard(id: string): void {
  const record = rep(id);
  if (!record) return;
  const today = todayISO();
  // The year comes from the ISO date of today and sets the start of the figures, the annual target
  // and the months of the chart.
  const year = today.slice(0, 4);
  const number = (text: string): Html | string => (text ? html`<span class="num">${text}</span>` : '—');
  openModal({
    cls: 'wide',
    title: html`${nm(record)} <span class="num">${record.code}</span>`,
    body: html`
      ${figures(record, repPerf(id, `${year}-01-01`, today), yearTarget(id, year))}
      ${monthlyChart(id, year, today)}
      <div class="charts">
        <div>${assignedCustomers(id)}</div>
        <div>${latestInvoices(id)}</div>
      </div>
      <dl class="facts">
        ${fact(L('الجوال', 'Mobile'), number(record.phone))}
        ${fact(L('البريد الإلكتروني', 'Email'), number(record.email))}
        ${fact(L('المنطقة / القطاع', 'Region / segment'), record.region || '—')}
        ${fact(L('الموظف المرتبط', 'Linked employee'), nm(employee(record.emp)) || '—')}
      </dl>
    `,
    foot: html`
      <button class="btn" data-a="medit" data-k="rep" data-id="${id}">${L('تعديل', 'Edit')}</button>
      <button class="btn" data-a="go" data-r="targets">${L('تعديل التارجت', 'Edit targets')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}
