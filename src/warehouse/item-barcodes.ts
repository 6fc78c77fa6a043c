/*
 * Adds barcodes, packs and labels to the item form, the item card and the list of items. install
 * hooks the fields, panels, buttons and handlers into shared registries, and a button finds its
 * handler through its data-a name, with the item id in data-id. Changes to an item run through
 * changeItem, which opens the card again so that the panel shows the new state. The pack dialog
 * hands its values over through its input ids, so these must match what the save handler reads.
 */
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L, ltr, nm } from '../kernel/texts.ts';
import { fmtQ, r2 } from '../ledger/money.ts';
import type { Item } from '../ledger/records.ts';
import type { ItemPack } from '../output/item-barcodes.rules.ts';
import { closeButton, openModal } from '../shell/dialog.ts';
import { fld, inp, put, v, vn } from '../shell/fields.ts';
import { guard } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { CARD_BUTTONS, CARD_PANELS, CARD_TOP, F, fieldsBefore, MASTER } from '../shell/master.ts';
import { toast } from '../shell/messages.ts';
import { ACT, act, idOf, VIEWS } from '../shell/registries.ts';
import { match } from '../shell/tables.ts';
import { barcode } from './barcode.ts';
import { addPack, checkItemCodes, completeBarcode, existingItem, generateBarcode, hasMoves, removePack } from './item-codes.ts';
import { labelsDialog } from './label-dialog.ts';
import { type LabelRow, lblItem } from './labels.ts';
import { scanHook } from './scan-dispatch.ts';
import { scanOk } from './scan-feedback.ts';
import { slotPanel } from './stock-locations.ts';

/** Barcodes on the item form, the item card and the list of items. */

const fields = () => [
  F('codes', 'الباركود والتتبع', 'Barcode & tracking', 'sec', {
    hint: L(
      'اترك الباركود فارغاً ليولّده النظام. التتبع بالتشغيلة يطلب رقم التشغيلة وتاريخ الانتهاء في كل استلام، وبالرقم التسلسلي يتتبع كل قطعة.',
      'Leave the barcode empty to generate one. Lot tracking asks for the lot and expiry on every receipt; serial tracking follows each unit.',
    ),
  }),
  F('barcode', 'الباركود', 'Barcode', 'text', { ltr: true, ph: L('يُولَّد تلقائياً', 'Generated automatically') }),
  F('track', 'التتبع', 'Tracking', 'sel', {
    opts: () => [
      ['', L('بدون', 'None')],
      ['lot', L('بالتشغيلة وتاريخ الانتهاء', 'By lot and expiry')],
      ['serial', L('بالرقم التسلسلي', 'By serial number')],
    ],
    // A new item has no id yet, so its tracking stays open to choice. A saved item is locked as
    // soon as it has movements.
    ro: ({ id }) => !!id && hasMoves(id),
  }),
  F('shelf', 'مدة الصلاحية (يوم)', 'Shelf life (days)', 'num', { ph: L('اختياري', 'Optional') }),
];

/** The name of a pack with its units. */
export const packName = ({ name, qty }: ItemPack): string => `${name || L('عبوة', 'Pack')} × ${fmtQ(qty)}`;

/**
 * The button carries the pack code as well as the item id, because bcpackdel removes a pack by its
 * code and not by its position in the list.
 */
const packRow = (item: Readonly<Item>, pack: ItemPack): Html => html`
  <li>
    <span>${packName(pack)} · <span class="num">${pack.code}</span></span>
    <button
      class="btn ghost icon sm"
      data-a="bcpackdel"
      data-id="${item.id}"
      data-k="${pack.code}"
      aria-label="${L('حذف', 'Remove')} ${ltr(pack.code)}"
    >
      ${ico('x', 15)}
    </button>
  </li>
`;

/** The barcodes of an item, on top of its card. */
export const bcItemPanel = (item: Readonly<Item>): Html => html`
  <section class="barcodes">
    <figure>
      ${
        item.barcode
          ? html`${barcode(item.barcode, { h: 46 })}<figcaption class="num">${item.barcode}</figcaption>`
          : html`<p class="muted">${L('لا يوجد باركود', 'No barcode')}</p>`
      }
    </figure>
    <div>
      <b>${L('باركود العبوات', 'Pack barcodes')}</b>
      ${
        item.packs?.length
          ? html`<ul>${item.packs.map((pack) => packRow(item, pack))}</ul>`
          : html`
            <p class="hint">
              ${L(
                'لا توجد. أضف باركود الكرتونة ليُحسب عدد قطعها عند المسح.',
                'None. Add the carton barcode so a scan counts all its units.',
              )}
            </p>
          `
      }
      <div class="row">
        <button class="btn sm" data-a="bcpacknew" data-id="${item.id}">${ico('plus', 15)}${L('عبوة', 'Pack')}</button>
        ${
          !item.barcode &&
          html`<button class="btn sm" data-a="bcgen" data-id="${item.id}">${L('توليد باركود', 'Generate barcode')}</button>`
        }
      </div>
    </div>
  </section>
`;

/**
 * The title looks the item up before anything opens. The id travels on in the save button, as the
 * dialog keeps no state of its own.
 */
