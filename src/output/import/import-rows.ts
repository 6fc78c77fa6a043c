import { fail } from '../../kernel/texts.ts';
import { isDay } from '../../ledger/dates.ts';
import type { CellContent } from '../workbooks/workbook-reader.ts';
import { bAmt, bDate, bDigits, bNorm } from './written-values.rules.ts';

/** Finds the columns of an imported file and reads its cells. */

export interface ImportColumn {
  key: string;
  ar: string;
  en: string;
  required?: boolean;
  /** The values offered in the template. */
  words?: readonly string[];
}

/** Other titles by which a column is recognised, in any kind of import. */
const IMP_SYN: Record<string, readonly string[]> = {
  code: [
    'الرمز',
    'رمز',
    'code',
    'رمز الحساب',
    'account',
    'account code',
    'رقم الحساب',
    'account number',
    'account no',
    'الكود',
    'كود',
    'كود الصنف',
    'product code',
    'رمز الصنف',
    'item code',
    'رمز العميل',
    'customer code',
    'رمز المورد',
    'supplier code',
  ],
  ar: [
    'الاسم بالعربية',
    'الاسم',
    'name_ar',
    'name',
    'اسم الحساب',
    'account name',
    'اسم الصنف',
    'item name',
    'اسم المنتج',
    'product name',
    'اسم العميل',
    'customer name',
    'اسم المورد',
    'supplier name',
    'اسم الشركة',
    'company name',
    'الاسم (عربي)',
    'name (arabic)',
  ],
  en: ['الاسم بالإنجليزية', 'name_en', 'english name', 'الاسم (إنجليزي)', 'name (english)'],
  type: ['النوع', 'type', 'النوع (عميل/مورد)', 'نوع الحساب', 'account type', 'نوع الصنف', 'item type'],
  parent: ['الحساب الرئيسي', 'parent', 'الأب', 'الحساب الأب', 'parent account'],
  postable: ['يقبل القيود', 'postable', 'فرعي'],
  debit: ['مدين', 'debit', 'dr', 'الرصيد المدين', 'closing dr'],
  credit: ['دائن', 'credit', 'cr', 'الرصيد الدائن', 'closing cr'],
  cr: ['السجل التجاري', 'cr', 'commercial registration'],
  vat: [
    'الرقم الضريبي',
    'vat',
    'vat number',
    'vat no',
    'vat registration',
    'tax number',
    'رقم التسجيل الضريبي',
    'tax registration',
    'trn',
  ],
  phone: ['الجوال', 'phone', 'mobile', 'الهاتف', 'جوال العميل', 'telephone'],
  email: ['البريد', 'email', 'البريد الإلكتروني', 'e-mail'],
  city: ['المدينة', 'city'],
  terms: ['مدة السداد (يوم)', 'مدة السداد', 'terms', 'payment terms'],
  iban: ['الآيبان', 'iban', 'ايبان'],
  unit: ['الوحدة', 'unit', 'وحدة القياس', 'unit of measure'],
  price: ['سعر البيع', 'price', 'السعر', 'sales price', 'selling price', 'سعر الوحدة', 'unit price'],
  cost: ['التكلفة', 'cost', 'تكلفة الوحدة', 'unit cost', 'سعر التكلفة', 'cost price', 'سعر الشراء', 'purchase price'],
  barcode: ['الباركود', 'barcode', 'sku'],
  cat: ['التصنيف', 'category'],
  qty: ['الكمية الافتتاحية', 'opening_qty', 'الكمية', 'quantity', 'qty'],
  ucost: ['تكلفة الوحدة الافتتاحية', 'opening_cost'],
  wh: ['المستودع', 'warehouse'],
  lot: ['التشغيلة', 'lot', 'lot number', 'batch number'],
  exp: ['الانتهاء', 'expiry'],
  kind: ['النوع (عميل/مورد)', 'النوع', 'type'],
  party: [
    'رمز الطرف',
    'party',
    'رمز العميل',
    'customer code',
    'رمز المورد',
    'supplier code',
    'اسم العميل',
    'customer name',
    'اسم المورد',
    'supplier name',
  ],
  no: ['رقم الفاتورة', 'invoice_no', 'invoice', 'invoice number'],
  date: ['التاريخ', 'date', 'تاريخ الطلب', 'order date', 'created at', 'تاريخ الإنشاء', 'تاريخ الفاتورة', 'invoice date'],
  due: ['الاستحقاق', 'due', 'تاريخ الاستحقاق', 'due date'],
  amt: ['المبلغ المتبقي', 'الرصيد المتبقي', 'المتبقي', 'balance due', 'amount due', 'الرصيد', 'balance', 'amount', 'المبلغ'],
  order: ['رقم الطلب', 'order', 'order id', 'order number', 'order no', 'رقم الطلبية', 'reference id'],
  name: ['اسم العميل', 'customer', 'customer name', 'العميل'],
  total: [
    'الإجمالي شامل الضريبة',
    'grand total',
    'total',
    'الإجمالي',
    'المجموع',
    'order total',
    'total amount',
    'إجمالي الطلب',
    'المبلغ الإجمالي',
  ],
  status: ['الحالة', 'status', 'حالة الطلب', 'order status'],
};

