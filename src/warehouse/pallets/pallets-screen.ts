/*
 * Shows the pallets of contract warehousing inside screens that belong to other modules: under a
 * posted document, as a second view of the stock screen, and as printed labels. Nothing appears
 * until install has run; it sets up the pallet operations and repeated dispatch, then adds its
 * buttons, panels and actions to the shared registries. Buttons and table rows carry just an
 * action name and a record id, so the handlers look the record up again in the current state at
 * the moment of the click. The filters for client, search text and chosen view live in the shared
 * screen state, not here.
 */
import { EDITOR_FIELDS, VIEW_BUTTONS } from '../../documents/places.ts';
import { wDoc, wSku } from '../../industries/storage/custody.ts';
import { clientName, skuCell, skuQty, zoneCell } from '../../industries/storage/storage-cells.ts';
import type { EnteredDoc } from '../../industries/storage/storage-documents.ts';
import type { StorageDoc } from '../../industries/storage/storage-records.rules.ts';
import { SKU_TOOLS, shownSkus } from '../../industries/storage/storage-setup.ts';
import { STORAGE_VIEW_END } from '../../industries/storage/storage-view.ts';
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { Q } from '../../shell/cells.ts';
import { put } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf, VIEWS } from '../../shell/registries.ts';
import { fv, match, searchBox, seg } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { labelsDialog } from '../labels/label-dialog.ts';
import type { LabelRow } from '../labels/labels.ts';
import type { Pallet } from '../pallets.rules.ts';
import { scanHook, scanToStorage } from '../scan/scan-dispatch.ts';
import { scanOk } from '../scan/scan-feedback.ts';
import { install as dispatchAgain } from './dispatch-again.ts';
import { daysStored, lblPallet, palCard, palletState } from './pallet-card.ts';
import { wScan } from './pallet-scanning.ts';
import { install as operations, pallet, palletsOf, storedPallets } from './pallets.ts';

/** Pallets on the screens of contract warehousing. */

const lpnCell = ({ lpn }: Readonly<Pallet>): Html => html`<span class="num code">${lpn}</span>`;

/** The pallets of a posted document, in its view. */
function documentPallets(document: Readonly<StorageDoc>): Html | undefined {
  // Only posting creates or takes pallets, so a document in any other status gets no panel. A
  // posted one without pallets returns undefined too, which avoids an empty table.
  const pallets = document.status === 'posted' ? palletsOf(document) : [];
  if (!pallets.length) return undefined;
  return html`
    <section class="panel">
      <header class="ph"><h2>${L('المنصات', 'Pallets')}</h2></header>
      ${tbl(
        [
          { h: 'LPN', f: lpnCell },
          { h: L('الصنف', 'Item'), f: ({ sku }) => nm(wSku(sku)) },
          { h: L('الكمية', 'Qty'), n: true, f: ({ sku, qty }) => skuQty(sku, qty) },
          { h: L('الحالة', 'Status'), f: (record) => palletState(record) },
        ],
        pallets,
        { click: 'palcard' },
      )}
    </section>
  `;
}

/**
 * Labels are offered for receipts alone, because a receipt creates the pallets and their numbers;
 * a dispatch merely takes existing ones.
 */
const palletLabelsButton = ({ kind, status, id }: Readonly<StorageDoc>): Html | undefined =>
  kind === 'in' && status === 'posted'
    ? html`
      <button class="btn" data-a="pallbl" data-id="${id}">${ico('label', 16)}${L('ملصقات المنصات', 'Pallet labels')}</button>
    `
    : undefined;

/**
 * Takes just the kind, since the hint depends on nothing else: a receipt accepts items, a dispatch
 * also accepts pallet labels. The bare data-cont attribute makes the camera stay open for one code
 * after another.
 */
const scanBar = ({ kind }: Pick<EnteredDoc, 'kind'>): Html => html`
  <div class="row full">
    ${ico('scan', 16)}
    <span class="hint">
      ${
        kind === 'in'
          ? L('امسح أصناف العميل لإضافتها', 'Scan client items to add them')
          : L('امسح ملصق المنصة أو باركود الصنف', 'Scan a pallet label or item barcode')
      }
    </span>
    <button class="btn sm" type="button" data-a="camscan" data-cont>${ico('cam', 15)}${L('الكاميرا', 'Camera')}</button>
  </div>
`;

const goodsCell = ({ sku, lot, exp }: Readonly<Pallet>): Html => html`
  ${skuCell(sku)}
  ${lot && html`<span class="s"><span class="num">${[lot, exp].filter(Boolean).join(' · ')}</span></span>`}
`;

