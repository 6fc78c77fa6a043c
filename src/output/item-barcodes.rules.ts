import { S } from '../kernel/state.ts';
import { groupedBy } from '../ledger/groups.ts';
import { freeAfter } from '../ledger/numbers.ts';
import type { Item } from '../ledger/records.ts';
import { addUnique } from '../ledger/rules/unique-keys.ts';

/** Item barcodes: unique in the company, generated for items without one. */

/** A barcode that stands for several units of an item, such as that of a carton. */
export interface ItemPack {
  code: string;
  qty: number;
  name?: string;
}

/** Settings for barcodes and labels. All switches are on unless they are false. */
export interface BarcodeSettings {
  /** Generates a barcode for new items without one. */
  auto?: boolean;
  /** Sound and vibration on scans. */
  beep?: boolean;
  /** The default label size, a key of `LBL`. */
  tpl?: string;
  /** Prints the price on item labels. */
  price?: boolean;
  /** Prints the company name on labels. */
  company?: boolean;
  /** Names for location labels, besides those of the fixed assets. */
  locs?: string[];
}

declare module '../ledger/records.ts' {
  interface Item {
    barcode?: string;
    packs?: ItemPack[];
    /** How stock is tracked: `lot`, `serial` or not at all. */
    track?: string;
    /** Shelf life in days. */
    shelf?: number;
  }
  interface CompanySettings {
    bc?: BarcodeSettings;
  }
}

type Barcoded = Pick<Item, 'barcode' | 'packs'>;

/** The barcodes of an item and its packs, each once. */
export const codesOf = ({ barcode, packs }: Barcoded): string[] => [
  ...new Set([barcode ?? '', ...(packs ?? []).map((pack) => pack.code)].filter(Boolean)),
];

const withBarcode = groupedBy((item: Item) => codesOf(item));

/** Another item that uses the barcode, for itself or for a pack. */
export const bcTaken = (code: string, except?: string): Item | undefined =>
  code ? withBarcode(S.items, code).find(({ id }) => id !== except) : undefined;

/** The EAN-13 check digit of the first twelve digits. */
export const eanCheck = (digits: string): number =>
  (10 - ([...digits].reduce((all, digit, i) => all + Number(digit) * (i % 2 ? 3 : 1), 0) % 10)) % 10;

/** Whether a code looks like a generated one. */
export const isInternal = (code: string): boolean => /^20\d{11}$/.test(code);
const counterOf = (code: string): number => Number(code.slice(2, 12));

/** A generated EAN-13 code: prefix "20", a counter and the check digit. */
function internalCode(counter: number): string {
  const digits = `20${String(counter).padStart(10, '0')}`;
  return digits + eanCheck(digits);
}

/** The next free generated barcode after one that is taken. The first one follows the last. */
export function followingBarcode(code: string, isFree: (code: string) => boolean): string {
  const codeAt = (counter: number): string => internalCode(counter % 1e10);
  return codeAt(freeAfter(counterOf(code), (counter) => isFree(codeAt(counter))));
}

/** The next generated code. */
export function bcNextItemCode(items: readonly Barcoded[] = S.items): string {
  const codes = new Set(items.flatMap(codesOf).filter(isInternal));
  const largest = [...codes].reduce((last, code) => Math.max(last, counterOf(code)), 0);
  return followingBarcode(internalCode(largest), (code) => !codes.has(code));
}

/** The item with other codes for itself and its packs. */
export const mapBarcodes = <T extends Barcoded>(item: T, map: (code: string) => string): T => ({
  ...item,
  ...(item.barcode && { barcode: map(item.barcode) }),
  ...(item.packs && { packs: item.packs.map((pack) => ({ ...pack, code: map(pack.code) })) }),
});

addUnique('barcode', { items: codesOf }, (code) => ({
  ar: `الباركود مستخدم لأكثر من صنف: ${code}`,
  en: `Several items have the barcode ${code}`,
}));
