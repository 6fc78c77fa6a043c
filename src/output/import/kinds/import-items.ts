/*
 * Turns the rows of an item list into items, services and opening stock. Work has two stages:
 * `check` builds one `NewItem` for each row, using maps of codes, names, barcodes and places that
 * grow as it goes, so a row's result depends on those above it. New and renamed warehouses stay in
 * these rows until `postItems` writes them. Posting takes items first, then warehouses, then stock
 * documents, since the documents refer to both. The preview totals and the posting share
 * `stockOf`, so both divide the stock in the same way.
 */
import { append, keep } from '../../../kernel/atomic.ts';
import { html } from '../../../kernel/html.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../../kernel/texts.ts';
import { audit } from '../../../ledger/audit.ts';
import { joined } from '../../../ledger/books.ts';
import { CTY } from '../../../ledger/countries.ts';
import { item, role, stockDoc, wh } from '../../../ledger/lookups.ts';
import { fmt, halfUnit, r2, r4, sum } from '../../../ledger/money.ts';
import { nextCode } from '../../../ledger/numbers.ts';
import { inventoryOf } from '../../../ledger/posting/item-accounts.ts';
import { checkDate } from '../../../ledger/posting/posting.ts';
import { documentOf } from '../../../ledger/posting/reversal.ts';
import type { Item, StockDoc, StockMove, Warehouse } from '../../../ledger/records.ts';
import { whInUse } from '../../../ledger/rules/references.ts';
import { itemQty, movesOf, postStockDoc, type StockInput } from '../../../ledger/stock/stock.ts';
import { tax } from '../../../ledger/taxes.ts';
import { M } from '../../../shell/cells.ts';
import { CHOICES } from '../../../shell/choices.ts';
import { OPT } from '../../../shell/options.ts';
import { gateAll, needApproval } from '../../../tenancy/approvals/approvals.ts';
import { bcNextItemCode, codesOf } from '../../item-barcodes.rules.ts';
import type { CellContent } from '../../workbooks/file-sheet.ts';
import { PLACE } from '../file/grouped-rows.ts';
import { wordsOf } from '../file/import-columns.ts';
import { byCodeOrName, type FileRow, importedId, once } from '../file/import-rows.ts';
import { bDigits, codeAndName, lastDayOf } from '../file/written-values.rules.ts';
import {
  alikeSheets,
  type ImportedRow,
  importTemplate,
  numbering,
  type PendingImport,
  warning,
  willWait,
} from './import-kind.ts';
import { add, checkAwaited, dividedBy } from './opening-details.ts';

/**
 * A row as `check` leaves it for `stockOf` and `postItems`. Several rows may share one `id`, when
 * an item is listed for more than one warehouse or lot.
 */
interface NewItem
  extends ImportedRow,
    Required<Pick<Item, 'id' | 'code' | 'ar' | 'en' | 'type' | 'unit' | 'price' | 'cost' | 'barcode' | 'cat'>> {
  /**
   * Zero also when an earlier file has already brought this stock, so that `stockOf` leaves the
   * row out.
   */
  qty: number;
  /**
   * What a unit of the opening stock is valued at. `cost` is what goes on the item card, and the
   * two may differ.
   */
  ucost: number;
  /** Where it is. A new warehouse has to be added, and the first one may have a new name. */
  warehouse: Readonly<Warehouse> | undefined;
  /**
   * Holds the expiry date when the file gives no lot, and is empty for a service.
   */
  lot: string;
  exp: string;
}

/**
 * Two Arabic words for a warehouse are in use, so a name that isn't found is tried again with the
 * other one.
 */
const warehouseCalled = (name: string): Readonly<Warehouse> | undefined =>
  byCodeOrName(S.warehouses, name) ?? byCodeOrName(S.warehouses, name.replace('مخزن', 'مستودع'));

