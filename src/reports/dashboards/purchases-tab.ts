/*
 * Builds the purchases tab and registers it in the table of dashboard tabs. The bills of the
 * context are narrowed step by step: without opening bills for purchases, by period for counts and
 * suppliers, and by open balance for what is still to be paid. Purchases and payments each run
 * through overTime(), which supplies the current, prior and monthly figures. Period figures go by
 * from and to, while due dates are measured from context.asOf.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, daysText, L, nm } from '../../kernel/texts.ts';
import { dueOf, owedBills } from '../../ledger/balances/party-accounts.ts';
import { periodCount } from '../../ledger/balances/period-count.ts';
import { addDays, daysBetween } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { Bill } from '../../ledger/records.ts';
import { unbilledDocs } from '../../ledger/stock/stock.ts';
import { cur, D, M } from '../../shell/cells.ts';
import { hbars } from '../../shell/charts.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { aging, owing } from '../periods.ts';
import { dayFiguresOn } from '../snapshot.ts';
import { type Counted, dxDocs, overTime, totalsBy, vAmt } from './centre-documents.ts';
import type { DashContext } from './dashboard-context.ts';
import { type DashTabResult, DX } from './dashboard-tabs.ts';
import { agesBlock, asOf, dxNum, dxPanel, flowChart, flowLegend } from './stage.ts';

/** Purchases, payments and the bills that are due. */

export interface OpenBill {
  bill: Readonly<Bill>;
  due: string;
  /**
   * What remains to be paid according to owedBills(), not the full amount of the bill.
   */
  balance: number;
  /** Days until it is due; negative when it is late. */
  left: number;
}

/** The bills that are open at the end of a date, the soonest due first. */
function unpaidBills(bills: readonly Counted<Bill>[], asOf: string): OpenBill[] {
  // Matches by object identity, so whole must be the very record that owedBills() returns; a copy
  // with equal fields would drop out.
  const counted = new Set<Readonly<Bill>>(bills.map(({ whole }) => whole));
  return owedBills(asOf)
    .filter(([bill]) => counted.has(bill))
    .map(([bill, balance]) => {
      // Worked out once for each bill and kept, as the filter for the coming days and the table
      // both need it. Seen from 10 March, a bill due on 15 March has 5 days left and one due on 7
      // March has -3, so late bills sort to the top.
      const due = dueOf(bill);
      return { bill, due, balance, left: daysBetween(asOf, due) };
    })
    .sort((a, b) => a.left - b.left);
}

/**
 * A bill due today has 0 left and is not late. The sign is turned for late ones, so -3 is worded
 * as 3 days.
 */
const daysLeft = ({ left }: OpenBill): Html =>
  left < 0 ? html`<span class="worse">${L('متأخر', 'Late')} ${daysText(-left, true)}</span>` : html`${daysText(left)}`;

const billsTable = (rows: readonly OpenBill[]): Html =>
  tbl(
    [
      { h: L('المورد', 'Supplier'), f: ({ bill }) => nm(contact(bill.ct)) },
      { h: L('الاستحقاق', 'Due'), f: ({ due }) => D(due) },
      { h: L('الحالة', 'Status'), f: daysLeft },
      { h: L('المتبقي', 'Balance'), n: true, f: ({ balance }) => html`<b>${M(balance, 0)}</b>` },
    ],
    rows,
    { emptyT: L('لا توجد فواتير مستحقة', 'Nothing to pay') },
  );

function agingPanel({ to, link }: DashContext): Html {
  // Aged at the end of the period, so these rows can differ from the list of bills to pay, which
  // goes by context.asOf.
  const rows = owing(aging('ap', to));
  return dxPanel(
    L('أعمار ذمم الموردين', 'Payables aging'),
    asOf(to),
    link('aging', { kind: 'ap', to }),
    rows.length ? agesBlock(rows) : html`<div class="empty"><b>${L('لا توجد ذمم موردين مفتوحة', 'No open payables')}</b></div>`,
  );
}

