/*
 * Builds the stock dashboard and registers it. The total value, its course by month and the cost
 * of goods sold come from ledger balances, whereas quantities and the values by warehouse and item
 * come from the stock map at the end of the period. Item counts cover active stock items, but the
 * value breakdowns include inactive ones. The chosen cost centre isn't read.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { balMaps, signed } from '../../ledger/balances/balances.ts';
import { SAME_QTY, sum } from '../../ledger/money.ts';
import { invAccounts } from '../../ledger/posting/item-accounts.ts';
import type { Item } from '../../ledger/records.ts';
import { type ItemStock, stockMap, unbilledDocs } from '../../ledger/stock/stock.ts';
import { cur, M, Q } from '../../shell/cells.ts';
import { type BarRow, donut, hbars, lineChart } from '../../shell/charts.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { costMethod } from '../reports/stock-reports.ts';
import { rb } from '../snapshot.ts';
import type { DashContext } from './dashboard-context.ts';
import { type DashTabResult, DX } from './dashboard-tabs.ts';
import { dxPal } from './expense-split.ts';
import { asOf, dxEmpty, dxNum, dxPanel } from './stage.ts';

/** Stock on hand, what is running out, and how fast it sells. Always of the whole company. */

interface StockItem {
  item: Item;
  /**
   * Comes from the stock map, or is NO_STOCK for an item without an entry there.
   */
  stock: ItemStock;
}

/**
 * One object stands in for all items without stock, its map included, so it must not be changed.
 */
const NO_STOCK: ItemStock = { qty: 0, value: 0, at: new Map() };

/** The active stock items with what was on hand. */
const stockItems = (onHand: ReturnType<typeof stockMap>): StockItem[] =>
  S.items
    .filter(({ type, active }) => type === 'stock' && active !== false)
    .map((item) => ({ item, stock: onHand.get(item.id) ?? NO_STOCK }));

/** The items at or below their reorder level, the emptiest first. */
const toReorder = (items: readonly StockItem[]): StockItem[] => {
  // Ranks by how much of the reorder level is left: 20 of 100 gives 0.2 and comes before 5 of 10
  // with 0.5, although more pieces are left. Negative stock comes first. The filter runs before
  // the sort, so the level divided by is above zero.
  const share = ({ item, stock }: StockItem): number => stock.qty / (item.reorder ?? 1);
  return items
    .filter(({ item, stock }) => (item.reorder ?? 0) > 0 && stock.qty <= (item.reorder ?? 0))
    .sort((a, b) => share(a) - share(b));
};

/** How often the stock is sold in a year; none without stock or sales. */
export const turnoverOf = (cost: number, value: number, days: number): number | undefined =>
  cost > 0 && value > 0 ? (cost / value) * (365 / days) : undefined;

/**
 * Drops zero and negative values, which can't be drawn as a part of a whole. filter returns a new
 * array, so sorting leaves the caller's rows as they were.
 */
const largest = (rows: readonly BarRow[]): BarRow[] => rows.filter(({ v }) => v > 0).sort((a, b) => b.v - a.v);

const reorderTable = (rows: readonly StockItem[]): Html =>
  tbl(
    [
      { h: L('الصنف', 'Item'), f: ({ item }) => html`<b>${nm(item)}</b>` },
      {
        h: L('الرصيد', 'On hand'),
        n: true,
        // Zero stands out just like negative stock; an item that is low but still on hand looks
        // normal.
        f: ({ stock }) => (stock.qty > 0 ? Q(stock.qty) : html`<span class="worse">${Q(stock.qty)}</span>`),
      },
      { h: L('حد الطلب', 'Reorder at'), n: true, f: ({ item }) => Q(item.reorder) },
    ],
    rows,
    { emptyT: L('كل الأصناف فوق حد الطلب', 'Everything is above its reorder level') },
  );

/**
 * Works out the figures first and arranges them after. They follow the dates of the context,
 * except for unbilled receipts and deliveries, which are asked for by kind with no date.
 */
