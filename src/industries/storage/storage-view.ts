/*
 * Opens a receipt or dispatch in a dialog and runs the actions its state allows. The dialog puts
 * together panels, facts, lines, notes and whatever modules add through the slot, while the status
 * decides the buttons at its foot. The buttons carry an action name and the document id; the
 * handlers added by install pick these up and call the posting, deleting or cancelling functions.
 * After posting, the view is opened again from the stored document.
 */
import { VIEW_PANELS, viewFoot, viewTitle } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { L } from '../../kernel/texts.ts';
import { r4, sumQty } from '../../ledger/money.ts';
import { asTyped } from '../../output/forms/form-parts.ts';
import { D, fact, Q } from '../../shell/cells.ts';
import { closeButton, confirmed, openModal } from '../../shell/dialog.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { wDoc } from './custody.ts';
import { clientName, lotCell, skuCell, skuQty, storageDocName, vehicle, zoneCell } from './storage-cells.ts';
import { cancelStorageDoc, deleteStorageDraft, wPost } from './storage-documents.ts';
import type { StorageDoc } from './storage-records.rules.ts';

/** The view of a receipt or dispatch, with what can be done in its state. */

declare module '../../documents/places.ts' {
  // Extends the interface for the type checker alone, so that the kind 'wmsdoc' goes with a
  // StorageDoc. It adds nothing at run time.
  interface DocumentKinds {
    wmsdoc: StorageDoc;
  }
}

/** What modules show at the end of the view. */
export const STORAGE_VIEW_END = slot<[document: Readonly<StorageDoc>], Html>();

/** Quantity and pallets of all lines. */
export const docSums = ({ lines }: Readonly<StorageDoc>): { qty: number; pallets: number } => ({
  qty: sumQty(lines),
  pallets: r4(lines.reduce((total, line) => total + line.pallets, 0)),
});

/**
 * The stored name of the user comes first, and the value of by stands in when there is none.
 */
const facts = (document: Readonly<StorageDoc>): Html => html`
  <dl class="facts">
    ${fact(L('العميل', 'Client'), clientName(document.ct))}
    ${fact(L('التاريخ', 'Date'), D(document.date))}
    ${fact(L('المنطقة', 'Zone'), zoneCell(document.zone))}
    ${fact(L('مرجع العميل', 'Client ref'), document.ref)}
    ${fact(L('المركبة / السائق', 'Vehicle / driver'), vehicle(document))}
    ${fact(L('حرارة البضاعة', 'Product temperature'), document.tempC && html`<span class="num">${document.tempC} °C</span>`)}
    ${fact(L('رحّله', 'Posted by'), document.byName || document.by)}
  </dl>
`;

/**
 * The foot follows the order of the five columns. Lines of 80 units on 2 pallets and 20 on 0.5
 * give 100 and 2.5, whichever items they are.
 */
function linesTable(document: Readonly<StorageDoc>): Html {
  const { qty, pallets } = docSums(document);
  return tbl(
    [
      { h: L('الصنف', 'Item'), f: (line) => skuCell(line.sku) },
      { h: L('الدفعة', 'Lot'), f: (line) => lotCell(line.lot) },
      { h: L('الانتهاء', 'Expiry'), f: (line) => D(line.exp) },
      { h: L('الكمية', 'Qty'), n: true, f: (line) => skuQty(line.sku, line.qty) },
      { h: L('المنصات', 'Pallets'), n: true, f: (line) => Q(line.pallets) },
    ],
    document.lines,
    { foot: [L('الإجمالي', 'Total'), '', '', Q(qty), Q(pallets)] },
  );
}

/**
 * The names in data-a must match the keys given to ACT.add, or a button does nothing.
 */
const draftFoot = (id: string): Html => html`
  <button class="btn primary" data-a="wmspost" data-id="${id}">${L('ترحيل', 'Post')}</button>
  <button class="btn" data-a="wmsedit" data-id="${id}">${L('تعديل', 'Edit')}</button>
  <button class="btn danger" data-a="wmsdel" data-id="${id}">${L('حذف', 'Delete')}</button>
  <span class="sp"></span>
  ${closeButton(L('إغلاق', 'Close'))}
`;

const cancelButton = (id: string): Html => html`
  <button class="btn danger" data-a="wmscancel" data-id="${id}">${L('إلغاء الإذن', 'Cancel document')}</button>
`;

export function storageDocView(id: string): void {
  const document = wDoc(id);
  // An id without a document opens no dialog.
  if (!document) return;
  const { no, status, notes, cancelNote } = document;
  openModal({
    cls: 'wide',
    title: viewTitle(storageDocName(document), no, status),
    body: html`
      ${VIEW_PANELS('wmsdoc', document)}
      ${facts(document)}
      ${linesTable(document)}
      ${notes && html`<div>${asTyped(notes)}</div>`}
      ${cancelNote && html`<p class="warn">${cancelNote}</p>`}
      ${STORAGE_VIEW_END(document)}
    `,
    foot: status === 'draft' ? draftFoot(id) : viewFoot('wmsdoc', document, '', '', status === 'posted' && cancelButton(id)),
  });
}

function postDraft(id: string): void {
  const draft = wDoc(id);
  // The view opens again only when finish reports success, and it looks the document up anew, so
  // it shows the state after posting.
  if (draft && finish(() => wPost(draft), L('تم الترحيل', 'Posted'))) storageDocView(id);
}

export function install(): void {
  ACT.add('inv.view', { wmsview: (row) => storageDocView(idOf(row)) });
  ACT.add('inv.post', { wmspost: (button) => postDraft(idOf(button)) });
  // Deleting a draft and cancelling a posted document hang on the same permission key. In both,
  // nothing runs until confirmed returns true.
  ACT.add('inv.cancel', {
    wmsdel: (button) => confirmed(button, L('تأكيد الحذف', 'Confirm')) && finish(() => deleteStorageDraft(idOf(button))),
    wmscancel: (button) =>
      confirmed(button, L('تأكيد الإلغاء', 'Confirm cancel')) &&
      finish(() => cancelStorageDoc(idOf(button)), L('تم الإلغاء', 'Cancelled')),
  });
}
