/*
 * Holds the business activities as data built once, when the module loads. Rows are written as
 * short tuples, and accounts, items, categories and plans turn them into full records, filling in
 * the fields that do not vary. The records of an entry in ACTS refer to one another by text: an
 * item names the role of its revenue account, while a category names account codes. Nothing here
 * writes to a company's data.
 */
import type { Account, AccountType, CompanySettings, Item, ItemCategory } from '../ledger/records.ts';
import type { AddOn } from './add-ons.rules.ts';
import type { PlanPreset } from './club/club-plans.rules.ts';
import type { StorageSettings, Temperature } from './storage/storage.rules.ts';

/** The business activities, each with what it brings into the books of a new company. */

declare module '../ledger/records.ts' {
  // Merges into the interface of records.ts, as add-ons.rules.ts does for addons, so the
  // CompanySettings imported above has these fields too. Both are optional, so settings without
  // them still type-check. activity is a plain string and not a union of the ids in ACTS, so the
  // compiler accepts an id that no entry has.
  interface CompanySettings {
    /** The business activity, chosen when the company was created; missing: `general`. */
    activity?: string;
    /** Warn of items that are running low. */
    lowStockAlert?: boolean;
  }
}

/** An item whose revenue account is found by its role when the item is added. */
export type ActivityItem = Item & { revRole: string };

/**
 * Optional parts are left out rather than given as empty arrays, so a reader has to handle
 * undefined: general has no accounts or items, though its addons is an empty array. The types do
 * not tie the parts together; in ACTS, temps and wms stand just on the two entries whose addons
 * include wms, and club on the one that includes club. The objects are shared while the module is
 * loaded, so writing to one would change the catalogue itself.
 */
export interface BusinessActivity {
  /**
   * Settings refer to an activity by this key, so it must be unique in ACTS and stay the same once
   * companies use it. Activity ids and add-on names are separate sets of keys even where they
   * coincide: club is both, while the activity wh3pl switches on the add-on wms.
   */
  id: string;
  /**
   * The settings screen hands the whole entry to nm, so the names have to stay in the fields ar
   * and en. The description is spread into L instead, which is why it is a pair.
   */
  ar: string;
  en: string;
  /** Arabic and English description. */
  d: readonly [ar: string, en: string];
  /** The add-ons that it switches on. */
  addons: readonly AddOn[];
  /**
   * In ACTS this sets just lowStockAlert, to true, for trading, retail, ecommerce and
   * manufacturing. The restaurant and clinic entries also bring categories but leave it out, which
   * is not the same as setting it to false.
   */
  settings?: Partial<CompanySettings>;
  /**
   * The parents must already be in the chart: codes such as 11, 41 and 129 appear here as a parent
   * but not as an account of their own. Entries can share a code under different names, as 4110 in
   * wh3pl and cold, or give one role to different codes, as contract_rev is 4130 in services and
   * 4140 in contracting. A role therefore identifies the purpose across entries where a code does
   * not.
   */
  accounts?: readonly Account[];
  /**
   * Every revRole in ACTS is also the role of an account in the same entry, and a new item has to
   * keep to this. In wh3pl, HND-IN names handl_rev, which account 4111 carries.
   */
  items?: readonly ActivityItem[];
  /**
   * Categories point at accounts by code, not by role. Some codes come from the same entry and
   * others must be in the chart beforehand: FOOD takes 5150 and 4150 from the restaurant accounts,
   * but 1108 and 5106 are in no account row here.
   */
  cats?: readonly ItemCategory[];
  /** The temperatures of the first storage zones. */
  temps?: readonly Temperature[];
  /**
   * These rates repeat prices from the item rows, and nothing links the two: in cold,
   * rates.chilled is 6 like the price of STO-CHL, and handIn is 30 like that of HND-IN. Change
   * both to keep them equal. The rates can cover more temperatures than temps lists; wh3pl starts
   * with ambient alone.
   */
  wms?: StorageSettings;
  /**
   * Plan rows name no account and have no revRole. The entry that brings them also brings 4120
   * with the role club_rev and 2120 with the role club_def.
   */
  club?: { plans: readonly PlanPreset[] };
}

