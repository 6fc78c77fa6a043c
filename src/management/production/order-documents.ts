import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { stockDoc } from '../../ledger/lookups.ts';
import { cancelStockDoc } from '../../ledger/stock/stock.ts';
import { cancelOrder } from './production.rules.ts';

/** The stock documents of a production order are cancelled with the order only. */
export function install(): void {
  cancelStockDoc.wrap('production', (earlier) => (id, date) => {
    const order = S.prodOrders.find((made) => made.id === stockDoc(id)?.mfg);
    if (order?.status === 'posted') fail(...cancelOrder(order.no));
    earlier(id, date);
  });
}
