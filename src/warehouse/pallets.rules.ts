import { balanceKey } from '../industries/storage/custody.rules.ts';
import {
  MOST_PALLETS,
  type StorageDoc,
  type StorageDocLine,
  type StoredGoods,
} from '../industries/storage/storage-records.rules.ts';
import { r4 } from '../ledger/money.ts';
import { COLLECTIONS } from '../ledger/posting/collections.ts';

/**
 * The pallets of clients' goods, each with a label of its own. They are kept beside the balances, which are
 * computed from the lines of the documents alone.
 */

/** A pallet leaves as a whole, so its quantity never changes. */
export interface Pallet extends StoredGoods {
  id: string;
  /** The number on its label: that of the receipt, "-" and a sequence. */
  lpn: string;
  /** The receipt that brought it. */
  doc: string;
  /** In store, dispatched, or its receipt was cancelled. */
  status: 'in' | 'out' | 'void';
  inDate: string;
  /** The dispatch that took it, and its date. */
  out?: string;
  outDate?: string;
}

declare module '../kernel/state.ts' {
  interface CompanyData {
    wmsPallets: Pallet[];
  }
}

declare module '../industries/storage/storage-records.rules.ts' {
  interface StorageDocLine {
    /** Numbers of the pallets scanned into a dispatch. */
    lpns?: string[];
  }
  interface StorageDoc {
    /** Its pallets were taken back when it was cancelled. */
    palUndone?: boolean;
  }
}

COLLECTIONS.push({ name: 'wmsPallets', key: 'id', modules: ['inv'] });

/** The quantity on each pallet of a received line. The last one takes what is left. */
export function palletQuantities({ qty, pallets }: Pick<StorageDocLine, 'qty' | 'pallets'>, perPallet = 0): number[] {
  const count = Math.min(MOST_PALLETS, Math.max(1, Math.ceil(pallets)));
  const share = (index: number): number => {
    if (perPallet > 0 && perPallet * count >= qty) return perPallet;
    if (!Number.isInteger(qty)) return r4(qty / count);
    return Math.floor(qty / count) + (index < qty % count ? 1 : 0);
  };
  let rest = qty;
  return Array.from({ length: count }, (_, index) => {
    const own = index === count - 1 ? rest : Math.min(rest, share(index));
    rest = r4(rest - own);
    return own;
  });
}

/** Whether a pallet holds what a line of a document names. */
export const isOnLine = (
  pallet: Readonly<Pallet>,
  document: Pick<StorageDoc, 'ct' | 'zone'>,
  line: Pick<StorageDocLine, 'sku' | 'lot' | 'exp'>,
): boolean => balanceKey(pallet, pallet) === balanceKey(document, line);