/** Column positions by key. */
export type ColumnMap = Readonly<Record<string, number>>;

export interface ImportHeaderMap {
  /** The position of the header row; -1 when there is none. */
  hdr: number;
  map: ColumnMap;
  /** The Arabic titles of the missing required columns. */
  miss: string[];
}

const wordsOf = (text: unknown): string =>
  bNorm(text)
    .replace(/[_.:*#-]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();

/** Notes in brackets such as (SAR) don't matter, unless they tell two languages apart. */
const withoutNote = (title: string): string => title.replace(/\((?!.*(عرب|نجليز|arab|engl))[^)]*\)/g, '').trim();

/** Words that name the same column in any title. Most words don't: a postal code is no code, a unit cost no unit. */
const CLEAR = new Set(
  'مدين دائن debit credit phone mobile الجوال الهاتف email iban الآيبان barcode الباركود warehouse المستودع التشغيلة الانتهاء expiry'
    .split(' ')
    .map(wordsOf),
);

/** How a title may name a column, best first. A similar title must contain a known one: a clear word, or several words. */
const MATCHES: readonly ((title: string, known: string) => boolean)[] = [
  (title, known) => title === known,
  (title, known) => withoutNote(title) === known || title.split('/').some((part) => part.trim() === known),
  (title, known) => (known.includes(' ') || CLEAR.has(known)) && title.length < 40 && ` ${title} `.includes(` ${known} `),
];

/** The columns named by the titles in a row. All exact titles are assigned before similar ones. */
function columnsIn(row: readonly CellContent[], cols: readonly ImportColumn[]): ColumnMap {
  const titles = row.map(wordsOf);
  const map: Record<string, number> = {};
  const taken = new Set<number>();
  for (const matches of MATCHES)
    for (const { key, ar, en } of cols) {
      if (map[key] !== undefined) continue;
      // Earlier names are preferred: "remaining amount" before "amount".
      for (const known of [ar, en, ...(IMP_SYN[key] ?? [])].map(wordsOf)) {
        const at = titles.findIndex((title, i) => title && !taken.has(i) && matches(title, known));
        if (at < 0) continue;
        map[key] = at;
        taken.add(at);
        break;
      }
    }
  return map;
}

/** Finds the header row among the first rows: the one that matches most columns. */
export function impMap(rows: readonly (readonly CellContent[])[], cols: readonly ImportColumn[]): ImportHeaderMap {
  let hdr = -1;
  let map: ColumnMap = {};
  rows.slice(0, 8).forEach((row, i) => {
    const found = columnsIn(row, cols);
    if (Object.keys(found).length <= Object.keys(map).length) return;
    hdr = i;
    map = found;
  });
  return { hdr, map, miss: cols.filter((column) => column.required && map[column.key] === undefined).map((column) => column.ar) };
}

/** A row of the file, read by column key. */
export class FileRow {
  readonly #cells: readonly CellContent[];
  readonly #map: ColumnMap;
  constructor(cells: readonly CellContent[], map: ColumnMap) {
    this.#cells = cells;
    this.#map = map;
  }
  #cell(key: string): CellContent {
    return this.#cells[this.#map[key] ?? -1] ?? '';
  }
  /** The text of a cell, with Western digits in codes and numbers. */
  text(key: string): string {
    const cell = this.#cell(key);
    const text = cell instanceof Date ? cell.toISOString().slice(0, 10) : String(cell).trim();
    return /[\u0621-\u064A]/.test(text) ? text : bDigits(text);
  }
  /** The text without spaces, for VAT numbers and IBANs. */
  compact(key: string): string {
    return this.text(key).replace(/\s/g, '');
  }
  amount(key: string): number | null {
    return bAmt(this.#cell(key));
  }
  /** The date of a cell; empty when it is missing or doesn't exist. */
  date(key: string): string {
    const date = bDate(this.#cell(key));
    return date && isDay(date) ? date : '';
  }
  /** Whether the cell contains a word for yes. */
  yes(key: string): boolean {
    return ['1', 'y', 'yes', 'true', 'نعم', 'صح', '✓'].includes(this.text(key).toLowerCase());
  }
}

/** Refuses a key that an earlier row has used. */
export function once(seen: Set<string>, key: string): void {
  if (seen.has(key)) fail('مكرر في الملف', 'Repeated in the file');
  seen.add(key);
}

/** The record with this code or name. */
export function byCodeOrName<T extends { id: string; code: string; ar: string; en: string }>(
  list: readonly T[],
  text: string,
): T | undefined {
  const name = bNorm(text);
  return list.find(({ id, code, ar, en }) => id === text || code === text || bNorm(ar) === name || bNorm(en) === name);
}