function stockTab(context: DashContext): DashTabResult {
  const { from, to, len, months, mEnd, labels, rp, rt, link, list } = context;
  // One call fetches all balances, and the result is taken apart by position: the movement of the
  // period, everything up to its end, then one map per month in the order of months. A new range
  // must be added on both sides at the same place.
  const [period, end, ...monthEnds] = balMaps([{ from, to }, { to }, ...months.map((month) => ({ to: mEnd(month) }))]);
  // Adds up the inventory accounts in one map; without an argument it uses the closing balances.
  const valueIn = (map = end): number => sum(invAccounts(), (code) => signed(code, map?.get(code)));
  const value = valueIn();
  const course = monthEnds.map((map) => valueIn(map));
  // Needs the movement between the two dates; the closing map would reach back before the start of
  // the period.
  const cost = period ? rb('cogs', period) : 0;
  // Relates the cost to the closing value, not to an average, and scales it to a year. A cost of
  // 100, a value of 200 and 73 days give 0.5 times 5, or 2.5; the cell then shows 365 / 2.5 = 146
  // days on hand. Undefined becomes a dash there.
  const turnover = turnoverOf(cost, value, len);
  const onHand = stockMap(to);
  const items = stockItems(onHand);
  const low = toReorder(items);
  // The limit is SAME_QTY and not zero, so a tiny remainder from fractional quantities counts as
  // nothing left. Negative stock counts as well.
  const empty = items.filter(({ stock }) => stock.qty <= SAME_QTY);
  const [received, delivered] = [unbilledDocs('grn'), unbilledDocs('dn')];
  // Inactive items have their value, too.
  const valued = [...onHand.values()];
  // Adds up each warehouse over all entries of the stock map; an item without an entry for that
  // warehouse adds 0.
  const byStore = largest(
    S.warehouses.map((store) => ({ k: nm(store), v: sum(valued, ({ at }) => at.get(store.id)?.value ?? 0) })),
  );
  // Goes through all items, whatever their type; those missing from the stock map get 0 and are
  // then dropped by largest.
  const byItem = largest(S.items.map((item) => ({ k: nm(item), v: onHand.get(item.id)?.value ?? 0 })));
  const title = L('قيمة المخزون', 'Inventory value');
  return {
    hero: {
      k: title,
      v: M(value, 0),
      u: cur(),
      chips: [
        counted(
          items.length,
          ['صنف مخزني واحد', 'صنفان مخزنيان', '# أصناف مخزنية', '# صنفاً مخزنياً'],
          ['1 stock item', '# stock items'],
        ),
        costMethod(),
      ],
      note: asOf(to),
      s: course,
      attr: rp('inv', { to }),
    },
    cells: [
      {
        ic: 'alert',
        k: L('أصناف عند حد الطلب', 'At reorder level'),
        v: dxNum(low.length),
        d: L('تحتاج طلب شراء', 'need a purchase order'),
        attr: rt('stock'),
      },
      {
        ic: 'box',
        k: L('أصناف رصيدها صفر', 'Out of stock'),
        v: dxNum(empty.length),
        d: html`${L('من', 'of')} ${dxNum(items.length)}`,
        attr: rt('stock'),
      },
      {
        ic: 'coins',
        k: L('تكلفة البضاعة المباعة', 'Cost of goods sold'),
        v: M(cost, 0),
        d: L('للفترة المختارة', 'selected period'),
        attr: rp('is'),
      },
      {
        ic: 'swap',
        k: L('معدل دوران المخزون', 'Inventory turnover'),
        v: turnover === undefined ? '—' : html`${dxNum(turnover.toFixed(1))}${L(' مرة', '×')}`,
        d:
          turnover === undefined
            ? L('لا توجد مبيعات مخزنية', 'no stock sales')
            : counted(
                Math.round(365 / turnover),
                ['بقاء يوم واحد', 'بقاء يومين', 'بقاء # أيام', 'بقاء # يوماً'],
                ['1 day on hand', '# days on hand'],
              ),
        attr: rp('ratios'),
      },
      {
        ic: 'down',
        k: L('استلامات لم تُفوتر', 'Receipts not billed'),
        v: M(
          sum(received, ({ total }) => total),
          0,
        ),
        d: counted(received.length, ['سند واحد', 'سندان', '# سندات', '# سنداً'], ['1 receipt', '# receipts']),
        attr: rt('grn'),
      },
      {
        ic: 'up',
        k: L('تسليمات لم تُفوتر', 'Deliveries not invoiced'),
        v: dxNum(delivered.length),
        d: L('سندات التسليم', 'Delivery notes'),
        attr: rt('dn'),
      },
    ],
    body: html`
      <div class="cols main-side">
        ${dxPanel(
          title,
          L('نهاية كل شهر', 'Month end'),
          link('inv', { to }),
          course.some(Boolean) ? lineChart(labels, course, { h: 250, label: title }) : dxEmpty(),
        )}
        ${dxPanel(
          L('القيمة حسب المستودع', 'Value by warehouse'),
          '',
          false,
          byStore.length ? donut(dxPal(byStore), L('المخزون', 'Stock')) : dxEmpty(),
        )}
      </div>
      <div class="cols">
        ${dxPanel(
          L('أعلى الأصناف قيمة', 'Highest-value items'),
          asOf(to),
          link('card', undefined, L('بطاقة صنف', 'Stock card')),
          hbars(byItem.slice(0, 6)),
        )}
        ${dxPanel(
          L('أصناف تحتاج إعادة طلب', 'Items to reorder'),
          '',
          list('stock', L('أرصدة المخزون', 'Stock on hand')),
          reorderTable(low.slice(0, 7)),
        )}
      </div>
    `,
  };
}

/**
 * Another key would bring back the cost centre choice, since the stage hides it by this id.
 */
export function install(): void {
  DX['inv'] = stockTab;
}
