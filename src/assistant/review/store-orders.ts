import { S } from '../../kernel/state.ts';
import { counted, L, ltr } from '../../kernel/texts.ts';
import { ymOf } from '../../ledger/dates.ts';
import { accLabel, role } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { Sale, StockDoc } from '../../ledger/records.ts';
import { isUninvoiced } from '../../ledger/stock/returned-goods.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { storeIn } from '../../output/import/kinds/order-numbers.rules.ts';
import { cur } from '../../shell/cells.ts';
import '../../warehouse/counts/counts.rules.ts';
import type { CloseFinding } from './close-finding.ts';
import { untilToday } from './due-checks.ts';

/** Goods worth less than this part of the orders aren't what the store has sold. */
const PART = 0.1;

const netOf = (orders: readonly Readonly<Sale>[]): number => sum(orders, (order) => docTotals(order).net);

const isOfStore = ({ ext }: Readonly<Sale>): boolean => !!ext && storeIn(ext) !== undefined;

/** Whether goods have left the stock without an invoice, by an adjustment or a delivery to customers of the store. */
const takesOut = (doc: Readonly<StockDoc>, customers: ReadonlySet<string>): boolean =>
  doc.status === 'posted' &&
  (doc.kind === 'dn' ? customers.has(doc.ct ?? '') && isUninvoiced(doc) : doc.kind === 'adj' && !doc.mfg && doc.total < 0);

/** Whether all items were counted on a day or later. */
const isCountedSince = (day: string): boolean =>
  S.counts.some(({ status, cat, date }) => status === 'posted' && !cat && date >= day);

/** Orders of online stores become invoices without items, which never take goods out of stock. */
export function storeOrders({ month, end }: { month: string; end: string }): CloseFinding[] {
  let orders = S.sales.filter(
    (sale) =>
      ymOf(sale.date) === month &&
      sale.kind === 'inv' &&
      sale.status === 'issued' &&
      isOfStore(sale) &&
      !sale.lines.some(({ item }) => item) &&
      !isCountedSince(sale.date),
  );
  if (!orders.length) return [];
  // What was taken out is what had been sold by then. Counts of a month may be posted in the next one.
  const customers = new Set(S.sales.filter(isOfStore).map(({ ct }) => ct));
  const since = S.stockDocs.filter((doc) => doc.date >= `${month}-01` && takesOut(doc, customers));
  for (const { kind, ct: customer, date: day, total } of since.sort((a, b) => (a.date < b.date ? -1 : 1))) {
    const before = orders.filter(({ date }) => date <= day);
    const isForAll = Math.abs(total) >= netOf(before) * PART;
    // A smaller delivery is for the orders of its own customer.
    orders = orders.filter(({ date, ct }) => date > day || !(isForAll || (kind === 'dn' && ct === customer)));
  }
  const sold = netOf(orders);
  const stock = sum([...stockMap(end).values()], ({ value }) => value);
  if (!orders.length || stock < sold * PART) return [];
  // An adjustment stands for all orders up to its day: in the current month, it can't have a later one than today.
  const day = openDate(untilToday(end));
  return [
    {
      id: 'store-orders',
      sev: 'bad',
      t: counted(
        orders.length,
        [
          'طلب من المتجر الإلكتروني لم تخرج بضاعته من المخزون',
          'طلبان من المتجر الإلكتروني لم تخرج بضاعتهما من المخزون',
          '# طلبات من المتجر الإلكتروني لم تخرج بضاعتها من المخزون',
          '# طلباً من المتجر الإلكتروني لم تخرج بضاعتها من المخزون',
        ],
        ['1 online store order whose goods are still in stock', '# online store orders whose goods are still in stock'],
      ),
      d: `${fmt(sold)} ${cur()}. ${L(
        `مبيعاتها في الربح بلا تكلفتها. اجرد المخزون، أو سجّل في «تسويات الجرد» بتاريخ ${ltr(day)} ما بيع بكميات سالبة على حساب ${accLabel(role('cogs'))}`,
        `The profit has them without their cost. Count the stock, or enter in Stock adjustments what they sold, dated ${day}, as negative quantities against ${accLabel(role('cogs'))}`,
      )}`,
      go: 'adjust',
    },
  ];
}