/** By the first digit of a code. */
const TYPE_OF: Readonly<Record<string, AccountType>> = { 1: 'asset', 2: 'liability', 4: 'revenue', 5: 'expense' };

/**
 * The type comes from the first digit of the code, so 5107 becomes an expense and 1121 an asset.
 * TYPE_OF knows 1, 2, 4 and 5; another digit would give an undefined type, which the casts hide
 * from the compiler. A missing role becomes null. The role in CARDS[4] adds cash: true, while
 * other accounts get no cash key, since spreading false adds nothing. CARDS may stand below this
 * function but must stay above ACTS, whose construction makes the first call.
 */
const accounts = (...rows: (readonly [code: string, parent: string, ar: string, en: string, role?: string])[]): Account[] =>
  rows.map(([code, parent, ar, en, role = null]) => ({
    code,
    parent,
    type: TYPE_OF[code[0] as string] as AccountType,
    ar,
    en,
    postable: true,
    active: true,
    role,
    ...(role === CARDS[4] && { cash: true }),
  }));

/** Where the till can enter card sales until the bank pays them. */
export const CARDS = ['1121', '11', 'مدفوعات الشبكة تحت التسوية', 'Card payments in settlement', 'card_clear'] as const;

/**
 * The texts are told apart by position alone, so two swapped ones still compile; the Arabic name
 * comes before the English one, but the Arabic unit comes second. tax has to stay last, because
 * TypeScript allows no required element after an optional one. A price of 0 is valid, as in the
 * rows SHIP and TRIP.
 */
type ItemRow = readonly [
  code: string,
  ar: string,
  en: string,
  unit: string,
  unitAr: string,
  price: number,
  revRole: string,
  tax?: string,
];

/**
 * The code doubles as the id, so it must be unique within an entry; across entries it can repeat,
 * as STO-AMB does in wh3pl and cold. Each item lands in the category GEN, whatever categories its
 * entry brings. A row of seven columns gets the tax S, as RENT-C does, while the eighth column of
 * RENT-R replaces it with E. revRole is passed on as text and not resolved here.
 */
const items = (...rows: ItemRow[]): ActivityItem[] =>
  rows.map(([code, ar, en, unit, unitAr, price, revRole, tax = 'S']) => ({
    id: code,
    code,
    cat: 'GEN',
    type: 'service',
    ar,
    en,
    unit,
    unitAr,
    price,
    cost: 0,
    reorder: 0,
    tax,
    active: true,
    revRole,
  }));

/**
 * The four account codes are plain strings, so two swapped ones compile and the category points at
 * the wrong accounts. In the row RET, 1108 is invAcc, 5104 cogsAcc, 4160 revAcc and 5106 adjAcc.
 * The first digits help to check a row: in ACTS they run 1, 5, 4, 5.
 */
type CategoryRow = readonly [
  code: string,
  ar: string,
  en: string,
  invAcc: string,
  cogsAcc: string,
  revAcc: string,
  adjAcc: string,
];

/**
 * Copies the account codes without checking that they exist, so renumbering an account means
 * changing these rows too. Categories may share accounts: RAW, FG and PACK differ in invAcc, with
 * 1126, 1127 and 1128, and have the other three codes in common.
 */
const categories = (...rows: CategoryRow[]): ItemCategory[] =>
  rows.map(([code, ar, en, invAcc, cogsAcc, revAcc, adjAcc]) => ({
    id: code,
    code,
    ar,
    en,
    invAcc,
    cogsAcc,
    revAcc,
    adjAcc,
    active: true,
  }));

