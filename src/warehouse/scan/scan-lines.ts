import { type GridLine, numberOf } from '../../documents/lines/line-columns.ts';
import { blankLine, lineKind } from '../../documents/lines/line-kinds.ts';
import { redrawLines } from '../../documents/lines/lines.ts';
import { refill } from '../../documents/lines/refill.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { fail, nm } from '../../kernel/texts.ts';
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

/** Counts a scanned item in the edited document and gives its line. */
export function countScan(scan: ScannedItem): GridLine {
  const doc = DOC as EditedDocument;
  const { item, sn } = scan;
  if (doc.lk !== 'sale' && item.type !== 'stock') fail('الصنف خدمة وليس صنفاً مخزنياً', 'The item is a service, not a stock item');
  const isSerial = item.track === 'serial';
  if (isSerial && !sn) fail('امسح الرقم التسلسلي للقطعة وليس باركود الصنف', 'Scan the unit serial number, not the item barcode');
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
  for (const field of row.querySelectorAll('input')) if (field.value !== field.defaultValue) field.value = field.defaultValue;
  // Closing the dialog now asks first.
  row.dispatchEvent(new Event('change', { bubbles: true }));
  row.classList.add('scanned');
  setTimeout(() => row.classList.remove('scanned'), 1200);
  row.scrollIntoView({ block: 'nearest' });
}

/** Puts a scanned item into the lines of the edited document. */
export function scanToLines(code: string): boolean {
  const scan = bcResolve(code);
  if (scan?.t !== 'item') return scanErr(code);
  let line: GridLine;
  try {
    line = countScan(scan);
  } catch (error) {
    return scanRefused(code, error);
  }
  redrawLines();
  showLine((DOC as EditedDocument).lines.indexOf(line));
  return scanOk(`${nm(scan.item)} × ${fmtQ(Math.abs(numberOf(line.qty)))}`);
}
