/*
 * Adds cells for lots, serial numbers and bins to the line grid of the document kinds in `KINDS`,
 * and keeps the edited lines consistent with them. `install` registers the cells in `LH`, extends
 * the column lists in `LCOLS` and hooks into the input handlers in `ON`. The cells read stock
 * balances and change nothing in the document; the handlers change the lines of the shared `DOC`
 * and call `redrawLines` where the cells must follow. Wrapped handlers still run the earlier one,
 * and what happens before and after that call matters.
 */
import { type CellPlace, type GridLine, LH, numberOf } from '../../documents/lines/line-columns.ts';
import { LCOLS } from '../../documents/lines/line-kinds.ts';
import { redrawLines } from '../../documents/lines/lines.ts';
import { isTyped } from '../../documents/lines/refill.ts';
import { STOCK_LINE_NOTE } from '../../documents/stock/stock-view.ts';
import { type Html, html } from '../../kernel/html.ts';
import { DOC, type EditedDocument, S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { byExpiry, NO_END, todayISO } from '../../ledger/dates.ts';
import { item as itemById } from '../../ledger/lookups.ts';
import { fmtQ, r4, SAME_QTY } from '../../ledger/money.ts';
import { comesIn } from '../../ledger/posting/stock-entry.ts';
import type { StockDoc, Tracking } from '../../ledger/records.ts';
import { trkTxtP as printedNote } from '../../output/forms/stock-form.ts';
import { cellName, inp, type Option, sel } from '../../shell/fields.ts';
import { ON } from '../../shell/registries.ts';
import { binsOf, byCode, lastBin, slotBal } from './slots.ts';
import { serialsHint, serialsIn } from './tracking.ts';
import { trkTxt, trkTxtP } from './tracking-notes.ts';
import './tracking.css';

/** Bins, lots and serial numbers in the line grid of stock documents. */

declare module '../../documents/lines/line-columns.ts' {
  interface GridLine extends Tracking {
    /** The destination bin of a transfer. */
    bin2?: string;
  }
}

/** Suggests the bin into which the item came last, for what is received or adjusted. True when there is one. */
export function suggestBin(line: GridLine): boolean {
  const { lk = '', wh } = DOC as EditedDocument;
  // A bin that is already set is left alone, so a suggestion does not replace a choice. That
  // returns false too: nothing changed, so no redraw is needed for it.
  if (!['grn', 'adj'].includes(lk) || line.bin || !line.item || !wh) return false;
  const bin = lastBin(line.item, wh);
  if (bin) line.bin = bin;
  return !!bin;
}

const KINDS = ['grn', 'dn', 'trn', 'adj'] as const;

/**
 * The quantity is passed along with the kind because the sign of an adjustment can decide the
 * direction.
 */
const isIncoming = (line: GridLine, doc: EditedDocument): boolean =>
  comesIn({ kind: doc.lk as StockDoc['kind'] }, { qty: numberOf(line.qty) });

const hasBins = (whId: string | undefined): boolean => S.bins.some(({ wh, active }) => wh === whId && active !== false);

/** The columns that the open company and the chosen warehouses need. */
const trackingColumns = (doc: EditedDocument): string[] => [
  ...(S.items.some(({ track }) => track) ? ['trk'] : []),
  ...(hasBins(doc.wh) ? ['bin'] : []),
  ...(doc.lk === 'trn' && hasBins(doc.wh2) ? ['bin2'] : []),
];

/** The stock of an item in the editor's warehouse, added up by lot or by bin. */
function heldBy(key: 'lot' | 'bin', itemId: string, whId: string | undefined): { code: string; exp: string; qty: number }[] {
  const held = new Map<string, { code: string; exp: string; qty: number }>();
  for (const slot of whId ? slotBal(itemId, whId) : []) {
    const total = held.get(slot[key]) ?? { code: slot[key], exp: slot.exp, qty: 0 };
    // Slots of one code are added up: lot L1 with 2 in bin A-1 and 3 in A-2 gives one entry of 5,
    // with the first expiry date that isn't empty.
    held.set(slot[key], { ...total, exp: total.exp || slot.exp, qty: r4(total.qty + slot.qty) });
  }
  return [...held.values()].filter(({ code, qty }) => code && qty > SAME_QTY);
}

function lotChoice(line: GridLine, itemId: string, { doc, field }: CellPlace): Html {
  const { id, on } = field('lot');
  const today = todayISO();
  const lots = heldBy('lot', itemId, doc.wh).sort(byExpiry);
  const options = lots.map(({ code, exp, qty }): Option => {
    const parts = [code, exp, fmtQ(qty), exp && exp < today && L('منتهية', 'expired')];
    return [code, parts.filter(Boolean).join(' · ')];
  });
  // A lot chosen earlier may have no stock left here. It stays in the list under its bare code, so
  // that the field still shows what the line holds.
  if (line.lot && !lots.some(({ code }) => code === line.lot)) options.push([line.lot, line.lot]);
  return sel(id, options, line.lot, { on, ph: L('تلقائي: الأقرب انتهاءً', 'Auto: first to expire') });
}

function newLot(line: GridLine, { field }: CellPlace): Html {
  const [lot, exp] = [field('lot'), field('exp')];
  return html`
    <div class="newlot">
      ${inp(lot.id, line.lot, { on: lot.on, ltr: true, ph: L('رقم التشغيلة', 'Lot no.') })}
      <span title="${L('تاريخ الانتهاء', 'Expiry date')}">${inp(exp.id, line.exp, { on: exp.on, type: 'date', max: NO_END })}</span>
    </div>
  `;
}

/**
 * The box reports to `lsn`, not through the `on` of its field as the other cells do, since its
 * text has to be split into a list. It grows with the serials from 1 to 4 rows.
 */
const serialBox = ({ sns = [] }: GridLine, { index, field }: CellPlace): Html => html`
  <textarea
    class="in"
    id="${field('sns').id}"
    dir="ltr"
    rows="${Math.min(4, Math.max(1, sns.length))}"
    placeholder="${serialsHint()}"
    data-on="lsn:${index}"${cellName()}
  >${sns.join('\n')}</textarea>
`;

function trackingCell(line: GridLine, at: CellPlace): Html {
  const item = itemById(line.item);
  if (item?.track === 'serial') return serialBox(line, at);
  if (item?.track !== 'lot') return html`<p class="muted">—</p>`;
  return isIncoming(line, at.doc) ? newLot(line, at) : lotChoice(line, item.id, at);
}

const binOptions = (whId: string | undefined): Option[] => binsOf(whId).map(({ code }) => [code, code]);

/** The bins that hold the item, and the chosen one. */
function pickedBins(line: GridLine, itemId: string, whId: string | undefined): Option[] {
  const active = new Set(binsOf(whId).map(({ code }) => code));
  const held = new Map(heldBy('bin', itemId, whId).map(({ code, qty }) => [code, qty]));
  // Only active bins are offered: those with stock of the item, and the one already chosen. The
  // latter stays in with a balance of 0 when nothing is left there.
  const codes = [...active].filter((code) => held.has(code) || code === line.bin);
  return codes.sort(byCode).map((code) => [code, `${code} · ${fmtQ(held.get(code) ?? 0)}`]);
}

function binCell(line: GridLine, { doc, field }: CellPlace): Html {
  const { id, on } = field('bin');
  if (isIncoming(line, doc)) return sel(id, binOptions(doc.wh), line.bin, { on, ph: '—' });
  const options = line.item ? pickedBins(line, line.item, doc.wh) : binOptions(doc.wh);
  return sel(id, options, line.bin, { on, ph: L('تلقائي', 'Auto') });
}

function destinationCell(line: GridLine, { doc, field }: CellPlace): Html {
  const { id, on } = field('bin2');
  return sel(id, binOptions(doc.wh2), line.bin2, { on, ph: '—' });
}

/** Takes over typed or scanned serial numbers; the quantity follows once the box is left. */
function serialsChanged(text: string, index: number, kind: 'input' | 'change'): void {
  const line = DOC?.lines[index];
  if (!line) return;
  line.sns = serialsIn(text);
  // While someone types, the serials are stored but the grid is not redrawn, which would disturb
  // the box in use.
  if (kind !== 'change') return;
  // The quantity of an adjustment keeps its sign: three serials on a line of -1 make -3.
  const sign = DOC?.lk === 'adj' && numberOf(line.qty) < 0 ? -1 : 1;
  line.qty = sign * line.sns.length;
  redrawLines();
}

/** What follows from a changed cell for bins and lots. */
function followCell(line: GridLine, column: string): void {
  if (column === 'item') {
    // These belong to the item that was there before.
    for (const field of ['lot', 'exp', 'sns'] as const) delete line[field];
    // A typed bin survives the change of item, and `suggestBin` then leaves it. A suggested one is
    // dropped first, or it would block the suggestion for the new item.
    if (!isTyped(line, 'bin')) delete line.bin;
    suggestBin(line);
  }
  // A new sign on an adjustment can swap the cells for incoming goods with those for outgoing
  // ones, so its quantity needs a redraw too.
  if (column === 'item' || (column === 'qty' && DOC?.lk === 'adj')) redrawLines();
}

/** Another warehouse has other bins. */
function dropBins(field: 'bin' | 'bin2'): void {
  for (const line of DOC?.lines ?? []) delete line[field];
}

export function install(): void {
  Object.assign(LH, {
    trk: { h: ['التشغيلة / التسلسلي', 'Lot / serials'], w: '24%', cell: trackingCell },
    bin: { h: ['الموقع', 'Bin'], w: '13%', cell: binCell },
    bin2: { h: ['إلى موقع', 'To bin'], w: '13%', cell: destinationCell },
  });
  for (const name of KINDS) {
    const kind = LCOLS[name];
    // Kept before `columns` is replaced, since the new function calls it. The extra columns go
    // right after the item: `item, qty` becomes `item, trk, bin, qty` when both are needed.
    const own = kind?.columns;
    if (kind && own)
      kind.columns = (doc) => own(doc).flatMap((column) => (column === 'item' ? ['item', ...trackingColumns(doc)] : [column]));
  }
  ON.add({
    lsn: (field, index, kind) => serialsChanged(field.value, Number(index), kind),
    sdwh2(field, _argument, kind) {
      if (!DOC || kind !== 'change') return;
      DOC.wh2 = field.value;
      dropBins('bin2');
      redrawLines();
    },
  });
  // The old bins go before the earlier handler runs, and suggestions come after it, since
  // `suggestBin` reads the warehouse from `DOC`.
  ON.wrap('sdwh', 'tracking', (earlier) => (field, argument, kind) => {
    if (kind === 'change') dropBins('bin');
    earlier(field, argument, kind);
    // `filter` visits every line, and `suggestBin` fills in bins as it goes; `some` would stop at
    // the first line that got one.
    if (DOC?.lines.filter(suggestBin).length) redrawLines();
  });
  ON.wrap('ln', 'tracking', (earlier) => (field, argument, kind) => {
    earlier(field, argument, kind);
    const [index, column = ''] = argument.split('.');
    const line = DOC?.lines[Number(index)];
    if (line && kind === 'change' && KINDS.some((name) => name === DOC?.lk)) followCell(line, column);
  });
  STOCK_LINE_NOTE.add('tracking', trkTxt);
  printedNote.wrap('tracking', () => trkTxtP);
}
