import { append, keep } from '../../../kernel/atomic.ts';
import { html } from '../../../kernel/html.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../../kernel/texts.ts';
import { audit } from '../../../ledger/audit.ts';
import { joined } from '../../../ledger/books.ts';
import { role } from '../../../ledger/lookups.ts';
import { fmt, halfUnit, r2, r4, sum } from '../../../ledger/money.ts';
import { nextCode } from '../../../ledger/numbers.ts';
import { checkDate } from '../../../ledger/posting/posting.ts';
import { documentOf } from '../../../ledger/posting/reversal.ts';
import type { Item, StockDoc, StockDocLine, Warehouse } from '../../../ledger/records.ts';
import { whInUse } from '../../../ledger/rules/references.ts';
import { itemQty, postStockDoc, type StockInput } from '../../../ledger/stock/stock.ts';
import { tax } from '../../../ledger/taxes.ts';
import { M } from '../../../shell/cells.ts';
import { CHOICES } from '../../../shell/choices.ts';
import type { Option } from '../../../shell/fields.ts';
import { gate } from '../../../tenancy/approvals/approvals.ts';
import { bcNextItemCode, bcTaken } from '../../item-barcodes.rules.ts';
import type { FileSheet } from '../../workbooks/file-sheet.ts';
import { PLACE } from '../file/grouped-rows.ts';
import { byCodeOrName, type FileRow, importedId } from '../file/import-rows.ts';
import { codeAndName } from '../file/written-values.rules.ts';
import { type ImportedRow, importTemplate, numbering, type PendingImport } from './import-kind.ts';
import { detailsCheck, withDetails } from './opening-details.ts';

interface NewItem
  extends ImportedRow,
    Required<Pick<Item, 'id' | 'code' | 'ar' | 'en' | 'type' | 'unit' | 'price' | 'cost' | 'barcode' | 'cat' | 'track'>> {
  /** The existing item; only its opening stock is imported, and a price that it lacks. */
  known?: Item;
  isPriced: boolean;
  qty: number;
  ucost: number;
  wh: string;
  /** The warehouse, when it has to be added, or the first one under its new name. */
  newWarehouse?: Readonly<Warehouse>;
  lot: string;
  exp: string;
}

const warehouseCalled = (name: string): Readonly<Warehouse> | undefined =>
  byCodeOrName(S.warehouses, name) ?? byCodeOrName(S.warehouses, name.replace('مخزن', 'مستودع'));

/** The sheets of a workbook that has one for each warehouse, all with the same titles: the one that is read, and all of them. */
function warehouseSheets({ sheets, sheet, hdr, map }: PendingImport): { own: string; all: readonly string[] } {
  const titlesOf = ({ rows }: FileSheet): string => rows[hdr]?.join('\n') ?? '';
  const read = sheets[sheet];
  const all = sheets.flatMap((other) => (read && titlesOf(other) === titlesOf(read) ? other.name : []));
  const isEach = map['wh'] === undefined && all.length > 1 && all.every((name) => PLACE.test(name));
  return isEach && read ? { own: read.name, all } : { own: '', all: [] };
}

/**
 * Finds the warehouse that a row names. A company that has only its first one gets those of a file that names several: the
 * first is renamed when nothing has used it. A single one is taken for the first.
 */
function warehousesIn(names: readonly string[]): (name: string) => Readonly<Warehouse> {
  const [first, another] = S.warehouses;
  const named = new Set(names);
  const nextFree = numbering<{ code: string }>(
    S.warehouses,
    (list) => nextCode(list, 'WH-', 2),
    (code) => ({ code }),
  );
  const added = new Map<string, Warehouse>();
  const unused = first && !whInUse(first.id) && ![...named].some(warehouseCalled) ? first : undefined;
  function addedFor(name: string): Warehouse {
    const names = { ar: name, en: name };
    const warehouse =
      added.get(name) ??
      (unused && !added.size
        ? { ...unused, ...names }
        : { id: importedId('warehouses', name), code: nextFree(), ...names, city: '', active: true });
    added.set(name, warehouse);
    return warehouse;
  }
  return (name) =>
    (name ? warehouseCalled(name) : first) ??
    (another ? undefined : named.size > 1 ? addedFor(name) : first) ??
    fail(`المستودع غير موجود: ${name}`, `Warehouse not found: ${name}`);
}

