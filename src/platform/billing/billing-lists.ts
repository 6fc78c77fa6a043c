/*
 * Draws the invoice list, the receipt list and the billing block of a subscriber's card from the
 * records in `BIL()`. Both lists go through `searched`, and invoices also through `inFilter`,
 * before `tbl` lays them out in reverse of their stored order. Amounts paid are gathered into one
 * map per drawing, which `amountColumns` and the filter share. Nothing here changes the billing:
 * the buttons and rows only name actions that are registered elsewhere.
 */
import { type Html, html } from '../../kernel/html.ts';
import { PLAT, type TenantRecord } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { D, M, pill } from '../../shell/cells.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { bTotals, HALF_CENT, paidAmounts, type SubscriptionInvoice } from './billing.rules.ts';
import { BIL, BKIND, bBal, bState, PAYM, tenantBal } from './billing.ts';
import { bPill, firstBill, labelOf, period, subscriberColumn } from './billing-parts.ts';

/** The lists of subscription invoices and receipts. */

type Column = TableColumn<SubscriptionInvoice>;

/** The columns that all lists of invoices have, each with the amounts paid now. */
const amountColumns = (paid: Map<string, number>): Column[] => [
  { h: L('الإجمالي', 'Total'), n: true, f: (invoice) => M(bTotals(invoice).total) },
  { h: L('المتبقي', 'Balance'), n: true, f: (invoice) => M(bBal(invoice, paid)) },
  { h: L('الحالة', 'Status'), f: (invoice) => bPill(invoice, paid) },
];

/** The records that the search finds, by their own fields or by the subscriber. */
function searched<T extends { tid: string }>(key: string, records: readonly T[], own: (record: T) => string[]): T[] {
  // Without a platform store there are no tenants to match, and only the records' own fields
  // count.
  const tenants = (PLAT?.tenants ?? []).filter(({ ar, en, code }) => match(key, ar, en, code));
  // Collected in a set, so that each record takes one lookup instead of a pass through the
  // tenants.
  const named = new Set(tenants.map(({ id }) => id));
  // `filter` gives a new array even when it keeps everything. The lists rely on that, since they
  // reverse the result in place; handing back `records` itself would turn the stored order around
  // on each drawing.
  return records.filter((record) => named.has(record.tid) || match(key, ...own(record)));
}

/** The invoices in the chosen state. */
function inFilter(invoices: SubscriptionInvoice[], paid: Map<string, number>): SubscriptionInvoice[] {
  const chosen = fv('pinv');
  // Hands back the same array, which is already a copy made by `searched`.
  if (!chosen) return invoices;
  // "Unpaid" stands for three states. Any other choice is compared directly with the result of
  // `bState`, so the values offered in the toolbar must be spelled like the states.
  const states = chosen === 'unpaid' ? ['open', 'partial', 'overdue'] : [chosen];
  // Read once, so that all invoices are judged by the same day.
  const today = todayISO();
  return invoices.filter((invoice) => states.includes(bState(invoice, today, paid)));
}

export function platInvoices(): Html {
  // Gathered once for the whole list. The filter and the columns use the same map, so a row's
  // state and its balance rest on the same payments, and these need not be gone through again for
  // each invoice.
  const paid = paidAmounts(BIL().payments);
  // The search and the state filter both apply: an invoice must pass the one and the other to be
  // listed.
  const found = inFilter(
    searched('pinv', BIL().invoices, ({ no }) => [no]),
    paid,
  );
  return html`
    <div class="toolbar">
      ${searchBox('pinv', L('ابحث برقم الفاتورة أو المشترك', 'Search invoice no. or subscriber'))}
      ${segF('pinv', [
        ['', L('الكل', 'All')],
        ['unpaid', L('غير مسددة', 'Unpaid')],
        ['overdue', L('متأخرة', 'Overdue')],
        ['paid', L('مدفوعة', 'Paid')],
        ['void', L('ملغاة', 'Void')],
      ])}
    </div>
    ${tbl(
      [
        {
          h: L('رقم الفاتورة', 'Invoice'),
          f: ({ no, kind }) => html`
            <span class="num code">${no}</span>
            <span class="s">${labelOf(BKIND, kind)}</span>
          `,
        },
        subscriberColumn(),
        { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
        { h: L('فترة الاشتراك', 'Period'), f: period, minor: 2 },
        { h: L('قبل الضريبة', 'Excl. VAT'), n: true, f: (invoice) => M(bTotals(invoice).sub), minor: 1 },
        { h: L('الضريبة', 'VAT'), n: true, f: (invoice) => M(bTotals(invoice).vat), minor: 1 },
        ...amountColumns(paid),
        { h: L('الدفاتر', 'Books'), f: ({ bk }) => (bk ? pill('posted', L('مُرحّلة', 'Posted')) : '—') },
      ],
      found.reverse(),
      {
        click: 'pinvview',
        emptyT: L('لا توجد فواتير', 'No invoices'),
        empty: html`
          <p>${L('تُصدر الفواتير من بطاقة المشترك (تجديد / فوترة)', 'Invoices are issued from the subscriber card (renew / bill)')}</p>
          ${firstBill()}
        `,
      },
    )}
  `;
}

