/*
 * Builds the sales dashboard and registers it as a tab. Issued documents are first narrowed by the
 * dashboard context and then used in two ways: sales figures leave out opening documents, while
 * the list of unpaid invoices keeps them. Credit notes enter net sales, customer totals and line
 * totals with a minus sign. Collections, receivables and overdue amounts don't pass through that
 * narrowing; they come from the vouchers, the day figures and the aging.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, daysText, invoicesText, L, nm } from '../../kernel/texts.ts';
import { dueOf, owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { daysBetween } from '../../ledger/dates.ts';
import { acc, contact, item } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { lineCalc } from '../../ledger/posting/lines.ts';
import { withoutOpening } from '../../ledger/posting/opening-documents.ts';
import type { Sale } from '../../ledger/records.ts';
import { cur, docNo, M } from '../../shell/cells.ts';
import { type BarRow, type ChartPart, donut, hbars, largestParts } from '../../shell/charts.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { aging, overdueIn, owing } from '../periods.ts';
import { dayFiguresOn } from '../snapshot.ts';
import { type Counted, dxDocs, isWithin, overTime, totalsBy, vAmt } from './centre-documents.ts';
import type { DashContext } from './dashboard-context.ts';
import { type DashTabResult, DX } from './dashboard-tabs.ts';
import { dxPal } from './expense-split.ts';
import { asOf, dxEmpty, dxNum, dxPanel, flowChart, flowLegend } from './stage.ts';

/** Sales, collections and unpaid invoices. */

type CountedSale = Counted<Sale>;

/** Credit notes reduce the sales. */
const signOf = ({ whole }: CountedSale): number => (whole.kind === 'cn' ? -1 : 1);
/**
 * Nets are taken as positive for both kinds, so the sign comes from the kind: an invoice of 500
 * and a credit note of 200 add up to 300.
 */
const netOf = (sale: CountedSale): number => signOf(sale) * sale.net;

/** The sales by item, or by account for lines without one. */
function salesByLine(sales: readonly CountedSale[]): ChartPart[] {
  // The net is worked out for each line, as one document can hold lines for several items. The
  // sign has to come from the document, because lineCalc isn't told its kind.
  const lines = sales.flatMap((sale) => sale.lines.map((line) => ({ line, net: signOf(sale) * lineCalc(line).net })));
  // The key must be formed here as in the totals below, or the names won't be found. Lines with
  // the same key overwrite each other's name, which does no harm because the same item or account
  // gives the same name.
  const names = new Map(lines.map(({ line }) => [line.item || line.acc, nm(line.item ? item(line.item) : acc(line.acc))]));
  const totals = totalsBy(
    lines,
    ({ line }) => line.item || line.acc,
    ({ net }) => net,
  );
  // A key with a blank name gets the general label. A total can be below zero when credit notes
  // outweigh the invoices of an item; nothing is filtered out here.
  return totals.map(({ key, total }) => ({ k: names.get(key) || L('بنود أخرى', 'Other lines'), v: total }));
}

/** The customers with the highest net sales, the largest first. */
export const customerSales = (sales: readonly CountedSale[]): BarRow[] =>
  totalsBy(sales, ({ whole }) => whole.ct, netOf)
    .filter(({ total }) => total > 0)
    .map(({ key, total }) => ({ k: nm(contact(key)), v: total }));

/**
 * One row of the unpaid list. A negative lateness means that the due date is still to come, and
 * zero that it is the chosen date itself.
 */
export interface UnpaidInvoice {
  sale: Readonly<Sale>;
  balance: number;
  /** Days since it was due. */
  late: number;
}

/** The invoices that are still open at the end of a date, the longest overdue first. */
function unpaidInvoices(sales: readonly CountedSale[], to: string): UnpaidInvoice[] {
  // The filter below compares the records themselves, not their ids. So whole has to be the same
  // object that owedInvoices returns; a copy would drop out of the list.
  const counted = new Set<Readonly<Sale>>(sales.map(({ whole }) => whole));
  // owedInvoices is asked by date alone, so the set brings back the narrowing of the dashboard.
  // With due dates of 1 and 11 March and a chosen date of 11 March, the invoices are 10 and 0 days
  // late. Equal lateness puts the larger balance first.
  return owedInvoices(to)
    .filter(([sale]) => counted.has(sale))
    .map(([sale, balance]) => ({ sale, balance, late: daysBetween(dueOf(sale), to) }))
    .sort((a, b) => b.late - a.late || b.balance - a.balance);
}

const unpaidTable = (rows: readonly UnpaidInvoice[]): Html =>
  tbl(
    [
      { h: L('الفاتورة', 'Invoice'), f: ({ sale }) => docNo(sale.no) },
      { h: L('العميل', 'Customer'), f: ({ sale }) => nm(contact(sale.ct)) },
      {
        h: L('التأخير', 'Overdue'),
        // An invoice due on the chosen date has a lateness of 0 and counts as not due, as in the
        // aging, where the first overdue bucket starts one day later.
        f: ({ late }) =>
          late > 0
            ? html`<span class="worse">${daysText(late)}</span>`
            : html`<span class="muted">${L('غير مستحق', 'Not due')}</span>`,
      },
      { h: L('المتبقي', 'Balance'), n: true, f: ({ balance }) => html`<b>${M(balance, 0)}</b>` },
    ],
    rows,
    { emptyT: L('كل الفواتير محصّلة', 'Every invoice is paid') },
  );