const SERVICE = /(?:^|[^\p{L}])(?:ال)?خدم(?:ة|ه|ات)(?!\p{L})|غير مخزني|services?\b|non-?(?: ?stock|inventory)/iu;
/** Units and names of work: "Labour per hour". */
const WORK_UNIT = /^(?:ال)?(?:ساعة|ساعه|زيارة|زياره|نقلة|نقله|رحلة|رحله)$|^(?:hours?|hrs?|visits?|trips?|jobs?)$/i;
const WORK = /^(?:أجر|اجر|أتعاب|اتعاب|توصيل|تركيب)|بالساعة|\blabou?r\b|\bper hour\b|^(?:installation|delivery|consult)/i;

/**
 * Whether a row is a service: its type says so, its unit, its category or its name. In a list with quantities or costs, so is
 * what has neither. A list without prices is one of goods, some of which may be out of stock.
 * The preview shows it, to be corrected there.
 */
function serviceCheck(rows: readonly FileRow[]): (row: FileRow) => boolean {
  const isStocked = (row: FileRow): boolean => ['qty', 'cost', 'ucost'].some((key) => row.amount(key) !== null);
  const hasBoth = rows.some(isStocked) && rows.some((row) => row.amount('price') !== null);
  const isWork = (row: FileRow): boolean =>
    ['unit', 'cat'].some((key) => SERVICE.test(row.text(key))) || WORK_UNIT.test(row.text('unit')) || WORK.test(row.text('ar'));
  return (row) => (row.text('type') ? SERVICE.test(row.text('type')) : !isStocked(row) && (hasBoth || isWork(row)));
}

const typeChoices = (): Option[] => [
  ['stock', L('صنف مخزني', 'Stock item')],
  ['service', L('خدمة', 'Service')],
];
CHOICES['itemTypes'] = { all: typeChoices, label: (type) => typeChoices().find(([value]) => value === type)?.[1] };

/** The unit cost of opening stock. The value of the whole is exact, while lists show rounded costs. */
function unitCost(row: FileRow, qty: number): number {
  const cost = row.amount('ucost') ?? row.amount('cost') ?? 0;
  const exact = qty > 0 ? (row.amount('value') ?? 0) / qty : 0;
  return exact > 0 && (!cost || Math.abs(exact - cost) < 0.01) ? exact : cost;
}

/** What a row says when its value isn't that of its quantity and cost: one of them was read or written wrongly. */
function valueCheck(row: FileRow, qty: number, ucost: number): string | false {
  const value = row.amount('value') ?? 0;
  // Costs are rounded in most lists.
  const isSame = Math.abs(value - qty * ucost) <= halfUnit() + Math.abs(qty) * 0.005;
  return (
    !!qty &&
    !!value &&
    !isSame &&
    L(
      `الكمية × التكلفة = ${fmt(qty * ucost)}، والقيمة في الملف ${fmt(value)}`,
      `Quantity × cost is ${fmt(qty * ucost)}, but the file says ${fmt(value)}`,
    )
  );
}

/** The price before VAT. */
const netPrice = (price: number, gross: boolean): number => (gross ? r4(price / (1 + tax('S').rate / 100)) : price);

function createItem({ id, code, ar, en, type, unit, price, cost, cat, track }: NewItem, barcode: string): Item {
  const item: Item = { id, code, ar, en, type, unit, unitAr: unit, price, cost, cat, tax: 'S', active: true, barcode };
  if (track) item.track = track;
  append(S.items, item);
  return item;
}

