import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { datesFrom } from '../../ledger/dates.ts';
import { r4, SAME_QTY } from '../../ledger/money.ts';
import type { Contact } from '../../ledger/records.ts';
import { balanceKey } from './custody.rules.ts';
import { type ByTemperature, type StorageZone, TEMPS, type Temperature } from './storage.rules.ts';
import type { StorageDoc, StorageSku, StoredGoods } from './storage-records.rules.ts';

/** What the company stores for its clients. Everything is computed from the posted receipts and dispatches. */

export const wZone = (id: string): Readonly<StorageZone> | undefined => S.wmsZones.find((zone) => zone.id === id);
export const wSku = (id: string): Readonly<StorageSku> | undefined => S.wmsSkus.find((sku) => sku.id === id);
export const wDoc = (id: string): Readonly<StorageDoc> | undefined => S.wmsDocs.find((document) => document.id === id);

/** The customers for whom goods may be stored. */
export const wClients = (): Contact[] => S.contacts.filter(({ kind, active }) => kind === 'customer' && active !== false);

/** The number of the next bill or cancellation of a client. */
export const nextTurn = (ct: string): number =>
  1 +
  S.wmsBills.filter((bill) => bill.ct === ct).length +
  S.wmsDocs.filter((document) => document.ct === ct && document.status === 'cancelled').length;

/** The name of a temperature class. */
export function wTemp(temp: string): string {
  const [ar, en] = Object.hasOwn(TEMPS, temp) ? TEMPS[temp as Temperature] : [temp, temp];
  return L(ar, en);
}

export interface MoveFilter {
  /** The client. */
  ct?: string;
  from?: string;
  to?: string;
}

/** A line of a posted document. Quantity and pallets are negative for dispatches. */
export interface StorageMove {
  doc: Readonly<StorageDoc>;
  sign: 1 | -1;
  sku: string;
  lot: string;
  exp: string;
  zone: string;
  qty: number;
  pallets: number;
}

/** The movements of posted documents. To ask for many clients, group the documents by client first. */
function wMoves({ ct, from = '', to }: MoveFilter = {}, documents: readonly StorageDoc[] = S.wmsDocs): StorageMove[] {
  return documents
    .filter((doc) => doc.status === 'posted' && (!ct || doc.ct === ct) && doc.date >= from && (!to || doc.date <= to))
    .flatMap((doc) => {
      const sign = doc.kind === 'in' ? 1 : -1;
      return doc.lines.map(({ sku, lot = '', exp = '', qty, pallets }) => ({
        doc,
        sign: sign as 1 | -1,
        sku,
        lot,
        exp,
        zone: doc.zone,
        qty: sign * (Number(qty) || 0),
        pallets: sign * (Number(pallets) || 0),
      }));
    });
}

export interface StorageBalance extends StoredGoods {
  pal: number;
  /** The date of the earliest document that moved it. */
  first: string;
}

/** What is in custody by client, item, lot, expiry date and zone. Balances may be negative. */
export function wStock(filter?: MoveFilter): StorageBalance[] {
  const balances = new Map<string, StorageBalance>();
  for (const { doc, sku, lot, exp, zone, qty, pallets } of wMoves(filter)) {
    const key = balanceKey(doc, { sku, lot, exp });
    const balance = balances.get(key) ?? { ct: doc.ct, sku, lot, exp, zone, qty: 0, pal: 0, first: doc.date };
    balance.qty = r4(balance.qty + qty);
    balance.pal = r4(balance.pal + pallets);
    if (doc.date < balance.first) balance.first = doc.date;
    balances.set(key, balance);
  }
  return [...balances.values()].filter(({ qty, pal }) => Math.abs(qty) > SAME_QTY || Math.abs(pal) > SAME_QTY);
}

/** What a dispatch may take: the client's goods in a zone. */
export const wAvail = (ct: string, zone: string): StorageBalance[] =>
  wStock({ ct }).filter((balance) => balance.zone === zone && balance.qty > SAME_QTY);

