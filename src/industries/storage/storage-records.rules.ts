import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import type { ByTemperature, StorageSettings, Temperature } from './storage.rules.ts';

/**
 * The records of contract warehousing: goods that the company stores for its customers, here called clients. They
 * are apart from the company's own items, warehouses and stock. Dates are YYYY-MM-DD, months YYYY-MM.
 */

declare module '../../kernel/state.ts' {
  interface CompanyData {
    wmsSkus: StorageSku[];
    wmsDocs: StorageDoc[];
    wmsRates: StorageRates[];
    wmsBills: StorageBill[];
  }
}

/** An item of one client. */
export interface StorageSku {
  id: string;
  ct: string;
  /** The client's own code for it. */
  code: string;
  ar: string;
  en: string;
  barcode: string;
  unit: string;
  /** Units on a full pallet; 0: unknown. */
  perPallet: number;
  /** The class that the goods require. */
  temp: Temperature;
  /** Receipts must give an expiry date. */
  expiry: boolean;
  active: boolean;
}

/** The most pallets on a line: each one becomes a record. */
export const MOST_PALLETS = 10_000;

export interface StorageDocLine {
  sku: string;
  qty: number;
  pallets: number;
  lot: string;
  exp: string;
}

/** Goods of a client in a zone: one item of one lot and expiry date. */
export interface StoredGoods {
  ct: string;
  sku: string;
  lot: string;
  exp: string;
  zone: string;
  qty: number;
}

/** A receipt of client goods into a zone, or a dispatch out of it. */
export interface StorageDoc {
  id: string;
  no: string;
  kind: 'in' | 'out';
  status: 'draft' | 'posted' | 'cancelled';
  ct: string;
  date: string;
  zone: string;
  /** The client's reference or order number. */
  ref: string;
  plate: string;
  driver: string;
  /** Temperature of the goods in °C, as typed. */
  tempC: string;
  notes: string;
  lines: StorageDocLine[];
  created: string;
  postedAt?: string;
  /** Who posted it: user name and display name. */
  by?: string;
  byName?: string;
  cancelNote?: string;
  /** Set when the document is cancelled. Bills and cancellations of a client are counted together. */
  turn?: number;
}

/** A client's own prices. Its id is the client's. */
export interface StorageRates extends StorageSettings {
  id: string;
  ct: string;
}

/** Documents that were entered after a month was billed. */
export interface ChargedDocs {
  ym: string;
  docs: string[];
}

/** The storage invoice of a client for a month. */
export interface StorageBill {
  id: string;
  no: string;
  ct: string;
  ym: string;
  /** Pallet-days. */
  pd: ByTemperature;
  /** Pallets received and dispatched. */
  inP: number;
  outP: number;
  /** Before VAT. */
  total: number;
  sale: string;
  status: 'open' | 'void';
  at: string;
  by: string;
  /** Documents that it charges for other months, and those of its own month that another bill charges. */
  late?: ChargedDocs[];
  /** The earlier bill for this month, whose invoice was deleted as a draft or credited in full. */
  after?: string;
  /** Counts the bills and cancelled documents of the client, so that two people can't bill and cancel at the same time. */
  turn?: number;
}

COLLECTIONS.push(
  { name: 'wmsSkus', key: 'id', modules: ['inv'] },
  {
    name: 'wmsDocs',
    key: 'id',
    numbered: 'no',
    counters: ['wr', 'wd'],
    modules: ['inv'],
    gate: 'inv',
    lasting: { additions: ['handover', 'turn', 'cancelNote', 'palUndone'] },
  },
  { name: 'wmsRates', key: 'id', modules: ['inv'], unposted: true },
  { name: 'wmsBills', key: 'id', numbered: 'no', counters: ['wb'], modules: ['sales'], lasting: {} },
);

NAMED.contacts.push(['wmsSkus', 'ct'], ['wmsDocs', 'ct'], ['wmsRates', 'ct'], ['wmsBills', 'ct']);
