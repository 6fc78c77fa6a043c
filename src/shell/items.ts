/*
 * Describes items and warehouses to the shared master-record forms, and draws their two lists and
 * the card of a stock item. The master records carry no stock figures here: the lists and the
 * facts on the card take quantity and value from `stockMap()`, while the stock card replays
 * `S.moves` one by one to show how they came about. A click on an item leads to `itemCard`, which
 * hands whatever is not a stock item on to the edit form. The `MASTER` entries are set when the
 * module loads, but views and actions exist only once `install` has run.
 */
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { acc, item, itemCat } from '../ledger/lookups.ts';
import { r2, r4, sum } from '../ledger/money.ts';
import { nextCode } from '../ledger/numbers.ts';
import type { Item, StockKind, Warehouse } from '../ledger/records.ts';
import { itemInUse, whInUse } from '../ledger/references.ts';
import { averageOf, type ItemStock, stockMap } from '../ledger/stock.ts';
import { checkItemCategory } from '../ledger/stock-accounts.ts';
import { tax } from '../ledger/taxes.ts';
import { D, fact, M, pill, Q, unitPrice, unitPrices } from './cells.ts';
import { openModal } from './dialog.ts';
import {
  activePill,
  CARD_BUTTONS,
  CARD_PANELS,
  CARD_TOP,
  codeCell,
  F,
  firstRecord,
  MASTER,
  type MasterDescriptor,
  masterForm,
  masterKind,
  newButton,
} from './master.ts';
import { choices, OPT } from './options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from './registries.ts';
import { fv, match, searchBox, segF, tabHeading, tbl } from './tables.ts';

/**
 * Adds the two kinds to the shared interface, so that `MASTER.item` and `MASTER.warehouse` are
 * typed with their own records.
 */
declare module './master.ts' {
  interface MasterKinds {
    item: MasterDescriptor<Item>;
    warehouse: MasterDescriptor<Warehouse>;
  }
}

MASTER.item = masterKind<Item>('item', {
  coll: 'items',
  one: ['صنف', 'item'],
  // The proposal is made in two steps: first the code after those of the stock items, then a
  // search past codes that are already taken.
  newCode() {
    // Services do not count, but what one of them has got all the same is no proposal: it would be refused.
    let code = nextCode(
      S.items.filter((item) => item.type !== 'service'),
      'ITM-',
    );
    // Each round asks for the code that follows the taken one, and compares with services too. If
    // the first proposal belongs to a service, its successor is tried, and so on until no item has
    // it.
    while (S.items.some((item) => item.code === code)) code = nextCode([{ code }], 'ITM-');
    return code;
  },
  // `GEN` is also the category that the list assumes for an item without one, so the two have to
  // stay the same.
  defaults: () => ({ type: 'stock', cat: 'GEN', tax: 'S', active: true, unit: 'pcs', unitAr: 'حبة' }),
  inUse: itemInUse,
  wide: true,
  // A function rather than a list, so that option labels, choices and the placeholder are worked
  // out whenever the fields are asked for, not once at load.
  fields: () => [
    F('code', 'رمز الصنف', 'Item code', 'text', { ltr: true, req: true }),
    F('type', 'النوع', 'Type', 'sel', {
      opts: () => [
        ['stock', L('صنف مخزني', 'Stock item')],
        ['service', L('خدمة', 'Service')],
      ],
      // The type can be changed until the item is in use. A new item has no id yet, so its type is
      // open.
      ro: ({ id }) => !!id && itemInUse(id),
    }),
    F('cat', 'التصنيف', 'Category', 'sel', { opts: () => choices(S.itemCats), one: itemCat, req: true }),
    F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true, cls: 'full' }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true, cls: 'span2' }),
    F('unitAr', 'الوحدة', 'Unit (Arabic)'),
    F('unit', 'الوحدة بالإنجليزية', 'Unit (English)', 'text', { ltr: true }),
    F('price', 'سعر البيع', 'Selling price', 'num'),
    F('cost', 'التكلفة المعيارية', 'Standard cost', 'num'),
    F('reorder', 'حد إعادة الطلب', 'Reorder level', 'num'),
    F('tax', 'الضريبة', 'Tax', 'sel', { opts: () => OPT.taxes(), one: tax }),
    F('revAcc', 'حساب الإيراد', 'Revenue account', 'sel', {
      // Only revenue accounts are offered. The field is not required: the placeholder tells the
      // user that an empty one follows the category.
      opts: () => OPT.accs((account) => account.type === 'revenue'),
      one: acc,
      ph: L('حسب التصنيف', 'From category'),
    }),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  // A missing category reaches the check as an empty string, not as undefined.
  validate: ({ cat = '' }, id) => checkItemCategory(id, cat),
});

