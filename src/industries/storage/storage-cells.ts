import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { contact } from '../../ledger/lookups.ts';
import { D, ownOrder, Q } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { wSku, wTemp, wZone } from './custody.ts';
import type { StorageDoc } from './storage-records.rules.ts';

/** Cells that several storage tables have. */

export const clientName = (ct: string): string => nm(contact(ct));

/** The temperature class as a chip. */
export const wTempTag = (temp: string): Html =>
  html`<span class="tag">${temp !== 'ambient' && ico('snow', 12)} ${wTemp(temp)}</span>`;

export const zoneCell = (id: string): Html => html`${nm(wZone(id))} ${wTempTag(wZone(id)?.temp ?? 'ambient')}`;

export const skuCell = (id: string): Html => html`
  <b>${nm(wSku(id))}</b>
  <span class="s"><span class="num">${wSku(id)?.code}</span></span>
`;

/** A quantity with its unit. */
export const skuQty = (id: string, qty: number): Html => html`${Q(qty)} ${ownOrder(wSku(id)?.unit)}`;

/** The lot of a line, or a dash. */
export const lotCell = (lot: string): Html => (lot ? html`<span class="num">${lot}</span>` : D(''));

/** Pallets, or a dash for none. */
export const figureOrDash = (value: number): Html => (value ? Q(value) : D(''));

/** Figures for received and dispatched goods, in the reading direction like their heading. */
export const inAndOut = (received: string, dispatched: string): Html =>
  html`<span class="num">${received}</span> / <span class="num">${dispatched}</span>`;

/** The vehicle and who drove it. */
export const vehicle = ({ plate, driver }: Readonly<StorageDoc>): string => [plate, driver].filter(Boolean).join(' · ');

export const storageDocName = ({ kind }: Pick<StorageDoc, 'kind'>): string =>
  kind === 'in' ? L('إذن استلام', 'Receipt') : L('إذن صرف', 'Dispatch');
