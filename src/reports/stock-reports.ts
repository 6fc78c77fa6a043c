/*
 * Produces two stock reports: the valuation of what is held on a day, and the movements of one
 * item over a period. The valuation groups stock by item category, flattens the groups into
 * header, item and total rows, and sets the grand total beside the ledger balance of the inventory
 * accounts. The stock card picks an item, takes its movements and narrows them to the period. Both
 * read the shared state when called and reach the report catalogue through install.
 */
import { html, type Piece } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { invGL } from '../ledger/balances.ts';
import { accLabel, item } from '../ledger/lookups.ts';
import { fmt, sum } from '../ledger/money.ts';
import type { Item, ItemCategory, Warehouse } from '../ledger/records.ts';
import { type OnHand, stockMap } from '../ledger/stock.ts';
import { M, Q } from '../shell/cells.ts';
import { CHOICES, lazySel } from '../shell/choices.ts';
import { fld, sel } from '../shell/fields.ts';
import { stockCard, stockCardTable } from '../shell/items.ts';
import { codeAndName } from '../shell/options.ts';
import { tbl } from '../shell/tables.ts';
import { type DatedOptions, dateBar, dayText, periodText, REP, type ReportResult, reportData } from './catalogue.ts';
import { coded, total } from './statement.ts';

/** How issues are valued, in words. */
export const costMethod = operation('costMethod', (): string => L('متوسط مرجّح متحرك', 'Moving weighted average'));

/** An item in one warehouse. */
interface Held extends OnHand {
  item: Item;
  store: Warehouse;
}

/** What every category holds on a day, by item and warehouse; one that holds nothing is left out. */
export function stockByCategory(to: string): { category: ItemCategory; held: Held[] }[] {
  // Computed once for the day and then looked up for each item and warehouse. Items without a
  // category are grouped under the id GEN.
  const stock = stockMap(to);
  return S.itemCats
    .map((category) => ({
      category,
      held: S.items
        .filter((one) => one.type === 'stock' && (one.cat || 'GEN') === category.id)
        .flatMap((one) =>
          S.warehouses.flatMap((store) => {
            // A quantity within 0.0001 of zero counts as none, but the place is kept if value
            // remains there, so that the value still enters the totals. Quantity 0 with value 0.5
            // stays; quantity 0.00005 with value 0 goes.
            const own = stock.get(one.id)?.at.get(store.id);
            return own && (Math.abs(own.qty) > 0.0001 || own.value) ? { ...own, item: one, store } : [];
          }),
        ),
    }))
    .filter(({ held }) => held.length);
}

/**
 * One table line of any kind. Item rows carry held, totals carry just a value, and headers
 * neither; the column spans and the indent are derived from that.
 */
interface ValuationRow {
  label: Piece;
  cls?: 'hdr' | 'tot' | 'grand';
  held?: Held;
  /**
   * Left undefined in a header. The table tests for undefined and not for falsy, so a value of
   * zero is still printed.
   */
  value?: number;
}

