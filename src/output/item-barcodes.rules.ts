import { S } from '../kernel/state.ts';
import type { Item } from '../ledger/records.ts';

/** The barcodes of items: no two items share one, and those without get a number of our own. */

export interface ItemPack {
  code: string;
  qty: number;
}

export interface BarcodeSettings {
  /** False: an item that comes without a barcode gets none. */
  auto?: boolean;
}

declare module '../ledger/records.ts' {
  interface Item {
    barcode?: string;
    packs?: ItemPack[];
  }
  interface CompanySettings {
    bc?: BarcodeSettings;
  }
}

type Barcoded = Pick<Item, 'barcode' | 'packs'>;

const codesOf = ({ barcode, packs = [] }: Barcoded): string[] => [barcode ?? '', ...packs.map((pack) => pack.code)];

/** The item other than the given one that has the barcode, on itself or on a pack. */
export const bcTaken = (code: string, except?: string): Item | undefined =>
  code ? S.items.find((one) => one.id !== except && codesOf(one).includes(code)) : undefined;

/** The check digit of an article number of thirteen digits, from the first twelve. */
const eanCheck = (digits: string): number =>
  (10 - ([...digits].reduce((all, digit, i) => all + Number(digit) * (i % 2 ? 3 : 1), 0) % 10)) % 10;

/** The next article number of our own: "20", a counter above all that are in use, and the check digit. */
export function bcNextItemCode(items: readonly Barcoded[] = S.items): string {
  const own = items.flatMap(codesOf).filter((code) => /^20\d{11}$/.test(code));
  const last = own.reduce((largest, code) => Math.max(largest, Number(code.slice(2, 12))), 0);
  const digits = `20${String(last + 1).padStart(10, '0')}`;
  return digits + eanCheck(digits);
}