/** The names of the sheets in a workbook that has one for each warehouse. */
function warehouseSheets(pending: PendingImport): string[] {
  const names = alikeSheets(pending);
  // A mapped warehouse column wins over sheet names. All the names must look like places,
  // otherwise none of them is taken for a warehouse.
  return pending.map['wh'] === undefined && names.length > 1 && names.every((name) => PLACE.test(name)) ? names : [];
}

/**
 * Finds the warehouse that a row names. A company that has only its first one gets those of a file that names several: the
 * first is renamed when nothing has used it. A single one is taken for the first. Any company gets those that sheets name.
 */
function warehousesIn(sheets: readonly string[], stores: readonly string[]): (name: string) => Readonly<Warehouse> {
  const [first, another] = S.warehouses;
  const names = new Set([...sheets, ...stores]);
  // One name alone never adds a warehouse. With two or more, a company that has several warehouses
  // still refuses unknown names from a column, but takes them from sheets.
  const takesNew = names.size > 1 && (!another || sheets.length > 0);
  const added = new Map<string, Readonly<Warehouse>>();
  // The first warehouse can be renamed only if no name in the file finds an existing one.
  // Otherwise a file that names it along with a new one would rename it under the rows that mean
  // it.
  const unused = first && !whInUse(first.id) && ![...names].some(warehouseCalled) ? first : undefined;
  function addedFor(name: string): Readonly<Warehouse> {
    // Counts the warehouses added so far as well, so that two new ones don't get the same code.
    const code = nextCode([...S.warehouses, ...added.values()], 'WH-', 2);
    // Only the first new name takes over the unused warehouse, with its id and code. If the file
    // names Riyadh and then Jeddah, Riyadh becomes the existing warehouse under a new name and
    // Jeddah is added.
    const own = unused && !added.size ? unused : { id: importedId('warehouses', name), code, city: '', active: true };
    // Rows with the same name must get the very same object: `postItems` removes duplicates by
    // identity.
    const warehouse = added.get(name) ?? { ...own, ar: name, en: name };
    added.set(name, warehouse);
    return warehouse;
  }
  // A row without a name goes to the first warehouse. An unknown name is added where that is
  // allowed, taken for the first where the company has only one, and refused otherwise.
  return (name) =>
    (name ? warehouseCalled(name) : first) ??
    (takesNew ? addedFor(name) : another ? undefined : first) ??
    fail(`المستودع غير موجود: ${name}`, `Warehouse not found: ${name}`);
}

/**
 * Tells whether an earlier file has brought the opening stock of an item. Another one is refused once the item has moved in the
 * warehouse, unless what moved it was cancelled.
 */