function palletList(): Html {
  const client = fv('wct');
  // Starts from the pallets still in store, so dispatched and void ones never reach this list. An
  // empty client filter lets every client through. The search covers both language names of the
  // item, whichever language is shown, and tolerates an item that is no longer found.
  const pallets = storedPallets().filter(
    ({ ct, lpn, sku, lot }) =>
      (!client || ct === client) && match('wpal', lpn, wSku(sku)?.ar, wSku(sku)?.en, clientName(ct), lot),
  );
  return html`
    <div class="toolbar">${searchBox('wpal', L('ابحث برقم المنصة أو الصنف', 'Search pallet ID or item'))}</div>
    ${tbl(
      [
        { h: 'LPN', f: lpnCell },
        { h: L('العميل', 'Client'), f: ({ ct }) => clientName(ct) },
        { h: L('الصنف', 'Item'), f: goodsCell },
        { h: L('المنطقة', 'Zone'), f: ({ zone }) => zoneCell(zone) },
        { h: L('الكمية', 'Qty'), n: true, f: ({ sku, qty }) => skuQty(sku, qty) },
        { h: L('أيام', 'Days'), n: true, f: (record) => Q(daysStored(record)) },
      ],
      pallets,
      { click: 'palcard', emptyT: L('لا توجد منصات في المستودع', 'No pallets in store') },
    )}
  `;
}

function stockSwitch(chosen: string): Html {
  const options = [
    ['bal', L('الأرصدة', 'Balances')],
    ['pal', L('المنصات', 'Pallets')],
  ] as const;
  // The key wview is where the choice is kept; the wrapped stock view in install reads it back
  // from UI.f, so the two names must stay the same.
  return html`<div class="toolbar">${seg('filt', options, chosen, { key: 'wview', label: L('العرض', 'View') })}</div>`;
}

function printPallets(pallets: readonly Readonly<Pallet>[], title: string): void {
  if (pallets.length) labelsDialog(pallets.map(lblPallet), { title, noPrice: true, tpl: 'th-100150' });
  else toast(L('لا توجد منصات لهذا الإذن', 'No pallets for this receipt'), true);
}

/**
 * Prints one label for each active item among those the item screen currently shows. An item with
 * an empty barcode gets its own code on the label instead, which is why the fallback uses || and
 * not ??.
 */
function printSkus(): void {
  const labels = shownSkus()
    .filter(({ active }) => active)
    .map(
      (sku): LabelRow => ({
        title: nm(sku),
        sub: clientName(sku.ct),
        code: sku.barcode || sku.code,
        right: sku.unit,
        n: 1,
      }),
    );
  if (labels.length) labelsDialog(labels, { title: L('ملصقات أصناف العملاء', 'Client item labels'), noPrice: true });
  else toast(L('لا توجد أصناف', 'No items'), true);
}

export function install(): void {
  operations();
  dispatchAgain();
  VIEW_BUTTONS.add('pallets', (kind, record) => (kind === 'wmsdoc' ? palletLabelsButton(record) : undefined));
  STORAGE_VIEW_END.add('pallets', documentPallets);
  EDITOR_FIELDS.add('pallets', (kind, record) => (kind === 'wmsdoc' ? scanBar(record as EnteredDoc) : undefined));
  SKU_TOOLS.add('labels', () => html`<button class="btn" data-a="wsklbl">${ico('label', 16)}${L('ملصقات', 'Labels')}</button>`);
  // Wraps the stock view instead of replacing it. The earlier view runs only when balances are
  // chosen, and a result without a body is passed on untouched, as there is nothing to put the
  // switch above.
  VIEWS.wrap('wmsstock', 'pallets', (earlier) => () => {
    // Anything but "pal", including a choice not made yet, means balances.
    const chosen = UI.f['wview'] === 'pal' ? 'pal' : 'bal';
    if (chosen === 'pal') return { body: html`${stockSwitch(chosen)}${palletList()}` };
    const balances = earlier();
    return 'body' in balances ? { ...balances, body: html`${stockSwitch(chosen)}${balances.body}` } : balances;
  });
  // The earlier receiver is not called. wScan answers undefined while no storage editor is open,
  // which tells the caller that the code is still to be handled.
  scanToStorage.wrap('pallets', () => wScan);
  // The barcode field of a client's item, whenever its form is open.
  scanHook('k_barcode', (code) => {
    put('k_barcode', code);
    return scanOk();
  });
  ACT.add(null, {
    palcard(row) {
      const record = pallet(idOf(row));
      if (record) palCard(record);
    },
    pallbl1(button) {
      const record = pallet(idOf(button));
      if (record) printPallets([record], L('ملصق منصة', 'Pallet label'));
    },
    // Void pallets get no label, but those already dispatched still do. A receipt that can't be
    // found counts as having no pallets and ends in the same message.
    pallbl(button) {
      const receipt = wDoc(idOf(button));
      const pallets = receipt ? palletsOf(receipt).filter(({ status }) => status !== 'void') : [];
      printPallets(pallets, L('ملصقات المنصات', 'Pallet labels'));
    },
    wsklbl: printSkus,
  });
}
