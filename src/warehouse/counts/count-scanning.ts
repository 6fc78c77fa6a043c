import { atomic } from '../../kernel/atomic.ts';
import { S, UI } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { item as itemById } from '../../ledger/lookups.ts';
import { fmtQ } from '../../ledger/money.ts';
import type { Item } from '../../ledger/records.ts';
import { put, v, vn } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { saved } from '../../shell/guard.ts';
import { searchText } from '../../shell/search-text.ts';
import { can, withoutRight } from '../../tenancy/rights.ts';
import { bcResolve, type ScannedItem } from '../codes/code-resolver.ts';
import { scanErr, scanOk, scanRefused } from '../scan/scan-feedback.ts';
import { lotExp, snWhere } from '../tracking/slots.ts';
import { cntScans, inScope } from './count-rows.ts';
import type { StockCount } from './counts.rules.ts';
import { addScan, checkBin, countIn, type NewScan } from './counts.ts';

/** What a scanned code does in a stock count. */

/** A scan that waits for its quantity or lot. */
export interface PendingScan {
  item: string;
  /** Empty while it has to be typed. */
  qty: number | '';
  lot: string;
  exp: string;
}

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The count on the screen, its pending scan, and the bin whose label was scanned last. */
    cnt?: string;
    cntPend?: PendingScan | undefined;
    cntBin?: string;
    /** Ask for the quantity of every scan. */
    cntAsk?: boolean;
  }
}

/** Records a scan in the bin that was scanned last, and gives the message. */
function record(count: Readonly<StockCount>, scan: NewScan): string {
  addScan(count.id, { ...scan, bin: UI.cntBin ?? '' });
  UI.cntPend = undefined;
  UI.focus = 'cntq';
  return `${nm(itemById(scan.item))} ${ltr(`+${fmtQ(scan.qty)}`)}`;
}

function checkItem(count: Readonly<StockCount>, { item, sn }: ScannedItem): void {
  if (!can('inv.create')) fail(...withoutRight());
  if (item.type !== 'stock') fail('الصنف خدمة', 'The item is a service');
  if (!inScope(count, item)) fail('الصنف خارج نطاق هذا الجرد', 'The item is outside this count');
  if (item.track !== 'serial') return;
  if (!sn) fail('امسح الرقم التسلسلي للقطعة', 'Scan the unit serial number');
  if (cntScans(count).some((scan) => scan.sn === sn)) fail('هذه القطعة ممسوحة من قبل', 'This unit is already counted');
}

/** The item of the count with a typed name, or a part of it: goods without a barcode are found in this way. */
function findByName(count: Readonly<StockCount>, typed: string): ScannedItem | undefined {
  const name = searchText(typed);
  const isCounted = (item: Item): boolean => item.active !== false && item.type === 'stock' && inScope(count, item);
  const found = S.items.filter((item) => isCounted(item) && searchText(`${item.ar}\0${item.en}`).includes(name));
  const whole = found.filter(({ ar, en }) => [ar, en].some((own) => searchText(own) === name));
  const [item, other] = whole.length ? whole : found;
  if (item && other)
    fail(
      `أكثر من صنف بهذا الاسم، فاكتب بقيته: ${nm(item)}، ${nm(other)}`,
      `Several items have this name. Type the rest of it: ${nm(item)}, ${nm(other)}`,
    );
  return item && { t: 'item', item, qty: 1 };
}

/** Takes a code into the count and gives the message; undefined for a code that says nothing here. */
export function takeCode(code: string): string | undefined {
  const count = countIn('open', UI.cnt);
  const scanned = bcResolve(code);
  const result = scanned ?? findByName(count, code);
  if (result?.t === 'bin') {
    const { bin } = result;
    if (bin.wh !== count.wh) fail('الموقع في مستودع آخر', 'The bin belongs to another warehouse');
    if (bin.active === false) fail('الموقع موقوف', 'The bin is inactive');
    UI.cntBin = bin.code;
    return L('الموقع الحالي: ', 'Current bin: ') + ltr(bin.code);
  }
  if (result?.t !== 'item') return undefined;

  checkItem(count, result);
  checkBin(count, UI.cntBin);
  const { item, qty, lot = '', exp = '', sn } = result;
  if (item.track === 'serial' && sn)
    return record(count, { item: item.id, qty: 1, sn, lot: lot || snWhere(sn, item.id)?.lot || '' });
  const needsLot = item.track === 'lot' && !lot;
  const asksQuantity = UI.cntAsk || !scanned;
  if (!needsLot && !asksQuantity) return record(count, { item: item.id, qty, lot, exp });
  UI.cntPend = { item: item.id, qty: asksQuantity ? '' : qty, lot, exp };
  UI.focus = needsLot ? 'cn_lot' : 'cn_qty';
  return '';
}

/** Records the pending scan with what was typed. */
export function takePending(typed: Pick<PendingScan, 'lot' | 'exp'> & { qty: number }): string {
  const count = countIn('open', UI.cnt);
  const item = itemById(UI.cntPend?.item) ?? fail('الصنف غير موجود', 'Item not found');
  if (!(typed.qty > 0)) fail(`أدخل كمية الصنف: ${nm(item)}`, `Enter the quantity: ${nm(item)}`);
  if (item.track !== 'lot') return record(count, { item: item.id, qty: typed.qty });
  const { lot, exp, qty } = typed;
  if (!lot) fail('أدخل رقم التشغيلة', 'Enter the lot number');
  return record(count, { item: item.id, qty, lot, exp: exp || lotExp(item.id, lot) });
}

/** Runs a step of counting. It is saved at once and answered by sound and message. */
function answered(code: string, run: () => string | undefined): boolean {
  let message: string | undefined;
  try {
    message = atomic(run);
  } catch (error) {
    return scanRefused(code, error);
  }
  if (message === undefined) return scanErr(code);
  if (!saved()) return false;
  refresh();
  return scanOk(message);
}

/** Records the pending scan with what stands in its fields; when something is missing, asks for it. */
export function recordPending(): boolean {
  const typed = { lot: v('cn_lot'), exp: v('cn_exp'), qty: vn('cn_qty') };
  if (answered('', () => takePending(typed))) return true;
  document.getElementById(document.getElementById('cn_lot') && !typed.lot ? 'cn_lot' : 'cn_qty')?.focus();
  return false;
}

/** Whether no scan is pending, after recording the one whose quantity was typed. */
export const isRecorded = (): boolean => !UI.cntPend || recordPending();

/** Handles a code that was scanned or typed on the screen of a count. */
export function cntScan(code: string): boolean {
  if (!isRecorded()) return false;
  put('cntq');
  return answered(code, () => takeCode(code));
}
