/*
 * Resolves a scanned code and opens the card, view or message that fits what it stands for.
 * `scanLookup` is the way in: it passes a known code to `showResult`, which checks the user's
 * rights and picks the dialog, and an unknown one to `bcUnknown`. From there a user with the right
 * to create can link the code to an item, after which the same code is looked up again. Nothing is
 * stored here except through `linkCode`.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { wh } from '../../ledger/lookups.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { fact, M, Q } from '../../shell/cells.ts';
import { lazySel } from '../../shell/choices.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, sel, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, act } from '../../shell/registries.ts';
import { can, canRoute } from '../../tenancy/rights.ts';
import { binCard } from '../bins/bin-card.ts';
import { bcResolve, type ScannedItem, type ScanResult } from '../codes/code-resolver.ts';
import { bcBinCode } from '../codes/printed-codes.ts';
import { isPrintable, linkCode } from '../item-barcodes/item-barcodes.ts';
import { palCard } from '../pallets/pallet-card.ts';
import { bcBeep, scanOk } from '../scan/scan-feedback.ts';
import { slotPanel } from '../tracking/stock-locations.ts';
import { clientItemCard } from './client-item-card.ts';

/** Shows what a scanned code is when no screen waits for it. */

/** What a code stands for. */
export function scanName(result: ScanResult): string {
  // There is no default case on purpose of type checking: with `string` as the return type, a new
  // kind of `ScanResult` without a case here is reported by the compiler.
  switch (result.t) {
    case 'item':
      return nm(result.item);
    case 'asset':
      return nm(result.asset);
    case 'pallet':
      return result.pallet.lpn;
    case 'bin':
      return bcBinCode(result.bin);
    case 'wsku':
      return nm(result.sku);
    case 'loc':
      return result.name;
    case 'sdoc':
      return result.doc.no;
  }
}

/**
 * A missing or empty value is handed on as it is, without a span around it, so that `fact`
 * receives no markup for a lot, expiry or serial number that the code didn't carry.
 */
const code = (value: string | undefined): Piece => value && html`<span class="num">${value}</span>`;

/**
 * Beside the item itself, the scan may have brought a pack, lot, expiry or serial number. `snAt`
 * is where the unit with that serial number is, and the note at the top appears only when it is
 * given.
 */
function itemDialog({ item, pack, lot, exp, sn, snAt }: ScannedItem): void {
  const isStock = item.type === 'stock';
  // Stock is looked up only for stock items; for other types the warehouse rows, the slots and the
  // item card button are left out as well. A warehouse without an entry in the map still gets its
  // row, with an undefined quantity passed to `Q`.
  const stock = isStock ? stockMap().get(item.id) : undefined;
  openModal({
    title: html`${nm(item)} <span class="num muted">${item.code}</span>`,
    cls: 'mid',
    body: html`
      ${
        snAt &&
        html`
          <p class="note">
            ${L('القطعة موجودة في ', 'The unit is in ')}${nm(wh(snAt.wh))}${snAt.bin && html` · ${code(snAt.bin)}`}
          </p>
        `
      }
      <dl class="facts">
        ${fact(L('سعر البيع', 'Price'), M(item.price))}
        ${pack && fact(L('العبوة', 'Pack'), html`${pack.name || L('عبوة', 'Pack')} × ${Q(pack.qty)}`)}
        ${fact(L('التشغيلة', 'Lot'), code(lot))}
        ${fact(L('الانتهاء', 'Expiry'), code(exp))}
        ${fact(L('الرقم التسلسلي', 'Serial'), code(sn))}
        ${
          isStock &&
          S.warehouses
            .filter((warehouse) => warehouse.active !== false)
            .map((warehouse) => fact(nm(warehouse), Q(stock?.at.get(warehouse.id)?.qty)))
        }
      </dl>
      ${isStock && slotPanel(item)}
    `,
    foot: html`
      ${isStock && html`<button class="btn" data-a="itemcard" data-id="${item.id}">${L('بطاقة الصنف', 'Item card')}</button>`}
      <button class="btn" data-a="bclblitem" data-id="${item.id}">${ico('label', 16)}${L('ملصقات', 'Labels')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/** Opens what a code stands for, or shows its name to users who may not see more. */
function showResult(result: ScanResult): void {
  // The order matters. A location label needs no right, so it is answered first. The next line
  // stops users without the right, which is the assets route for an asset and `inv.view` for the
  // other kinds, and shows them just the name. The branches below it may therefore open details,
  // and the last `else` is left with client items.
  if (result.t === 'loc') toast(L('ملصق موقع: ', 'Location label: ') + result.name);
  else if (!(result.t === 'asset' ? canRoute('assets') : can('inv.view'))) toast(scanName(result));
  else if (result.t === 'item') itemDialog(result);
  else if (result.t === 'asset') act('assetview', { id: result.asset.id });
  else if (result.t === 'pallet') palCard(result.pallet);
  else if (result.t === 'bin') binCard(result.bin);
  else if (result.t === 'sdoc') act('sdview', { id: result.doc.id });
  else clientItemCard(result.sku);
}

/**
 * The ids `bu_item`, `bu_as` and `bu_qty` are read back by the `bcunklink` action, so they have to
 * be changed in both places together.
 */
const linkFields = (): Html => html`
  <div class="fgrid">
    ${fld(L('اربطه بصنف', 'Link it to an item'), lazySel({ id: 'bu_item' }, 'items', '', '—'), 'full')}
    ${fld(
      L('كـ', 'As'),
      sel('bu_as', [
        ['main', L('الباركود الرئيسي', 'Main barcode')],
        ['pack', L('باركود عبوة', 'Pack barcode')],
      ]),
    )}
    ${fld(L('عدد القطع في العبوة', 'Units in the pack'), inp('bu_qty', 1, { type: 'number' }))}
  </div>
`;

/** Tells that a code is unknown and offers to link it to an item. */
function bcUnknown(unknown: string): void {
  // Linking is offered only to users who may create and only for codes that can be printed as a
  // barcode. The flag governs both the fields and the button, since the button would have nothing
  // to read without the fields.
  const links = can('inv.create') && isPrintable(unknown);
  openModal({
    title: L('كود غير معروف', 'Unknown code'),
    body: html`
      <p class="unknown num">${unknown}</p>
      ${links && linkFields()}
    `,
    foot: html`
      ${links && html`<button class="btn primary" data-a="bcunklink" data-k="${unknown}">${L('ربط', 'Link')}</button>`}
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/** Shows what a code is; false when it is unknown. */
export function scanLookup(scanned: string): boolean {
  // An unknown code gets the error sound and its own dialog before false is returned, so the
  // caller needn't report it again.
  const result = bcResolve(scanned);
  if (!result) {
    bcBeep(false);
    bcUnknown(scanned);
    return false;
  }
  scanOk();
  showResult(result);
  return true;
}

/**
 * The action is registered under `inv.create`, the same right that `bcUnknown` checks before it
 * draws the button.
 */
export function install(): void {
  ACT.add('inv.create', {
    bcunklink(button) {
      const unknown = button.dataset['k'] ?? '';
      // The units are read only for a pack barcode. For the main barcode they stay undefined,
      // whatever stands in the quantity field.
      const units = v('bu_as') === 'pack' ? vn('bu_qty') : undefined;
      // The code is looked up again only after `finish` reports success, so the user then sees
      // what the new link leads to.
      if (finish(() => linkCode(v('bu_item'), unknown, units), L('تم الربط', 'Linked'))) scanLookup(unknown);
    },
  });
}
