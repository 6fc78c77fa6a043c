/*
 * Creates items and services from a file and posts their opening stock. The check validates row by
 * row and remembers codes, types, places and barcodes from earlier rows, because one item may take
 * several rows. Posting then creates each new item once, collects the quantities by warehouse and
 * hands one stock document per warehouse to the approval gate. Existing items are not changed by
 * their rows, which only add opening stock to them.
 */
import { keep } from '../../kernel/atomic.ts';
import { html } from '../../kernel/html.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { role } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { checkDate } from '../../ledger/posting/posting.ts';
import type { Item, StockDocLine } from '../../ledger/records.ts';
import { postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { M } from '../../shell/cells.ts';
import { gate } from '../../tenancy/approvals.ts';
import { bcNextItemCode, bcTaken } from '../item-barcodes.rules.ts';
import { type ImportedRow, importTemplate, numbering } from './import-kind.ts';
import { byCodeOrName } from './import-rows.ts';

interface NewItem
  extends ImportedRow,
    Required<Pick<Item, 'code' | 'ar' | 'en' | 'type' | 'unit' | 'price' | 'cost' | 'barcode' | 'cat'>> {
  /** The existing item; only its opening stock is imported. */
  known?: Item;
  /**
   * 0 when the row brings no stock; the warehouse is then empty too.
   */
  qty: number;
  ucost: number;
  wh: string;
  lot: string;
  exp: string;
}

/** The warehouse named in the row, or the first one. */
const warehouseOf = (text: string): string =>
  (text ? byCodeOrName(S.warehouses, text) : S.warehouses[0])?.id ?? fail('المستودع غير موجود', 'Warehouse not found');

/** The category named in the row, or the general one, which a company may have deleted. */
const categoryOf = (text: string): string =>
  byCodeOrName(S.itemCats, text)?.id ?? fail(`التصنيف غير موجود: ${text}`, `Category not found: ${text}`);

/**
 * The file has one column for the unit, so its text fills both unit fields. Tax code and active
 * state are the same for every item created here.
 */
function createItem({ code, ar, en, type, unit, price, cost, cat }: NewItem, barcode: string): Item {
  const item: Item = { id: uid(), code, ar, en, type, unit, unitAr: unit, price, cost, cat, tax: 'S', active: true, barcode };
  keep(S.items).push(item);
  return item;
}

export const itemsImport = importTemplate<NewItem>({
  ar: 'الأصناف والمخزون الافتتاحي',
  en: 'Items & opening stock',
  ic: 'box',
  d: [
    'الأصناف والخدمات، مع الكمية والتكلفة الافتتاحية لكل مستودع.',
    'Items and services, with opening quantity and cost per warehouse.',
  ],
  right: 'inv.create',
  date: ['تاريخ المخزون الافتتاحي', 'Opening stock date'],
  cols: [
    { key: 'code', ar: 'الرمز', en: 'code', required: true },
    { key: 'ar', ar: 'الاسم بالعربية', en: 'name_ar', required: true },
    { key: 'en', ar: 'الاسم بالإنجليزية', en: 'name_en' },
    { key: 'type', ar: 'النوع', en: 'type', words: ['مخزني', 'خدمة'] },
    { key: 'unit', ar: 'الوحدة', en: 'unit' },
    { key: 'price', ar: 'سعر البيع', en: 'price' },
    { key: 'cost', ar: 'التكلفة', en: 'cost' },
    { key: 'barcode', ar: 'الباركود', en: 'barcode' },
    { key: 'cat', ar: 'التصنيف', en: 'category' },
    { key: 'qty', ar: 'الكمية الافتتاحية', en: 'opening_qty' },
    { key: 'ucost', ar: 'تكلفة الوحدة الافتتاحية', en: 'opening_cost' },
    { key: 'wh', ar: 'المستودع', en: 'warehouse' },
    { key: 'lot', ar: 'التشغيلة', en: 'lot' },
    { key: 'exp', ar: 'الانتهاء', en: 'expiry' },
  ],
  ex: [
    ['ITM-101', 'أكواب ورقية 8 أونصة', 'Paper cups, 8 oz', 'مخزني', 'كرتون', '95', '62', '', 'GEN', '200', '60', 'WH-01', '', ''],
    ['SRV-101', 'توصيل داخل المدينة', 'City delivery', 'خدمة', 'مرة', '35', '', '', '', '', '', '', '', ''],
  ],
  check() {
    // Each item is entered under its id and its code, so the code column may contain either.
    const items = new Map(S.items.flatMap((item) => [[item.id, item] as const, [item.code, item] as const]));
    const moved = new Set(S.moves.map((move) => move.item));
    const types = new Map<string, Item['type']>();
    const places = new Set<string>();
    const barcodes = new Map<string, string>();
    return (row) => {
      const [code, ar, barcode, lot] = [row.text('code'), row.text('ar'), row.text('barcode'), row.text('lot')];
      if (!code) fail('الرمز مطلوب', 'Code is required');
      if (!ar) fail('الاسم مطلوب', 'Name is required');
      const known = items.get(code);
      // A barcode may come again on rows of the same code, since an item can take several rows. On
      // a second code it is refused, as it is when bcTaken reports it.
      if (barcode && ((barcodes.get(barcode) ?? code) !== code || bcTaken(barcode, known?.id)))
        fail('الباركود مستخدم', 'Barcode in use');
      // An existing item's type wins, then the type from an earlier row of the same code, then the
      // cell. Later rows can therefore leave the type empty, and an empty cell on a new code means
      // stock.
      const type = known?.type ?? types.get(code) ?? (/خدم|service/i.test(row.text('type')) ? 'service' : 'stock');
      const qty = row.amount('qty') ?? 0;
      const cost = row.amount('cost') ?? 0;
      // Only a missing opening cost falls back to the item's cost: with cost 62, an empty cell
      // gives 62, while a written 0 stays 0 and leads to the warning below.
      const ucost = row.amount('ucost') ?? cost;
      if (qty && type === 'service') fail('الخدمة لا تحتاج كمية', 'A service has no quantity');
      if (qty < 0) fail('الكمية سالبة', 'Negative quantity');
      // The warehouse is looked up only for rows with a quantity, so an unknown name on other rows
      // is not refused.
      const wh = qty ? warehouseOf(row.text('wh')) : '';
      const cat = known ? '' : categoryOf(row.text('cat') || 'GEN');
      // Opening stock is accepted for an existing item only while it has no movements.
      if (qty && known && moved.has(known.id)) fail('للصنف حركات مخزنية بالفعل', 'The item already has stock movements');
      // An item may be listed once for each warehouse and lot.
      const place = `${code} ${wh} ${lot}`;
      // After the first row of a code, further rows need a quantity and a new warehouse or lot.
      // ITM-101 with 200 in WH-01 and 50 in WH-02 passes; a third row without a quantity is
      // refused.
      if (places.has(place) || (types.has(code) && !qty)) fail('مكرر في الملف', 'Repeated in the file');
      places.add(place);
      types.set(code, type);
      barcodes.set(barcode, code);
      // The existing item goes along so that posting uses it instead of creating another. Without
      // a quantity it has nothing to import and is marked to be skipped.
      return {
        code,
        ar,
        en: row.text('en'),
        type,
        unit: row.text('unit') || L('حبة', 'pcs'),
        price: row.amount('price') ?? 0,
        cost,
        barcode,
        cat,
        qty,
        ucost,
        wh,
        lot,
        exp: row.date('exp'),
        known,
        ...(known && !qty && { skip: L('موجود', 'Exists') }),
        ...(qty && !ucost && { warn: L('كمية بلا تكلفة', 'Quantity without a cost') }),
      };
    };
  },
  // For the first example row this is 200 × 60 = 12,000; rows without a quantity add nothing.
  totals: (rows) => html`
    <div class="note">${L('قيمة المخزون الافتتاحي', 'Opening stock value')} ${M(sum(rows, (row) => row.qty * row.ucost))}</div>
  `,
  post(rows, { date }) {
    // Takes in the rows of the file as well as the existing items, so barcodes further down are
    // known before the first one is generated.
    const nextBarcode = numbering([...S.items, ...rows], bcNextItemCode, (code) => ({ barcode: code }));
    // Only an explicit false turns automatic barcodes off; a missing setting leaves them on.
    const automatic = S.settings.bc?.auto !== false;
    const items = new Map<string, Pick<Item, 'id' | 'track'>>();
    const linesByWarehouse = new Map<string, StockDocLine[]>();
    for (const row of rows) {
      // The first row of a new code creates the item, and later rows find it in the map. A barcode
      // number is drawn only when an item is really created without one.
      const item = row.known ?? items.get(row.code) ?? createItem(row, row.barcode || (automatic ? nextBarcode() : ''));
      items.set(row.code, item);
      if (!row.qty) continue;
      // A stock document has a single warehouse, so lines are collected under its id first.
      const lines = linesByWarehouse.get(row.wh) ?? [];
      linesByWarehouse.set(row.wh, lines);
      // For an item tracked by lot, an empty lot cell becomes OPEN.
      const lot = item.track === 'lot' && { lot: row.lot || 'OPEN' };
      lines.push({ item: item.id, qty: row.qty, cost: row.ucost, ...lot, ...(row.exp && { exp: row.exp }) });
    }
    const memo = L('مخزون افتتاحي (مستورد)', 'Opening stock (imported)');
    for (const [wh, lines] of linesByWarehouse) {
      // Reached only when there is stock to post; a file without quantities creates its items
      // without this date check.
      checkDate(date);
      const stock: StockInput = { kind: 'adj', date, wh, lines, adjAcc: role('opening'), memo, opening: true };
      gate('stockDocs', stock, memo, () => postStockDoc(stock));
    }
  },
});
