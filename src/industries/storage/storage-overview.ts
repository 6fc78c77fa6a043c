import { newButton } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { addDays, monLabel, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { fmtQ } from '../../ledger/money.ts';
import { D, kpis, pill, Q } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { expiringBy, type Occupancy, occupancy, palletsIn, type StorageBalance, wSku, wStock, wTemp } from './custody.ts';
import { isUnbilled, wCharges } from './storage-billing.ts';
import { clientName, lotCell, skuQty, storageDocName, wTempTag } from './storage-cells.ts';
import { latestFirst, wDocTable } from './storage-lists.ts';

/** The first screen of the warehouse: how full it is, what expires, what is to be invoiced. */

/** Days within which expiring goods are listed. */
const SOON = 30;

const panel = (title: string, content: Html): Html => html`
  <section class="panel">
    <header class="ph"><h2>${title}</h2></header>
    ${content}
  </section>
`;

function byClass(balances: readonly StorageBalance[], { zones }: Occupancy): string {
  const temps = [...new Set(zones.map(({ zone }) => zone.temp))];
  const palletsOf = (temp: string): number =>
    S.wmsZones.filter((zone) => zone.temp === temp).reduce((total, { id }) => total + palletsIn(balances, id), 0);
  return temps.map((temp) => `${wTemp(temp)} ${fmtQ(palletsOf(temp))}`).join(' · ');
}

function figures(balances: readonly StorageBalance[], taken: Occupancy): Html {
  const today = todayISO();
  const month = ymAdd(ymOf(today), -1);
  const unbilled = wCharges(month).filter(isUnbilled).length;
  const movements = S.wmsDocs.filter(({ status, date }) => status === 'posted' && date === today).length;
  return kpis([
    [L('المنصات المخزنة الآن', 'Pallets in store now'), Q(taken.pallets), byClass(balances, taken)],
    [
      L('الإشغال', 'Occupancy'),
      html`<span class="num">${taken.percent}%</span>`,
      L('من سعة ', 'of ') + counted(taken.capacity, ['منصة واحدة', 'منصتين', '# منصات', '# منصة'], ['1 pallet', '# pallets']),
    ],
    [
      L('عملاء لديهم بضاعة', 'Clients with stock'),
      Q(new Set(balances.map(({ ct }) => ct)).size),
      `${L('حركات اليوم ', 'Movements today ')}${movements}`,
    ],
    [
      `${L('لم يُفوتر عن ', 'Not billed for ')}${monLabel(month, true)}`,
      html`<span class="num${unbilled > 0 && ' worse'}">${unbilled}</span>`,
      html`<button class="link" data-a="go" data-r="wmsbill">${L('فوترة التخزين', 'Storage billing')}</button>`,
    ],
  ]);
}

/** The colour of the bar: a zone that is nearly full stands out. */
const barColour = (percent: number): string => (percent > 90 ? 'var(--neg)' : percent > 75 ? 'var(--exp)' : 'var(--c3)');

const occupancyBar = (percent: number): Html => html`
  <span class="meter pmbar" style="--k:${barColour(percent)}" title="${percent}%">
    <i style="inline-size:${Math.min(100, percent)}%"></i>
  </span>
`;

const zoneTable = ({ zones }: Occupancy): Html =>
  tbl(
    [
      { h: L('المنطقة', 'Zone'), f: ({ zone }) => html`<b>${nm(zone)}</b> ${wTempTag(zone.temp)}` },
      {
        h: L('المنصات', 'Pallets'),
        n: true,
        f: ({ zone, pallets }) => html`<span class="num">${fmtQ(pallets)} / ${fmtQ(zone.cap)}</span>`,
      },
      { h: L('الإشغال', 'Occupancy'), f: ({ percent }) => occupancyBar(percent) },
    ],
    zones,
    { emptyT: L('أضف مناطق التخزين من الإعدادات', 'Add storage zones in settings') },
  );

const lots = (balances: readonly StorageBalance[]): Html =>
  tbl(
    [
      { h: L('العميل', 'Client'), f: ({ ct }) => clientName(ct) },
      {
        h: L('الصنف', 'Item'),
        f: ({ sku, lot }) => html`
          <b>${nm(wSku(sku))}</b>
          <span class="s">${lot && L('دفعة ', 'Lot ')}${lotCell(lot)}</span>
        `,
      },
      { h: L('الكمية', 'Qty'), n: true, f: ({ sku, qty }) => skuQty(sku, qty) },
      { h: L('الانتهاء', 'Expiry'), f: ({ exp }) => expiryCell(exp) },
    ],
    expiringBy(addDays(todayISO(), SOON), balances).slice(0, 8),
    { emptyT: L('لا توجد دفعات قريبة الانتهاء', 'No lots near expiry') },
  );

/** An expiry date: red once it has passed, and a warning when it is near. */
export function expiryCell(exp: string): Html {
  const today = todayISO();
  if (!exp || exp > addDays(today, SOON)) return D(exp);
  return exp < today ? html`<span class="worse">${D(exp)}</span>` : pill('partial', D(exp));
}

export function storageOverview(): ViewResult {
  const balances = wStock();
  const taken = occupancy(balances);
  return {
    body: html`
      ${figures(balances, taken)}
      <div class="cols">
        ${panel(L('إشغال المناطق', 'Zone occupancy'), zoneTable(taken))}
        ${panel(L('دفعات تنتهي صلاحيتها خلال 30 يوماً', 'Lots expiring within 30 days'), lots(balances))}
      </div>
      ${panel(L('آخر الحركات', 'Latest movements'), wDocTable(latestFirst(S.wmsDocs).slice(0, 8)))}
    `,
    acts: html`
      <button class="btn" data-a="wmsnew" data-k="out">
        ${ico('up', 16)}
        <span class="lbl">${storageDocName({ kind: 'out' })}</span>
      </button>
      ${newButton('wmsnew', storageDocName({ kind: 'in' }), 'in')}
    `,
  };
}