/**
 * Voided receipts stay listed with their own badge, but lose the button that voids.
 */
export function platPayments(): Html {
  const { invoices, payments } = BIL();
  // Allocations hold invoice ids, while the table shows invoice numbers. The map spares a search
  // through the invoices for each allocation.
  const numbers = new Map(invoices.map(({ id, no }) => [id, no]));
  // Finds receipts by number, reference or subscriber; the numbers of the invoices they were
  // allocated to are not searched.
  const found = searched('ppay', payments, ({ no, ref }) => [no, ref]);
  return html`
    <div class="toolbar">
      ${searchBox('ppay', L('ابحث برقم السند أو المرجع أو المشترك', 'Search receipt no., reference or subscriber'))}
    </div>
    ${tbl(
      [
        { h: L('رقم السند', 'Receipt'), f: ({ no }) => html`<span class="num code">${no}</span>` },
        subscriberColumn(),
        { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
        { h: L('الطريقة', 'Method'), f: ({ method }) => labelOf(PAYM, method) },
        { h: L('المرجع', 'Reference'), f: ({ ref }) => ref && html`<span class="num">${ref}</span>` },
        {
          h: L('الفواتير', 'Invoices'),
          f: ({ alloc }) =>
            html.join(
              alloc.map(({ inv }) => html`<span class="tag num">${numbers.get(inv)}</span>`),
              ' ',
            ),
        },
        { h: L('المبلغ', 'Amount'), n: true, f: ({ amount }) => M(amount) },
        {
          h: L('الحالة', 'Status'),
          f: (payment) => (payment.void ? pill('void', L('ملغى', 'Void')) : pill('posted', L('مرحّل', 'Posted'))),
        },
        {
          h: '',
          f: (payment) =>
            !payment.void &&
            html`<button class="btn sm" data-a="ppayvoid" data-id="${payment.id}">${L('إلغاء', 'Void')}</button>`,
        },
      ],
      found.reverse(),
      {
        emptyT: L('لا توجد تحصيلات', 'No receipts'),
        empty: html`
          <p>${L('سجّل التحصيل من بطاقة المشترك أو من الفاتورة', 'Record payments from the subscriber card or the invoice')}</p>
          ${firstBill()}
        `,
      },
    )}
  `;
}

/** The billing block on a subscriber's card. */
export function billingBlock({ id }: TenantRecord): Html {
  // Built from the payments of all subscribers, although only this one's invoices are looked up in
  // it.
  const paid = paidAmounts(BIL().payments);
  // The badge turns gold only above `HALF_CENT`, so that a tiny remainder of rounding does not
  // look like a debt.
  const balance = tenantBal(id);
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('الفوترة والتحصيل', 'Billing & collections')}</h2>
        <span class="tag${balance > HALF_CENT && ' gold'}">${L('الرصيد المستحق ', 'Balance due ')}${M(balance)}</span>
        <span class="sp"></span>
        <button class="btn sm" data-a="ptrenew" data-id="${id}">${L('فوترة / تجديد', 'Bill / renew')}</button>
        <button class="btn sm" data-a="ppaynew" data-id="${id}">${L('تسجيل تحصيل', 'Record payment')}</button>
      </header>
      ${tbl(
        [
          { h: L('الفاتورة', 'Invoice'), f: ({ no }) => html`<span class="num code">${no}</span>` },
          { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
          { h: L('الفترة', 'Period'), f: period },
          ...amountColumns(paid),
        ],
        BIL()
          .invoices.filter(({ tid }) => tid === id)
          .reverse(),
        {
          click: 'pinvview',
          emptyT: L('لا توجد فواتير', 'No invoices yet'),
          empty: L('أصدر أول فاتورة من زر "فوترة / تجديد"', 'Issue the first invoice with "Bill / renew"'),
        },
      )}
    </section>
  `;
}
