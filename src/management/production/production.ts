import { atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { entry, item, openBooks, stockDoc } from '../../ledger/lookups.ts';
import { fmtQ, r2, r4, SAME_QTY, sum } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { cancelDate, checkDate, postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { LineInput, StockDoc, StockDocLine } from '../../ledger/records.ts';
import { xAcc } from '../../ledger/role-account.ts';
import { cancelStockDoc, postStockDoc, stockMap } from '../../ledger/stock/stock.ts';
import { type BomCosting, bom, bomCost } from './bill-of-materials.ts';
import { conversionLines, type ProductionOrder, roundingLines, roundingOf } from './production.rules.ts';

export const pord = (id: string | undefined): Readonly<ProductionOrder> | undefined =>
  S.prodOrders.find((order) => order.id === id);

/** What an order takes while it is a draft. */
export type OrderInput = Pick<ProductionOrder, 'bom' | 'qty' | 'wh' | 'date' | 'tracked'>;

/** Opens the accounts of production that the chart lacks. */
function openAccounts({ lab, ovh }: BomCosting): string {
  const wip = xAcc('wip', '11', 'asset', 'إنتاج تحت التشغيل', 'Work in progress');
  if (lab) xAcc('mfg_lab', '51', 'expense', 'أجور إنتاج محمّلة على المنتجات', 'Production labour absorbed');
  if (ovh) xAcc('mfg_ovh', '51', 'expense', 'مصروفات صناعية محمّلة على المنتجات', 'Production overhead absorbed');
  return wip;
}

function checkMaterials({ wh }: ProductionOrder, { mats }: BomCosting): void {
  const stock = stockMap();
  for (const { item: id, qty } of mats) {
    const available = stock.get(id)?.at.get(wh)?.qty ?? 0;
    if (qty <= available + SAME_QTY) continue;
    const name = nm(item(id));
    fail(
      `رصيد غير كافٍ من ${name}: المطلوب ${fmtQ(qty)} والمتاح ${fmtQ(available)}`,
      `Not enough ${name}: need ${fmtQ(qty)}, have ${fmtQ(available)}`,
    );
  }
}

/** Posts a stock adjustment of the order against work in progress. */
function moveStock({ id, wh, date }: ProductionOrder, wip: string, memo: string, lines: StockDocLine[]): StockDoc {
  const document = postStockDoc({ kind: 'adj', date, wh, adjAcc: wip, mfg: id, memo, lines });
  const posted = entry(document.je);
  if (posted) keep(posted).memo = memo;
  return document;
}

/**
 * Produces an order: the materials go from stock into work in progress, labour and overhead are added, and the product
 * is received at the sum of both. Work in progress is then what it was before.
 */
const postProduction = (draft: Readonly<ProductionOrder>): ProductionOrder =>
  atomic(() => {
    const order = keep(draft);
    if (order.status !== 'draft') fail('أمر الإنتاج ليس مسودة', 'The production order is not a draft');
    const bill = bom(order.bom) ?? fail('اختر قائمة المواد', 'Choose a bill of materials');
    if (!(order.qty > 0)) fail('أدخل الكمية المطلوب إنتاجها', 'Enter the quantity to produce');
    checkDate(order.date);
    const cost = bomCost(bill, order.qty);
    checkMaterials(order, cost);
    const product = item(bill.item);
    if (product?.type !== 'stock') fail('المنتج التام يجب أن يكون صنفاً مخزنياً', 'The finished product must be a stock item');

    const wip = openAccounts(cost);
    const no = nextNo('mo');
    const post = (memo: string, lines: LineInput[]): string =>
      postEntry({ date: order.date, memo: memo + no, ref: no, src: { t: 'mfg', id: order.id }, lines }).id;

    const withNumbers = (line: StockDocLine): StockDocLine => ({
      ...order.tracked?.find((goods) => goods.item === line.item),
      ...line,
    });
    const materials = cost.mats.map((line) => withNumbers({ item: line.item, qty: -line.qty }));
    const issue = moveStock(order, wip, L('صرف خامات لأمر الإنتاج ', 'Materials issued to production order ') + no, materials);
    const mat = sum(issue.lines, (line) => line.value);
    const conv = r2(cost.lab + cost.ovh);
    const total = r2(mat + conv);
    Object.assign(order, { no, item: product.id, mat, conv, ovh: cost.ovh, total, iss: issue.id });
    if (conv) {
      const memo = L('تحميل العمالة والمصاريف الصناعية · ', 'Labour and overhead absorbed · ');
      order.cj = post(memo, conversionLines(order, openBooks));
    }
    const received = [withNumbers({ item: product.id, qty: order.qty, cost: r4(total / order.qty) })];
    order.rcv = moveStock(order, wip, L('استلام إنتاج تام · ', 'Finished goods received · ') + no, received).id;
    if (roundingOf(order, openBooks))
      order.rj = post(L('فرق تقريب تكلفة الإنتاج · ', 'Production cost rounding · '), roundingLines(order, openBooks));
    order.status = 'posted';
    audit('post', 'production order', no);
    return order;
  });

/** Saves a draft, which may be incomplete, or a new one. */
export function saveOrder(id: string, input: OrderInput): ProductionOrder {
  const known = pord(id);
  if (known && known.status !== 'draft') fail('أمر الإنتاج ليس مسودة', 'The production order is not a draft');
  if (known) return Object.assign(keep(known), input);
  const order: ProductionOrder = { id: uid(), no: '', ...input, status: 'draft' };
  keep(S.prodOrders).push(order);
  return order;
}

/** Saves an order as it was typed and produces it. When it is refused, neither has happened. */
export const produce = (id: string, input: OrderInput): ProductionOrder => atomic(() => postProduction(saveOrder(id, input)));

/** Takes back what an order has posted. In older books, one of its stock documents may have been cancelled on its own. */
export const cancelProduction = (id: string): void =>
  atomic(() => {
    const order = pord(id);
    if (order?.status !== 'posted') fail('أمر الإنتاج غير منفّذ', 'The production order is not produced');
    keep(order).status = 'cancelled';
    for (const document of [order.rcv, order.iss])
      if (document && stockDoc(document)?.status === 'posted') cancelStockDoc(document);
    for (const je of [order.cj, order.rj])
      if (je && !entry(je)?.reversedBy)
        reverseEntry(je, cancelDate(order), L('إلغاء أمر الإنتاج ', 'Cancel production order ') + order.no);
    audit('cancel', 'production order', order.no);
  });
