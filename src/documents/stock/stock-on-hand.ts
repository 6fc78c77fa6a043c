/*
 * Shows the stock page: a table of items by warehouse, a comparison of stock value with the
 * ledger, and the latest movements. One stock map is worked out per rendering and handed to the
 * table and the comparison, so both speak of the same state. The warehouse filter and the search
 * narrow the table alone; the comparison and the movements stay company-wide.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { invGL } from '../../ledger/balances/balances.ts';
import { item, itemCat, stockDoc } from '../../ledger/lookups.ts';
import { r2, r4, sum } from '../../ledger/money.ts';
import { documentOf } from '../../ledger/posting/reversal.ts';
import type { Item, StockMove, Warehouse } from '../../ledger/records.ts';
import { averageOf } from '../../ledger/stock/issue-value.ts';
import { type ItemStock, stockMap } from '../../ledger/stock/stock.ts';
import type { OnHand } from '../../ledger/stock/units.ts';
import { D, kpis, M, pill, Q, unitPrices } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { firstRecord } from '../../shell/master-data/master.ts';
import { COST_CHANGE, isShown } from '../../shell/master-data/stock-card.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';

/** What is on hand of every item in every warehouse, and whether it agrees with the books. */

const NOTHING: OnHand = { qty: 0, value: 0 };

interface Row extends Item {
  /** In the warehouses shown. */
  qty: number;
  /**
   * Added up from the shown warehouses, so it changes with the filter, unlike the average cost,
   * which is taken from the stock in all of them.
   */
  value: number;
  /** In all warehouses. */
  all: OnHand;
}

function stockRows(warehouses: readonly Warehouse[], held: ReadonlyMap<string, ItemStock>): Row[] {
  // Items of other types have no quantity to show and are left out even when the search matches
  // them.
  const found = S.items.filter(({ type, code, ar, en }) => type === 'stock' && match('stock', code, ar, en));
  return found.map((record) => {
    const stock = held.get(record.id);
    // An item without an entry in a warehouse counts as zero there, so the sums below need no
    // special case.
    const shown = warehouses.map((warehouse) => stock?.at.get(warehouse.id) ?? NOTHING);
    // Rounding removes the residue of adding fractions: 0.1 + 0.2 would otherwise give
    // 0.30000000000000004.
    const qty = r4(shown.reduce((total, onHand) => total + onHand.qty, 0));
    return { ...record, qty, value: sum(shown, (onHand) => onHand.value), all: stock ?? NOTHING };
  });
}

/** Whether an item has run out or is to be ordered again. */
const levelOf = ({ all, reorder }: Row): string => {
  // Judged on all warehouses, so choosing one that is empty doesn't report an item as run out.
  // With a reorder level of 10, a total of 0 or less is bad, 10 is already a warning and 11 is
  // fine. Without a level, or with 0, there is no warning.
  if (all.qty <= 0) return 'bad';
  return reorder && all.qty <= reorder ? 'warn' : 'ok';
};

const itemCell = (row: Row): Html => html`
  <span class="num code">${row.code}</span> · ${nm(row)}
  <span class="s">${nm(itemCat(row.cat || 'GEN'))}</span>
`;

function stockTable(warehouses: readonly Warehouse[], held: ReadonlyMap<string, ItemStock>): Html {
  const rows = stockRows(warehouses, held);
  // Reads the map again because a row carries just the sums, not the quantity of each warehouse.
  const inWarehouse = (warehouse: Warehouse): TableColumn<Row> => ({
    h: warehouse.code,
    n: true,
    f: (row) => Q(held.get(row.id)?.at.get(warehouse.id)?.qty ?? 0),
  });
  // Covers the rows found and the warehouses shown, so it can be lower than the value in the
  // reconciliation.
  const total = M(sum(rows, (row) => row.value));
  // The footer is matched to the columns by position: a label, a blank per warehouse, three blanks
  // for total, reorder level and average, then the value. A column added before the value needs a
  // blank there too.
  return tbl(
    [
      { h: L('الصنف', 'Item'), f: itemCell },
      ...warehouses.map(inWarehouse),
      { h: L('الإجمالي', 'Total qty'), n: true, f: (row) => html`<b>${Q(row.qty)}</b>` },
      { h: L('حد الطلب', 'Reorder'), n: true, f: (row) => Q(row.reorder ?? 0) },
      { h: L('متوسط التكلفة', 'Avg cost'), n: true, f: unitPrices(rows, (row) => averageOf(row, row.all)) },
      { h: L('القيمة', 'Value'), n: true, f: (row) => M(row.value) },
      { h: L('الحالة', 'Status'), f: (row) => pill(levelOf(row)) },
    ],
    rows,
    {
      click: 'itemcard',
      empty: firstRecord('item'),
      foot: [L('الإجمالي', 'Total'), ...warehouses.map(() => ''), '', '', '', total],
    },
  );
}

