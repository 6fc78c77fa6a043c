import { S } from '../../kernel/state.ts';
import { counted, L } from '../../kernel/texts.ts';
import { ymOf } from '../../ledger/dates.ts';
import { accLabel, role } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { isUninvoiced } from '../../ledger/stock/returned-goods.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { storeIn } from '../../output/import/kinds/order-numbers.rules.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Goods worth less than this part of the orders aren't what the store has sold. */
const PART = 0.1;

/** What a count or an adjustment has taken out of stock, besides production. */
const takenOut = ({ kind, status, total, mfg }: Readonly<StockDoc>): number =>
  status === 'posted' && kind === 'adj' && !mfg ? Math.max(0, -total) : 0;

/** Orders of online stores become invoices without items, which never take goods out of stock. */
export function storeOrders({ month, end }: { month: string; end: string }): CloseFinding[] {
  const orders = S.sales.filter(
    ({ kind, status, date, ext, lines }) =>
      ext &&
      ymOf(date) === month &&
      kind === 'inv' &&
      status === 'issued' &&
      storeIn(ext) !== undefined &&
      !lines.some(({ item }) => item),
  );
  if (!orders.length) return [];
  const sold = sum(orders, (order) => docTotals(order).net);
  const stock = sum([...stockMap(end).values()], ({ value }) => value);
  // Goods leave the stock after their orders, perhaps in the next month. What did so early in this one was sold in the last.
  const half = orders.map(({ date }) => date).sort()[Math.floor(orders.length / 2)] as string;
  const since = S.stockDocs.filter(({ date }) => date >= half);
  const isDelivered = since.some((d) => d.kind === 'dn' && d.status === 'posted' && isUninvoiced(d));
  if (stock < sold * PART || sum(since, takenOut) >= sold * PART || isDelivered) return [];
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
        `مبيعاتها في الربح بلا تكلفتها. اجرد المخزون، أو سجّل في «تسويات الجرد» ما بيع بكميات سالبة على حساب ${accLabel(role('cogs'))}`,
        `The profit has them without their cost. Count the stock, or enter in Stock adjustments what they sold, as negative quantities against ${accLabel(role('cogs'))}`,
      )}`,
      go: 'adjust',
    },
  ];
}
