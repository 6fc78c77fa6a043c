/*
 * Renders the stock card of an item from balances that are summed from the stock moves.
 * `slotPanel` decides whether there is something to show and chooses between a table of units and
 * a table of slots, which share the warehouse and bin columns.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { addDays, byExpiry, todayISO } from '../../ledger/dates.ts';
import { wh } from '../../ledger/lookups.ts';
import { SAME_QTY } from '../../ledger/money.ts';
import type { Item } from '../../ledger/records.ts';
import { D, pill, Q } from '../../shell/cells.ts';
import { tabHeading } from '../../shell/tables/filters.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { type SerialLocation, type SlotBalance, serialsAt, slotBal } from './slots.ts';

/** The stock of an item by bin, lot or serial number, for its cards. */

/** Units listed on the card. */
const MOST = 200;

export const codeOr = (code: string): Html =>
  code ? html`<span class="num">${code}</span>` : html`<span class="muted">—</span>`;

/**
 * A function rather than a constant, so that `L` is asked for the heading when a table is drawn,
 * and so that each table can name its own row type.
 */
const warehouseColumn: <T extends { wh: string }>() => TableColumn<T> = () => ({
  h: L('المستودع', 'Warehouse'),
  f: (row) => codeOr(wh(row.wh)?.code ?? ''),
});
const binColumn: <T extends { bin: string }>() => TableColumn<T> = () => ({
  h: L('الموقع', 'Bin'),
  f: (row) => codeOr(row.bin),
});

/** An expiry date: red once it has passed, amber in the last 30 days. */
export function expiryDate(exp: string): Html {
  const today = todayISO();
  // With 2026-07-15 as today, 2026-07-14 is red, 2026-07-15 to 2026-08-14 amber and 2026-08-15
  // plain. An empty date goes straight to `D`.
  if (!exp || exp > addDays(today, 30)) return D(exp);
  return pill(exp < today ? 'bad' : 'warn', D(exp));
}

const unitTable = (id: string): Html =>
  tbl(
    [
      { h: L('الرقم التسلسلي', 'Serial'), f: ({ sn }) => html`<span class="num">${sn}</span>` },
      warehouseColumn<SerialLocation>(),
      binColumn<SerialLocation>(),
    ],
    serialsAt(id).slice(0, MOST),
    { emptyT: L('لا توجد قطع في المخزون', 'No units in stock') },
  );

const slotTable = (slots: readonly SlotBalance[], withLots: boolean): Html =>
  tbl(
    [
      warehouseColumn<SlotBalance>(),
      binColumn<SlotBalance>(),
      ...(withLots
        ? [
            { h: L('التشغيلة', 'Lot'), f: ({ lot }: SlotBalance) => codeOr(lot) },
            { h: L('الانتهاء', 'Expiry'), f: ({ exp }: SlotBalance) => expiryDate(exp) },
          ]
        : []),
      { h: L('الكمية', 'Qty'), n: true, f: ({ qty }) => Q(qty) },
    ],
    slots.toSorted(byExpiry),
  );

const TITLES: Record<string, () => string> = {
  lot: () => L('التشغيلات والمواقع', 'Lots and bins'),
  serial: () => L('القطع بالرقم التسلسلي', 'Units by serial number'),
};

/** Nothing for an item that is neither tracked nor in a bin. */
export function slotPanel({ id, track = '' }: Readonly<Item>): Html | undefined {
  // Negative balances stay visible; what is dropped are remainders within the tolerance for equal
  // quantities.
  const slots = slotBal(id).filter(({ qty }) => Math.abs(qty) > SAME_QTY);
  // A tracked item gets its card even without stock, so its table may be empty. An untracked one
  // needs a slot with a bin, and then gets the table without lot and expiry.
  if (!track && !slots.some(({ bin }) => bin)) return undefined;
  return html`
    ${tabHeading(TITLES[track]?.() ?? L('الرصيد حسب الموقع', 'Stock by bin'))}
    ${track === 'serial' ? unitTable(id) : slotTable(slots, track === 'lot')}
  `;
}
