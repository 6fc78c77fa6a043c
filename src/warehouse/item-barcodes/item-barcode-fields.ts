/*
 * Builds the barcode parts of the item form, the item card and the list of items, and hooks them
 * into the shared registries. On saving, the entered values pass checkItemCodes, and the saved
 * record then goes to completeBarcode, which fills a missing barcode. The buttons drawn here carry
 * action names and ids in data attributes and do nothing until handlers are registered under those
 * names.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { CENTURY_DAYS } from '../../ledger/dates.ts';
import { fmtQ } from '../../ledger/money.ts';
import type { Item } from '../../ledger/records.ts';
import type { ItemPack } from '../../output/item-barcodes.rules.ts';
import { ico } from '../../shell/icons.ts';
import { CARD_BUTTONS, CARD_PANELS, CARD_TOP, F, fieldsBefore, MASTER } from '../../shell/master-data/master.ts';
import { VIEWS } from '../../shell/registries.ts';
import { barcode } from '../codes/barcode.ts';
import { slotPanel } from '../tracking/stock-locations.ts';
import { checkItemCodes, completeBarcode, hasMoves } from './item-barcodes.ts';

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
    // The empty value stands for no tracking, which checkItemCodes treats the same as a missing
    // one.
    opts: () => [
      ['', L('بدون', 'None')],
      ['lot', L('بالتشغيلة وتاريخ الانتهاء', 'By lot and expiry')],
      ['serial', L('بالرقم التسلسلي', 'By serial number')],
    ],
    // This mirrors the rule in checkItemCodes, which refuses a change of tracking on an item with
    // movements. The form shows the lock early; the check enforces it on saving.
    ro: ({ id }) => !!id && hasMoves(id),
  }),
  F('shelf', 'مدة الصلاحية (يوم)', 'Shelf life (days)', 'num', { max: CENTURY_DAYS, ph: L('اختياري', 'Optional') }),
];

/** The name of a pack with its units. */
export const packName = ({ name, qty }: ItemPack): string => `${name || L('عبوة', 'Pack')} × ${fmtQ(qty)}`;

/**
 * Codes are unique across items and packs when they are added, so the code in data-k is enough for
 * removePack to find the pack within its item.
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
const bcItemPanel = (item: Readonly<Item>): Html => html`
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
 * On the list there is no single item, so the id is left empty and the data-id attribute is
 * dropped.
 */
const labelsButton = (action: string, id = ''): Html => html`
  <button class="btn" data-a="${action}"${id && html` data-id="${id}"`}>
    ${ico('label', 16)}
    <span class="lbl">${L('ملصقات', 'Labels')}</span>
  </button>
`;

export function install(): void {
  // The barcode fields go in front of the 'active' field, after whatever earlier wrappers have
  // contributed there.
  MASTER.item.fields.wrap('barcodes', (earlier) => () => fieldsBefore('active', earlier(), ...fields()));
  // checkItemCodes comes last because it may also write: it clears the tracking of a service in
  // the entered values.
  MASTER.item.validate.wrap('barcodes', (earlier) => (entered, id) => {
    earlier(entered, id);
    checkItemCodes(entered, id);
  });
  // The barcode is generated after saving and not during the check, so a refused form uses up no
  // number.
  MASTER.item.afterSave.wrap('barcodes', (earlier) => (record, isNew) => {
    earlier(record, isNew);
    completeBarcode(record);
  });
  // The three card hooks are asked about records of other kinds as well and answer undefined for
  // those, which is also why the record needs a cast.
  CARD_TOP.add('barcodes', (kind, record) => (kind === 'item' ? bcItemPanel(record as Item) : undefined));
  CARD_PANELS.add('stock locations', (kind, record) => (kind === 'item' ? slotPanel(record as Item) : undefined));
  CARD_BUTTONS.add('barcodes', (kind, { id }) => (kind === 'item' ? labelsButton('bclblitem', id) : undefined));
  // The earlier view is built anew at each call, and the label button is put before its own
  // actions. A result without a body has no place for it and is returned as it came.
  VIEWS.wrap('items', 'barcodes', (earlier) => () => {
    const view = earlier();
    return 'body' in view ? { ...view, acts: html`${labelsButton('bclblitems')}${view.acts}` } : view;
  });
}