MASTER.warehouse = masterKind<Warehouse>('warehouse', {
  coll: 'warehouses',
  one: ['مستودع', 'warehouse'],
  newCode: () => nextCode(S.warehouses, 'WH-', 2),
  defaults: () => ({ active: true }),
  inUse: whInUse,
  // Only the code and the Arabic name are required; the view can therefore meet warehouses without
  // an English name or a city.
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
    F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
    F('city', 'المدينة', 'City'),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
});

/**
 * Stands in for items that `stockMap()` does not list. Every such item shares this one object and
 * its map, so neither may ever be written to.
 */
const NOTHING: ItemStock = { qty: 0, value: 0, at: new Map() };

/**
 * In Arabic the English unit steps in when the Arabic one is empty, but not the other way round.
 * An item with only an Arabic unit gives an empty string in English, which the list filters out
 * before it joins the parts.
 */
const unitOf = (item: Item): string => L(item.unitAr || item.unit || '', item.unit || '');

/** How an item stands: in use, and how much of it is left. */
function itemState(item: Item, held: ItemStock): string {
  // The order of the checks matters: an inactive item is shown as such even when its stock is low.
  // Only an explicit false counts, so an item without the field is active.
  if (item.active === false) return 'inactive';
  // Services hold no stock; without this line they would all fall through to `bad` with a quantity
  // of 0.
  if (item.type === 'service') return 'active';
  // Nothing left, or less than nothing, is `bad` whatever the reorder level says.
  if (held.qty <= 0) return 'bad';
  // Reaching the level is enough for a warning: with a reorder level of 10, a quantity of 10 gives
  // `warn` and 11 gives `ok`. A level of 0 or none turns the warning off.
  return item.reorder && item.reorder > 0 && held.qty <= item.reorder ? 'warn' : 'ok';
}

/**
 * Builds the list from the two filters and the search text. The category filter is drawn only when
 * there is more than one category to choose from.
 */
function itemsView(): ViewResult {
  const type = fv('items', 'all');
  const category = fv('itemcat', 'all');
  // Fetched once for the whole list and then looked up by item id, instead of once per row.
  const stock = stockMap();
  const categories = new Map(S.itemCats.map((category) => [category.id, category]));
  // The rows are copies, so `held` never ends up on the stored items. The total below the table
  // adds up these rows and thus covers only what the filters let through.
  const rows = S.items
    .filter(
      (item) =>
        (type === 'all' || item.type === type) &&
        (category === 'all' || (item.cat || 'GEN') === category) &&
        match('items', item.code, item.ar, item.en),
    )
    .map((item) => ({ ...item, held: stock.get(item.id) ?? NOTHING }));
  // Wraps a cell so that it is worked out for stock items alone; for other rows it gives false.
  // Average cost and value use it, as they mean nothing for a service.
  const stocked = (f: (row: (typeof rows)[number]) => Html) => (row: (typeof rows)[number]) => row.type === 'stock' && f(row);
  return {
    acts: newButton('item', L('صنف جديد', 'New item')),
    body: html`
      <div class="toolbar">
        ${searchBox('items')}
        ${segF(
          'items',
          [
            ['all', L('الكل', 'All')],
            ['stock', L('مخزني', 'Stock')],
            ['service', L('خدمات', 'Services')],
          ],
          'all',
        )}
        ${
          S.itemCats.length > 1 &&
          segF(
            'itemcat',
            [['all', L('كل التصنيفات', 'All categories')], ...S.itemCats.map((category) => [category.id, nm(category)] as const)],
            'all',
          )
        }
      </div>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          {
            h: L('الصنف', 'Item'),
            f: (row) => html`
              <b>${nm(row)}</b>
              <span class="s">
                ${[row.type === 'stock' ? L('مخزني', 'Stock') : L('خدمة', 'Service'), unitOf(row)].filter(Boolean).join(' · ')}
              </span>
            `,
          },
          {
            h: L('التصنيف', 'Category'),
            f: (row) => {
              const own = categories.get(row.cat || 'GEN');
              return own ? html`<span class="tag">${nm(own)}</span>` : '—';
            },
          },
          { h: L('سعر البيع', 'Price'), n: true, f: unitPrices(rows, (row) => row.price) },
          { h: L('الرصيد', 'On hand'), n: true, f: (row) => (row.type === 'stock' ? Q(row.held.qty) : '—') },
          { h: L('متوسط التكلفة', 'Avg cost'), n: true, f: stocked(unitPrices(rows, (row) => averageOf(row, row.held))) },
          { h: L('القيمة', 'Value'), n: true, f: stocked((row) => M(row.held.value)) },
          { h: L('الحالة', 'Status'), f: (row) => pill(itemState(row, row.held)) },
        ],
        rows,
        {
          click: 'itemcard',
          empty: firstRecord('item'),
          foot: ['', L('الإجمالي', 'Total'), '', '', '', '', M(sum(rows, (row) => row.held.value)), ''],
        },
      )}
    `,
  };
}

