import { S } from '../kernel/state.ts';
import type { Item } from '../ledger/records.ts';

/** Item barcodes: unique in the company, generated for items without one. */

export interface ItemPack {
  code: string;
  qty: number;
}

export interface BarcodeSettings {
  /** False disables generated barcodes. */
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

/** Another item that uses the barcode, for itself or for a pack. */
export const bcTaken = (code: string, except?: string): Item | undefined =>
  code ? S.items.find((item) => item.id !== except && codesOf(item).includes(code)) : undefined;

/** The EAN-13 check digit of the first twelve digits. */
export const eanCheck = (digits: string): number =>
  (10 - ([...digits].reduce((all, digit, i) => all + Number(digit) * (i % 2 ? 3 : 1), 0) % 10)) % 10;

/** The next generated EAN-13 code: prefix "20", a counter and the check digit. */
export function bcNextItemCode(items: readonly Barcoded[] = S.items): string {
  const own = items.flatMap(codesOf).filter((code) => /^20\d{11}$/.test(code));
  const last = own.reduce((largest, code) => Math.max(largest, Number(code.slice(2, 12))), 0);
  const digits = `20${String(last + 1).padStart(10, '0')}`;
  return digits + eanCheck(digits);
}
