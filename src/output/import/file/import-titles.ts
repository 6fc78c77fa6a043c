/**
 * The titles that people and other programs give to the columns of their tables, best first. `#` stands for what the
 * records are called. Case, spelling variants, "ال" and punctuation don't matter.
 */
export const TITLES: Record<string, readonly string[]> = {
  code: ['رمز', 'كود', 'رقم', 'code', 'sku', 'no', 'number', 'id'],
  ar: [
    ...['name_ar', 'اسم #', '# name', 'اسم', 'name', 'company name', '#'],
    ...['company', 'الشركة', '# full name', 'full name', 'display name', 'particulars'],
  ],
  en: ['name_en', 'اسم #', '# name', 'اسم', 'name'],
  type: ['النوع', 'type'],
  parent: ['الحساب الرئيسي', 'parent', 'الأب', 'الحساب الأب', 'parent account'],
  postable: ['يقبل القيود', 'postable', 'فرعي', 'المستوى', 'level'],
  cash: ['صندوق أو بنك', 'cash_or_bank'],
  debit: ['مدين', 'debit', 'dr', 'مدينة', 'debits', 'منه', 'عليه'],
  credit: ['دائن', 'credit', 'cr', 'دائنة', 'credits', 'له'],
  side: ['طبيعة الرصيد', 'نوع الرصيد', 'مدين/دائن', 'dr/cr', 'debit/credit', 'd/c'],
  balance: [
    ...['الرصيد', 'balance', 'صافي الرصيد', 'net balance', 'net', 'closing balance'],
    ...['الرصيد الختامي', 'رصيد آخر المدة', 'closing', 'current balance', 'ytd'],
  ],
  vat: [
    ...['الرقم الضريبي', 'التسجيل الضريبي', 'رقم الضريبة', 'vat', 'vat no', 'vat number'],
    ...['vat registration', 'tax number', 'tax id', 'trn'],
  ],
  cr: ['السجل التجاري', 'cr', 'cr no', 'cr number', 'commercial registration', 'commercial register'],
  phone: ['الجوال', 'mobile', 'المحمول', 'phone', 'الهاتف', 'موبايل', 'تلفون', 'تليفون', 'telephone', 'tel'],
  email: ['البريد', 'email', 'البريد الإلكتروني', 'e-mail', 'ايميل'],
  city: ['المدينة', 'city', 'المحافظة'],
  terms: [
    ...['مدة السداد', 'فترة السداد', 'فترة الائتمان', 'terms', 'payment terms'],
    ...['credit terms', 'credit days', 'credit period'],
  ],
  iban: ['الآيبان', 'iban', 'ايبان'],
  unit: ['الوحدة', 'unit', 'وحدة القياس', 'unit of measure', 'uom'],
  price: [
    ...['سعر البيع', 'السعر', 'سعر شامل', 'price', 'selling price', 'sales price'],
    ...['sale price', 'retail price', 'price incl', 'price with vat'],
  ],
  accum: ['مجمع الإهلاك', 'مجمع الاستهلاك', 'الإهلاك المتراكم', 'accumulated depreciation', 'depreciation to date'],
  life: [
    ...['العمر الإنتاجي', 'العمر', 'useful life', 'life', 'نسبة الإهلاك'],
    ...['النسبة', 'depreciation rate', 'depreciation %', 'rate'],
  ],
  salvage: ['القيمة التخريدية', 'salvage value', 'قيمة الخردة', 'residual value'],
  cost: [
    ...['التكلفة', 'تكلفة الوحدة', 'سعر التكلفة', 'سعر الشراء', 'متوسط التكلفة', 'cost'],
    ...['unit cost', 'cost price', 'purchase price', 'average cost', 'avg cost'],
  ],
  barcode: ['الباركود', 'barcode', 'sku'],
  cat: ['التصنيف', 'category', 'الفئة', 'المجموعة', 'group', 'class'],
  qty: [
    ...['الكمية الافتتاحية', 'opening_qty', 'الكمية', 'العدد', 'الرصيد', 'quantity'],
    ...['qty', 'on hand', 'closing stock', 'balance', 'stock'],
  ],
  ucost: ['تكلفة الوحدة الافتتاحية', 'opening_cost'],
  value: ['قيمة المخزون', 'القيمة', 'إجمالي التكلفة', 'stock value', 'value', 'total value', 'total cost'],
  wh: ['المستودع', 'warehouse', 'المخزن', 'store', 'godown', 'location', 'الموقع'],
  lot: ['التشغيلة', 'رقم الدفعة', 'الباتش', 'lot', 'lot number', 'lot no', 'batch number', 'batch no', 'batch'],
  exp: ['الانتهاء', 'expiry', 'تاريخ الانتهاء', 'تاريخ الصلاحية', 'الصلاحية'],
  kind: ['النوع (عميل/مورد)', 'النوع', 'type', 'نوع المستند', 'document type', 'transaction type', 'نوع الحركة'],
  party: [
    ...['رمز الطرف', 'party', 'رمز #', 'رقم #', '# code', '# no', '# id', 'اسم #'],
    ...['# name', 'particulars', '#', 'رمز', 'code', 'الاسم', 'name'],
  ],
  no: [
    ...['رقم الفاتورة', 'رقم المستند', 'invoice_no', 'invoice', 'invoice number', 'document no', 'bill no'],
    ...['ref no', 'num', 'no', 'number', 'رقم'],
  ],
  date: ['التاريخ', 'تاريخ الطلب', 'تاريخ الفاتورة', 'date', 'order date', 'created at', 'invoice date', 'document date'],
  bought: ['تاريخ الشراء', 'acquisition date', 'purchase date', 'التاريخ', 'date'],
  due: ['الاستحقاق', 'due', 'تاريخ الاستحقاق', 'due date', 'due on'],
  amt: [
    ...['المتبقي', 'الباقي', 'المبلغ المستحق', 'الرصيد', 'رصيد #', 'المبلغ', 'الرصيد الختامي', 'closing balance', 'balance due'],
    ...['open balance', 'amount due', 'outstanding', 'pending amount', 'balance', 'amount'],
  ],
  cur: ['العملة', 'currency', 'عملة المستند', 'document currency', 'رمز العملة', 'currency code'],
  worth: [
    ...['محلية', 'العملة المحلية', 'local currency', 'home currency', 'base currency', 'المعادل', 'equivalent'],
    ...['بالجنيه', 'بالدرهم', 'بالريال', 'بالدينار', 'egp', 'aed', 'sar', 'kwd', 'qar', 'bhd', 'omr', 'jod'],
  ],
  rate: ['سعر الصرف', 'exchange rate', 'rate', 'سعر التحويل', 'fx rate', 'معامل التحويل'],
  order: ['رقم الطلب', 'order', 'order id', 'order number', 'order no', 'رقم الطلبية', 'reference id'],
  name: ['اسم العميل', 'customer', 'customer name', 'العميل'],
  total: [
    ...['الإجمالي شامل الضريبة', 'grand total', 'الإجمالي النهائي', 'المجموع الكلي', 'total incl vat', 'total including vat'],
    ...['order total', 'إجمالي الطلب', 'total', 'الإجمالي', 'total amount', 'المبلغ الإجمالي', 'total price', 'قيمة الطلب'],
    ...['order amount', 'المجموع'],
  ],
  status: ['الحالة', 'status', 'حالة الطلب', 'order status'],
};