function* postItems(rows: readonly NewItem[], date: string): Generator<void, void> {
  const nextBarcode = numbering([...S.items, ...rows], bcNextItemCode, (code) => ({ barcode: code }));
  const automatic = S.settings.bc?.auto !== false;
  const items = new Map<string, Pick<Item, 'id' | 'track'>>();
  const linesByWarehouse = new Map<string, StockDocLine[]>();
  for (const row of rows) {
    yield;
    // An item that has never moved can still be tracked.
    if (row.known && row.track && !row.known.track) keep(row.known).track = row.track;
    const item = row.known ?? items.get(row.code) ?? createItem(row, row.barcode || (automatic ? nextBarcode() : ''));
    items.set(row.code, item);
    if (row.known && row.isPriced) keep(row.known).price = row.price;
    if (!row.qty) continue;
    const { newWarehouse } = row;
    const warehouse = S.warehouses.find(({ id }) => id === newWarehouse?.id);
    if (newWarehouse && !warehouse) {
      append(S.warehouses, newWarehouse);
      audit('create', 'warehouse', newWarehouse.code);
    } else if (newWarehouse && warehouse && warehouse.ar !== newWarehouse.ar) {
      Object.assign(keep(warehouse), newWarehouse);
      audit('edit', 'warehouse', warehouse.code);
    }
    const lines = linesByWarehouse.get(row.wh) ?? [];
    linesByWarehouse.set(row.wh, lines);
    const lot = item.track === 'lot' && { lot: row.lot || 'OPEN' };
    lines.push({ item: item.id, qty: row.qty, cost: row.ucost, ...lot, ...(row.exp && { exp: row.exp }) });
  }
  const memo = L('مخزون افتتاحي (مستورد)', 'Opening stock (imported)');
  for (const [wh, lines] of linesByWarehouse) {
    yield;
    checkDate(date);
    const stock: StockInput = { kind: 'adj', date, wh, lines, adjAcc: role('opening'), memo, opening: true };
    gate('stockDocs', stock, memo, () => postStockDoc(stock));
  }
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
  group: 'wh',
  nouns: [
    ...['صنف', 'اصناف', 'منتج', 'مادة', 'مواد', 'بضاعة', 'خدمة'],
    ...['service', 'item', 'product', 'material', 'part', 'inventory', 'stock item'],
  ],
  date: ['تاريخ المخزون الافتتاحي', 'Opening stock date'],
  dateFor: 'qty',
  cols: [
    { key: 'code', ar: 'الرمز', en: 'Code', is: 'code', usual: true },
    { key: 'ar', ar: 'الاسم بالعربية', en: 'Name (Arabic)', is: 'name', required: true },
    { key: 'en', ar: 'الاسم بالإنجليزية', en: 'Name (English)' },
    {
      key: 'type',
      ar: 'النوع',
      en: 'Type',
      words: [
        ['مخزني', 'stock'],
        ['خدمة', 'service'],
      ],
    },
    { key: 'unit', ar: 'الوحدة', en: 'Unit', usual: true },
    { key: 'price', ar: 'سعر البيع قبل الضريبة', en: 'Selling price before VAT', n: 'amount' },
    { key: 'cost', ar: 'التكلفة', en: 'Cost', n: 'amount' },
    { key: 'barcode', ar: 'الباركود', en: 'Barcode' },
    { key: 'cat', ar: 'التصنيف', en: 'Category' },
    { key: 'qty', ar: 'الكمية الافتتاحية', en: 'Opening quantity', n: 'quantity', closing: true },
    { key: 'ucost', ar: 'تكلفة الوحدة الافتتاحية', en: 'Opening unit cost', n: 'amount' },
    { key: 'value', ar: 'قيمة المخزون', en: 'Stock value', n: 'amount', closing: true, extra: true },
    { key: 'wh', ar: 'المستودع', en: 'Warehouse' },
    { key: 'lot', ar: 'التشغيلة', en: 'Lot' },
    { key: 'exp', ar: 'الانتهاء', en: 'Expiry', day: 'any' },
  ],
  asked: [['qty'], ['cost', 'value'], ['price']],
  relations: [
    {
      keys: ['qty', 'cost', 'value'],
      // Costs are rounded in most lists.
      fits: ([qty = 0, cost = 0, value = 0]) =>
        qty && cost ? Math.abs(value - qty * cost) <= Math.abs(qty) * 0.005 + 0.005 : undefined,
    },
  ],
  elsewhere: [[/اعاده طلب|حد ادني|reorder|minimum|\bmin\b/, 'يُكتب في بطاقة الصنف', 'enter it on the item card']],
  beside() {
    const { rate } = tax('S');
    if (!rate) return undefined;
    return { key: 'price', ar: 'السعر مع الضريبة', en: 'Price with VAT', value: ({ price }) => r2(price * (1 + rate / 100)) };
  },
  ex: [
    ['ITM-101', 'أكواب ورقية 8 أونصة', 'Paper cups, 8 oz', 'مخزني', 'كرتون', '95', '62', '', 'GEN', '200', '60', 'WH-01', '', ''],
    ['SRV-101', 'توصيل داخل المدينة', 'City delivery', 'خدمة', 'مرة', '35', '', '', '', '', '', '', '', ''],
  ],
  chosen: ['النوع', 'Type'],
  check(rows, pending) {
    const { gross, choices } = pending;
    const items = new Map(S.items.flatMap((item) => [[item.id, item] as const, [item.code, item] as const]));
    // A cancelled opening stock makes room for the corrected one.
    const undone = new Set(S.stockDocs.flatMap(({ id, opening, status }) => (opening && status === 'cancelled' ? id : [])));
    const moved = new Set(S.moves.flatMap(({ doc, item, wh }) => (undone.has(documentOf(doc)) ? [] : joined(item, wh))));
    const openings = S.stockDocs.filter(({ opening, status }) => opening && status !== 'cancelled');
    const brought = new Map(
      openings.flatMap(({ wh, lines }) =>
        lines.map(
          ({ item, lot = '', qty, cost = 0, value = qty * cost }) => [joined(item, wh, lot, String(qty)), value] as const,
        ),
      ),
    );
    // Opening stock can't be cancelled any more when some of it has left.
    const wayOn = ({ no, wh, lines }: StockDoc): readonly [ar: string, en: string] =>
      lines.some(({ item, qty }) => itemQty(item, wh) < qty)
        ? ['. أدخل الفرق في تسويات الجرد', '. Enter the difference under Stock adjustments']
        : [`. ألغِ أولاً مخزونه الافتتاحي ${ltr(no)}`, `. First cancel its opening stock ${no}`];
    const waysOn = new Map(
      openings.flatMap((stock) => {
        const way = wayOn(stock);
        return stock.lines.map(({ item }) => [joined(item, stock.wh), way] as const);
      }),
    );
    const types = new Map<string, Item['type']>();
    const places = new Set<string>();
    const barcodes = new Map<string, string>();
    const checkOpening = detailsCheck();
    const isService = serviceCheck(rows);
    const sheets = warehouseSheets(pending);
    const storeOf = (row: FileRow): string => codeAndName(row.text('wh'))?.name ?? (row.text('wh') || sheets.own);
    const warehouseOf = warehousesIn([...sheets.all, ...rows.flatMap((row) => storeOf(row) || [])]);
    // Tracking by lot can't be switched on after the first stock movement.
    const tracked = new Set(
      rows.filter((row) => row.text('lot') || row.date('exp')).map((row) => row.text('code') || row.text('ar')),
    );
    // Small shops have no codes. Their items are known by name.
    const codes = new Map(S.items.map((item) => [item.ar, item.code]));
    const free = numbering(
      [...S.items, ...rows.map((row) => ({ code: row.text('code') }))],
      (list) => nextCode(list, 'ITM-'),
      (code) => ({ code }),
    );
    return (row) => {
      const [ar, barcode] = [row.text('ar'), row.code('barcode')];
      // Programs that only know expiry dates have a lot for each of them.
      const lot = row.text('lot') || row.date('exp');
      if (!ar) fail('الاسم مطلوب', 'Name is required');
      const code = row.code('code') || codes.get(ar) || free();
      codes.set(ar, code);
      const known = items.get(code);
      if (barcode && ((barcodes.get(barcode) ?? code) !== code || bcTaken(barcode, known?.id)))
        fail('الباركود مستخدم', 'Barcode in use');
      const type =
        known?.type ?? types.get(code) ?? (choices[row.i] as Item['type'] | undefined) ?? (isService(row) ? 'service' : 'stock');
      const isRepeated = types.has(code);
      const isFirst = !known && !isRepeated;
      const qty = row.amount('qty') ?? 0;
      const ucost = unitCost(row, qty);
      if (qty && type === 'service') fail('الخدمة لا تحتاج كمية', 'A service has no quantity');
      if (qty < 0) fail('الكمية سالبة', 'Negative quantity');
      if (['price', 'cost', 'ucost'].some((key) => (row.amount(key) ?? 0) < 0))
        fail('السعر أو التكلفة بالسالب', 'Negative price or cost');
      if (qty) checkOpening('inventory');
      const store = storeOf(row);
      const warehouse = qty ? warehouseOf(store) : undefined;
      const wh = warehouse?.id ?? '';
      const isNew = !!warehouse && !S.warehouses.includes(warehouse);
      const category = row.text('cat');
      const cat = byCodeOrName(S.itemCats, category || 'GEN');
      const lotCode = (known?.track ?? '') === 'lot' ? lot || 'OPEN' : '';
      const value = known && brought.get(joined(known.id, wh, lotCode, String(qty)));
      // With another cost, it is a correction.
      const isBrought = value !== undefined && (!ucost || Math.abs(value - qty * ucost) <= halfUnit());
      if (warehouse && known && moved.has(joined(known.id, wh)) && !isBrought) {
        const [ar, en] = waysOn.get(joined(known.id, wh)) ?? ['', ''];
        fail(`للصنف حركات بالفعل في ${nm(warehouse)}${ar}`, `The item already has movements in ${nm(warehouse)}${en}`);
      }
      // An item may be listed once for each warehouse and lot, also where there is none of it.
      const place = `${code} ${wh || store} ${lot}`;
      if (places.has(place) || (isRepeated && !qty && !store)) fail('مكرر في الملف', 'Repeated in the file');
      // The company may have deleted the general category.
      const general = cat ?? byCodeOrName(S.itemCats, 'GEN') ?? fail('التصنيف غير موجود', 'Category not found');
      places.add(place);
      types.set(code, type);
      barcodes.set(barcode, code);
      const price = netPrice(row.amount('price') ?? 0, gross);
      const isPriced = !!known && !known.price && price > 0;
      const warn = [
        isNew && L(`مستودع جديد: ${store}`, `New warehouse: ${store}`),
        isPriced && L('موجود: يُضاف سعره', 'Exists: gets its price'),
        warehouse &&
          store &&
          !byCodeOrName([warehouse], store) &&
          L(`مستودع غير معروف: ${store}، يُستخدم ${nm(warehouse)}`, `Unknown warehouse ${store}: takes ${nm(warehouse)}`),
        isFirst && !row.text('type') && type === 'service' && L('خدمة', 'Service'),
        valueCheck(row, qty, ucost),
        qty && !ucost && L('كمية بلا تكلفة', 'Quantity without a cost'),
        !qty && row.amount('value') && L('قيمة بلا كمية', 'Value without a quantity'),
        !known &&
          !cat &&
          L(`تصنيف غير معروف: ${category}، يُستخدم ${nm(general)}`, `Unknown category ${category}: takes ${nm(general)}`),
      ].filter(Boolean);
      return {
        id: importedId('items', row.code('code'), ar, barcode),
        code,
        ar,
        en: row.text('en'),
        type,
        unit: row.text('unit') || L('حبة', 'pcs'),
        price,
        cost: row.amount('cost') ?? 0,
        barcode,
        cat: general.id,
        track: type === 'stock' && tracked.has(row.text('code') || ar) ? 'lot' : '',
        qty: isBrought ? 0 : qty,
        ucost,
        wh,
        lot,
        exp: row.date('exp'),
        known,
        isPriced,
        ...(isNew && { newWarehouse: warehouse }),
        ...(isFirst && !row.text('type') && { choice: { list: 'itemTypes', value: type, isFixed: !!qty } }),
        ...(isRepeated && !qty && { skip: L('صفر', 'Zero') }),
        ...(known && !isPriced && (!qty || isBrought) && { skip: L('موجود', 'Exists') }),
        ...(warn.length && { warn: warn.join(' · ') }),
      };
    };
  },
  totals: (rows) => html`
    <div class="note">${L('قيمة المخزون الافتتاحي', 'Opening stock value')} ${M(sum(rows, (row) => r2(row.qty * row.ucost)))}</div>
    ${
      rows.some(({ qty, ucost }) => qty && !ucost) &&
      html`
        <p class="warn" role="alert">
          ${L(
            'في الملف كميات بلا تكلفة، فسيظهر بيعها كله ربحاً. إن كانت التكلفة في أحد أعمدته فاختره من «ربط الأعمدة».',
            'Some quantities have no cost, so that their sales would be all profit. If a column of the file has the cost, choose it under “Map the columns”.',
          )}
        </p>
      `
    }
  `,
  post: (rows, { date }) => withDetails(postItems(rows, date)),
});
