import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { CURU } from '../../kernel/state.ts';
import { fail, ltr, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { item as itemById } from '../../ledger/lookups.ts';
import { r4, SAME_QTY } from '../../ledger/money.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { bcResolve, type ScanResult } from '../codes/code-resolver.ts';
import type { ScanVerification } from './handover.rules.ts';

/** Compares the goods of a posted stock document with what is scanned. */

/** What the document says of an item, or of one of its lots. */
export interface ExpectedRow {
  key: string;
  item: string;
  lot: string;
  qty: number;
  sns: string[];
}

/** What has been scanned so far. */
export interface VerificationScans {
  /** Quantity by the key of the expected row. */
  got: Map<string, number>;
  sns: string[];
  /** Rejected codes. */
  bad: string[];
}

export function hvExpect({ lines }: Pick<StockDoc, 'lines'>): ExpectedRow[] {
  const rows = new Map<string, ExpectedRow>();
  for (const { item, lot: lineLot = '', qty, sns = [] } of lines) {
    const lot = itemById(item)?.track === 'lot' ? lineLot : '';
    const key = `${item}|${lot}`;
    const row = rows.get(key) ?? { key, item, lot, qty: 0, sns: [] };
    row.qty = r4(row.qty + Math.abs(qty));
    row.sns.push(...sns);
    rows.set(key, row);
  }
  return [...rows.values()];
}

export const isMatched = ({ key, qty }: ExpectedRow, { got }: VerificationScans): boolean =>
  Math.abs((got.get(key) ?? 0) - qty) <= SAME_QTY;

/** Spreads a quantity over the lots of an item: a full box may hold two. */
function countedIn(rows: readonly ExpectedRow[], qty: number, { got }: VerificationScans, name: string): Map<string, number> {
  const counted = new Map<string, number>();
  let rest = qty;
  for (const { key, qty: expected } of rows) {
    const before = got.get(key) ?? 0;
    const part = Math.min(rest, Math.max(0, r4(expected - before)));
    if (part > 0) counted.set(key, r4(before + part));
    rest = r4(rest - part);
  }
  if (rest > SAME_QTY) fail(`زيادة عن الكمية المطلوبة من ${name}`, `More than the expected quantity of ${name}`);
  return counted;
}

function unitRow(rows: readonly ExpectedRow[], sn: string | undefined, { sns }: VerificationScans): ExpectedRow {
  if (!sn) fail('امسح الرقم التسلسلي للقطعة', 'Scan the unit serial number');
  const row = rows.find((row) => row.sns.includes(sn));
  if (!row) fail(`القطعة ليست ضمن المستند: ${ltr(sn)}`, `The unit is not in this document: ${sn}`);
  if (sns.includes(sn)) fail('ممسوحة من قبل', 'Already scanned');
  return row;
}

/** A unit of the document by its serial number. Once it is delivered, it is no longer found in stock. */
function unitIn(expected: readonly ExpectedRow[], sn: string): ScanResult | undefined {
  const item = itemById(expected.find(({ sns }) => sns.includes(sn))?.item);
  return item && { t: 'item', item, qty: 1, sn };
}

/** Counts a scanned code, or refuses it. */
export function verifyScan(expected: readonly ExpectedRow[], scans: VerificationScans, code: string): void {
  const result = unitIn(expected, code.trim()) ?? bcResolve(code);
  if (result?.t !== 'item') fail(`ليس ضمن المستند: ${ltr(code)}`, `Not in this document: ${code}`);
  const { item, sn, lot } = result;
  const name = nm(item);
  const rows = expected.filter((row) => row.item === item.id && (item.track !== 'lot' || !lot || row.lot === lot));
  const isSerial = item.track === 'serial';
  const open = isSerial ? [unitRow(rows, sn, scans)] : rows;
  if (!open.length) fail(`الصنف ليس ضمن المستند: ${name}`, `The item is not in this document: ${name}`);
  const counted = countedIn(open, isSerial ? 1 : result.qty, scans, name);

  for (const [key, qty] of counted) scans.got.set(key, qty);
  if (isSerial && sn) scans.sns.push(sn);
}

/** Stores the result on the document, with its differences if there are any. */
export function saveVerification(document: Readonly<StockDoc>, scans: VerificationScans): ScanVerification {
  const rows = hvExpect(document);
  const verify: ScanVerification = {
    at: nowISO(),
    by: CURU?.username ?? '',
    byName: nm(CURU),
    ok: rows.every((row) => isMatched(row, scans)),
    res: rows.map(({ key, item, lot, qty }) => ({ item, lot, exp: qty, got: scans.got.get(key) ?? 0 })),
  };
  keep(document as StockDoc).verify = verify;
  audit('edit', 'stock verified by scan', document.no + (verify.ok ? '' : ' (differences)'));
  return verify;
}
