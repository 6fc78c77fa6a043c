import type { Html } from '../kernel/html.ts';
import { optional } from '../kernel/operation.ts';
import type { Item } from '../ledger/records.ts';

/** What scanning asks of bins, serial numbers and pallets. While a module is missing, its question has no answer. */

export interface Bin {
  id: string;
  wh: string;
  /** Unique within the warehouse. */
  code: string;
  note?: string;
  active?: boolean;
}

/** A pallet of goods that the company stores for a client. */
export interface Pallet {
  id: string;
  /** The number on its label, in upper case. */
  lpn: string;
}

/** Where a unit with a serial number is. */
export interface SerialLocation {
  item: string;
  wh: string;
  bin: string;
  lot: string;
  exp?: string;
}

/** Finds a unit that is in stock by its serial number, of one item or of any. */
export const snWhere = optional<[serial: string, itemId?: string], SerialLocation>('snWhere');

/** The bin into which an item was received last in a warehouse; empty: none. */
export const lastBin = optional<[itemId: string, warehouse: string], string>('lastBin');

/** The stock of an item by bin, lot or serial number, for its cards. */
export const slotPanel = optional<[item: Readonly<Item>], Html>('slotPanel');

/** Open the card of a bin or a pallet. */
export const binCard = optional<[bin: Readonly<Bin>], void>('binCard');
export const palCard = optional<[pallet: Readonly<Pallet>], void>('palCard');

/** Takes a scan into the receipt or dispatch of a client's goods that is being edited; undefined when none is. */
export const wScan = optional<[code: string], boolean>('wScan');
