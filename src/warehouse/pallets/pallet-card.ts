/*
 * Turns a pallet into the row for its label and into a dialog with its details. The pallet carries
 * only ids for its item, zone, client and documents, so both look the names up at the moment of
 * use. The dialog adds the state and the days in store, and its buttons lead to the label and the
 * receipt through the ids in their data attributes.
 */
import { wDoc, wSku, wTemp, wZone } from '../../industries/storage/custody.ts';
import { clientName, lotCell, skuQty, zoneCell } from '../../industries/storage/storage-cells.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { daysBetween, todayISO } from '../../ledger/dates.ts';
import { fmtQ } from '../../ledger/money.ts';
import { D, fact, pill, Q } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { ico } from '../../shell/icons.ts';
import type { LabelRow } from '../labels/labels.ts';
import type { Pallet } from '../pallets.rules.ts';

/** The card of a pallet, and its label. */

export const lblPallet = (pallet: Readonly<Pallet>): LabelRow => {
  // The item or the zone may not be found. The label is still made then, with an empty item code
  // and unit, and with `ambient` as the temperature. The pallet number serves both as the barcode
  // and as the key under which `labelPages` finds the QR picture.
  const [sku, zone] = [wSku(pallet.sku), wZone(pallet.zone)];
  return {
    kind: 'pallet',
    title: nm(sku),
    sku: sku?.code ?? '',
    client: clientName(pallet.ct),
    qty: `${fmtQ(pallet.qty)} ${sku?.unit ?? ''}`,
    lot: pallet.lot,
    exp: pallet.exp,
    inDate: pallet.inDate,
    zone: nm(zone),
    temp: wTemp(zone?.temp ?? 'ambient'),
    doc: wDoc(pallet.doc)?.no ?? '',
    code: pallet.lpn,
    qr: pallet.lpn,
    n: 1,
  };
};

/** Whole days in store, until the dispatch or today. */
export const daysStored = ({ inDate, outDate }: Readonly<Pallet>): number =>
  Math.max(0, daysBetween(inDate, outDate ?? todayISO()));

/**
 * `left` is the wording for a pallet that has gone, so each caller can choose its own; the card
 * below says "Dispatched" where the default is "Out". A void pallet is handled first and ignores
 * it.
 */
export function palletState({ status }: Readonly<Pallet>, left = L('خرجت', 'Out')): Html {
  if (status === 'void') return pill('void');
  return status === 'in' ? pill('open', L('في المستودع', 'In store')) : pill('closed', left);
}

/** Opens the card of a pallet. */
export function palCard(pallet: Readonly<Pallet>): void {
  // A pallet in store has no `out`, and the line for the dispatch appears only when a document is
  // found. The days stored run on until today for such a pallet and stop at `outDate` for one that
  // has left: in on 1 March and out on 11 March gives 10, however late the card is opened.
  const dispatch = wDoc(pallet.out ?? '');
  openModal({
    title: html`
      ${L('منصة ', 'Pallet ')}<span class="num">${pallet.lpn}</span> ${palletState(pallet, L('خرجت', 'Dispatched'))}
    `,
    cls: 'mid',
    body: html`
      <dl class="facts">
        ${fact(L('العميل', 'Client'), clientName(pallet.ct))}
        ${fact(L('الصنف', 'Item'), nm(wSku(pallet.sku)))}
        ${fact(L('الكمية', 'Qty'), skuQty(pallet.sku, pallet.qty))}
        ${fact(L('المنطقة', 'Zone'), zoneCell(pallet.zone))}
        ${fact(L('التشغيلة', 'Lot'), lotCell(pallet.lot))}
        ${fact(L('الانتهاء', 'Expiry'), D(pallet.exp))}
        ${fact(L('دخلت', 'In'), D(pallet.inDate))}
        ${fact(L('أيام التخزين', 'Days stored'), Q(daysStored(pallet)))}
        ${dispatch && fact(L('إذن الصرف', 'Dispatch'), html`<span class="num">${dispatch.no}</span>`)}
      </dl>
    `,
    foot: html`
      <button class="btn" data-a="pallbl1" data-id="${pallet.id}">${ico('label', 16)}${L('ملصق', 'Label')}</button>
      <button class="btn" data-a="wmsview" data-id="${pallet.doc}">${L('إذن الاستلام', 'Receipt')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}
