/*
 * Builds two stock reports: the inventory valuation on a date and the stock card of one item over
 * a period. The valuation takes its groups from stockByCategory, turns them into heading, item and
 * total rows, and sets the grand total beside the balance of the inventory accounts. The card
 * takes its rows from stockCard and adds pickers for item and warehouse. install enters them in
 * REP as 'inv' and 'card'.
 */
import { html, type Piece } from '../../kernel/html.ts';
import { operation } from '../../kernel/operation.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { invGL } from '../../ledger/balances/balances.ts';
import { accLabel, item, itemCat, wh } from '../../ledger/lookups.ts';
import { fmt, SAME_QTY, sum } from '../../ledger/money.ts';
import type { Item, ItemCategory, Warehouse } from '../../ledger/records.ts';
import { averageOf } from '../../ledger/stock/issue-value.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import type { OnHand } from '../../ledger/stock/units.ts';
import { M, ownOrder, Q, unitPrices } from '../../shell/cells.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import { fld, sel } from '../../shell/fields.ts';
import { firstRecord } from '../../shell/master-data/master.ts';
import { stockCard, stockCardTable } from '../../shell/master-data/stock-card.ts';
import { codeAndName } from '../../shell/options.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, dayText, periodText, REP, type ReportResult, reportData } from '../catalogue.ts';
import { coded, totalLabel } from './statement.ts';

/** The costing method in words. */
export const costMethod = operation('costMethod', (): string => L('متوسط مرجّح متحرك', 'Moving weighted average'));

/** The stock of an item in one warehouse. */
interface ItemStock extends OnHand {
  item: Item;
  store: Warehouse;
  /** The unit cost, the same in all warehouses. */
  cost: number;
}

/**
 * The stock on a date by category, item and warehouse. Empty categories are left out. Items that have become a
 * service, or whose category is gone, are listed as long as they have stock.
 */
export function stockByCategory(to: string): { category: ItemCategory; stock: ItemStock[] }[] {
  const onHand = stockMap(to);
  const stockOf = (item: Item): ItemStock[] => {
    const stock = onHand.get(item.id);
    if (!stock) return [];
    // Averaged once from the item's stock as a whole, so each warehouse row of the item shows the
    // same cost.
    const cost = averageOf(item, stock);
    return S.warehouses.flatMap((store) => {
      const there = stock.at.get(store.id);
      // A quantity within SAME_QTY of zero counts as none, but a row with value left on it stays,
      // because dropping it would pull the total away from the books. An empty array makes flatMap
      // skip the warehouse.
      return there && (Math.abs(there.qty) > SAME_QTY || there.value) ? { ...there, item, store, cost } : [];
    });
  };
  // Takes in items whose category is gone: GEN if it exists, otherwise the first category. With no
  // categories at all the result is empty.
  const general = S.itemCats.find(({ id }) => id === 'GEN') ?? S.itemCats[0];
  const categoryOf = (item: Item): ItemCategory | undefined => itemCat(item.cat) ?? general;
  // The comparison is by identity, so itemCat has to return the record held in S.itemCats and not
  // a copy. Each item matches one category at most and is never counted twice. The item's type is
  // not looked at, which keeps services with remaining stock in the list.
  return S.itemCats
    .map((category) => ({
      category,
      stock: S.items.filter((item) => categoryOf(item) === category).flatMap(stockOf),
    }))
    .filter(({ stock }) => stock.length);
}

/**
 * The fields that are set decide the layout. A heading has neither stock nor value and spans all 5
 * columns; a total has a value and spans 4, which leaves the fifth for the amount; an item row has
 * both and spans 1.
 */
interface ValuationRow {
  label: Piece;
  cls?: 'hdr' | 'tot' | 'grand';
  stock?: ItemStock;
  value?: number;
}