/** The units on a pallet of a balance: those of a full one, unless its latest receipts came on more pallets or on fewer. */
export function unitsOnPallet(balance: StorageBalance, perPallet: number): number {
  const key = balanceKey(balance, balance);
  let [qty, pallets] = [0, 0];
  for (const move of wMoves({ ct: balance.ct }).reverse()) {
    if (move.sign < 0 || balanceKey(move.doc, move) !== key) continue;
    qty += move.qty;
    pallets += move.pallets;
    if (qty >= balance.qty) break;
  }
  return pallets === Math.ceil(r4(qty / perPallet)) ? perPallet : qty / pallets;
}

/**
 * Pallet-days of a client from one date to another, both included: the pallets in store at the end of each day, by
 * the present temperature class of their zone.
 */
export function wPalletDays(ct: string, from: string, to: string, documents?: readonly StorageDoc[]): ByTemperature {
  const moves = wMoves({ ct, to }, documents).sort((a, b) => (a.doc.date < b.doc.date ? -1 : a.doc.date > b.doc.date ? 1 : 0));
  const stored: ByTemperature = { ambient: 0, chilled: 0, frozen: 0 };
  const days: ByTemperature = { ambient: 0, chilled: 0, frozen: 0 };
  const temps = Object.keys(days) as Temperature[];
  let next = 0;
  for (const day of datesFrom(from, to)) {
    for (let move = moves[next]; move && move.doc.date <= day; move = moves[++next])
      stored[wZone(move.zone)?.temp ?? 'ambient'] += move.pallets;
    // A dispatch dated before its receipt makes the count negative: the receipt then fills that first.
    for (const temp of temps) days[temp] += Math.max(0, stored[temp]);
  }
  return { ambient: r4(days.ambient), chilled: r4(days.chilled), frozen: r4(days.frozen) };
}

/** The pallets that a client's documents of these dates have received and dispatched. */
export function wHandling(
  ct: string,
  from: string,
  to: string,
  documents?: readonly StorageDoc[],
): { inP: number; outP: number } {
  let [inP, outP] = [0, 0];
  for (const { sign, pallets } of wMoves({ ct, from, to }, documents)) {
    if (sign > 0) inP += pallets;
    else outP -= pallets;
  }
  return { inP: r4(inP), outP: r4(outP) };
}

export interface Occupancy {
  /** Pallets in store, in all zones. */
  pallets: number;
  /** Of the active zones together. */
  capacity: number;
  /** The share of the capacity that is taken, in whole percent. */
  percent: number;
  zones: { zone: StorageZone; pallets: number; percent: number }[];
}

const percentOf = (pallets: number, capacity: number): number => (capacity > 0 ? Math.round((pallets / capacity) * 100) : 0);

/** How full the active zones are. */
export function occupancy(balances: readonly StorageBalance[]): Occupancy {
  const zones = S.wmsZones
    .filter(({ active }) => active)
    .map((zone) => {
      const pallets = palletsIn(balances, zone.id);
      return { zone, pallets, percent: percentOf(pallets, zone.cap) };
    });
  const [pallets, capacity] = [palletsIn(balances), r4(zones.reduce((total, { zone }) => total + zone.cap, 0))];
  return { pallets, capacity, percent: percentOf(pallets, capacity), zones };
}

/** The pallets of the balances, in one zone or in all. */
export const palletsIn = (balances: readonly StorageBalance[], zone?: string): number =>
  r4(balances.reduce((total, balance) => (!zone || balance.zone === zone ? total + balance.pal : total), 0));

/** Goods that expire by a date or have expired, the first to expire first. */
export const expiringBy = (date: string, balances: readonly StorageBalance[]): StorageBalance[] =>
  balances.filter(({ exp, qty }) => exp && exp <= date && qty > 0).sort((a, b) => (a.exp < b.exp ? -1 : a.exp > b.exp ? 1 : 0));
