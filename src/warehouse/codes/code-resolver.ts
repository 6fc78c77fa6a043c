import '../pallets.rules.ts';
import type { StorageSku } from '../../industries/storage/storage-records.rules.ts';
import { S } from '../../kernel/state.ts';
import { item as itemById } from '../../ledger/lookups.ts';
import type { FixedAsset, Item, StockDoc } from '../../ledger/records.ts';
import type { ItemPack } from '../../output/item-barcodes.rules.ts';
import type { Bin } from '../bins.rules.ts';
import type { Pallet } from '../pallets.rules.ts';
import { type SerialLocation, snWhere } from '../tracking/slots.ts';
import { bcParseGS1 } from './gs1.rules.ts';
import { bcBinCode, bcLocations, bcLocCode } from './printed-codes.ts';

/** Finds what a scanned or typed code stands for. */

/** An item, or a pack, a lot or a single unit of it. */
export interface ScannedItem {
  t: 'item';
  item: Readonly<Item>;
  /** The units that one scan counts. */
  qty: number;
  pack?: ItemPack;
  lot?: string;
  exp?: string;
  sn?: string;
  /** Where the unit is, when the code was its serial number. */
  snAt?: SerialLocation;
}

export type ScanResult =
  | ScannedItem
  /** An item of a client whose goods the company stores. */
  | { t: 'wsku'; sku: Readonly<StorageSku>; qty: 1 }
  | { t: 'asset'; asset: Readonly<FixedAsset> }
  | { t: 'pallet'; pallet: Readonly<Pallet> }
  | { t: 'bin'; bin: Readonly<Bin> }
  /** A location label. */
  | { t: 'loc'; name: string }
  | { t: 'sdoc'; doc: Readonly<StockDoc> };

/** Compares the lengths first: most codes of a long list differ in them. */
const sameLetters = (a: string, b: string): boolean => a.length === b.length && a.toLowerCase() === b.toLowerCase();

/** Finds an active item by its barcode or that of a pack, else by its code. */
function findItem(code: string): ScannedItem | undefined {
  if (!code) return undefined;
  for (const item of S.items) {
    if (item.active === false) continue;
    if (item.barcode === code) return { t: 'item', item, qty: 1 };
    const pack = item.packs?.find((pack) => pack.code === code);
    if (pack) return { t: 'item', item, qty: pack.qty || 1, pack };
  }
  const item = S.items.find((item) => item.active !== false && sameLetters(item.code, code));
  return item && { t: 'item', item, qty: 1 };
}

function inGS1(text: string): ScannedItem | undefined {
  const read = bcParseGS1(text);
  if (!read) return undefined;
  const { gtin, lot = '', exp = '', sn = '' } = read;
  // Shorter article numbers are padded with zeros.
  const found = findItem(gtin) ?? findItem(gtin.replace(/^0/, '')) ?? findItem(gtin.replace(/^0+/, ''));
  return found && { ...found, lot, exp, sn };
}

function inLotCode(text: string): ScannedItem | undefined {
  if (!text.includes('~')) return undefined;
  const [code = '', lot = '', date = ''] = text.split('~');
  const exp = /^\d{8}$/.test(date) ? `${date.slice(0, 4)}-${date.slice(4, 6)}-${date.slice(6)}` : '';
  const found = findItem(code);
  return found && { ...found, lot, exp };
}

function bySerial(sn: string): ScannedItem | undefined {
  const snAt = snWhere(sn);
  const item = itemById(snAt?.item);
  return snAt && item && { t: 'item', item, qty: 1, sn, lot: snAt.lot, snAt };
}

/** Finds an item of one client, or of any. */
function findClientItem(code: string, client?: string): ScanResult | undefined {
  const sku = S.wmsSkus.find((sku) => (!client || sku.ct === client) && (sku.barcode === code || sameLetters(sku.code, code)));
  return sku && { t: 'wsku', sku, qty: 1 };
}

function findAsset(code: string): ScanResult | undefined {
  const asset = S.assets.find(
    ({ status, ...asset }) => status !== 'cancelled' && (sameLetters(asset.code, code) || asset.serial === code),
  );
  return asset && { t: 'asset', asset };
}

function findPallet(code: string): ScanResult | undefined {
  const pallet = S.wmsPallets.find(({ lpn }) => lpn === code.toUpperCase());
  return pallet && { t: 'pallet', pallet };
}

function findBin(code: string): ScanResult | undefined {
  const bin = S.bins.find((bin) => sameLetters(bcBinCode(bin), code));
  return bin && { t: 'bin', bin };
}

function findLocation(code: string): ScanResult | undefined {
  const label = code.toUpperCase();
  const name = label.startsWith('LOC-') ? bcLocations().find((name) => bcLocCode(name) === label) : undefined;
  return name === undefined ? undefined : { t: 'loc', name };
}

function findStockDoc(code: string): ScanResult | undefined {
  const doc = S.stockDocs.find(({ no }) => no === code.toUpperCase());
  return doc && { t: 'sdoc', doc };
}

/** What a code stands for; the first match wins. Goods of the client `wms`, if given, come before the company's own. */
export function bcResolve(code: unknown, { wms }: { wms?: string } = {}): ScanResult | undefined {
  const text = String(code ?? '').trim();
  if (!text) return undefined;
  return (
    inGS1(text) ??
    inLotCode(text) ??
    (wms ? findClientItem(text, wms) : undefined) ??
    findItem(text) ??
    bySerial(text) ??
    findAsset(text) ??
    findPallet(text) ??
    findBin(text) ??
    findLocation(text) ??
    findClientItem(text) ??
    findStockDoc(text)
  );
}