function broughtCheck(): (id: string, warehouse: Readonly<Warehouse>, stock: Pick<NewItem, 'qty' | 'ucost' | 'lot'>) => boolean {
  // Opening stock can't be cancelled any more when some of it has left.
  const isWhole = ({ wh, lines }: Readonly<StockDoc>): boolean => lines.every(({ item, qty }) => itemQty(item, wh) >= qty);
  // Worked out once for the whole file, from the stock as it is before posting.
  const cancellable = new Set(S.stockDocs.filter((stock) => stock.opening && isWhole(stock)));
  // Opening stock still waiting for approval has made no moves, so the moves can't show it. The
  // key is item and warehouse, in the same order as in the lookup below.
  const awaited = new Map<string, string>();
  for (const { status, payload, no } of S.requests) {
    const { opening, wh, lines = [] } = (payload ?? {}) as Partial<StockInput>;
    if (status === 'pending' && opening) for (const line of lines) awaited.set(joined(line.item, wh ?? ''), no);
  }
  // Gives false when nothing has moved, true when this same stock is already there, and fails for
  // everything else. With true, `check` sets the quantity to zero, so importing a file twice
  // doesn't double the stock.
  return (id, warehouse, { qty, ucost, lot }) => {
    const request = awaited.get(joined(id, warehouse.id));
    if (request) fail(`مخزونه الافتتاحي بانتظار الاعتماد: ${ltr(request)}`, `Its opening stock awaits approval: ${request}`);
    // Moves of documents that aren't stock documents have no status here, so they count as
    // movements too.
    const moves = movesOf(id).filter(({ doc, wh }) => wh === warehouse.id && stockDoc(documentOf(doc))?.status !== 'cancelled');
    if (!moves.length) return false;
    const openings = moves.filter(({ doc }) => stockDoc(doc)?.opening);
    // 200 at 60 matches a move of 200 with a value of 12,000. At 62 the value would be 12,400,
    // which is no match, and the row is refused. A lot or cost missing from the file doesn't
    // prevent a match.
    const isSame = (move: Readonly<StockMove>): boolean =>
      move.qty === qty &&
      (!move.lot || !lot || move.lot === lot) &&
      // With another cost, it is a correction.
      (!ucost || Math.abs(move.value - qty * ucost) <= halfUnit());
    if (openings.some(isSame)) return true;
    // Only the first opening move decides the advice: cancel that document if all its quantities
    // are still there, or else enter an adjustment.
    const opening = stockDoc(openings[0]?.doc);
    const [ar, en] =
      opening && cancellable.has(opening)
        ? [`ألغِ أولاً مخزونه الافتتاحي ${ltr(opening.no)}`, `First cancel its opening stock ${opening.no}`]
        : ['أدخل الفرق في تسويات الجرد', 'Enter the difference under Stock adjustments'];
    return fail(`للصنف حركات بالفعل في ${nm(warehouse)}. ${ar}`, `The item already has movements in ${nm(warehouse)}. ${en}`);
  };
}

/**
 * `\b` knows only Latin letters, so the Arabic words are bounded by `\p{L}` instead. Without that,
 * they would also match inside longer words.
 */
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
  // Any text counts, even a written 0: a list that says "0" for an item treats it as goods.
  const isStocked = (row: FileRow): boolean => ['qty', 'cost', 'ucost'].some((key) => row.text(key));
  const hasBoth = rows.some(isStocked) && rows.some((row) => row.text('price'));
  const isWork = (row: FileRow): boolean =>
    ['unit', 'cat'].some((key) => SERVICE.test(row.text(key))) || WORK_UNIT.test(row.text('unit')) || WORK.test(row.text('ar'));
  // A filled type cell decides alone. Without one, a row that has a quantity or a cost is never a
  // service, whatever its name says.
  return (row) => (row.text('type') ? SERVICE.test(row.text('type')) : !isStocked(row) && (hasBoth || isWork(row)));
}

CHOICES['itemTypes'] = { all: OPT.itemTypes, label: (type) => OPT.itemTypes().find(([value]) => value === type)?.[1] };

/** Whether a value is that of a quantity. Costs are rounded in most lists. */
const isValueOf = (value: number, qty: number, cost: number): boolean =>
  Math.abs(value - qty * cost) <= halfUnit() + Math.abs(qty) * 0.01;

/** "VAT %", "Tax code", but neither prices nor amounts. */
const VAT = /^(?!.*(?:price|amount|value|number|سعر|مبلغ|قيمه|رقم)).*(?:\b(?:vat|tax)|ضريب)/;
/**
 * Tried only when the cell has no digits. "No" and its Arabic equivalent must be the whole cell,
 * as they are too short to look for inside other words.
 */
const UNTAXED = /exempt|zero|^no$|معف|صفر|غير خاضع|^لا$/;

/** The rate of VAT that a cell names: 15, "15%", 0.15 in a workbook, "Exempt". */
function vatRateIn(cell: CellContent = ''): number | undefined {
  const text = bDigits(cell);
  // The first number in the cell wins. A blank cell or unknown words give undefined rather than 0,
  // so they don't count as a rate.
  const [figure] = /\d+(?:\.\d+)?/.exec(text) ?? [UNTAXED.test(wordsOf(text)) ? 0 : undefined];
  // Below 1 it is a fraction: 0.15 becomes 15, while 15 stays as it is.
  return figure === undefined ? undefined : r2(Number(figure) * (Number(figure) < 1 ? 100 : 1));
}