function packDialog(id: string): void {
  openModal({
    title: L('باركود عبوة · ', 'Pack barcode · ') + nm(existingItem(id)),
    body: html`
      <div class="fgrid">
        ${fld(L('اسم العبوة', 'Pack name'), inp('bp_name', L('كرتونة', 'Carton')))}
        ${fld(L('عدد القطع', 'Units'), inp('bp_qty', 12, { type: 'number' }), '', true)}
        ${fld(L('الباركود (امسحه أو اكتبه)', 'Barcode (scan or type)'), inp('bp_code', '', { ltr: true }), 'span2')}
      </div>
      <p class="hint">${L('اتركه فارغاً لتوليد باركود داخلي.', 'Leave it empty to generate an internal barcode.')}</p>
    `,
    foot: html`
      <button class="btn primary" data-a="bcpacksave" data-id="${id}">${L('حفظ', 'Save')}</button>
      ${closeButton()}
    `,
  });
  // A scan just fills the field. The pack is stored when the save button is pressed, so name and
  // units can still be corrected after scanning.
  scanHook('bp_code', (code) => {
    put('bp_code', code);
    return scanOk();
  });
}

/** Runs a change of an item and opens its card again. */
function changeItem(id: string, run: () => void, done?: string): void {
  // run returns nothing, so the wrapper returns true once run has finished. That value is what
  // tells success from a run that broke off.
  const isDone = guard(() => {
    run();
    return true;
  }, done);
  // After a failure the card is not reopened, which leaves the entries of an open dialog in place.
  if (isDone) act('itemcard', { id });
}

/** The labels of an item and its packs, which are printed only when asked for. */
const itemLabels = (item: Readonly<Item>): LabelRow[] => [
  lblItem(item),
  ...(item.packs ?? []).map((pack) => ({
    title: `${nm(item)} · ${packName(pack)}`,
    code: pack.code,
    price: r2((item.price || 0) * pack.qty),
    n: 0,
  })),
];

function listLabels(): void {
  // An item without an active flag counts as active, since just an explicit false excludes it. The
  // match call applies the filter of the 'items' list, so labels follow what the user has narrowed
  // the list to.
  const items = S.items.filter(
    (item) => item.active !== false && item.type === 'stock' && match('items', item.code, item.ar, item.en),
  );
  if (items.length)
    labelsDialog(
      items.map((item) => lblItem(item)),
      { title: L('ملصقات الأصناف', 'Item labels') },
    );
  else toast(L('لا توجد أصناف', 'No items'), true);
}

/**
 * The list button passes no id and then gets no data-id attribute; the card button passes the id
 * of its item.
 */
const labelsButton = (action: string, id = ''): Html => html`
  <button class="btn" data-a="${action}"${id && html` data-id="${id}"`}>
    ${ico('label', 16)}
    <span class="lbl">${L('ملصقات', 'Labels')}</span>
  </button>
`;

export function install(): void {
  // The fields are built inside the inner function, so their texts are looked up at each call and
  // not once at installation.
  MASTER.item.fields.wrap('barcodes', (earlier) => () => fieldsBefore('active', earlier(), ...fields()));
  // Earlier checks run first. If one of them throws, the barcode checks are not reached.
  MASTER.item.validate.wrap('barcodes', (earlier) => (entered, id) => {
    earlier(entered, id);
    checkItemCodes(entered, id);
  });
  MASTER.item.afterSave.wrap('barcodes', (earlier) => (record, isNew) => {
    earlier(record, isNew);
    completeBarcode(record);
  });
  // These registries serve cards of other kinds too, so undefined is returned for them. The cast
  // to Item rests on the kind check before it.
  CARD_TOP.add('barcodes', (kind, record) => (kind === 'item' ? bcItemPanel(record as Item) : undefined));
  CARD_PANELS.add('stock locations', (kind, record) => (kind === 'item' ? slotPanel(record as Item) : undefined));
  CARD_BUTTONS.add('barcodes', (kind, { id }) => (kind === 'item' ? labelsButton('bclblitem', id) : undefined));
  VIEWS.wrap('items', 'barcodes', (earlier) => () => {
    const view = earlier();
    // A view without a body is passed on unchanged. Otherwise the label button goes in front of
    // the actions the view already has.
    return 'body' in view ? { ...view, acts: html`${labelsButton('bclblitems')}${view.acts}` } : view;
  });
  ACT.add(null, {
    bclblitem(button) {
      const item = existingItem(idOf(button));
      // Pack labels are priced by their units: an item at 2.5 in a pack of 12 gives 30, and a
      // missing price counts as 0.
      labelsDialog(itemLabels(item), { title: L('ملصقات ', 'Labels · ') + nm(item) });
    },
    bclblitems: listLabels,
  });
  // Handlers that lead to a change of an item are registered under 'inv.create', while the label
  // handlers above, which just read items, are registered under null.
  ACT.add('inv.create', {
    bcgen(button) {
      const id = idOf(button);
      changeItem(id, () => generateBarcode(id), L('تم توليد الباركود', 'Barcode generated'));
    },
    bcpacknew: (button) => packDialog(idOf(button)),
    bcpacksave(button) {
      const id = idOf(button);
      // The fields are read before changeItem runs, because the item card is opened right after
      // the change.
      const pack = { name: v('bp_name'), qty: vn('bp_qty'), code: v('bp_code') };
      changeItem(id, () => addPack(id, pack), L('تمت إضافة العبوة', 'Pack added'));
    },
    bcpackdel(button) {
      const id = idOf(button);
      changeItem(id, () => removePack(id, button.dataset['k'] ?? ''));
    },
  });
}