/**
 * In the presets one of months and days is 0: the row 3M has 3 and 0, DAY has 0 and 1. The price
 * covers the whole plan, so 12M at 2700 comes to 225 a month against 300 for 1M.
 */
type PlanRow = readonly [code: string, ar: string, en: string, months: number, days: number, price: number, freeze: number];

/**
 * Adds no id, flag or default, unlike items and categories, so every value has to be in the row:
 * 3M becomes months 3, days 0, price 800 and freeze 10.
 */
const plans = (...rows: PlanRow[]): PlanPreset[] =>
  rows.map(([code, ar, en, months, days, price, freeze]) => ({ code, ar, en, months, days, price, freeze }));

/** In the order in which they are offered. The first one holds where none was chosen. */
export const ACTS: readonly [BusinessActivity, ...BusinessActivity[]] = [
  {
    id: 'general',
    ar: 'نشاط عام',
    en: 'General business',
    d: ['الإعداد الافتراضي: دليل حسابات كامل بدون إضافات', 'The default setup: the full chart of accounts, no add-ons'],
    addons: [],
  },
  {
    id: 'trading',
    ar: 'تجارة وتوزيع',
    en: 'Trading & distribution',
    d: ['المخزون والمستودعات وتكلفة المبيعات ومصاريف التوزيع', 'Inventory, warehouses, cost of sales and distribution costs'],
    addons: [],
    settings: { lowStockAlert: true },
    accounts: accounts(
      ['4106', '41', 'خصومات وحوافز المبيعات', 'Sales discounts & rebates'],
      ['5107', '51', 'مصاريف شحن ونقل البضائع', 'Freight & delivery costs'],
      ['5108', '51', 'عمولات المبيعات', 'Sales commissions'],
    ),
  },
  {
    id: 'wh3pl',
    ar: 'مستودعات وتخزين لصالح الغير',
    en: 'Warehousing for third parties',
    d: [
      'مناطق تخزين، بضاعة العملاء أمانة، أذونات استلام وصرف، وفوترة التخزين والمناولة',
      'Storage zones, customer goods in custody, receipts and dispatches, storage and handling billing',
    ],
    addons: ['wms', 'contracts'],
    temps: ['ambient'],
    wms: { rates: { ambient: 3.5, chilled: 6, frozen: 8 }, handIn: 25, handOut: 25, min: 0 },
    accounts: accounts(
      ['4110', '41', 'إيرادات التخزين', 'Storage revenue', 'stor_rev'],
      ['4111', '41', 'إيرادات المناولة والتحميل', 'Handling revenue', 'handl_rev'],
      ['4112', '41', 'إيرادات خدمات القيمة المضافة (تغليف وترميز)', 'Value-added services revenue', 'vas_rev'],
      ['2110', '21', 'تأمينات مستلمة من العملاء', 'Customer deposits received'],
      ['1205', '12', 'رافعات ومعدات مناولة', 'Forklifts & handling equipment'],
      ['5110', '51', 'عمالة المستودعات', 'Warehouse labour'],
      ['5111', '51', 'صيانة الرافعات والرفوف', 'Equipment & racking maintenance'],
      ['5112', '51', 'منصات ومواد تغليف', 'Pallets & packing materials'],
    ),
    items: items(
      ['STO-AMB', 'تخزين جاف - منصة/يوم', 'Ambient storage - pallet/day', 'pallet-day', 'منصة/يوم', 3.5, 'stor_rev'],
      ['HND-IN', 'مناولة دخول - منصة', 'Inbound handling - pallet', 'pallet', 'منصة', 25, 'handl_rev'],
      ['HND-OUT', 'مناولة خروج - منصة', 'Outbound handling - pallet', 'pallet', 'منصة', 25, 'handl_rev'],
      ['VAS-LBL', 'ترميز وتغليف - كرتون', 'Labelling & packing - carton', 'ctn', 'كرتون', 1.5, 'vas_rev'],
    ),
  },
  {
    id: 'cold',
    ar: 'تخزين مبرد ومجمد لصالح الغير',
    en: 'Cold & frozen storage',
    d: [
      'غرف مبردة ومجمدة وجافة، تتبع الدفعات وتواريخ الانتهاء ودرجات الحرارة، وفوترة حسب نوع التخزين',
      'Chilled, frozen and dry rooms, batch, expiry and temperature tracking, billing by storage type',
    ],
    addons: ['wms', 'contracts'],
    temps: ['chilled', 'frozen', 'ambient'],
    wms: { rates: { ambient: 3.5, chilled: 6, frozen: 8 }, handIn: 30, handOut: 30, min: 0 },
    accounts: accounts(
      ['4110', '41', 'إيرادات التخزين المبرد والمجمد', 'Cold storage revenue', 'stor_rev'],
      ['4111', '41', 'إيرادات المناولة والتحميل', 'Handling revenue', 'handl_rev'],
      ['4112', '41', 'إيرادات خدمات القيمة المضافة', 'Value-added services revenue', 'vas_rev'],
      ['2110', '21', 'تأمينات مستلمة من العملاء', 'Customer deposits received'],
      ['1205', '12', 'رافعات ومعدات مناولة', 'Forklifts & handling equipment'],
      ['1206', '12', 'غرف وأنظمة التبريد', 'Cold rooms & refrigeration'],
      ['5110', '51', 'عمالة المستودعات', 'Warehouse labour'],
      ['5113', '51', 'كهرباء التبريد', 'Refrigeration power'],
      ['5114', '51', 'صيانة أنظمة التبريد', 'Refrigeration maintenance'],
      ['5112', '51', 'منصات ومواد تغليف', 'Pallets & packing materials'],
    ),
    items: items(
      ['STO-CHL', 'تخزين مبرد - منصة/يوم', 'Chilled storage - pallet/day', 'pallet-day', 'منصة/يوم', 6, 'stor_rev'],
      ['STO-FRZ', 'تخزين مجمد - منصة/يوم', 'Frozen storage - pallet/day', 'pallet-day', 'منصة/يوم', 8, 'stor_rev'],
      ['STO-AMB', 'تخزين جاف - منصة/يوم', 'Ambient storage - pallet/day', 'pallet-day', 'منصة/يوم', 3.5, 'stor_rev'],
      ['HND-IN', 'مناولة دخول - منصة', 'Inbound handling - pallet', 'pallet', 'منصة', 30, 'handl_rev'],
      ['HND-OUT', 'مناولة خروج - منصة', 'Outbound handling - pallet', 'pallet', 'منصة', 30, 'handl_rev'],
      ['BLAST', 'تجميد سريع - طن', 'Blast freezing - tonne', 'tonne', 'طن', 180, 'vas_rev'],
    ),
  },
  {
    id: 'club',
    ar: 'نادٍ رياضي ومركز لياقة',
    en: 'Sports club & fitness centre',
    d: [
      'باقات عضوية واشتراكات وتجميد وتجديد وتسجيل حضور، والإيراد يُثبت شهرياً من الاشتراكات المقدمة',
      'Membership plans, subscriptions, freezes, renewals and check-in, with revenue recognised monthly from prepaid memberships',
    ],
    addons: ['club'],
    accounts: accounts(
      ['4120', '41', 'إيرادات الاشتراكات', 'Membership revenue', 'club_rev'],
      ['4121', '41', 'إيرادات التدريب الشخصي', 'Personal training revenue', 'pt_rev'],
      ['4122', '41', 'إيرادات الدخول اليومي والفعاليات', 'Day passes & events'],
      ['2120', '21', 'إيرادات اشتراكات مقدمة', 'Prepaid memberships (deferred revenue)', 'club_def'],
      ['1207', '12', 'أجهزة ومعدات رياضية', 'Fitness equipment'],
      ['5120', '51', 'رواتب المدربين', 'Trainer salaries'],
      ['5121', '51', 'صيانة الأجهزة الرياضية', 'Equipment maintenance'],
      ['5122', '51', 'مستلزمات النظافة والمرافق', 'Facility supplies'],
    ),
    items: items(['PT-SES', 'جلسة تدريب شخصي', 'Personal training session', 'session', 'جلسة', 150, 'pt_rev']),
    club: {
      plans: plans(
        ['1M', 'اشتراك شهر', 'One month', 1, 0, 300, 0],
        ['3M', 'اشتراك 3 أشهر', 'Three months', 3, 0, 800, 10],
        ['6M', 'اشتراك 6 أشهر', 'Six months', 6, 0, 1500, 20],
        ['12M', 'اشتراك سنة', 'One year', 12, 0, 2700, 30],
        ['DAY', 'دخول يوم واحد', 'Day pass', 0, 1, 50, 0],
      ),
    },
  },
  {
    id: 'services',
    ar: 'شركة خدمات',
    en: 'Services company',
    d: [
      'عقود تشغيل وصيانة ونظافة وأمن واستشارات بفواتير دورية تلقائية',
      'Operation, maintenance, cleaning, security and consulting contracts billed automatically',
    ],
    addons: ['contracts'],
    accounts: accounts(
      ['4130', '41', 'إيرادات عقود الخدمات', 'Service contract revenue', 'contract_rev'],
      ['5130', '51', 'عمالة التشغيل', 'Operations labour'],
      ['5131', '51', 'مواد ومستهلكات التشغيل', 'Operating materials'],
      ['5132', '51', 'تأجير معدات', 'Equipment rental'],
    ),
    items: items(['SRV-MON', 'خدمات شهرية حسب العقد', 'Monthly contract services', 'month', 'شهر', 0, 'contract_rev']),
  },
  {
    id: 'contracting',
    ar: 'مقاولات',
    en: 'Contracting',
    d: [
      'إيرادات العقود والمحتجزات والدفعات المقدمة ومراكز تكلفة للمشاريع',
      'Contract revenue, retentions, advances and project cost centres',
    ],
    addons: ['contracts'],
    accounts: accounts(
      ['4140', '41', 'إيرادات عقود المقاولات', 'Construction contract revenue', 'contract_rev'],
      ['1109', '11', 'محتجزات لدى العملاء', 'Retentions receivable'],
      ['1110', '11', 'دفعات مقدمة للموردين والمقاولين', 'Advances to suppliers'],
      ['2111', '21', 'دفعات مقدمة من العملاء', 'Customer advances'],
      ['2112', '21', 'محتجزات مقاولي الباطن', 'Subcontractor retentions'],
      ['5140', '51', 'مواد إنشائية', 'Construction materials'],
      ['5141', '51', 'تأجير معدات ثقيلة', 'Heavy equipment rental'],
    ),
  },
  {
    id: 'restaurant',
    ar: 'مطاعم ومقاهي',
    en: 'Restaurants & cafés',
    d: [
      'مبيعات الطعام والمشروبات وتكلفتها وعمولات تطبيقات التوصيل',
      'Food and beverage sales and costs, and delivery app commissions',
    ],
    addons: [],
    accounts: accounts(
      ['4150', '41', 'مبيعات الطعام', 'Food sales'],
      ['4151', '41', 'مبيعات المشروبات', 'Beverage sales'],
      ['5150', '51', 'تكلفة الطعام', 'Food cost'],
      ['5151', '51', 'تكلفة المشروبات', 'Beverage cost'],
      ['5152', '51', 'عمولات تطبيقات التوصيل', 'Delivery app commissions'],
    ),
    cats: categories(
      ['FOOD', 'مواد غذائية', 'Food', '1108', '5150', '4150', '5106'],
      ['BEV', 'مشروبات', 'Beverages', '1108', '5151', '4151', '5106'],
    ),
  },
  {
    id: 'retail',
    ar: 'تجزئة ومحلات',
    en: 'Retail & shops',
    d: [
      'نقاط بيع بالباركود وفاتورة مبسطة، والمخزون وتكلفة المبيعات، وتسوية مدفوعات الشبكة وعجز الصندوق',
      'Barcode point of sale and simplified invoices, inventory and cost of sales, card settlement and cash over/short',
    ],
    addons: [],
    settings: { lowStockAlert: true },
    accounts: accounts(
      CARDS,
      ['4160', '41', 'مبيعات التجزئة', 'Retail sales', 'retail_rev'],
      ['4161', '41', 'خصومات وعروض نقاط البيع', 'POS discounts & promotions'],
      ['5160', '51', 'عجز وزيادة الصندوق', 'Cash over & short'],
      ['5161', '51', 'فاقد وتالف البضاعة', 'Shrinkage & damaged goods'],
      ['5162', '51', 'عمولات أجهزة الدفع', 'Card terminal fees'],
    ),
    cats: categories(['RET', 'بضاعة التجزئة', 'Retail goods', '1108', '5104', '4160', '5106']),
  },
  {
    id: 'ecommerce',
    ar: 'تجارة إلكترونية',
    en: 'E-commerce',
    d: [
      'مستحقات بوابات الدفع وشركات الشحن، وعمولات المنصات، وتكلفة الشحن والتغليف والمرتجعات، مع المخزون',
      'Payment gateway and courier receivables, marketplace commissions, shipping, packaging and returns, with inventory',
    ],
    addons: [],
    settings: { lowStockAlert: true },
    accounts: accounts(
      ['1122', '11', 'مستحقات بوابات الدفع', 'Payment gateway receivables'],
      ['1123', '11', 'مستحقات شركات الشحن (الدفع عند الاستلام)', 'Cash on delivery due from couriers'],
      ['4162', '41', 'مبيعات المتجر الإلكتروني', 'Online store sales', 'ecom_rev'],
      ['4163', '41', 'إيرادات رسوم الشحن', 'Shipping fees charged', 'ship_rev'],
      ['4164', '41', 'مردودات ومسترجعات المبيعات', 'Sales returns & refunds'],
      ['5163', '51', 'عمولات المنصات والأسواق الإلكترونية', 'Marketplace & platform commissions'],
      ['5164', '51', 'رسوم بوابات الدفع', 'Payment gateway fees'],
      ['5165', '51', 'تكاليف الشحن والتوصيل', 'Shipping & delivery costs'],
      ['5166', '51', 'مواد التغليف', 'Packaging'],
      ['5220', '52', 'الإعلانات الرقمية', 'Digital advertising'],
    ),
    items: items(['SHIP', 'رسوم الشحن', 'Shipping fee', 'order', 'طلب', 0, 'ship_rev']),
    cats: categories(['ECOM', 'منتجات المتجر', 'Store products', '1108', '5104', '4162', '5106']),
  },
  {
    id: 'realestate',
    ar: 'عقارات وإدارة أملاك',
    en: 'Real estate & property management',
    d: [
      'عقود إيجار بفواتير دورية، وتأمينات المستأجرين، ومستحقات الملاك، وصيانة كل عقار بمركز تكلفة',
      'Tenancy contracts billed on schedule, tenant deposits, amounts due to owners, and maintenance per property by cost centre',
    ],
    addons: ['contracts'],
    accounts: accounts(
      ['1210', '12', 'استثمارات عقارية', 'Investment property'],
      ['1295', '129', 'مجمع إهلاك الاستثمارات العقارية', 'Acc. dep. - investment property'],
      ['2121', '21', 'تأمينات المستأجرين المستردة', 'Tenant security deposits'],
      ['2122', '21', 'إيجارات مقبوضة مقدماً', 'Rent received in advance'],
      ['2123', '21', 'مستحقات الملاك', 'Amounts due to property owners'],
      ['4165', '41', 'إيرادات الإيجارات', 'Rental income', 'rent_rev'],
      ['4166', '41', 'إيرادات رسوم الخدمات', 'Service charge income', 'svcchg_rev'],
      ['4167', '41', 'عمولات إدارة الأملاك', 'Property management fees'],
      ['5167', '51', 'صيانة العقارات', 'Property maintenance'],
      ['5168', '51', 'خدمات العقارات (حراسة ونظافة ومرافق)', 'Property services (security, cleaning, utilities)'],
      ['5169', '51', 'عمولات وتسويق التأجير', 'Leasing commissions & marketing'],
    ),
    items: items(
      ['RENT-R', 'إيجار سكني', 'Residential rent', 'month', 'شهر', 0, 'rent_rev', 'E'],
      ['RENT-C', 'إيجار تجاري', 'Commercial rent', 'month', 'شهر', 0, 'rent_rev'],
      ['SVC-CHG', 'رسوم خدمات', 'Service charge', 'month', 'شهر', 0, 'svcchg_rev'],
    ),
  },
  {
    id: 'transport',
    ar: 'نقل وخدمات لوجستية',
    en: 'Transport & logistics',
    d: [
      'إيرادات الرحلات وتأجير المركبات بعقود دورية، والوقود والصيانة ورسوم الطرق، وتكلفة كل مركبة بمركز تكلفة',
      'Trip and vehicle hire revenue with recurring contracts, fuel, maintenance and road fees, and the cost of each vehicle by cost centre',
    ],
    addons: ['contracts'],
    accounts: accounts(
      ['4168', '41', 'إيرادات النقل والرحلات', 'Transport revenue', 'trans_rev'],
      ['4169', '41', 'إيرادات تأجير المركبات', 'Vehicle hire revenue', 'vhire_rev'],
      ['5170', '51', 'وقود المركبات', 'Vehicle fuel'],
      ['5171', '51', 'صيانة وقطع غيار المركبات', 'Vehicle maintenance & parts'],
      ['5172', '51', 'رسوم الطرق والتصاريح', 'Road fees & permits'],
      ['5173', '51', 'تأمين المركبات', 'Vehicle insurance'],
      ['5174', '51', 'بدلات السائقين', 'Driver allowances'],
    ),
    items: items(
      ['TRIP', 'رحلة نقل', 'Transport trip', 'trip', 'رحلة', 0, 'trans_rev'],
      ['VEH-M', 'تأجير مركبة شهري', 'Monthly vehicle hire', 'month', 'شهر', 0, 'vhire_rev'],
    ),
  },
  {
    id: 'clinic',
    ar: 'عيادات ومراكز طبية',
    en: 'Clinics & medical centres',
    d: [
      'إيرادات الكشف والإجراءات والمختبر والصيدلية، وذمم شركات التأمين ومرفوضاتها، والأدوية والمستهلكات في المخزون',
      'Consultation, procedure, lab and pharmacy revenue, insurance company receivables and rejections, and medicines and consumables in stock',
    ],
    addons: [],
    accounts: accounts(
      ['1125', '11', 'ذمم شركات التأمين الطبي', 'Medical insurance receivables'],
      ['4170', '41', 'إيرادات الكشف والاستشارات', 'Consultation revenue', 'consult_rev'],
      ['4171', '41', 'إيرادات الإجراءات', 'Procedure revenue', 'proc_rev'],
      ['4172', '41', 'إيرادات المختبر والأشعة', 'Lab & radiology revenue'],
      ['4173', '41', 'مبيعات الصيدلية', 'Pharmacy sales'],
      ['5176', '51', 'مستهلكات طبية', 'Medical consumables'],
      ['5177', '51', 'تكلفة الأدوية المباعة', 'Cost of medicines sold'],
      ['5178', '51', 'عمولات وحوافز الأطباء', "Doctors' commissions & incentives"],
      ['5179', '51', 'مرفوضات شركات التأمين', 'Insurance claim rejections'],
    ),
    items: items(
      ['CONS', 'كشف', 'Consultation', 'visit', 'زيارة', 0, 'consult_rev'],
      ['FUP', 'مراجعة', 'Follow-up visit', 'visit', 'زيارة', 0, 'consult_rev'],
      ['PROC', 'إجراء طبي', 'Medical procedure', 'procedure', 'إجراء', 0, 'proc_rev'],
    ),
    cats: categories(
      ['MED', 'أدوية', 'Medicines', '1108', '5177', '4173', '5106'],
      ['CONSUM', 'مستهلكات طبية', 'Medical consumables', '1108', '5176', '4173', '5106'],
    ),
  },
  {
    id: 'education',
    ar: 'تعليم وتدريب',
    en: 'Education & training',
    d: [
      'الرسوم الدراسية المقبوضة مقدماً في حساب مستقل، وفواتير الأقساط الدورية، والدورات ورسوم التسجيل، وأجور المدربين والمواد التعليمية',
      "Tuition received in advance in its own account, recurring instalment invoices, courses and registration fees, trainers' fees and materials",
    ],
    addons: ['contracts'],
    accounts: accounts(
      ['2124', '21', 'رسوم دراسية مقبوضة مقدماً', 'Tuition received in advance'],
      ['4174', '41', 'إيرادات الرسوم الدراسية', 'Tuition revenue', 'tuition_rev'],
      ['4175', '41', 'إيرادات الدورات التدريبية', 'Training course revenue', 'course_rev'],
      ['4176', '41', 'رسوم التسجيل والاختبارات', 'Registration & exam fees', 'reg_rev'],
      ['5180', '51', 'أجور المدربين والمحاضرين', "Trainers' and lecturers' fees"],
      ['5181', '51', 'مواد ومستلزمات تعليمية', 'Educational materials'],
      ['5182', '51', 'منصات ورخص تعليمية', 'Learning platforms & licences'],
    ),
    items: items(
      ['COURSE', 'دورة تدريبية', 'Training course', 'course', 'دورة', 0, 'course_rev'],
      ['TUITION', 'رسوم فصل دراسي', 'Term tuition', 'term', 'فصل', 0, 'tuition_rev'],
      ['REG', 'رسوم تسجيل', 'Registration fee', 'student', 'طالب', 0, 'reg_rev'],
    ),
  },
  {
    id: 'manufacturing',
    ar: 'تصنيع وورش إنتاج',
    en: 'Manufacturing & workshops',
    d: [
      'خامات وإنتاج تام ومواد تغليف في مخازن منفصلة، وقوائم مواد وأوامر إنتاج تحسب تكلفة كل منتج',
      'Raw materials, finished goods and packaging kept apart, with bills of materials and production orders that cost every product',
    ],
    addons: [],
    settings: { lowStockAlert: true },
    accounts: accounts(
      ['1126', '11', 'مخزون المواد الخام', 'Raw materials inventory'],
      ['1127', '11', 'مخزون الإنتاج التام', 'Finished goods inventory'],
      ['1128', '11', 'مخزون مواد التعبئة والتغليف', 'Packaging materials inventory'],
      ['5183', '51', 'أجور العمال المباشرين', 'Direct labour'],
      ['5184', '51', 'كهرباء ووقود المصنع', 'Factory power & fuel'],
      ['5185', '51', 'صيانة الآلات', 'Machine maintenance'],
      ['5186', '51', 'هالك الإنتاج', 'Production scrap'],
    ),
    cats: categories(
      ['RAW', 'مواد خام', 'Raw materials', '1126', '5104', '4104', '5106'],
      ['FG', 'إنتاج تام', 'Finished goods', '1127', '5104', '4104', '5106'],
      ['PACK', 'مواد تعبئة وتغليف', 'Packaging materials', '1128', '5104', '4104', '5106'],
    ),
  },
];