/** Whether a column has other rates of VAT than the standard one, which all new items get. */
function hasOtherRates({ titles, rows, hdr }: PendingImport): boolean {
  // A column counts only if all its figures are rates that some country in `CTY` has, or 0. This
  // keeps out columns with a similar title that hold other numbers.
  const usual = [0, ...Object.values(CTY).map(({ vat }) => vat)];
  return titles.some((title, at) => {
    const rates = VAT.test(wordsOf(title)) ? rows.slice(hdr + 1).flatMap((cells) => vatRateIn(cells[at]) ?? []) : [];
    // With no rates at all, `every` is true but `some` is false, so an empty column gives no
    // warning.
    return rates.every((rate) => usual.includes(rate)) && rates.some((rate) => rate !== tax('S').rate);
  });
}

function createItem({ id, code, ar, en, type, unit, price, cost, cat }: NewItem, barcode: string): Item {
  // The file has one column for the unit, which fills both the Arabic and the English one.
  const item: Item = { id, code, ar, en, type, unit, unitAr: unit, price, cost, cat, tax: 'S', active: true, barcode };
  append(S.items, item);
  return item;
}

/**
 * The stock documents that bring the goods: one for each warehouse, and for each account on which a trial balance already has
 * their value.
 */
function stockOf(all: readonly NewItem[], date: string): StockInput[] {
  const rows = all.filter(({ qty }) => qty);
  // `item` would search the whole list for each new one.
  const known = new Map(S.items.map((item) => [item.id, item]));
  // The card's category wins over the file's, since it decides the inventory account. In the
  // preview new items aren't in `S.items` yet, so theirs comes from the row.
  const categoryOf = ({ id, cat }: NewItem): string => known.get(id)?.cat ?? cat;
  const accounts = new Map(rows.map((row) => [categoryOf(row), inventoryOf(categoryOf(row))]));
  const accountOf = (row: NewItem): string => accounts.get(categoryOf(row)) ?? '';
  const values = new Map<string, number>();
  // The values have to be summed for all rows before `dividedBy` is asked, so the documents are
  // built in a second pass.
  for (const row of rows) add(values, accountOf(row), r2(row.qty * row.ucost));
  const divided = dividedBy(values);
  const documents = new Map<string, StockInput>();
  for (const row of rows) {
    const { id, qty, ucost, lot, exp, warehouse } = row;
    const wh = warehouse?.id ?? '';
    // Where `dividedBy` names no account for this inventory account, the other side goes to the
    // account with the opening role.
    const adjAcc = divided.get(accountOf(row)) ?? role('opening');
    const memo = L('مخزون افتتاحي (مستورد)', 'Opening stock (imported)');
    // Rows with the same warehouse and the same other account share a document. Two warehouses
    // whose goods all have the same other account make two documents.
    const stock = documents.get(joined(wh, adjAcc)) ?? { kind: 'adj', date, wh, lines: [], adjAcc, memo, opening: true };
    documents.set(joined(wh, adjAcc), stock);
    const isTracked = known.get(id)?.track === 'lot';
    // A lot is written only for items tracked by lot, with "OPEN" where the row has none. The
    // expiry date is kept either way.
    stock.lines.push({ item: id, qty, cost: ucost, ...(isTracked && { lot: lot || 'OPEN' }), ...(exp && { exp }) });
  }
  return [...documents.values()];
}