/** The names of the kinds of stock document on the stock card. */
export const SK: Record<StockKind, readonly [ar: string, en: string]> = {
  grn: ['استلام', 'Receipt'],
  dn: ['تسليم', 'Delivery'],
  trn: ['تحويل', 'Transfer'],
  adj: ['تسوية', 'Adjustment'],
};

/**
 * One line of the stock card. `in`, `out`, `unitCost` and `value` describe the move itself, while
 * `qty` and `total` are running balances up to and including it.
 */
export interface StockCardRow {
  date: string;
  /** Number and kind of the stock document; none for a move that changes the value alone. */
  no: string;
  /**
   * Empty when no stock document belongs to the move; the table then leaves the document cell
   * without content.
   */
  kind: StockKind | '';
  /**
   * True for the move that takes a document back, not for the original move of a cancelled
   * document.
   */
  cancelled: boolean;
  wh: string;
  in: number;
  out: number;
  /**
   * Always positive or 0, whichever way the goods went; 0 also stands for a move without quantity.
   */
  unitCost: number;
  /**
   * Signed like the move: a negative value lowers the total.
   */
  value: number;
  /** On hand after the move. */
  qty: number;
  /**
   * Value on hand after the move, the counterpart of `qty`.
   */
  total: number;
}

/** Every move of an item in the order in which it was recorded, with what was on hand after it. */
export function stockCard(itemId: string, whId?: string): StockCardRow[] {
  // Indexed by id, so that each move finds its document without a search through the list.
  const documents = new Map(S.stockDocs.map((document) => [document.id, document]));
  let qty = 0;
  let total = 0;
  // The balances are carried from one row to the next, so filtering must come first and the order
  // must stay. With a warehouse given they are those of that warehouse alone. Receiving 10 for 100
  // and then delivering 4 for 40 gives quantities 10 and 6, totals 100 and 60, and a unit cost of
  // 10 on both rows.
  return S.moves
    .filter((move) => move.item === itemId && (!whId || move.wh === whId))
    .map((move) => {
      // Moves that cancel a document carry its id with `:x` at the end. Without cutting that off,
      // the cancelling row would show no number or kind.
      const document = documents.get(move.doc.replace(/:x$/, ''));
      // Rounded at every step, so that fractions left by floating-point sums do not pile up over a
      // long history.
      qty = r4(qty + move.qty);
      total = r2(total + move.value);
      return {
        date: move.date,
        no: document?.no ?? '',
        kind: document?.kind ?? '',
        cancelled: move.doc.endsWith(':x'),
        wh: move.wh,
        in: Math.max(0, move.qty),
        out: Math.max(0, -move.qty),
        unitCost: move.qty ? r4(Math.abs(move.value / move.qty)) : 0,
        value: move.value,
        qty,
        total,
      };
    });
}

/**
 * Draws rows made by `stockCard`. The value column shows the running `total`, to match the running
 * balance beside it, and not the value of the single move.
 */
export function stockCardTable(rows: readonly StockCardRow[]): Html {
  const warehouses = new Map(S.warehouses.map((warehouse) => [warehouse.id, warehouse.code]));
  return tbl(
    [
      { h: L('التاريخ', 'Date'), f: (row) => D(row.date) },
      {
        h: L('المستند', 'Document'),
        // An empty kind ends the cell here, which also keeps `SK` from being asked for a kind it
        // does not have.
        f: (row) =>
          row.kind &&
          html`
            <span class="num code">${row.no}</span> <span class="tag">${L(...SK[row.kind])}${row.cancelled && ` · ${L('إلغاء', 'cancel')}`}</span>
          `,
      },
      { h: L('المستودع', 'Warehouse'), f: (row) => html`<span class="num">${warehouses.get(row.wh)}</span>` },
      { h: L('وارد', 'In'), n: true, f: (row) => !!row.in && Q(row.in) },
      { h: L('صادر', 'Out'), n: true, f: (row) => !!row.out && Q(row.out) },
      { h: L('تكلفة الوحدة', 'Unit cost'), n: true, f: unitPrices(rows, (row) => row.unitCost) },
      { h: L('الرصيد', 'Balance'), n: true, f: (row) => html`<b>${Q(row.qty)}</b>` },
      { h: L('القيمة', 'Value'), n: true, f: (row) => M(row.total) },
    ],
    rows,
    { emptyT: L('لا توجد حركات', 'No movements') },
  );
}

