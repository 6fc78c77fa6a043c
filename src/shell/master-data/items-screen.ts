/*
 * Keeps the items, both stock goods and services, with their form, list and card. The list and the
 * card take quantities and values from the stock map, which is computed from outside the item
 * record, and fall back to one shared empty stock. Stock movements fix the type of an item, in the
 * form and again on saving. A click on a row opens the card for stock goods and the form for a
 * service.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { acc, item, itemCat } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { nextCode, nextFree } from '../../ledger/numbers.ts';
import type { Item } from '../../ledger/records.ts';
import { itemInUse } from '../../ledger/rules/references.ts';
import { averageOf } from '../../ledger/stock/issue-value.ts';
import { type ItemStock, stockMap } from '../../ledger/stock/stock.ts';
import { checkItemCategory } from '../../ledger/stock/stock-accounts.ts';
import { tax } from '../../ledger/taxes.ts';
import { fact, M, pill, Q, unitPrice, unitPrices } from '../cells.ts';
import { closeButton, openModal } from '../dialog.ts';
import { choices, OPT } from '../options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../registries.ts';
import { fv, match, searchBox, segF, tabHeading } from '../tables/filters.ts';
import { tbl } from '../tables/tables.ts';
import {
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
  nameParts,
  newButton,
} from './master.ts';
import { stockCard, stockCardTable } from './stock-card.ts';

/** Items and services. */

declare module './master.ts' {
  // Gives MASTER.item its type, without any effect at run time.
  interface MasterKinds {
    item: MasterDescriptor<Item>;
  }
}

/** Whether an item has stock movements. Its type can't change any more then. */
const hasMoved = (id: string): boolean => S.moves.some((move) => move.item === id);

MASTER.item = masterKind<Item>('item', {
  coll: 'items',
  one: ['صنف', 'item'],
  // Numbers follow the goods, so a service with a code such as ITM-900 does not make the series
  // jump. If ITM-001 and ITM-002 are services and there are no goods yet, ITM-001 is proposed,
  // found taken, and the search goes on to ITM-003.
  newCode() {
    const goods = S.items.filter((item) => item.type !== 'service');
    const code = nextCode(goods, 'ITM-');
    // Looks at services as well, because a code must be unique among all items.
    const isFree = (wanted: string): boolean => !S.items.some((item) => item.code === wanted);
    // A service may use the code all the same.
    return isFree(code) ? code : nextFree(code, isFree).code;
  },
  // The category is written out here. Older or imported-looking records without one are read as
  // GEN elsewhere in this module.
  defaults: () => ({ type: 'stock', cat: 'GEN', tax: 'S', active: true, unit: 'pcs', unitAr: 'حبة' }),
  inUse: itemInUse,
  wide: true,
  // Built anew on each call, so the label of the price follows the current rate: it says "before
  // VAT" only while the standard rate is not zero.
  fields: () => [
    F('code', 'رمز الصنف', 'Item code', 'text', { ltr: true, req: true }),
    F('type', 'النوع', 'Type', 'sel', {
      opts: OPT.itemTypes,
      // A new item has no id and can't have moved, so its type is open.
      ro: ({ id }) => !!id && hasMoved(id),
    }),
    F('cat', 'التصنيف', 'Category', 'sel', { opts: () => choices(S.itemCats), find: itemCat, req: true }),
    F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true, cls: 'full' }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true, cls: 'span2' }),
    F('unitAr', 'الوحدة', 'Unit (Arabic)'),
    F('unit', 'الوحدة بالإنجليزية', 'Unit (English)', 'text', { ltr: true }),
    tax('S').rate
      ? F('price', 'سعر البيع قبل الضريبة', 'Selling price before VAT', 'num', { min: 0 })
      : F('price', 'سعر البيع', 'Selling price', 'num', { min: 0 }),
    F('cost', 'التكلفة المعيارية', 'Standard cost', 'num', { min: 0 }),
    F('reorder', 'حد إعادة الطلب', 'Reorder level', 'num', { min: 0 }),
    F('tax', 'الضريبة', 'Tax', 'sel', { opts: () => OPT.taxes(), find: tax }),
    F('revAcc', 'حساب الإيراد', 'Revenue account', 'sel', {
      // This field is not required. Left empty, its placeholder points to the revenue account of
      // the category.
      opts: () => OPT.accs((account) => account.type === 'revenue'),
      find: acc,
      ph: L('حسب التصنيف', 'From category'),
    }),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  // An unchanged type passes even when the item has moved, so its other fields can still be
  // edited.
  validate({ type, cat = '' }, id) {
    // The item may have moved since the form was opened.
    if (id && type !== item(id)?.type && hasMoved(id))
      fail(
        'لا يتغير نوع صنف له حركات مخزنية. أضف صنفاً جديداً وأوقف هذا',
        'The type of an item with stock movements cannot be changed. Add a new item and deactivate this one',
      );
    // Runs for new items as well, and after the test of the type, whose message therefore comes
    // first.
    checkItemCategory(id, cat);
  },
});

/**
 * One object, with one map, stands for the stock of many items. It must not be changed in place,
 * or the change would show on the others.
 */
const NOTHING: ItemStock = { qty: 0, value: 0, at: new Map() };

/**
 * Arabic falls back to the English unit, but English does not fall back to the Arabic one. The
 * result can be empty.
 */
const unitOf = (item: Item): string => L(item.unitAr || item.unit || '', item.unit || '');

