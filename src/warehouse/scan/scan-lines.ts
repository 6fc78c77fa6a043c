import { type GridLine, numberOf } from '../../documents/lines/line-columns.ts';
import { blankLine, lineKind } from '../../documents/lines/line-kinds.ts';
import { redrawLines } from '../../documents/lines/lines.ts';
import { refill } from '../../documents/lines/refill.ts';
import { followQuantities } from '../../documents/stock/stock-editor.ts';
import { DOC, type EditedDocument, S } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { item as itemById } from '../../ledger/lookups.ts';
import { fmtQ, r4 } from '../../ledger/money.ts';
import type { Item } from '../../ledger/records.ts';
import { bcResolve, type ScannedItem } from '../codes/code-resolver.ts';
import { suggestBin } from '../tracking/tracking-columns.ts';
import { scanErr, scanOk, scanRefused } from './scan-feedback.ts';

/** Scans into the lines of the document that is being edited. */

/** Fills in what choosing the item by hand would. */
function lineDefaults(line: GridLine, item: Readonly<Item>): void {
  lineKind(DOC?.lk ?? '').fill?.(line, item);
  suggestBin(line);
}

/** The line for an item and a lot: its own, an empty one or a new one. */
function lineFor({ lk = '', lines }: EditedDocument, { item, lot = '', exp }: ScannedItem): GridLine {
  const own = lines.find((line) => line.item === item.id && (line.lot ?? '') === lot);
  if (own) return own;
  let line = lines.find((line) => !line.item && !lineKind(lk).keeps(line));
  if (!line) {
    line = blankLine(lk);
    lines.push(line);
  }
  Object.assign(line, { item: item.id, qty: 0, ...(lot && { lot, exp }) });
  lineDefaults(line, item);
  return line;
}

/** The line of the serial item that was scanned last: new serial numbers don't tell their item. */
let unitLine: GridLine | undefined;

/** Whether a line may bring in units that the system doesn't know yet. */
const takesNewUnits = ({ lk }: EditedDocument, { item, qty }: GridLine): boolean =>
  itemById(item)?.track === 'serial' && (lk === 'grn' || (lk === 'adj' && numberOf(qty) >= 0));

/**
 * Reads an unknown code as the serial number of a new unit: of the item in whose box the focus stands, of the one
 * that was scanned last, or of the only one in the document.
 */
export function newUnit(sn: string, focused?: GridLine): ScannedItem | undefined {
  const doc = DOC as EditedDocument;
  const lines = doc.lines.filter((line) => takesNewUnits(doc, line));
  const only = new Set(lines.map((line) => line.item)).size === 1 ? lines[0] : undefined;
  const line = lines.find((line) => line === focused) ?? lines.find((line) => line === unitLine) ?? only;
  const item = itemById(line?.item);
  return item && { t: 'item', item, qty: 1, sn };
}

/** Counts a scanned item in the edited document and gives its line. */
export function countScan(scan: ScannedItem): GridLine {
  const doc = DOC as EditedDocument;
  const { item, sn } = scan;
  if (doc.lk !== 'sale' && item.type !== 'stock') fail('الصنف خدمة وليس صنفاً مخزنياً', 'The item is a service, not a stock item');
  const isSerial = item.track === 'serial';
  if (isSerial && !sn) {
    const line = ['grn', 'adj'].includes(doc.lk ?? '') ? lineFor(doc, scan) : undefined;
    if (line && takesNewUnits(doc, line)) {
      unitLine = line;
      return line;
    }
    fail('امسح الرقم التسلسلي للقطعة وليس باركود الصنف', 'Scan the unit serial number, not the item barcode');
  }
  if (isSerial && sn && doc.lines.some((line) => line.sns?.includes(sn)))
    fail('هذا الرقم التسلسلي ممسوح من قبل', 'This serial number is already scanned');

  const line = lineFor(doc, scan);
  const sign = doc.lk === 'adj' && numberOf(line.qty) < 0 ? -1 : 1;
  if (isSerial && sn) {
    line.sns = [...(line.sns ?? []), sn];
    line.qty = sign * line.sns.length;
  } else
    refill(() => {
      line.qty = r4(numberOf(line.qty) + sign * scan.qty);
    });
  return line;
}

function showLine(index: number): void {
  const row = document.querySelector<HTMLElement>(`#lines tbody tr:nth-child(${index + 1})`);
  if (!row) return;
  // A redraw leaves the focused field alone, which may be the quantity that has just changed.
  for (const field of row.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea'))
    if (field.value !== field.defaultValue) field.value = field.defaultValue;
  // Closing the dialog now asks first.
  row.dispatchEvent(new Event('change', { bubbles: true }));
  row.classList.add('scanned');
  setTimeout(() => row.classList.remove('scanned'), 1200);
  row.scrollIntoView({ block: 'nearest' });
}

/** The line in whose box for serial numbers the focus stands. */
const focusedLine = ({ lines }: EditedDocument): GridLine | undefined =>
  lines.find((_, index) => document.activeElement?.matches(`[data-on="lsn:${index}"]`));

/** Refuses an unknown code, and says how new serial numbers come in where they can. */
function refuseUnknown(code: string, { lk = '' }: EditedDocument): false {
  if (!['grn', 'adj'].includes(lk) || !S.items.some(({ track }) => track === 'serial')) return scanErr(code);
  return scanErr(
    code,
    L(
      `الكود غير معروف: ${ltr(code)}. إن كان رقماً تسلسلياً جديداً فاختر صنفه أو امسح باركوده أولاً`,
      `Unknown code: ${code}. For a new serial number, choose its item or scan the item's barcode first`,
    ),
  );
}

/** Puts a scanned item into the lines of the edited document. */
export function scanToLines(code: string): boolean {
  const doc = DOC as EditedDocument;
  const focused = focusedLine(doc);
  const scan = bcResolve(code) ?? newUnit(code, focused);
  if (scan?.t !== 'item') return refuseUnknown(code, doc);
  let line: GridLine;
  try {
    line = countScan(scan);
  } catch (error) {
    return scanRefused(code, error);
  }
  redrawLines();
  followQuantities();
  const index = doc.lines.indexOf(line);
  showLine(index);
  if (scan.item.track === 'serial' && !scan.sn) {
    if (focused) document.querySelector<HTMLElement>(`[data-on="lsn:${index}"]`)?.focus();
    return scanOk(L('امسح الآن الأرقام التسلسلية: ', 'Now scan the serial numbers: ') + nm(scan.item));
  }
  return scanOk(`${nm(scan.item)} × ${fmtQ(Math.abs(numberOf(line.qty)))}`);
}