/**
 * Opens the card of a stock item. Its facts cover each warehouse, and the movements below are
 * those of all warehouses together.
 */
function itemCard(id: string): void {
  const one = item(id);
  // Services have no movements to show, so they go straight to the edit form, as does an id that
  // finds no item.
  if (one?.type !== 'stock') {
    masterForm('item', id);
    return;
  }
  const held = stockMap().get(id) ?? NOTHING;
  openModal({
    title: html`${nm(one)} <span class="num muted">${one.code}</span>`,
    cls: 'wide',
    body: html`
      ${CARD_TOP('item', one)}
      <dl class="facts">
        ${S.warehouses.map((store) => fact(nm(store), html`${Q(held.at.get(store.id)?.qty)} ${unitOf(one)}`))}
        ${fact(L('متوسط التكلفة', 'Average cost'), unitPrice(averageOf(one, held)))}
        ${fact(L('قيمة المخزون', 'Stock value'), M(held.value))}
      </dl>
      ${CARD_PANELS('item', one)}
      ${tabHeading(L('بطاقة الصنف (حركة المخزون)', 'Stock card (movements)'))}
      ${stockCardTable(stockCard(id))}
    `,
    foot: html`
      ${CARD_BUTTONS('item', one)}
      <button class="btn" data-a="medit" data-k="item" data-id="${id}">${L('تعديل', 'Edit')}</button>
      <span class="sp"></span>
      <button class="btn ghost" data-a="close">${L('إغلاق', 'Close')}</button>
    `,
  });
}

/**
 * Turns the stock per item into totals per warehouse and lists them.
 */
function warehousesView(): ViewResult {
  // Every warehouse starts at zero, so one without any stock still gets its row.
  const held = new Map(S.warehouses.map((warehouse) => [warehouse.id, { items: 0, value: 0 }]));
  for (const { at } of stockMap().values())
    for (const [store, { qty, value }] of at) {
      // Stock at a place that is not among the warehouses has no row to go to and is left out.
      const own = held.get(store);
      if (!own) continue;
      // Only items with something on hand are counted, but value is added regardless. With 5
      // pieces worth 50 and another item at quantity 0 with 0.50 left, the row shows 1 item and
      // 50.50.
      if (qty > 0) own.items++;
      own.value = r2(own.value + value);
    }
  // The sums are spread last so that they replace the zeros before them. The search narrows the
  // rows only after the sums were made.
  const rows = S.warehouses
    .filter((warehouse) => match('warehouses', warehouse.code, warehouse.ar, warehouse.en, warehouse.city))
    .map((warehouse) => ({ ...warehouse, items: 0, value: 0, ...held.get(warehouse.id) }));
  return {
    acts: newButton('warehouse', L('مستودع جديد', 'New warehouse')),
    body: html`
      <div class="toolbar">${searchBox('warehouses')}</div>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          { h: L('المستودع', 'Warehouse'), f: (row) => html`<b>${nm(row)}</b>` },
          { h: L('المدينة', 'City'), f: (row) => row.city },
          { h: L('أصناف بها رصيد', 'Items in stock'), n: true, f: (row) => Q(row.items) },
          { h: L('قيمة المخزون', 'Stock value'), n: true, f: (row) => M(row.value) },
          { h: L('الحالة', 'Status'), f: activePill },
        ],
        rows,
        {
          click: 'mwh',
          empty: firstRecord('warehouse'),
          foot: ['', L('الإجمالي', 'Total'), '', '', M(sum(rows, (row) => row.value)), ''],
        },
      )}
    `,
  };
}

/**
 * The action names `itemcard` and `mwh` are the ones the two tables pass as `click`, so they have
 * to be changed together.
 */
export function install(): void {
  VIEWS.add({ items: itemsView, warehouses: warehousesView });
  ACT.add(null, {
    itemcard: (element) => itemCard(idOf(element)),
    mwh: (element) => masterForm('warehouse', idOf(element)),
  });
}