function purchasesTab(context: DashContext): DashTabResult {
  const { from, to, labels, rp, rt, dl, link, list } = context;
  const documents = dxDocs(S.bills, context);
  // Opening bills carry balances of an earlier system.
  const bills = documents.filter(({ whole }) => !whole.opening);
  // Weights each bill by its count in the period and drops those with a count of 0. The new net
  // must follow the spread to replace the old one: a net of 300 with a count of -1 would become
  // -300.
  const here = bills.flatMap((bill) => {
    const count = periodCount(bill.whole, { from, to });
    return count ? [{ ...bill, net: count * bill.net }] : [];
  });
  // Gets all bills without the opening ones, not the weighted list above, because the prior period
  // and the months reach beyond from and to.
  const purchases = overTime(
    bills,
    ({ whole }) => whole,
    ({ net }) => net,
    context,
  );
  // Payment vouchers without a contact are left out, so they do not appear as paid to suppliers.
  const paid = S.vouchers.filter(({ kind, ct }) => kind === 'pay' && ct);
  const payments = overTime(paid, (payment) => payment, vAmt, context);
  // Takes documents and not bills: an opening bill is no purchase of the period but may still have
  // to be paid.
  const open = unpaidBills(documents, context.asOf);
  // The seventh day is included: from 1 March the horizon is 8 March. There is no lower limit, so
  // late bills are part of the sum as well.
  const horizon = addDays(context.asOf, 7);
  const soon = open.filter(({ due }) => due <= horizon);
  const receipts = unbilledDocs('grn');
  // Only bills with a positive net count. The number serves the chip and divides the purchases for
  // the average, which is 0 when there are none.
  const bought = here.filter(({ net }) => net > 0).length;
  // Adds up by contact first and filters afterwards, so a supplier whose amounts cancel out is not
  // counted. The bar chart takes the first six in the order totalsBy() gives.
  const suppliers = totalsBy(
    here,
    ({ whole }) => whole.ct,
    ({ net }) => net,
  ).filter(({ total }) => total > 0);
  // Names the hero as well as the bars, so one change of the text reaches the hero, the legend and
  // the chart.
  const bars = { name: L('المشتريات', 'Purchases'), color: 'var(--exp)', data: purchases.monthly };
  const line = { name: L('المدفوعات', 'Payments'), color: 'var(--c3)', data: payments.monthly };
  return {
    hero: {
      k: bars.name,
      v: M(purchases.now, 0),
      u: cur(),
      chips: [
        counted(
          bought,
          ['فاتورة مورد واحدة', 'فاتورتا مورد', '# فواتير موردين', '# فاتورة مورد'],
          ['1 supplier bill', '# supplier bills'],
        ),
        dl(purchases.now, purchases.prior, true),
      ],
      s: purchases.monthly,
      attr: rt('bills'),
      why: 'purch',
    },
    cells: [
      {
        ic: 'out',
        k: L('المدفوع للموردين', 'Paid to suppliers'),
        v: M(payments.now, 0),
        d: dl(payments.now, payments.prior, true),
        s: payments.monthly,
        attr: rt('payments'),
      },
      {
        ic: 'truck',
        k: L('ذمم الموردين', 'Payables'),
        v: M(dayFiguresOn([to])[0].ap, 0),
        d: asOf(to),
        attr: rp('aging', { kind: 'ap', to }),
      },
      {
        ic: 'clock',
        k: L('مستحق خلال 7 أيام', 'Due within 7 days'),
        v: M(
          sum(soon, ({ balance }) => balance),
          0,
        ),
        d: counted(soon.length, ['فاتورة واحدة', 'فاتورتان', '# فواتير', '# فاتورة'], ['1 bill', '# bills']),
        attr: rt('bills'),
      },
      {
        ic: 'down',
        k: L('استلامات لم تُفوتر', 'Receipts not billed'),
        v: M(
          sum(receipts, ({ total }) => total),
          0,
        ),
        d: counted(
          receipts.length,
          ['سند استلام واحد', 'سندا استلام', '# سندات استلام', '# سند استلام'],
          ['1 goods receipt', '# goods receipts'],
        ),
        attr: rt('grn'),
      },
      {
        ic: 'doc',
        k: L('متوسط الفاتورة', 'Average bill'),
        v: M(bought ? purchases.now / bought : 0, 0),
        d: L('قبل الضريبة', 'before VAT'),
      },
      {
        ic: 'building',
        k: L('موردون تعاملت معهم', 'Suppliers used'),
        v: dxNum(suppliers.length),
        d: counted(
          S.contacts.filter(({ kind }) => kind === 'supplier').length,
          ['من مورد واحد', 'من موردَين', 'من # موردين', 'من # مورداً'],
          ['of 1 supplier', 'of # suppliers'],
        ),
        attr: rt('suppliers'),
      },
    ],
    body: html`
      <div class="cols main-side">
        ${dxPanel(
          L('المشتريات والمدفوعات شهرياً', 'Monthly purchases and payments'),
          flowLegend([bars], line),
          false,
          flowChart(labels, [bars], line),
        )}
        ${dxPanel(
          L('أكبر الموردين', 'Top suppliers'),
          L('قبل الضريبة', 'Before VAT'),
          link('stmt', undefined, L('كشف حساب', 'Statement')),
          hbars(
            suppliers.slice(0, 6).map(({ key, total }) => ({ k: nm(contact(key)), v: total })),
            'var(--exp)',
          ),
        )}
      </div>
      <div class="cols">
        ${agingPanel(context)}
        ${dxPanel(
          L('فواتير تنتظر السداد', 'Bills to pay'),
          L('الأقرب استحقاقاً أولاً', 'Soonest due first'),
          list('bills', L('كل الفواتير', 'All bills')),
          billsTable(open.slice(0, 6)),
        )}
      </div>
    `,
  };
}

/**
 * The tab function is not exported, so it is reached through this entry, which exists only after
 * install() has run.
 */
export function install(): void {
  DX['purch'] = purchasesTab;
}
