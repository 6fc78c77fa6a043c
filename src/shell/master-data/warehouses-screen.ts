/*
 * Describes warehouses for the shared master-data editor and draws the screen that lists them with
 * their stock. The list joins each warehouse's own fields with totals gathered from the stock map.
 * Clicking a row opens `masterForm`, which looks up the description under `MASTER.warehouse`. That
 * description is set when the module loads, while the view and the click action wait for
 * `install`.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { r2, sum } from '../../ledger/money.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Warehouse } from '../../ledger/records.ts';
import { whInUse } from '../../ledger/rules/references.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { M, Q } from '../cells.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../registries.ts';
import { match, searchBox } from '../tables/filters.ts';
import { tbl } from '../tables/tables.ts';
import {
  activePill,
  codeCell,
  F,
  firstRecord,
  MASTER,
  type MasterDescriptor,
  masterForm,
  masterKind,
  newButton,
} from './master.ts';

declare module './master.ts' {
  interface MasterKinds {
    warehouse: MasterDescriptor<Warehouse>;
  }
}

MASTER.warehouse = masterKind<Warehouse>('warehouse', {
  coll: 'warehouses',
  one: ['مستودع', 'warehouse'],
  // Only a proposal: the user may change it, and `saveMaster` refuses a code that another
  // warehouse has.
  newCode: () => nextCode(S.warehouses, 'WH-', 2),
  defaults: () => ({ active: true }),
  inUse: whInUse,
  // `active` defaults to ticked for a record without the value, as `activePill` shows only an
  // explicit false as inactive.
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
    F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
    F('city', 'المدينة', 'City'),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
});

/** How many items each warehouse has in stock, and their value. */
function contentsOf(): Map<string, { items: number; value: number }> {
  // Starting from the warehouses gives those without stock an entry of zeros.
  const contents = new Map(S.warehouses.map((warehouse) => [warehouse.id, { items: 0, value: 0 }]));
  for (const { at: places } of stockMap().values())
    for (const [warehouse, { qty, value }] of places) {
      const content = contents.get(warehouse);
      if (!content) continue;
      // Value is added whatever the quantity: 5 worth 50 and -2 worth -20 count as one item with a
      // value of 30.
      if (qty > 0) content.items++;
      content.value = r2(content.value + value);
    }
  return contents;
}

function warehousesView(): ViewResult {
  const contents = contentsOf();
  // The spread copies leave stored records untouched. The footer sums these rows, so a search
  // narrows the total too.
  const rows = S.warehouses
    .filter((warehouse) => match('warehouses', warehouse.code, warehouse.ar, warehouse.en, warehouse.city))
    .map((warehouse) => ({ ...warehouse, items: 0, value: 0, ...contents.get(warehouse.id) }));
  return {
    acts: newButton('warehouse', L('مستودع جديد', 'New warehouse')),
    body: html`
      <div class="toolbar">${searchBox('warehouses')}</div>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          { h: L('المستودع', 'Warehouse'), f: (row) => html`<b>${nm(row)}</b>` },
          { h: L('المدينة', 'City'), f: (row) => row.city },
          { h: L('أصناف بها رصيد', 'Items in stock'), n: true, f: (row) => Q(row.items) },
          { h: L('قيمة المخزون', 'Stock value'), n: true, f: (row) => M(row.value) },
          { h: L('الحالة', 'Status'), f: activePill },
        ],
        rows,
        {
          click: 'mwh',
          empty: firstRecord('warehouse'),
          foot: ['', L('الإجمالي', 'Total'), '', '', M(sum(rows, (row) => row.value)), ''],
        },
      )}
    `,
  };
}

/**
 * `mwh` must match the `click` name given to the table.
 */
export function install(): void {
  VIEWS.add({ warehouses: warehousesView });
  ACT.add('inv.view', { mwh: (element) => masterForm('warehouse', idOf(element)) });
}