function valuation(options: DatedOptions): ReportResult {
  const { to } = options;
  const groups = stockByCategory(to);
  // Read for the same date as the stock, otherwise the comparison under the table would mean
  // nothing.
  const books = invGL({ to });
  const worth = (stock: readonly ItemStock[]): number => sum(stock, ({ value }) => value);
  const costCell = unitPrices(
    groups.flatMap(({ stock }) => stock),
    ({ cost }) => cost,
  );
  // Added up from the warehouse rows, not from the category totals. The line below the table is a
  // plain note when this equals the books exactly and a warning otherwise.
  const total = worth(groups.flatMap(({ stock }) => stock));
  // Each category gives a heading, its item rows and a subtotal. Pipes worth 18 and 12 and bolts
  // worth 2 give a subtotal of 32.
  const rows: ValuationRow[] = [
    ...groups.flatMap(({ category, stock }): ValuationRow[] => [
      {
        label: html`<span class="num">${category.code}</span> · ${nm(category)} — ${ownOrder(accLabel(category.invAcc))}`,
        cls: 'hdr',
      },
      ...stock.map((row) => ({ label: coded(row.item), stock: row, value: row.value })),
      { label: totalLabel(nm(category)), cls: 'tot', value: worth(stock) },
    ]),
    { label: L('إجمالي المخزون', 'Total inventory'), cls: 'grand', value: total },
  ];
  return {
    title: L('تقييم المخزون حسب التصنيف', 'Inventory valuation by category'),
    period: html`${dayText(to)} · ${costMethod()}`,
    bar: dateBar(options, true),
    body: html`
      ${tbl<ValuationRow>(
        [
          { h: L('الصنف', 'Item'), f: (row) => row.label },
          { h: L('المستودع', 'Warehouse'), f: ({ stock }) => stock && nm(stock.store) },
          { h: L('الكمية', 'Qty'), n: true, f: ({ stock }) => stock && Q(stock.qty) },
          { h: L('متوسط التكلفة', 'Avg cost'), n: true, f: ({ stock }) => stock && costCell(stock) },
          { h: L('القيمة', 'Value'), n: true, f: ({ value }) => value !== undefined && M(value) },
        ],
        rows,
        {
          grid: true,
          rowCls: (row) => row.cls ?? '',
          span: (row) => (row.stock ? 1 : row.value === undefined ? 5 : 4),
          indent: (row) => (row.stock ? 1 : 0),
        },
      )}
      <div class="${books === total ? 'note' : 'warn'}">
        ${L('رصيد حسابات المخزون في نفس التاريخ: ', 'Inventory accounts balance on the same date: ')}
        <span class="num">${fmt(books)}</span>
      </div>
    `,
    csv: reportData('inventory-valuation.csv', [], {}),
  };
}

const stockItems = (): Item[] => S.items.filter((item) => item.type === 'stock');

// The entries are functions, so the list is read from the current items when it is asked for and
// not when the module loads. The label is borrowed from the 'stockItems' choices, and the optional
// call copes with their not being registered.
CHOICES['cardItems'] = {
  all: () => stockItems().map((item) => [item.id, codeAndName(item)]),
  count: () => S.items.length,
  label: (id) => CHOICES['stockItems']?.label(id),
};

function card(options: DatedOptions): ReportResult {
  // Without a known item in the options the card opens on the first stock item. An item asked for
  // by id is taken whatever its type, so one that has become a service can still be looked up.
  const stocked = item(options.item) ?? stockItems()[0];
  if (!stocked) return { body: emptyList(L('لا توجد أصناف مخزنية', 'No stock items'), firstRecord('item')) };
  // The card is computed from the first move on and cut to the period afterwards, so balances
  // include what came before. With 10 received in June, a July delivery of 4 shows a balance of 6.
  // Passing the start date into the calculation would lose this. Dates are ISO text, which
  // compares in date order.
  const rows = stockCard(stocked.id, options.wh, options.to).filter(({ date }) => date >= options.from);
  const stores = S.warehouses.map((store) => [store.id, nm(store)] as const);
  return {
    title: `${L('بطاقة صنف', 'Stock card')} · ${nm(stocked)}`,
    period: periodText(options),
    bar: dateBar(
      options,
      false,
      html`
        ${fld(L('الصنف', 'Item'), lazySel({ id: 'r_item', on: 'rpar:item' }, 'cardItems', stocked.id))}
        ${fld(L('المستودع', 'Warehouse'), sel('r_wh', stores, options.wh, { on: 'rpar:wh', ph: L('الكل', 'All') }))}
      `,
    ),
    body: stockCardTable(rows),
    csv: reportData(`stock-card-${stocked.code}.csv`, rows, {
      date: (row) => row.date,
      doc: (row) => row.no,
      // Left blank if the warehouse record cannot be found.
      warehouse: (row) => wh(row.wh)?.code,
      in: (row) => row.in,
      out: (row) => row.out,
      unit_cost: (row) => row.unitCost,
      balance_qty: (row) => row.qty,
      balance_value: (row) => row.total,
    }),
  };
}

export function install(): void {
  REP['inv'] = valuation;
  REP['card'] = card;
}