function* postItems(rows: readonly NewItem[], date: string): Generator<void, void> {
  // The barcodes of all rows are counted from the start, so that a generated one doesn't take one
  // that a later row brings.
  const nextBarcode = numbering([...S.items, ...rows], bcNextItemCode);
  // A setting that was never made counts as on.
  const automatic = S.settings.bc?.auto !== false;
  for (const row of rows) {
    yield;
    // A second row of the same new item finds the one that the first row created, and adds no
    // other.
    const known = item(row.id) ?? createItem(row, row.barcode || (automatic ? nextBarcode() : ''));
    // An earlier row or file may have left these open. What is in stock without a lot can't be tracked.
    if (!known.price && row.price) keep(known).price = row.price;
    // This has to come before the stock is posted: afterwards the item would have a quantity and
    // could no longer become tracked. `stockOf` also reads `track` to decide whether to write the
    // lot.
    if (!known.track && row.lot && !itemQty(known.id)) keep(known).track = 'lot';
  }
  for (const warehouse of new Set(rows.flatMap((row) => (row.qty && row.warehouse) || []))) {
    yield;
    checkDate(date);
    const known = wh(warehouse.id);
    // A warehouse taken from `S` has its own name and passes untouched. A different name means the
    // first one was renamed, and no record at all means a new one.
    if (known?.ar !== warehouse.ar) {
      if (known) Object.assign(keep(known), warehouse);
      else append(S.warehouses, warehouse);
      audit(known ? 'edit' : 'create', 'warehouse', warehouse.code);
    }
  }
  // `stockOf` runs only now, when the new items are in `S.items` with their categories and
  // tracking.
  yield* gateAll('stockDocs', stockOf(rows, date), L('مخزون افتتاحي (مستورد)', 'Opening stock (imported)'), postStockDoc);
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
  date: { ar: 'تاريخ المخزون الافتتاحي', en: 'Opening stock date', of: 'qty' },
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
      // 3 at 33.33 is 99.99, which fits a value of 100 because each unit may be off by 0.01.
      // Without a quantity or a cost the row says nothing about the columns.
      fits: ([qty = 0, cost = 0, value = 0]) => (qty && cost ? isValueOf(value, qty, cost) : undefined),
    },
  ],
  elsewhere: [[/اعاده طلب|حد ادني|reorder|minimum|\bmin\b/, 'يُكتب في بطاقة الصنف', 'enter it on the item card']],
  beside() {
    const { rate } = tax('S');
    // Without VAT the second price would only repeat the first.
    if (!rate) return undefined;
    // The row's price is before VAT here, even if the file had it included: at 15%, 95 shows as
    // 109.25.
    return { key: 'price', ar: 'السعر مع الضريبة', en: 'Price with VAT', f: ({ price }) => M(r2(price * (1 + rate / 100))) };
  },
  ex: [
    ['ITM-101', 'أكواب ورقية 8 أونصة', 'Paper cups, 8 oz', 'مخزني', 'كرتون', '95', '62', '', 'GEN', '200', '60', 'WH-01', '', ''],
    ['SRV-101', 'توصيل داخل المدينة', 'City delivery', 'خدمة', 'مرة', '35', '', '', '', '', '', '', '', ''],
  ],
  chosen: ['النوع', 'Type'],
  check(rows, pending) {
    // What follows is prepared once for the file. The function returned below must get the rows in
    // order, as each adds its code, name, barcode and place for the next ones.
    const { gross, choices } = pending;
    /** By code, those of the company and of the rows above. */
    const items = new Map<string, Pick<Item, 'id' | 'type' | 'price'>>(S.items.map((item) => [item.code, item]));
    // Small shops have no codes. Their items are known by name.
    const codes = new Map(S.items.map((item) => [item.ar, item.code]));
    const barcodes = new Map(S.items.flatMap((item) => codesOf(item).map((barcode) => [barcode, item.code])));
    const places = new Set<string>();
    const isBroughtBefore = broughtCheck();
    const isService = serviceCheck(rows);
    const sheets = warehouseSheets(pending);
    // When the sheets are warehouses, the rows have no warehouse column, and the name comes from
    // what the pending import is about.
    const [own = ''] = sheets.length > 0 ? pending.about : [];
    const storeOf = (row: FileRow): string => codeAndName(row.text('wh'))?.name ?? (row.text('wh') || own);
    const stores = rows.flatMap((row) => storeOf(row) || []);
    const warehouseOf = warehousesIn(sheets, stores);
    const inFile = rows.map((row) => ({ code: row.text('code') }));
    // Codes written further down are taken into account too, so that a row without a code doesn't
    // get one that a later row has.
    const free = numbering([...S.items, ...inFile], (list) => nextCode(list, 'ITM-'));
    return (row) => {
      const [ar, barcode] = [row.text('ar'), row.code('barcode')];
      if (!ar) fail('الاسم مطلوب', 'Name is required');
      const code = row.code('code') || codes.get(ar) || free();
      // A later row with the same name and no code then means the same item, for example in
      // another warehouse.
      codes.set(ar, code);
      const earlier = items.get(code);
      // `earlier` may be just a row above, while `known` is an item that the company already has.
      const known = item(earlier?.id);
      // The same barcode may be repeated for the same code, as when an item is listed for several
      // warehouses.
      if ((barcodes.get(barcode) ?? code) !== code) fail('الباركود مستخدم', 'Barcode in use');
      // An item keeps the type it has. For a new one, the choice made in the preview comes before
      // the guess.
      const type = earlier?.type ?? (choices[row.i] as Item['type'] | undefined) ?? (isService(row) ? 'service' : 'stock');
      const amount = (key: string): number => row.amount(key) ?? 0;
      // For 3 at 33.33 with a value of 100, the unit cost becomes 100 / 3, so that the stock is
      // worth exactly 100. With a value of 120 the listed cost stays and the row gets a warning.
      // The opening unit cost, where given, comes before the general cost.
      const [qty, cost, value] = [amount('qty'), row.amount('ucost') ?? amount('cost'), amount('value')];
      // The value of the whole is exact, while lists show rounded costs.
      const ucost = qty && value > 0 && (!cost || isValueOf(value, qty, cost)) ? value / qty : cost;
      if (qty && type === 'service') fail('الخدمة لا تحتاج كمية', 'A service has no quantity');
      if (qty < 0) fail('الكمية سالبة', 'Negative quantity');
      if (['price', 'cost', 'ucost'].some((key) => amount(key) < 0)) fail('السعر أو التكلفة بالسالب', 'Negative price or cost');
      if (qty) checkAwaited('trial balance');
      const store = storeOf(row);
      // Looked up only for rows with stock, so a name that appears only beside zero quantities
      // adds no warehouse and isn't refused.
      const warehouse = qty ? warehouseOf(store) : undefined;
      // Programs that only know expiry dates have a lot for each of them.
      const exp = row.date('exp') || lastDayOf(row.text('exp'));
      const lot = type === 'stock' ? row.text('lot') || exp : '';
      // Has to be asked before the row is built, as it fails when the item has other movements in
      // that warehouse.
      const isBrought = !!known && !!warehouse && isBroughtBefore(known.id, warehouse, { qty, ucost, lot });
      // An item may be listed once for each warehouse and lot, also where there is none of it.
      once(places, joined(code, (warehouse?.id ?? store) || (S.warehouses[0]?.id ?? ''), lot));
      const category = row.text('cat');
      const cat = byCodeOrName(S.itemCats, category || 'GEN');
      // The company may have deleted the general category.
      const general = cat ?? byCodeOrName(S.itemCats, 'GEN') ?? fail('التصنيف غير موجود', 'Category not found');
      // At 15%, a price of 115 with VAT is stored as 100. Four decimals are kept, so that adding
      // VAT again comes closer to the listed price.
      const price = gross ? r4(amount('price') / (1 + tax('S').rate / 100)) : amount('price');
      // An existing price is never replaced. Only an empty one is filled.
      const isPriced = !!earlier && !earlier.price && price > 0;
      // Compares objects, not ids: a renamed first warehouse keeps its id, but is a copy and so
      // counts as new.
      const isNew = !!warehouse && !S.warehouses.includes(warehouse);
      // Only then can the type be changed in the preview, and it is fixed there if the row has a
      // quantity, which a service can't have.
      const isTypeOpen = !earlier && !row.text('type');
      const warn = [
        isNew && L(`مستودع جديد: ${store}`, `New warehouse: ${store}`),
        isPriced && L('موجود: يُضاف سعره', 'Exists: gets its price'),
        warehouse &&
          store &&
          !isNew &&
          !warehouseCalled(store) &&
          L(`مستودع غير معروف: ${store}، يُستخدم ${nm(warehouse)}`, `Unknown warehouse ${store}: takes ${nm(warehouse)}`),
        isTypeOpen && type === 'service' && L('خدمة', 'Service'),
        qty &&
          value &&
          !isValueOf(value, qty, ucost) &&
          L(
            `الكمية × التكلفة = ${fmt(qty * ucost)}، والقيمة في الملف ${fmt(value)}`,
            `Quantity × cost is ${fmt(qty * ucost)}, but the file says ${fmt(value)}`,
          ),
        !exp &&
          /[1-9]/.test(row.text('exp')) &&
          L(`تاريخ انتهاء غير مفهوم: ${ltr(row.text('exp'))}`, `Unknown expiry date: ${row.text('exp')}`),
        qty && !ucost && L('كمية بلا تكلفة', 'Quantity without a cost'),
        !qty && value && L('قيمة بلا كمية', 'Value without a quantity'),
        !known &&
          !cat &&
          L(`تصنيف غير معروف: ${category}، يُستخدم ${nm(general)}`, `Unknown category ${category}: takes ${nm(general)}`),
      ].filter(Boolean);
      // Made from the code as the file has it, not from a generated one.
      const id = earlier?.id ?? importedId('items', row.code('code'), ar, barcode);
      // The first row of an item stays the reference for its id, type and price. If it had no
      // price, a later row can still supply one.
      items.set(code, earlier ?? { id, type, price });
      if (barcode) barcodes.set(barcode, code);
      const added = isBrought ? 0 : qty;
      // A repeated row is left out when it brings neither a price nor stock. The first row of a
      // new item is kept even with a zero quantity, since it creates the item.
      const skip = earlier && !isPriced && !added && (known ? L('موجود', 'Exists') : L('صفر', 'Zero'));
      return {
        id,
        code,
        ar,
        en: row.text('en'),
        type,
        unit: row.text('unit') || L('حبة', 'pcs'),
        price,
        cost: amount('cost'),
        barcode,
        cat: general.id,
        qty: added,
        ucost,
        warehouse,
        lot,
        exp,
        ...(isTypeOpen && { choice: { list: 'itemTypes', value: type, isFixed: !!qty } }),
        ...(skip && { skip }),
        ...(warn.length && { warn: warn.join(' · ') }),
      };
    };
  },
  compared: (rows, pending) =>
    rows.some(({ skip }) => !skip) &&
    hasOtherRates(pending) &&
    warning(
      `في الملف نسب ضريبة أخرى، وستأخذ كل أصنافه النسبة الأساسية ${tax('S').rate}%. غيّرها في بطاقة كل صنف تختلف نسبته، من حقل «الضريبة».`,
      `The file has other rates of VAT, but all its items get the standard rate of ${tax('S').rate}%. Change it on the card of each item that has another one, under “Tax”.`,
    ),
  totals: (rows) => html`
    ${needApproval('stockDocs', stockOf(rows, '')) && willWait()}
    <div class="note">${L('قيمة المخزون الافتتاحي', 'Opening stock value')} ${M(sum(rows, (row) => r2(row.qty * row.ucost)))}</div>
    ${
      rows.some(({ qty, ucost }) => qty && !ucost) &&
      warning(
        'في الملف كميات بلا تكلفة، فسيظهر بيعها كله ربحاً. إن كانت التكلفة في أحد أعمدته فاختره من «ربط الأعمدة».',
        'Some quantities have no cost, so that their sales would be all profit. If a column of the file has the cost, choose it under “Map the columns”.',
      )
    }
  `,
  post: (rows, { date }) => postItems(rows, date),
});
