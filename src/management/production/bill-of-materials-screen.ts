/*
 * Lists the bills of materials with their present cost, and edits them in a dialog. For the list,
 * `bomsView` runs each bill through `bomCost` and adds the results to it as a `Row`, from which
 * the cells are drawn; no cost is stored. For editing, `bomEditor` builds the form, `typedBom`
 * reads it back by the same field ids, and `saveBom` does the checking. The ids in those two
 * functions must therefore stay alike.
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { P, S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { item } from '../../ledger/lookups.ts';
import { r2, r4 } from '../../ledger/money.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { M, Q, unitPrices } from '../../shell/cells.ts';
import { lazySel } from '../../shell/choices.ts';
import { openModal } from '../../shell/dialog.ts';
import { figure, fld, inp, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { codeCell } from '../../shell/master-data/master.ts';
import { filledRows, type RowField, rowTable, xFoot } from '../../shell/module-kit.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { match, searchBox } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { ofRecord } from '../../tenancy/rights.ts';
import { type BomInput, bom, bomCost, saveBom } from './bill-of-materials.ts';
import type { BillOfMaterials, BillOfMaterialsLine } from './production.rules.ts';

/** What goes into the products that the company makes, and what they cost. */

interface Row extends BillOfMaterials {
  /**
   * `mat` and `conv` are for a whole batch, unlike `unit`.
   */
  mat: number;
  conv: number;
  /**
   * Kept unrounded, so that the margin is worked out exactly: 100 for 3 units is 33.333…, and
   * becomes 33.3333 only for display.
   */
  unit: number;
}

function productCell({ item: id, out }: Row): Html {
  const product = item(id);
  const unit = P.lang === 'en' ? product?.unit : product?.unitAr || product?.unit;
  return html`
    <b>${nm(product) || '—'}</b>
    <span class="s">${L('لكل ', 'per ')}${Q(out)} ${unit}</span>
  `;
}

/** The selling price with the margin in percent. */
function priceCell({ item: id, unit }: Row): Piece {
  // A missing price counts as 0 and ends here, which also avoids dividing by zero below. With a
  // price of 80, a unit cost of 60 gives 25%, and one of 100 gives -25%, marked as worse.
  const price = item(id)?.price ?? 0;
  if (!price) return '—';
  const margin = Math.round(((price - unit) / price) * 100);
  return html`
    ${M(price)}
    <span class="s"><span class="num ${price < unit ? 'worse' : 'good'}">${margin}%</span></span>
  `;
}

/**
 * A function, as are the field definitions below, so that the text is picked in the language in
 * use when it is shown.
 */
const noBoms = (): string =>
  L(
    'قائمة المواد تحدد ما يدخل في صنع المنتج: الخامات وكمياتها، وتكلفة العمالة والمصاريف الصناعية لكل دفعة.',
    'A bill of materials lists what goes into a product: materials and quantities, plus labour and overhead per batch.',
  );

function bomsView(): ViewResult {
  // Worked out once for the whole list; without it `bomCost` would build the stock map again for
  // each bill.
  const stock = stockMap();
  const rows = S.boms
    .filter((bill) => match('boms', bill.code, nm(item(bill.item))))
    .map((bill): Row => {
      // Passing undefined for the units selects the default, one batch, so `units` comes back as
      // the bill's output, or 1 if that is 0.
      const { mat, lab, ovh, total, units } = bomCost(bill, undefined, stock);
      return { ...bill, mat, conv: r2(lab + ovh), unit: total / units };
    });
  const unitCost = unitPrices(rows, (row) => r4(row.unit));
  return {
    acts: newButton('bomedit', L('قائمة مواد', 'Bill of materials')),
    body: html`
      <div class="toolbar">
        ${searchBox('boms')}
        <p class="hint">
          ${L('تكلفة الوحدة محسوبة بمتوسط تكلفة الخامات الآن', 'Unit cost uses the current average cost of materials')}
        </p>
      </div>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          { h: L('المنتج التام', 'Finished product'), f: productCell },
          { h: L('الخامات', 'Materials'), n: true, minor: 1, f: (row) => row.lines.length },
          { h: L('تكلفة الخامات', 'Materials'), n: true, f: (row) => M(row.mat) },
          { h: L('العمالة والمصاريف', 'Labour & overhead'), n: true, f: (row) => M(row.conv) },
          { h: L('تكلفة الوحدة', 'Unit cost'), n: true, f: (row) => html`<b>${unitCost(row)}</b>` },
          { h: L('سعر البيع', 'Selling price'), n: true, f: priceCell, value: (row) => item(row.item)?.price ?? 0 },
        ],
        rows,
        { click: 'bomedit', emptyT: L('لا توجد قوائم مواد', 'No bills of materials'), empty: noBoms() },
      )}
    `,
  };
}