function valuation(options: DatedOptions): ReportResult {
  const { to } = options;
  const groups = stockByCategory(to);
  // Taken from the ledger accounts, independently of the stock map, to the same date; this gives
  // the note under the table something to compare with.
  const books = invGL({ to });
  const worth = (held: readonly Held[]): number => sum(held, (one) => one.value);
  // The grand total must stay the last row, because the note reads it from there. It sums the held
  // stock itself, not the category totals, so nothing is counted twice.
  const rows: ValuationRow[] = [
    ...groups.flatMap(({ category, held }): ValuationRow[] => [
      { label: `${codeAndName(category)} — ${accLabel(category.invAcc)}`, cls: 'hdr' },
      ...held.map((one) => ({ label: coded(one.item), held: one, value: one.value })),
      { label: total(nm(category)), cls: 'tot', value: worth(held) },
    ]),
    { label: L('إجمالي المخزون', 'Total inventory'), cls: 'grand', value: worth(groups.flatMap(({ held }) => held)) },
  ];
  // The average cost is value divided by quantity: 4 pieces worth 50 give 12.5. With no quantity
  // it shows 0 and avoids the division.
  return {
    title: L('تقييم المخزون حسب التصنيف', 'Inventory valuation by category'),
    period: html`${dayText(to)} · ${costMethod()}`,
    bar: dateBar(options, true),
    body: html`
      ${tbl<ValuationRow>(
        [
          { h: L('الصنف', 'Item'), f: (row) => row.label },
          { h: L('المستودع', 'Warehouse'), f: ({ held }) => held && nm(held.store) },
          { h: L('الكمية', 'Qty'), n: true, f: ({ held }) => held && Q(held.qty) },
          { h: L('متوسط التكلفة', 'Avg cost'), n: true, f: ({ held }) => held && M(held.qty ? held.value / held.qty : 0) },
          { h: L('القيمة', 'Value'), n: true, f: ({ value }) => value !== undefined && M(value) },
        ],
        rows,
        {
          grid: true,
          rowCls: (row) => row.cls ?? '',
          span: (row) => (row.held ? 1 : row.value === undefined ? 5 : 4),
          indent: (row) => (row.held ? 1 : 0),
        },
      )}
      <div class="${books === rows.at(-1)?.value ? 'note' : 'warn'}">
        ${L('رصيد حسابات المخزون في نفس التاريخ: ', 'Inventory accounts balance on the same date: ')}
        <span class="num">${fmt(books)}</span>
      </div>
    `,
    csv: reportData('inventory-valuation.csv', [], {}),
  };
}

/**
 * A function, so each call sees the present items and not those at load time.
 */
const stockItems = (): Item[] => S.items.filter((one) => one.type === 'stock');

// Offers stock items alone for selection. The label is delegated to the stockItems choice, looked
// up on use, so that one needn't be registered before this.
CHOICES['cardItems'] = {
  all: () => stockItems().map((one) => [one.id, codeAndName(one)]),
  label: (id) => CHOICES['stockItems']?.label(id),
};

function card(options: DatedOptions): ReportResult {
  // Without a matching item the first stock item is shown, so the report opens before anything was
  // chosen.
  const one = item(options.item) ?? stockItems()[0];
  if (!one) return { body: html`<div class="empty"><b>${L('لا توجد أصناف مخزنية', 'No stock items')}</b></div>` };
  // The period is applied after the card is built: the balance columns keep what stockCard
  // computed without knowing the dates. Both end dates are included.
  const rows = stockCard(one.id, options.wh).filter(({ date }) => date >= options.from && date <= options.to);
  const stores = S.warehouses.map((store) => [store.id, nm(store)] as const);
  return {
    title: `${L('بطاقة صنف', 'Stock card')} · ${nm(one)}`,
    period: periodText(options),
    bar: dateBar(
      options,
      false,
      html`
        ${fld(L('الصنف', 'Item'), lazySel({ id: 'r_item', on: 'rpar:item' }, 'cardItems', one.id))}
        ${fld(L('المستودع', 'Warehouse'), sel('r_wh', stores, options.wh, { on: 'rpar:wh', ph: L('الكل', 'All') }))}
      `,
    ),
    body: stockCardTable(rows),
    csv: reportData(`stock-card-${one.id}.csv`, rows, {
      date: (row) => row.date,
      doc: (row) => row.no,
      warehouse: (row) => row.wh,
      in: (row) => row.in,
      out: (row) => row.out,
      unit_cost: (row) => row.unitCost,
      // The quantity and value columns after this point are balances, unlike in and out, which
      // belong to the single movement.
      balance_qty: (row) => row.qty,
      balance_value: (row) => row.total,
    }),
  };
}

export function install(): void {
  REP['inv'] = valuation;
  REP['card'] = card;
}
