/*
 * Opens a dialog on one item that a client has in storage, with the client, the total on hand, the
 * number of pallets and a table of the single balances. It only reads: the balances are worked out
 * anew for each opening, and nothing is changed.
 */
import { palletsIn, wStock } from '../../industries/storage/custody.ts';
import { clientName, lotCell, skuQty, zoneCell } from '../../industries/storage/storage-cells.ts';
import type { StorageSku } from '../../industries/storage/storage-records.rules.ts';
import { html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { SAME_QTY, sumQty } from '../../ledger/money.ts';
import { D, fact, Q } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { tbl } from '../../shell/tables/tables.ts';

/** The card of a scanned client item: what the company stores of it. */
export function clientItemCard(sku: Readonly<StorageSku>): void {
  // Balances no larger than `SAME_QTY` count as empty and are dropped, so rounding remainders
  // don't show as stock. The total, the pallet count and the table all use this one list and
  // therefore agree with each other.
  const balances = wStock({ ct: sku.ct }).filter((balance) => balance.sku === sku.id && balance.qty > SAME_QTY);
  openModal({
    title: html`${nm(sku)} <span class="num muted">${sku.code}</span>`,
    cls: 'mid',
    body: html`
      <dl class="facts">
        ${fact(L('العميل', 'Client'), clientName(sku.ct))}
        ${fact(L('الرصيد', 'On hand'), skuQty(sku.id, sumQty(balances)))}
        ${fact(L('المنصات', 'Pallets'), Q(palletsIn(balances)))}
      </dl>
      ${tbl(
        [
          { h: L('المنطقة', 'Zone'), f: ({ zone }) => zoneCell(zone) },
          { h: L('التشغيلة', 'Lot'), f: ({ lot }) => lotCell(lot) },
          { h: L('الانتهاء', 'Expiry'), f: ({ exp }) => D(exp) },
          { h: L('الكمية', 'Qty'), n: true, f: ({ qty }) => Q(qty) },
        ],
        balances,
      )}
    `,
    foot: closeButton(L('إغلاق', 'Close')),
  });
}