function reconciliation(held: ReadonlyMap<string, ItemStock>): Html {
  // Runs over all items, not the table's rows, because the ledger balance it is compared with
  // knows neither search nor warehouse filter.
  const value = sum(S.items, ({ id }) => held.get(id)?.value ?? 0);
  const booked = invGL();
  // A positive difference means that the stock records hold more value than the account, a
  // negative one that they hold less.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('مطابقة المخزون مع الأستاذ العام', 'Inventory reconciliation')}</h2>
      </header>
      ${kpis([
        [L('قيمة السجل المخزني', 'Stock sub-ledger'), M(value)],
        [L('رصيد حساب المخزون', 'Inventory account'), M(booked)],
        [L('الفرق', 'Difference'), M(r2(value - booked))],
      ])}
    </section>
  `;
}

/** The number of the document behind a move. */
const documentNo = (move: StockMove): string | undefined => stockDoc(documentOf(move.doc))?.no;

const quantityCell = ({ qty }: StockMove): Html => html`<span class="${qty < 0 ? 'worse' : 'good'}">${Q(qty)}</span>`;

/**
 * Hidden moves are filtered out before the last eight are taken, so they use up no places. Latest
 * means last in the stored order, not by date. The reversal works on a copy and leaves the stored
 * moves as they are. A move without a stock document behind it is labelled as a cost change.
 */
const latestMoves = (): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('آخر الحركات', 'Latest movements')}</h2>
    </header>
    ${tbl(
      [
        { h: L('التاريخ', 'Date'), f: (move) => D(move.date) },
        { h: L('المستند', 'Doc'), minor: 1, f: (move) => html`<span class="num">${documentNo(move) ?? COST_CHANGE()}</span>` },
        { h: L('الصنف', 'Item'), f: (move) => nm(item(move.item)) },
        { h: L('الكمية', 'Qty'), n: true, f: quantityCell },
        { h: L('القيمة', 'Value'), n: true, f: (move) => M(move.value) },
      ],
      S.moves.filter(isShown).slice(-8).reverse(),
      {
        emptyT: L('لا توجد حركات بعد', 'No movements yet'),
        empty: L('تبدأ مع أول استلام بضاعة', 'They begin with the first goods receipt'),
      },
    )}
  </section>
`;

/**
 * Both buttons trigger the same action, and the kind they carry decides which document is opened.
 */
const receiveAndDeliver = (): Html => html`
  <button class="btn" data-a="newsd" data-k="grn">
    ${ico('down', 16)}
    <span class="lbl">${L('استلام', 'Receive')}</span>
  </button>
  <button class="btn" data-a="newsd" data-k="dn">
    ${ico('up', 16)}
    <span class="lbl">${L('تسليم', 'Deliver')}</span>
  </button>
`;

export function stockOnHand(): ViewResult {
  const chosen = fv('stock', 'all');
  // Choosing one warehouse leaves a single warehouse column, and the row totals then cover just
  // that one.
  const warehouses = S.warehouses.filter((warehouse) => chosen === 'all' || warehouse.id === chosen);
  const held = stockMap();
  // The first entry is also the default, and its value must stay the word that the filter above
  // compares with.
  const filters: [string, string][] = [
    ['all', L('كل المستودعات', 'All warehouses')],
    ...S.warehouses.map((warehouse): [string, string] => [warehouse.id, warehouse.code]),
  ];
  return {
    body: html`
      <div class="toolbar">
        ${searchBox('stock')}
        ${segF('stock', filters, 'all')}
      </div>
      ${stockTable(warehouses, held)}
      <div class="cols">
        ${reconciliation(held)}
        ${latestMoves()}
      </div>
    `,
    acts: receiveAndDeliver(),
  };
}
