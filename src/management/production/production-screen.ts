/*
 * Lists the production orders with key figures, and opens an order either in an editor or as a
 * read-only card, depending on its status. Form fields are the working state of the editor:
 * `typedOrder` reads them into an `OrderInput`, which feeds the preview, saving a draft and
 * producing alike. A change of bill, quantity or warehouse redraws the tracking fields and the
 * preview from that same input. Stock and ledger are changed only by `saveOrder`, `produce` and
 * `cancelProduction`, which the registered actions call through `finish`.
 */
import { newButton, newestFirst } from '../../documents/document-list.ts';
import { type Html, html, NONE, type Piece } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { NO_END, todayISO, ymOf } from '../../ledger/dates.ts';
import { item, openBooks, wh } from '../../ledger/lookups.ts';
import { r4, sum } from '../../ledger/money.ts';
import type { Item } from '../../ledger/records.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { D, docNo, fact, kpis, M, Q, unitPrice, unitPrices } from '../../shell/cells.ts';
import { ask, askPlace, closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, inp, type Option, sel, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { OPT, recordSel } from '../../shell/options.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { ofRecord } from '../../tenancy/rights.ts';
import { serialsHint, serialsIn } from '../../warehouse/tracking/tracking.ts';
import { type StatusText, statusDot } from '../status-dot.ts';
import { bom, bomCost } from './bill-of-materials.ts';
import type { ProductionOrder } from './production.rules.ts';
import { cancelProduction, type OrderInput, pord, produce, saveOrder } from './production.ts';

/** Orders that make products in a warehouse, from materials by a bill of materials. */

const STATES: Record<ProductionOrder['status'], StatusText> = {
  draft: ['مسودة', 'Draft'],
  posted: ['منفّذ', 'Produced', 'g'],
  cancelled: ['ملغى', 'Cancelled', 'r'],
};

const orderState = ({ status }: ProductionOrder): Html => statusDot(STATES[status]);

/** The product of an order. A draft follows its bill of materials. */
const productOf = (order: Readonly<ProductionOrder>): string => nm(item(order.item ?? bom(order.bom)?.item)) || '—';

/** The cells with the unit costs of these orders. Drafts have none. */
function unitCosts(orders: readonly ProductionOrder[]): (order: ProductionOrder) => Piece {
  // Drafts carry no `total` until they are produced, so it counts as 0 here and the returned
  // function shows a dash for them. A cancelled order keeps its total and still shows its cost.
  const cost = unitPrices(orders, ({ total = 0, qty }) => r4(total / qty));
  return (order) => (order.total ? cost(order) : '—');
}

/* The list */

function productionFigures(): Html {
  const month = ymOf(todayISO());
  // Both figures of the month go by the date of the order, not by when it was produced. Cancelled
  // orders drop out, since their stock and entries were taken back.
  const made = S.prodOrders.filter(({ status, date }) => status === 'posted' && ymOf(date) === month);
  return kpis([
    [L('أوامر منفّذة هذا الشهر', 'Orders produced this month'), made.length],
    [
      L('قيمة الإنتاج هذا الشهر', 'Production value this month'),
      M(
        sum(made, (order) => order.total),
        0,
      ),
    ],
    [
      L('رصيد الإنتاج تحت التشغيل', 'Work in progress balance'),
      M(bal(openBooks.role('wip') ?? ''), 0),
      L('يجب أن يكون صفراً بعد كل أمر', 'Should be zero after each order'),
    ],
    [L('قوائم المواد', 'Bills of materials'), S.boms.length],
  ]);
}

/**
 * `poedit` serves both the button for a new order and a click on a row; `openOrder` tells them
 * apart by whether the id is found.
 */
const productionView = (): ViewResult => ({
  acts: html`
    <button class="btn" data-a="go" data-r="boms">
      ${ico('layers', 16)}
      <span class="lbl">${L('قوائم المواد', 'Bills of materials')}</span>
    </button>
    ${newButton('poedit', L('أمر إنتاج', 'Production order'))}
  `,
  body: html`
    ${productionFigures()}
    <section class="panel">
      <header class="ph">
        <h2>${L('أوامر الإنتاج', 'Production orders')}</h2>
      </header>
      ${tbl(
        [
          { h: L('الرقم', 'No.'), f: (order) => docNo(order.no) },
          { h: L('التاريخ', 'Date'), f: (order) => D(order.date) },
          { h: L('المنتج', 'Product'), f: productOf },
          { h: L('الكمية', 'Qty'), n: true, f: (order) => Q(order.qty) },
          { h: L('التكلفة الكلية', 'Total cost'), n: true, f: (order) => (order.total ? M(order.total) : '—') },
          { h: L('تكلفة الوحدة', 'Unit cost'), n: true, minor: 1, f: unitCosts(S.prodOrders) },
          { h: L('الحالة', 'Status'), f: orderState },
        ],
        newestFirst(S.prodOrders),
        { click: 'poedit', emptyT: L('لا توجد أوامر إنتاج', 'No production orders') },
      )}
    </section>
  `,
});

/* The editor of a draft */

/** The goods whose numbers have to be entered. Of materials with lots, those that expire first are taken. */
function trackedItems(id: string): Readonly<Item>[] {
  const bill = bom(id);
  // The set keeps an item that stands on several lines from getting two fields with the same id.
  // Without a bill it holds just `undefined`, which yields no goods below.
  const needed = new Set([bill?.item, ...(bill?.lines ?? []).map((line) => line.item)]);
  return [...needed].flatMap((id) => {
    const goods = item(id);
    // Serial numbers are asked for the product and for materials, a lot only for the product,
    // because its lot comes into being with this order. A lot-tracked material gets no field.
    return goods?.track === 'serial' || (goods?.track === 'lot' && id === bill?.item) ? [goods] : [];
  });
}

/**
 * Has to build the same field ids from the same `trackedItems` as `trackingFields`, or entered
 * numbers are lost. Nothing is checked here: a draft may be incomplete, and `produce` refuses what
 * is missing.
 */
const typedOrder = (): OrderInput => ({
  bom: v('po_bom'),
  qty: vn('po_qty'),
  wh: v('po_wh'),
  date: v('po_date'),
  tracked: trackedItems(v('po_bom')).map(({ id, track }) =>
    track === 'serial'
      ? { item: id, sns: serialsIn(v(`po_sns_${id}`)) }
      : { item: id, lot: v(`po_lot_${id}`), exp: v(`po_exp_${id}`) },
  ),
});

const trackingFields = ({ bom: id, tracked = [] }: OrderInput): Html[] =>
  trackedItems(id).map((goods) => {
    // Matched by item and not by position, so that numbers already entered stay with their goods
    // when another bill brings a different set of fields.
    const { sns = [], lot, exp } = tracked.find((entered) => entered.item === goods.id) ?? {};
    if (goods.track === 'lot')
      return html`
        ${fld(L('رقم التشغيلة', 'Lot no.'), inp(`po_lot_${goods.id}`, lot, { ltr: true }), '', true)}
        ${fld(L('تاريخ الانتهاء', 'Expiry date'), inp(`po_exp_${goods.id}`, exp, { type: 'date', max: NO_END }))}
      `;
    const caption = html`${L('الأرقام التسلسلية · ', 'Serial numbers · ')}${nm(goods)}`;
    return fld(caption, area(`po_sns_${goods.id}`, sns.join('\n'), { ltr: true, ph: serialsHint() }), 'span2', true);
  });

/** What the order would take and cost. */
function preview({ bom: id, qty, wh: place }: OrderInput): Html {
  const bill = bom(id);
  // Written as a negation so that NaN is turned away as well as zero and negative quantities. The
  // unit cost below divides by `qty` and relies on this.
  if (!bill || !(qty > 0)) return NONE;
  // One stock map serves both the costs and the available quantities, so the two columns speak of
  // the same moment.
  const stock = stockMap();
  const cost = bomCost(bill, qty, stock);
  // Counts the chosen warehouse only, as the check in `produce` does. Stock elsewhere doesn't
  // help: 100 pipes in another warehouse still show 0 here. The marking of a shortage is just a
  // warning; the refusal comes when the order is produced.
  const available = (material: string): number => stock.get(material)?.at.get(place)?.qty ?? 0;
  return html`
    ${tbl(
      [
        { h: L('الخامة', 'Material'), f: (line) => nm(item(line.item)) },
        { h: L('المطلوب', 'Needed'), n: true, f: (line) => Q(line.qty) },
        {
          h: L('المتاح', 'Available'),
          n: true,
          f: (line) => html`<span class="${available(line.item) < line.qty && 'worse'}">${Q(available(line.item))}</span>`,
        },
        { h: L('التكلفة', 'Cost'), n: true, f: (line) => M(line.value) },
      ],
      cost.mats,
    )}
    <dl class="facts">
      ${fact(L('الخامات', 'Materials'), M(cost.mat))}
      ${fact(L('العمالة', 'Labour'), M(cost.lab))}
      ${fact(L('مصاريف صناعية', 'Overhead'), M(cost.ovh))}
      ${fact(L('تكلفة الوحدة', 'Unit cost'), unitPrice(r4(cost.total / qty)))}
    </dl>
  `;
}

function poPreview(): void {
  // The form is read before either part is redrawn, because the first redraw replaces the very
  // fields that hold the lots and serial numbers. The date has no part in this: neither the
  // tracking fields nor the preview depend on it.
  const order = typedOrder();
  redraw('potrk', html`${trackingFields(order)}`);
  redraw('popv', preview(order));
}

function orderEditor(known?: Readonly<ProductionOrder>): void {
  const bills = S.boms.map((bill): Option => [bill.id, `${bill.code} · ${nm(item(bill.item))}`]);
  const warehouses = OPT.whs();
  // A new order starts with quantity 0, which the field shows as empty and for which the preview
  // stays blank. The warehouse falls back to an empty string when there is none to choose.
  const order: OrderInput = known ?? { bom: '', qty: 0, wh: String(warehouses[0]?.[0] ?? ''), date: todayISO() };
  openModal({
    cls: 'mid',
    title: L('أمر إنتاج', 'Production order'),
    body: html`
      <div class="fgrid">
        ${fld(L('قائمة المواد', 'Bill of materials'), sel('po_bom', bills, order.bom, { ph: '—', on: 'popv' }), 'span2', true)}
        ${fld(
          L('الكمية المطلوب إنتاجها', 'Quantity to produce'),
          inp('po_qty', order.qty || '', { type: 'number', min: 0, on: 'popv' }),
          '',
          true,
        )}
        ${fld(L('المستودع', 'Warehouse'), recordSel('po_wh', warehouses, order.wh, wh, { on: 'popv' }), 'span2', true)}
        ${fld(L('التاريخ', 'Date'), inp('po_date', order.date, { type: 'date' }), '', true)}
      </div>
      <div class="fgrid" id="potrk">${trackingFields(order)}</div>
      <div class="panel" id="popv">${preview(order)}</div>
    `,
    foot: html`
      <button class="btn primary" data-a="popost" data-id="${known?.id}">${L('تنفيذ وترحيل', 'Produce and post')}</button>
      <button class="btn" data-a="posave" data-id="${known?.id}">${L('حفظ مسودة', 'Save draft')}</button>
      ${closeButton()}
    `,
  });
}

/* The card of an order that was produced */

function orderCard(order: Readonly<ProductionOrder>): void {
  // Shows the figures stored with the order when it was produced, so later changes to the bill or
  // to material costs don't alter them. Only a posted order offers cancelling.
  openModal({
    title: html`${L('أمر إنتاج ', 'Production order ')}<span class="num">${order.no}</span> ${orderState(order)}`,
    body: html`
      <dl class="facts">
        ${fact(L('المنتج', 'Product'), productOf(order))}
        ${fact(L('الكمية', 'Quantity'), Q(order.qty))}
        ${fact(L('الخامات', 'Materials'), M(order.mat))}
        ${fact(L('العمالة والمصاريف', 'Labour & overhead'), M(order.conv))}
        ${fact(L('التكلفة الكلية', 'Total cost'), M(order.total))}
        ${fact(L('تكلفة الوحدة', 'Unit cost'), unitCosts([order])(order))}
      </dl>
      ${askPlace}
    `,
    foot: html`
      ${
        order.status === 'posted' &&
        html`<button class="btn danger" data-a="pocancelask" data-id="${order.id}">${L('إلغاء الأمر', 'Cancel order')}</button>`
      }
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

function openOrder(id: string): void {
  const known = pord(id);
  // Only drafts can be edited, and `saveOrder` refuses the others too. An id that isn't found
  // opens an empty editor for a new order.
  if (known && known.status !== 'draft') orderCard(known);
  else orderEditor(known);
}

/**
 * Changes nothing itself. Confirming runs the `pocancel` action with the same id.
 */
const askCancel = (id: string): void =>
  ask(
    L(
      'تعود الخامات إلى المخزون ويخرج منه المنتج التام. متابعة؟',
      'The materials go back to stock and the finished product leaves it. Continue?',
    ),
    'pocancel',
    id,
    L('نعم، ألغِ الأمر', 'Yes, cancel the order'),
  );

export function install(): void {
  VIEWS.add({ production: productionView });
  ON.add({ popv: poPreview });
  // Opening, saving a draft and posting are registered under separate rights, so someone who may
  // prepare orders doesn't thereby get to produce or cancel them.
  ACT.add(ofRecord.inv, { poedit: (element) => openOrder(idOf(element)) });
  ACT.add('inv.create', {
    posave: (button) => finish(() => saveOrder(idOf(button), typedOrder()), L('حُفظت المسودة', 'Draft saved')),
  });
  ACT.add('inv.post', {
    // Takes the form as it stands, so a draft needn't be saved first. Saving and producing are one
    // atomic step: after a refusal the stored draft is as it was before.
    popost: (button) =>
      finish(
        () => produce(idOf(button), typedOrder()),
        L('تم تنفيذ أمر الإنتاج وترحيل قيوده', 'Production order produced and posted'),
      ),
    pocancelask: (button) => askCancel(idOf(button)),
    pocancel: (button) => finish(() => cancelProduction(idOf(button)), L('أُلغي أمر الإنتاج', 'Production order cancelled')),
  });
}
