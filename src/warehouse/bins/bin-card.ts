/*
 * Shows one storage bin in a dialog, with its barcode, a table of its contents and the actions
 * that suit its state. The card changes nothing itself: its buttons carry an action name and the
 * id of the bin for handlers registered elsewhere.
 */
import { html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { item, wh } from '../../ledger/lookups.ts';
import { Q } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { ico } from '../../shell/icons.ts';
import { tbl } from '../../shell/tables/tables.ts';
import type { Bin } from '../bins.rules.ts';
import { barcode } from '../codes/barcode.ts';
import { bcBinCode } from '../codes/printed-codes.ts';
import { binContents, binUsed } from '../tracking/slots.ts';
import '../tracking/tracking.css';
import { codeOr, expiryDate } from '../tracking/stock-locations.ts';

/** Opens the card of a storage bin: its label and what lies in it. */
export function binCard(bin: Readonly<Bin>): void {
  // The same text is drawn as bars and printed below them, so it can be typed in when scanning
  // fails.
  const label = bcBinCode(bin);
  // Serves the two actions that exclude each other. A bin in use can't be deleted here, only
  // deactivated, because stock moves name it by its code. Once it is inactive, neither button
  // appears. An unused bin offers deletion, whether active or not.
  const button = (action: string, classes: string, caption: string) =>
    html`<button class="btn ${classes}" data-a="${action}" data-id="${bin.id}">${caption}</button>`;
  openModal({
    title: html`${L('الموقع ', 'Bin ')}<span class="num">${bin.code}</span> · ${nm(wh(bin.wh))}`,
    cls: 'mid',
    body: html`
      <figure class="bincode">
        ${barcode(label, { h: 40 })}
        <figcaption class="num">${label}</figcaption>
      </figure>
      ${tbl(
        [
          {
            h: L('الصنف', 'Item'),
            f: (content) => html`${nm(item(content.item))}<span class="s num">${item(content.item)?.code}</span>`,
          },
          { h: L('التشغيلة', 'Lot'), f: ({ lot }) => codeOr(lot) },
          { h: L('الانتهاء', 'Expiry'), f: ({ exp }) => expiryDate(exp) },
          { h: L('الكمية', 'Qty'), n: true, f: ({ qty }) => Q(qty) },
        ],
        binContents(bin),
        { emptyT: L('الموقع فارغ', 'The bin is empty') },
      )}
    `,
    foot: html`
      <button class="btn" data-a="binlbl1" data-id="${bin.id}">${ico('label', 16)}${L('ملصق', 'Label')}</button>
      ${
        binUsed(bin)
          ? bin.active !== false && button('binoff', '', L('إيقاف', 'Deactivate'))
          : button('bindel', 'danger', L('حذف', 'Delete'))
      }
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}
