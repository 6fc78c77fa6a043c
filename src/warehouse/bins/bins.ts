import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { wh } from '../../ledger/lookups.ts';
import { SAME_QTY } from '../../ledger/money.ts';
import type { Warehouse } from '../../ledger/records.ts';
import type { Bin } from '../bins.rules.ts';
import { binQty, binUsed } from '../tracking/slots.ts';

/** Creates storage bins, one or many, and removes them. */

const MOST = 5000;

const warehouse = (id: string): Readonly<Warehouse> => wh(id) ?? fail('اختر المستودع', 'Choose the warehouse');

const addBin = (whId: string, code: string, note?: string): void => {
  keep(S.bins).push({ id: `B${uid()}`, wh: whId, code, ...(note !== undefined && { note }), active: true });
};

export function createBin(whId: string, typed: string, note: string): void {
  const { id } = warehouse(whId);
  const code = typed.trim().toUpperCase();
  if (!/^[A-Z\d][A-Z\d._-]{0,19}$/.test(code))
    fail('رمز الموقع حروف لاتينية وأرقام وشرطة (حتى 20)', 'Bin code: latin letters, digits and dashes (up to 20)');
  if (S.bins.some((bin) => bin.wh === id && bin.code === code)) fail('الموقع موجود', 'The bin already exists');

  addBin(id, code, note);
  audit('create', 'bin', code);
}

/** What bins are generated from. */
export interface BinRange {
  aisles: string;
  racks: readonly [from: number, to: number];
  levels: readonly [from: number, to: number];
}

/** The aisles of a text: a range such as A-C, or a list such as A,B,D. */
function aislesIn(typed: string): string[] {
  const text = typed.toUpperCase().replace(/\s/g, '');
  const [, first, last] = /^([A-Z])-([A-Z])$/.exec(text) ?? [];
  if (!first || !last) return text.split(',').filter((aisle) => /^[A-Z\d]{1,3}$/.test(aisle));
  return [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].filter((letter) => letter >= first && letter <= last);
}

/** The whole numbers from one to the other; none when there are too many. */
function span([from, to]: readonly [number, number], most: number): number[] {
  const first = Math.max(0, Math.round(from));
  const last = Math.max(first, Math.round(to));
  return last - first > most ? [] : Array.from({ length: last - first + 1 }, (_, n) => first + n);
}

/** The codes of the bins of a range: aisle, rack, level, as in A-01-1. */
export function binGenCodes({ aisles, racks, levels }: BinRange): string[] {
  const rackCodes = span(racks, 200).map((rack) => String(rack).padStart(2, '0'));
  const levelCodes = span(levels, 30);
  return aislesIn(aisles).flatMap((aisle) => rackCodes.flatMap((rack) => levelCodes.map((level) => `${aisle}-${rack}-${level}`)));
}

/** The codes of a range that the warehouse lacks. Refuses a range that creates nothing or too much. */
export function missingBins(whId: string, range: BinRange): string[] {
  const { id } = warehouse(whId);
  const codes = binGenCodes(range);
  if (!codes.length) fail('لا توجد مواقع للإنشاء', 'Nothing to create');
  if (codes.length > MOST) fail('الحد الأقصى 5000 موقع في المرة', 'Up to 5000 bins at a time');
  const known = new Set(S.bins.filter((bin) => bin.wh === id).map((bin) => bin.code));
  const missing = [...new Set(codes)].filter((code) => !known.has(code));
  if (!missing.length) fail('هذه المواقع موجودة كلها', 'All these bins already exist');
  return missing;
}

/** Creates the bins of a range that the warehouse lacks. */
export function createBins(whId: string, range: BinRange): void {
  const place = warehouse(whId);
  const missing = missingBins(whId, range);

  for (const code of missing) addBin(place.id, code);
  audit('create', 'bins', `${nm(place)} ×${missing.length}`);
}

const existing = (id: string): Readonly<Bin> => S.bins.find((bin) => bin.id === id) ?? fail('الموقع غير موجود', 'Bin not found');

/** Takes a bin out of use. Its code stays taken. */
export function deactivateBin(id: string): void {
  const bin = existing(id);
  if (binQty(bin) > SAME_QTY) fail('الموقع به رصيد. انقل الرصيد أولاً', 'The bin holds stock. Move it first');
  keep(bin).active = false;
  audit('deactivate', 'bin', bin.code);
}

/** Deletes a bin that no stock move ever named. */
export function deleteBin(id: string): void {
  const bin = existing(id);
  if (binUsed(bin)) fail('على الموقع حركات. يمكن إيقافه فقط', 'The bin has movements. It can only be deactivated');
  keep(S.bins).splice(S.bins.indexOf(bin), 1);
  audit('delete', 'bin', bin.code);
}
