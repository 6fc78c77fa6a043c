/*
 * Costs a bill of materials and stores it. `bomCost` scales one batch to the wanted number of
 * units and values the materials at their average cost, without changing anything. `saveBom` makes
 * all its checks before it writes, so refused input leaves the data as it was.
 */
import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { item } from '../../ledger/lookups.ts';
import { r2, r4, sum } from '../../ledger/money.ts';
import { averageOf } from '../../ledger/stock/issue-value.ts';
import { type ItemStock, stockMap } from '../../ledger/stock/stock.ts';
import type { BillOfMaterials } from './production.rules.ts';

export const bom = (id: string | undefined): Readonly<BillOfMaterials> | undefined => S.boms.find((bill) => bill.id === id);

export interface BomCostLine {
  item: string;
  qty: number;
  unit: number;
  value: number;
}

/** What it costs to make a number of units. */
export interface BomCosting {
  units: number;
  mats: BomCostLine[];
  mat: number;
  lab: number;
  ovh: number;
  total: number;
}

/** Costs one batch, or a number of units, at the present average cost of the materials. For many bills, pass the stock. */
export function bomCost(
  bill: Readonly<BillOfMaterials>,
  units = bill.out || 1,
  stock: ReadonlyMap<string, ItemStock> = stockMap(),
): BomCosting {
  // An output of 10 and 25 units give 2.5, so a line of 4 becomes 10. An output of 0 counts as 1,
  // which avoids dividing by zero.
  const factor = units / (bill.out || 1);
  const mats = bill.lines
    .filter((line) => line.item && line.qty)
    .map((line): BomCostLine => {
      const qty = r4(line.qty * factor);
      // A material without stock records is valued as having zero quantity and value.
      const unit = averageOf(item(line.item), stock.get(line.item) ?? { qty: 0, value: 0 });
      // Rounded line by line, so that `mat` equals the sum of the values listed.
      return { item: line.item, qty, unit, value: r2(qty * unit) };
    });
  const mat = sum(mats, (line) => line.value);
  const lab = r2(bill.labour * factor);
  const ovh = r2(bill.ovh * factor);
  return { units, mats, mat, lab, ovh, total: r2(mat + lab + ovh) };
}

export type BomInput = Pick<BillOfMaterials, 'code' | 'item' | 'out' | 'labour' | 'ovh' | 'lines'>;

/** Stores a new bill of materials or changes an existing one. Lines without a material or a quantity are left out. */
export function saveBom(id: string, input: BomInput): void {
  // Filtering comes first so that blank rows do not count as materials. A negative quantity passes
  // this filter and is refused below.
  const lines = input.lines.filter((line) => line.item && line.qty);
  if (!input.item) fail('اختر المنتج التام', 'Choose the finished product');
  if (!lines.length) fail('أضف خامة واحدة على الأقل', 'Add at least one material');
  if (lines.some((line) => line.item === input.item))
    fail('المنتج لا يدخل في تكوين نفسه', 'A product cannot be its own material');
  if ([input.out, input.labour, input.ovh, ...lines.map((line) => line.qty)].some((figure) => figure < 0))
    fail('لا تُقبل أرقام سالبة في قائمة المواد', 'A bill of materials takes no negative figures');
  // The bill's own id is excluded, or saving it with its code unchanged would be refused.
  if (S.boms.some((bill) => bill.id !== id && bill.code === input.code)) fail('الرمز مستخدم', 'Code already used');

  // `lines` comes after the spread so that the filtered list replaces the typed one.
  const fields = { ...input, out: input.out || 1, lines };
  const known = bom(id);
  // An existing bill keeps its id and its `active` setting, as neither is among `fields`.
  if (known) Object.assign(keep(known), fields);
  else keep(S.boms).push({ id: uid(), ...fields, active: true });
  audit('edit', 'bom', input.code);
}