const materialFields = (): RowField<BillOfMaterialsLine>[] => [
  { key: 'item', h: L('الخامة', 'Material'), control: (line) => lazySel({}, 'stockItems', line.item, '—') },
  {
    key: 'qty',
    h: L('الكمية للدفعة', 'Qty per batch'),
    n: true,
    w: '30%',
    control: ({ qty }) => inp('', qty, { type: 'number', min: 0 }),
  },
];

/**
 * Without a known bill the form starts with the next free code, an output of 1 and two blank rows.
 */
function bomEditor(known?: Readonly<BillOfMaterials>): void {
  // A stored 0 shows as an empty box with 0 as its placeholder.
  const figures = (id: string, value: number | undefined): Html => inp(id, value || '', { type: 'number', ph: '0' });
  openModal({
    cls: 'mid',
    title: known ? L('تعديل قائمة مواد', 'Edit bill of materials') : L('قائمة مواد جديدة', 'New bill of materials'),
    body: html`
      <div class="fgrid">
        ${fld(L('الرمز', 'Code'), inp('bom_code', known?.code ?? nextCode(S.boms, 'BOM-'), { ltr: true }), '', true)}
        ${fld(L('المنتج التام', 'Finished product'), lazySel({ id: 'bom_item' }, 'stockItems', known?.item, '—'), 'span2', true)}
        ${fld(L('الكمية الناتجة للدفعة', 'Output per batch'), inp('bom_out', known?.out ?? 1, { type: 'number' }))}
        ${fld(L('تكلفة العمالة للدفعة', 'Labour per batch'), figures('bom_lab', known?.labour))}
        ${fld(L('مصاريف صناعية للدفعة', 'Overhead per batch'), figures('bom_ovh', known?.ovh))}
      </div>
      ${rowTable('bmt', materialFields(), known ? known.lines : [{}, {}], {}, L('خامة', 'Material'))}
    `,
    foot: xFoot('bomsave', known?.id),
  });
}

/**
 * Rows left blank are dropped here, and `figure` turns the typed quantity into a number.
 */
const typedBom = (): BomInput => ({
  code: v('bom_code'),
  item: v('bom_item'),
  out: vn('bom_out'),
  labour: vn('bom_lab'),
  ovh: vn('bom_ovh'),
  lines: filledRows<BillOfMaterialsLine>('bmt', ['item', 'qty']).map(({ item, qty }) => ({ item, qty: figure(qty) })),
});

export function install(): void {
  VIEWS.add({ boms: bomsView });
  // The button for a new bill carries no known id, so `bom` finds nothing and the editor opens
  // blank. Opening and saving are registered under different rights.
  ACT.add(ofRecord.inv, { bomedit: (element) => bomEditor(bom(idOf(element))) });
  ACT.add('inv.create', {
    // The form is read inside the callback, so a refusal by `saveBom` arises within `finish`.
    bomsave: (button) => finish(() => saveBom(idOf(button), typedBom()), L('تم الحفظ', 'Saved')),
  });
}
