import { S } from '../../kernel/state.ts';
import { wh } from '../../ledger/lookups.ts';
import type { Item } from '../../ledger/records.ts';
import type { Bin } from '../bins.rules.ts';

/** The codes printed on labels of lots, locations and bins. `bcResolve` reads them back. */

/** An article number that is found again after it was padded to fourteen digits: shorter ones must not begin with 0. */
const fitsGS1 = (code: string): boolean => /^([1-9]\d{7,11}|\d{13,14})$/.test(code);

/** The code of a lot: a GS1 element string, or the item's code and the lot with "~" between them. */
export function bcLotCode({ barcode, code }: Pick<Item, 'barcode' | 'code'>, lot = '', exp = ''): string {
  const base = barcode || code;
  if (!lot) return base;
  const date = exp.replaceAll('-', '');
  if (!fitsGS1(base)) return [base, lot, ...(date ? [date] : [])].join('~');
  return `01${base.padStart(14, '0')}${date && `17${date.slice(2)}`}10${lot}`;
}

/** The code of a location: a 32-bit FNV-1a hash of its name. */
export function bcLocCode(name: string): string {
  let hash = 2166136261;
  for (const character of name) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619) >>> 0;
  return `LOC-${hash.toString(36).toUpperCase().padStart(7, '0')}`;
}

/** The names that location labels can carry. */
export const bcLocations = (): string[] => [
  ...new Set([...S.assets.map((asset) => asset.location), ...(S.settings.bc?.locs ?? [])].filter(Boolean)),
];

/** The value of a bin's label. */
export const bcBinCode = (bin: Pick<Bin, 'wh' | 'code'>): string => `${wh(bin.wh)?.code ?? bin.wh}/${bin.code}`;
