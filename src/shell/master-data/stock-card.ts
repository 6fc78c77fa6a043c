import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { AFTER_ALL } from '../../ledger/balances/past-balances.ts';
import { r2, r4 } from '../../ledger/money.ts';
import { documentOf, isReversal } from '../../ledger/posting/reversal.ts';
import type { StockKind, StockMove } from '../../ledger/records.ts';
import { VALUE_ROUNDING } from '../../ledger/rules/stock-rules.ts';
import { addToStock, type ItemStock, movesOf, shareValue } from '../../ledger/stock/stock.ts';
import type { OnHand } from '../../ledger/stock/units.ts';
import { D, M, Q, unitPrices } from '../cells.ts';
import { tbl } from '../tables/tables.ts';

/** The stock card: every move of an item. */

/** The names of the kinds of stock document on the stock card. */
const SK: Record<StockKind, readonly [ar: string, en: string]> = {
  grn: ['استلام', 'Receipt'],
  dn: ['تسليم', 'Delivery'],
  trn: ['تحويل', 'Transfer'],
  adj: ['تسوية', 'Adjustment'],
};

export interface StockCardRow {
  date: string;
  /** Number and kind of the stock document; none for moves that only change the value. */
  no: string;
  kind: StockKind | '';
  cancelled: boolean;
  wh: string;
  in: number;
  out: number;
  unitCost: number;
  /** The quantity after the move. */
  qty: number;
  total: number;
}

/** Import costs of goods that are sold have a move that changes neither quantity nor value. */
export const isShown = ({ qty, value }: Readonly<StockMove>): boolean => qty !== 0 || value !== 0;

/**
 * The moves of an item up to a date in the order of recording, in one or all warehouses, each with the balance there after it.
 * Where a document changes the cost of other goods of the warehouse, a further row says so.
 */
export function stockCard(itemId: string, whId = '', to = AFTER_ALL): StockCardRow[] {
  const documents = new Map(S.stockDocs.map((document) => [document.id, document]));
  const stock: ItemStock = { qty: 0, value: 0, at: new Map() };
  const balance = (): OnHand => {
    shareValue(stock);
    return whId ? (stock.at.get(whId) ?? { qty: 0, value: 0 }) : stock;
  };
  const rows: StockCardRow[] = [];
  const moves = movesOf(itemId).filter((move) => move.date <= to && isShown(move));
  for (const [n, { doc, date, wh, qty: moved, value }] of moves.entries()) {
    addToStock(stock, { wh, qty: moved, value });
    const { qty, value: worth } = balance();
    const document = documents.get(documentOf(doc));
    if (!whId || wh === whId)
      rows.push({
        date,
        no: document?.no ?? '',
        kind: document?.kind ?? '',
        cancelled: isReversal(doc),
        wh,
        in: Math.max(0, moved),
        out: Math.max(0, -moved),
        unitCost: moved ? r4(Math.abs(value / moved)) : 0,
        qty,
        total: r2((rows.at(-1)?.total ?? 0) + value),
      });
    const last = rows.at(-1);
    const isComplete = moves[n + 1]?.doc !== doc;
    if (!isComplete || Math.abs(worth - (last?.total ?? 0)) <= VALUE_ROUNDING) continue;
    if (last && !last.kind && last.date === date) last.total = worth;
    else rows.push({ date, no: '', kind: '', cancelled: false, wh: whId, in: 0, out: 0, unitCost: 0, qty, total: worth });
  }
  const last = rows.at(-1);
  if (last) last.total = balance().value;
  return rows;
}

/** What moves without a stock document are, such as those of landed costs. */
export const COST_CHANGE = (): string => L('تعديل التكلفة', 'Cost change');

const documentTag = (kind: StockKind, cancelled: boolean): Html =>
  html`<span class="tag">${L(...SK[kind])}${cancelled && ` · ${L('إلغاء', 'cancel')}`}</span>`;

export function stockCardTable(rows: readonly StockCardRow[]): Html {
  const warehouses = new Map(S.warehouses.map((warehouse) => [warehouse.id, warehouse.code]));
  const costCell = unitPrices(rows, (row) => row.unitCost);
  return tbl(
    [
      { h: L('التاريخ', 'Date'), f: (row) => D(row.date) },
      {
        h: L('المستند', 'Document'),
        f: (row) =>
          row.kind
            ? html`
                <span class="num code">${row.no}</span> ${documentTag(row.kind, row.cancelled)}
              `
            : COST_CHANGE(),
      },
      { h: L('المستودع', 'Warehouse'), f: (row) => html`<span class="num">${warehouses.get(row.wh)}</span>` },
      { h: L('وارد', 'In'), n: true, f: (row) => !!row.in && Q(row.in) },
      { h: L('صادر', 'Out'), n: true, f: (row) => !!row.out && Q(row.out) },
      { h: L('تكلفة الوحدة', 'Unit cost'), n: true, f: (row) => (!!row.in || !!row.out) && costCell(row) },
      { h: L('الرصيد', 'Balance'), n: true, f: (row) => html`<b>${Q(row.qty)}</b>` },
      { h: L('القيمة', 'Value'), n: true, f: (row) => M(row.total) },
    ],
    rows,
    {
      emptyT: L('لا توجد حركات', 'No movements'),
      empty: L(
        'تظهر هنا كل حركة للصنف: استلام أو تسليم أو تحويل أو تسوية',
        'Every receipt, delivery, transfer and adjustment of the item shows here',
      ),
    },
  );
}
