import { optional } from '../kernel/operation.ts';

/** What scanning asks of pallets. While the module is missing, its question has no answer. */

/** A pallet of goods that the company stores for a client. */
export interface Pallet {
  id: string;
  /** The number on its label, in upper case. */
  lpn: string;
}

/** Opens the card of a pallet. */
export const palCard = optional<[pallet: Readonly<Pallet>], void>('palCard');

/** Takes a scan into the receipt or dispatch of a client's goods that is being edited; undefined when none is. */
export const wScan = optional<[code: string], boolean>('wScan');
