/*
 * Handles the buttons for pack barcodes, generated barcodes and labels. A click arrives with the
 * item id in its data attributes; changes go through changeItem, which reopens the item card after
 * success, while labels are turned into rows and handed to labelsDialog. The pack dialog and its
 * save handler share nothing but the input ids bp_name, bp_qty and bp_code, so these must be
 * renamed together.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { consumerPrice } from '../../ledger/posting/lines.ts';
import type { Item } from '../../ledger/records.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, put, v, vn } from '../../shell/fields.ts';
import { succeeded } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, act, idOf } from '../../shell/registries.ts';
import { match } from '../../shell/tables/filters.ts';
import { labelsDialog } from '../labels/label-dialog.ts';
import { type LabelRow, lblItem } from '../labels/labels.ts';
import { scanHook } from '../scan/scan-dispatch.ts';
import { scanOk } from '../scan/scan-feedback.ts';
import { packName } from './item-barcode-fields.ts';
import { addPack, existingItem, generateBarcode, removePack } from './item-barcodes.ts';

/** Packs with barcodes of their own, and the labels of items. */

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
  // Scanning into the dialog replaces the content of the code field and saves nothing yet.
  scanHook('bp_code', (code) => {
    put('bp_code', code);
    return scanOk();
  });
}

/** Runs a change of an item and opens its card again. */
function changeItem(id: string, run: () => void, done?: string): void {
  // A refusal thrown by run, such as a code that is already used, skips the reopening, so the user
  // can correct the entry.
  if (succeeded(run, done)) act('itemcard', { id });
}

/** The labels of an item and its packs, which are printed only when asked for. */
const itemLabels = (item: Readonly<Item>): LabelRow[] => [
  lblItem(item),
  ...(item.packs ?? []).map((pack) => ({
    title: `${nm(item)} · ${packName(pack)}`,
    code: pack.code,
    price: consumerPrice(item, pack.qty),
    n: 0,
  })),
];

function listLabels(): void {
  // Services are left out, as are items switched off explicitly; a missing active flag counts as
  // active.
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

export function install(): void {
  ACT.add(null, {
    bclblitem(button) {
      const item = existingItem(idOf(button));
      // Pack rows come with n 0. labelsDialog fills in 1 just where the count is missing, so the 0
      // survives and packs print nothing until copies are entered.
      labelsDialog(itemLabels(item), { title: L('ملصقات ', 'Labels · ') + nm(item) });
    },
    bclblitems: listLabels,
  });
  ACT.add('inv.create', {
    bcgen(button) {
      const id = idOf(button);
      changeItem(id, () => generateBarcode(id), L('تم توليد الباركود', 'Barcode generated'));
    },
    bcpacknew: (button) => packDialog(idOf(button)),
    bcpacksave(button) {
      const id = idOf(button);
      // An empty code is passed on as it is; addPack replaces it with a generated one.
      const pack = { name: v('bp_name'), qty: vn('bp_qty'), code: v('bp_code') };
      changeItem(id, () => addPack(id, pack), L('تمت إضافة العبوة', 'Pack added'));
    },
    bcpackdel(button) {
      const id = idOf(button);
      // No success text is passed here; the reopened card shows the shorter list.
      changeItem(id, () => removePack(id, button.dataset['k'] ?? ''));
    },
  });
}
