/*
 * Shows what clients have in store as a searchable table, with a choice of client and a total of
 * pallets. Balances come from custody, lose the empty ones, pass the search and are then sorted by
 * client and expiry. The chosen client lives in the filter state: the change handler writes it
 * there and refreshes, and the next rendering reads it back. So the handlers must be installed
 * before the choice has any effect.
 */
import { printBtns } from '../../documents/places.ts';
import { html, NONE } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { byExpiry } from '../../ledger/dates.ts';
import { SAME_QTY } from '../../ledger/money.ts';
import { D, Q } from '../../shell/cells.ts';
import { fld, sel } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { choices } from '../../shell/options.ts';
import { ON, type ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { palletsIn, type StorageBalance, wClients, wSku, wStock } from './custody.ts';
import { clientName, lotCell, skuCell, skuQty, zoneCell } from './storage-cells.ts';
import { expiryCell } from './storage-overview.ts';

/** What the clients have in store. */

/** The choice of a client above a table, kept under the filter key. */
export const clientFilter = (key: 'wct' | 'wkct') =>
  fld(L('العميل', 'Client'), sel(key, choices(wClients()), fv(key), { on: key, ph: L('كل العملاء', 'All clients') }));

/** The balances that hold anything, of one client or of all. */
export const stockOf = (ct?: string): StorageBalance[] =>
  wStock(ct ? { ct } : {}).filter(({ qty, pal }) => qty > SAME_QTY || pal > SAME_QTY);

/** By client, and of one client what expires first. */
const inOrder = (a: StorageBalance, b: StorageBalance): number =>
  clientName(a.ct).localeCompare(clientName(b.ct)) || byExpiry(a, b);

/**
 * The total row goes by position: its label stands under the date column and the pallets under the
 * last. The quantity cell stays blank, because quantities of different items do not add up.
 */
export function clientStock(): ViewResult {
  const client = fv('wct');
  // With no client chosen the empty key makes stockOf return the balances of all clients. The sort
  // works in place, on the new array that filter has just made.
  const balances = stockOf(client)
    .filter(({ ct, sku, lot }) => match('wstk', clientName(ct), wSku(sku)?.ar, wSku(sku)?.en, wSku(sku)?.code, lot))
    .sort(inOrder);
  const columns = [
    { h: L('العميل', 'Client'), f: ({ ct }: StorageBalance) => clientName(ct) },
    { h: L('الصنف', 'Item'), f: ({ sku }: StorageBalance) => skuCell(sku) },
    { h: L('المنطقة', 'Zone'), f: ({ zone }: StorageBalance) => zoneCell(zone) },
    { h: L('الدفعة', 'Lot'), f: ({ lot }: StorageBalance) => lotCell(lot) },
    { h: L('الانتهاء', 'Expiry'), f: ({ exp }: StorageBalance) => expiryCell(exp) },
    { h: L('في المخزن منذ', 'In store since'), f: ({ first }: StorageBalance) => D(first) },
    { h: L('الكمية', 'Qty'), n: true, f: ({ sku, qty }: StorageBalance) => skuQty(sku, qty) },
    { h: L('المنصات', 'Pallets'), n: true, f: ({ pal }: StorageBalance) => Q(pal) },
  ];
  // The button to print needs the id of one client, so it appears once a client is chosen.
  return {
    body: html`
      <div class="toolbar">
        ${searchBox('wstk', L('ابحث بالصنف أو الدفعة', 'Search item or lot'))}
        ${clientFilter('wct')}
        ${(client && printBtns('wmsstock', client)) || NONE}
      </div>
      ${tbl(columns, balances, {
        emptyT: L('لا يوجد رصيد', 'No stock'),
        foot: ['', '', '', '', '', L('الإجمالي', 'Total'), '', Q(palletsIn(balances))],
      })}
    `,
  };
}

export function install(): void {
  // Makes one handler for each filter key. Events of other kinds are passed over, so that the page
  // is redrawn only when a choice is made.
  const keepChoice = (key: string) => (field: { value: string }, _argument: string, kind: string) => {
    if (kind !== 'change') return;
    UI.f[key] = field.value;
    refresh();
  };
  ON.add({ wct: keepChoice('wct'), wkct: keepChoice('wkct') });
}