/** The status badge of an item: inactive, or by its stock. */
function itemState(item: Item, { qty }: ItemStock): string {
  // The order matters. Inactive wins over any stock level, and a service has to leave before the
  // quantity is tested, or its zero would show as bad.
  if (item.active === false) return 'inactive';
  if (item.type === 'service') return 'active';
  // Zero and negative stock are bad even for an item without a reorder level.
  if (qty <= 0) return 'bad';
  // The level itself already warns: with a level of 10, a quantity of 10 gives "warn" and 11 gives
  // "ok". A level of zero or none gives no warning.
  return item.reorder && item.reorder > 0 && qty <= item.reorder ? 'warn' : 'ok';
}

type Row = Item & { stock: ItemStock };

function itemTable(): Html {
  // The keys and defaults here must match those of the buttons in itemsView, as they are the only
  // link between the two.
  const type = fv('items', 'all');
  const category = fv('itemcat', 'all');
  const stock = stockMap();
  // The category falls back to GEN before it is compared, so items without one appear under that
  // filter. The stock is added to a copy of the item.
  const rows = S.items
    .filter(
      (item) =>
        (type === 'all' || item.type === type) &&
        (category === 'all' || (item.cat || 'GEN') === category) &&
        match('items', item.code, item.ar, item.en),
    )
    .map((item) => ({ ...item, stock: stock.get(item.id) ?? NOTHING }));
  const typeOf = ({ type }: Row): string => (type === 'stock' ? L('مخزني', 'Stock') : L('خدمة', 'Service'));
  // An empty unit is dropped before joining, which avoids a dangling dot: "Stock · pcs", but just
  // "Stock" without a unit.
  const typeAndUnit = (row: Row): string => [typeOf(row), unitOf(row)].filter(Boolean).join(' · ');
  // A category that gives no name is shown as a dash and not as an empty tag.
  const categoryTag = ({ cat }: Row): Piece => {
    const name = nm(itemCat(cat || 'GEN'));
    return name ? html`<span class="tag">${name}</span>` : '—';
  };
  /** A cell that only stock items have. */
  const stocked = (cell: (row: Row) => Html) => (row: Row) => row.type === 'stock' && cell(row);
  // The price columns get the whole set of rows along with the way to read a price. The total
  // follows the filters, and a row without stock adds zero to it.
  return tbl<Row>(
    [
      { h: L('الرمز', 'Code'), f: codeCell },
      {
        h: L('الصنف', 'Item'),
        f: (row) => html`<b>${nm(row)}</b><span class="s">${typeAndUnit(row)}</span>`,
        parts: [...nameParts(), { h: L('النوع', 'Type'), value: typeOf }, { h: L('الوحدة', 'Unit'), value: unitOf }],
      },
      { h: L('التصنيف', 'Category'), minor: 1, f: categoryTag },
      { h: L('سعر البيع', 'Price'), n: true, f: unitPrices(rows, (row) => row.price) },
      { h: L('الرصيد', 'On hand'), n: true, f: (row) => (row.type === 'stock' ? Q(row.stock.qty) : '—') },
      { h: L('متوسط التكلفة', 'Avg cost'), n: true, f: stocked(unitPrices(rows, (row) => averageOf(row, row.stock))) },
      { h: L('القيمة', 'Value'), n: true, f: stocked((row) => M(row.stock.value)) },
      { h: L('الحالة', 'Status'), f: (row) => pill(itemState(row, row.stock)) },
    ],
    rows,
    {
      click: 'itemcard',
      empty: firstRecord('item'),
      foot: ['', L('الإجمالي', 'Total'), '', '', '', '', M(sum(rows, (row) => row.stock.value)), ''],
    },
  );
}

/**
 * The category buttons appear from the second category on, since a single one leaves nothing to
 * choose.
 */
function itemsView(): ViewResult {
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
      ${itemTable()}
    `,
  };
}

function itemCard(id: string): void {
  const stored = item(id);
  // An id that finds no item goes the same way as a service. Past this point the item is known to
  // exist and to be a stock item.
  if (stored?.type !== 'stock') {
    masterForm('item', id);
    return;
  }
  // An item that has no entry in the stock map still gets a card, with zero figures.
  const stock = stockMap().get(id) ?? NOTHING;
  // The facts run over the warehouses and not over the stock, so a warehouse that has none of the
  // item is listed too. The movements below are those of all warehouses, as no warehouse is
  // passed.
  openModal({
    title: html`${nm(stored)} <span class="num muted">${stored.code}</span>`,
    cls: 'wide',
    body: html`
      ${CARD_TOP('item', stored)}
      <dl class="facts">
        ${S.warehouses.map((warehouse) => fact(nm(warehouse), html`${Q(stock.at.get(warehouse.id)?.qty)} ${unitOf(stored)}`))}
        ${fact(L('متوسط التكلفة', 'Average cost'), unitPrice(averageOf(stored, stock)))}
        ${fact(L('قيمة المخزون', 'Stock value'), M(stock.value))}
      </dl>
      ${CARD_PANELS('item', stored)}
      ${tabHeading(L('بطاقة الصنف (حركة المخزون)', 'Stock card (movements)'))}
      ${stockCardTable(stockCard(id))}
    `,
    foot: html`
      ${CARD_BUTTONS('item', stored)}
      <button class="btn" data-a="medit" data-k="item" data-id="${id}">${L('تعديل', 'Edit')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

export function install(): void {
  VIEWS.add({ items: itemsView });
  // Viewing rights are enough to open the card or form from the list.
  ACT.add('inv.view', { itemcard: (element) => itemCard(idOf(element)) });
}