function salesTab(context: DashContext): DashTabResult {
  const { from, to, labels, rp, rt, dl, link, list } = context;
  const all = S.sales.filter((sale) => sale.status === 'issued');
  // Opening invoices stay in this list because they can still be owed. It serves the unpaid table
  // alone.
  const documents = dxDocs(all, context);
  // Without this step, an opening invoice dated in the period would count as a sale of that
  // period.
  const issued = dxDocs(withoutOpening(all), context);
  // overTime below gets the whole issued list instead, since the prior figure and the months need
  // dates outside the period.
  const here = issued.filter(({ whole }) => isWithin({ from, to })(whole));
  // Invoices alone feed the count, the average and the customers billed. Two invoices of 300 and
  // 100 average 200, whatever was credited; without invoices the average is set to 0 instead of
  // dividing by zero.
  const invoices = here.filter(({ whole }) => whole.kind === 'inv');
  // Their cell adds up the nets without the sign, so 200 credited shows as 200 there but lowers
  // net sales by 200.
  const credits = here.filter(({ whole }) => whole.kind === 'cn');
  const sales = overTime(issued, ({ whole }) => whole, netOf, context);
  const receipts = S.vouchers.filter(({ kind }) => kind === 'rcpt');
  const collections = overTime(receipts, (receipt) => receipt, vAmt, context);
  const [{ ar: receivables }] = dayFiguresOn([to]);
  const rows = owing(aging('ar', to));
  // Also shown as a share of receivables: 115 of 230 gives 50%. The share is left out unless
  // receivables are above zero, which avoids a division by zero.
  const overdue = overdueIn(rows);
  const lines = largestParts(salesByLine(here));
  const netSales = L('صافي المبيعات', 'Net sales');
  const collected = L('التحصيلات', 'Collections');
  const bars = { name: netSales, color: 'var(--rev)', data: sales.monthly };
  const line = { name: collected, color: 'var(--c3)', data: collections.monthly };
  return {
    hero: {
      k: netSales,
      v: M(sales.now, 0),
      u: cur(),
      chips: [invoicesText(invoices.length), dl(sales.now, sales.prior)],
      s: sales.monthly,
      attr: rt('sales'),
      why: 'sales',
    },
    cells: [
      {
        ic: 'in',
        k: collected,
        v: M(collections.now, 0),
        d: dl(collections.now, collections.prior),
        s: collections.monthly,
        attr: rt('receipts'),
      },
      {
        ic: 'users',
        k: L('ذمم العملاء', 'Receivables'),
        v: M(receivables, 0),
        d: asOf(to),
        attr: rp('aging', { kind: 'ar', to }),
      },
      {
        ic: 'clock',
        k: L('المتأخر عن السداد', 'Overdue'),
        v: M(overdue, 0),
        d: receivables > 0 && html`${dxNum(`${Math.round((overdue / receivables) * 100)}%`)} ${L('من الذمم', 'of receivables')}`,
        attr: rp('aging', { kind: 'ar', to }),
      },
      {
        ic: 'doc',
        k: L('متوسط الفاتورة', 'Average invoice'),
        v: M(invoices.length ? sum(invoices, ({ net }) => net) / invoices.length : 0, 0),
        d: L('قبل الضريبة', 'before VAT'),
      },
      {
        ic: 'building',
        k: L('عملاء اشتروا في الفترة', 'Customers billed'),
        v: dxNum(new Set(invoices.map(({ whole }) => whole.ct)).size),
        d: counted(
          S.contacts.filter(({ kind }) => kind === 'customer').length,
          ['من عميل واحد', 'من عميلين', 'من # عملاء', 'من # عميلاً'],
          ['of 1 customer', 'of # customers'],
        ),
        attr: rt('customers'),
      },
      {
        ic: 'undo',
        k: L('الإشعارات الدائنة', 'Credit notes'),
        v: M(
          sum(credits, ({ net }) => net),
          0,
        ),
        d: counted(credits.length, ['إشعار واحد', 'إشعاران', '# إشعارات', '# إشعاراً'], ['1 note', '# notes']),
        attr: rt('credits'),
      },
    ],
    body: html`
      <div class="cols main-side">
        ${dxPanel(
          L('المبيعات والتحصيلات شهرياً', 'Monthly sales and collections'),
          flowLegend([bars], line),
          link('is'),
          flowChart(labels, [bars], line),
        )}
        ${dxPanel(
          L('أكبر العملاء', 'Top customers'),
          netSales,
          link('stmt', undefined, L('كشف حساب', 'Statement')),
          hbars(customerSales(here).slice(0, 6), 'var(--rev)'),
        )}
      </div>
      <div class="cols">
        ${dxPanel(L('المبيعات حسب البند', 'Sales by line item'), '', false, lines.length ? donut(dxPal(lines), netSales) : dxEmpty())}
        ${dxPanel(
          L('فواتير لم تُحصَّل', 'Unpaid invoices'),
          L('الأقدم استحقاقاً أولاً', 'Longest overdue first'),
          list('sales', L('كل الفواتير', 'All invoices')),
          unpaidTable(unpaidInvoices(documents, to).slice(0, 6)),
        )}
      </div>
    `,
  };
}

/**
 * The key is the tab's id, under which the stage also looks up the note on cost centres.
 */
export function install(): void {
  DX['sales'] = salesTab;
}
