import { wAvail, wSku, wStock, wZone } from '../../industries/storage/custody.ts';
import { type EnteredDoc, type EnteredLine, hasUsualPallets, palletsFor } from '../../industries/storage/storage-documents.ts';
import { isEditing, wBlankLine, wEditor, wRead } from '../../industries/storage/storage-editor.ts';
import type { StorageSku } from '../../industries/storage/storage-records.rules.ts';
import { UI } from '../../kernel/state.ts';
import { fail, ltr, nm } from '../../kernel/texts.ts';
import { byExpiry } from '../../ledger/dates.ts';
import { fmtQ, r4, SAME_QTY } from '../../ledger/money.ts';
import { bcResolve } from '../codes/code-resolver.ts';
import { isOnLine, type Pallet } from '../pallets.rules.ts';
import { scanErr, scanOk, scanRefused } from '../scan/scan-feedback.ts';

/** Scans into the receipt or dispatch of a client's goods that is being edited. */

type Goods = Pick<EnteredLine, 'sku' | 'lot' | 'exp'>;

/** The first line that fits, else an empty one or a new one. */
function lineFor(lines: EnteredLine[], fits: (line: EnteredLine) => boolean): EnteredLine {
  const found = lines.find(fits) ?? lines.find(({ sku }) => !sku);
  if (found) return found;
  const blank = wBlankLine();
  lines.push(blank);
  return blank;
}

const lineOf = (lines: EnteredLine[], { sku, lot, exp }: Goods): EnteredLine =>
  Object.assign(
    lineFor(lines, (line) => line.sku === sku && line.lot === lot && line.exp === exp),
    { sku, lot, exp },
  );

/** Counts one unit and returns the message for the user. */
function addUnit(entered: EnteredDoc, line: EnteredLine, sku: Readonly<StorageSku>): string {
  const isUsual = !line.lpns?.length && hasUsualPallets(entered, line);
  line.qty = r4(Number(line.qty) + 1);
  if (isUsual) line.pallets = palletsFor(entered, line) ?? line.pallets;
  return `${nm(sku)} × ${fmtQ(line.qty)}`;
}

function receiveUnit(receipt: EnteredDoc, sku: Readonly<StorageSku>): string {
  const line = lineFor(receipt.lines, (line) => line.sku === sku.id && !line.lot);
  line.sku = sku.id;
  return addUnit(receipt, line, sku);
}

/** Takes one unit of the stock that expires first. */
function dispatchUnit(dispatch: EnteredDoc, sku: Readonly<StorageSku>): string {
  const [first] = wStock({ ct: dispatch.ct })
    .filter((balance) => balance.sku === sku.id && balance.qty > SAME_QTY)
    .filter(({ zone }) => !dispatch.zone || zone === dispatch.zone)
    .sort(byExpiry);
  if (!first) fail('لا يوجد رصيد من هذا الصنف', 'No stock of this item');

  dispatch.zone ||= first.zone;
  return addUnit(dispatch, lineOf(dispatch.lines, first), sku);
}

function dispatchPallet(dispatch: EnteredDoc, pallet: Readonly<Pallet>): string {
  const { ct, zone, lines } = dispatch;
  if (pallet.ct !== ct) fail('المنصة لعميل آخر', 'The pallet belongs to another client');
  if (pallet.status !== 'in') fail('المنصة خرجت من قبل', 'The pallet has already left');
  if (lines.some((line) => line.lpns?.includes(pallet.lpn) && isOnLine(pallet, dispatch, line)))
    fail('المنصة ممسوحة من قبل', 'The pallet is already scanned');
  if (zone && pallet.zone !== zone) {
    const name = nm(wZone(pallet.zone));
    fail(`المنصة في منطقة أخرى: ${name}`, `The pallet is in another zone: ${name}`);
  }

  dispatch.zone = pallet.zone;
  const line = lineOf(lines, pallet);
  // Boxes may have left from a pallet that stayed.
  const stored = wAvail(ct, pallet.zone).find((balance) => isOnLine(pallet, balance, balance));
  line.qty = Math.min(r4(Number(line.qty) + pallet.qty), stored?.qty ?? Number.POSITIVE_INFINITY);
  line.pallets = r4(Number(line.pallets) + 1);
  line.lpns = [...(line.lpns ?? []), pallet.lpn];
  return pallet.lpn;
}

/** Puts a scanned code into the edited document. Returns the message for the user; nothing when the code is unknown. */
export function scanIntoStorage(entered: EnteredDoc, code: string): string | undefined {
  if (!entered.ct) fail('اختر العميل أولاً', 'Choose the client first');
  const result = bcResolve(code, { wms: entered.ct });
  const sku = result?.t === 'wsku' && result.sku.ct === entered.ct ? wSku(result.sku.id) : undefined;
  if (entered.kind === 'in') {
    if (!sku) fail(`ليس من أصناف هذا العميل: ${ltr(code)}`, `Not one of this client's items: ${code}`);
    return receiveUnit(entered, sku);
  }
  if (result?.t === 'pallet') return dispatchPallet(entered, result.pallet);
  return sku && dispatchUnit(entered, sku);
}

/** Takes a scan while the editor is open; undefined when it isn't. */
export function wScan(code: string): boolean | undefined {
  if (!isEditing() || !UI.wd) return undefined;
  wRead();
  let message: string | undefined;
  try {
    message = scanIntoStorage(UI.wd, code);
  } catch (error) {
    return scanRefused(code, error);
  }
  if (message === undefined) return scanErr(code);
  wEditor();
  // Closing the dialog now asks first.
  document.querySelector('#mb .lines')?.dispatchEvent(new Event('change', { bubbles: true }));
  return scanOk(message);
}
