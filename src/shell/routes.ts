import type { NavGroup, NavItem, RouteInfo } from './registries.ts';

/** The menu. Later modules insert items and groups and find a group by its key. */
export const NAV: NavGroup[] = [
  {
    items: [
      ['dash', 'لوحة المعلومات', 'Dashboard', 'dash'],
      ['approvals', 'الاعتمادات', 'Approvals', 'check'],
    ],
  },
  {
    g: ['المبيعات', 'Sales'],
    k: 'sales',
    ic: 'cart',
    items: [
      ['customers', 'العملاء', 'Customers', 'users'],
      ['sales', 'فواتير المبيعات', 'Sales invoices', 'doc'],
      ['credits', 'الإشعارات الدائنة', 'Credit notes', 'undo'],
      ['receipts', 'سندات القبض', 'Customer receipts', 'in'],
    ],
  },
  {
    g: ['المشتريات', 'Purchases'],
    k: 'purch',
    ic: 'bag',
    items: [
      ['suppliers', 'الموردون', 'Suppliers', 'truck'],
      ['bills', 'فواتير الموردين', 'Supplier bills', 'doc'],
      ['payments', 'سندات الصرف', 'Payments', 'out'],
    ],
  },
  {
    g: ['المخزون', 'Inventory'],
    k: 'inv',
    ic: 'box',
    items: [
      ['items', 'الأصناف والخدمات', 'Items & services', 'box'],
      ['stock', 'أرصدة المخزون', 'Stock on hand', 'layers'],
      ['grn', 'استلام بضاعة', 'Goods receipts', 'down'],
      ['dn', 'تسليم بضاعة', 'Deliveries', 'up'],
      ['transfers', 'التحويلات المخزنية', 'Stock transfers', 'swap'],
      ['adjust', 'تسويات الجرد', 'Stock adjustments', 'sliders'],
      ['item-cats', 'تصنيفات المخزون', 'Item categories', 'tag'],
      ['warehouses', 'المستودعات', 'Warehouses', 'home'],
    ],
  },
  {
    g: ['الأصول الثابتة', 'Fixed assets'],
    k: 'assets',
    ic: 'building',
    items: [
      ['assets', 'سجل الأصول', 'Asset register', 'building'],
      ['depreciation', 'الإهلاك', 'Depreciation', 'trend'],
      ['asset-cats', 'فئات الأصول', 'Asset categories', 'tag'],
    ],
  },
  {
    g: ['الموارد البشرية', 'Human resources'],
    k: 'hr',
    ic: 'id',
    items: [
      ['employees', 'الموظفون', 'Employees', 'id'],
      ['payroll', 'مسيرات الرواتب', 'Payroll', 'wallet'],
    ],
  },
  {
    g: ['المحاسبة', 'Accounting'],
    k: 'gl',
    ic: 'book',
    items: [
      ['accounts', 'دليل الحسابات', 'Chart of accounts', 'tree'],
      ['journal', 'القيود اليومية', 'Journal entries', 'book'],
      ['projects', 'المشاريع', 'Projects', 'folder'],
      ['vat', 'ضريبة القيمة المضافة', 'VAT returns', 'percent'],
    ],
  },
  {
    g: ['التحليل', 'Analysis'],
    k: 'an',
    ic: 'chart',
    items: [['reports', 'التقارير المالية', 'Financial reports', 'chart']],
  },
  {
    g: ['النظام', 'System'],
    k: 'sys',
    ic: 'gear',
    items: [
      ['companies', 'الشركات والاشتراك', 'Companies & subscription', 'building'],
      ['users', 'المستخدمون والصلاحيات', 'Users & permissions', 'users'],
      ['setup', 'الإعدادات', 'Settings', 'gear'],
      ['audit', 'سجل التدقيق', 'Audit trail', 'shield'],
    ],
  },
];

/** Every route in menu order. A route may lack a menu entry. */
export const ROUTES = new Map<string, RouteInfo>(
  NAV.flatMap(({ g, k, items }) =>
    items.map(([route, ar, en, ic]): [string, RouteInfo] => [route, { ar, en, ic, ...(g && { g }), ...(k && { k }) }]),
  ),
);

/** A menu group by its key; the links on top have none. */
export function menuGroup(key: string | undefined): NavGroup {
  const group = NAV.find(({ k }) => k === key);
  if (!group) throw new Error(`The menu has no group "${key}"`);
  return group;
}

/**
 * Adds a screen to a menu group, or to the links on top when the key is undefined: after the given route, first
 * for an empty text, else at the end. A screen that is already in the menu moves.
 */
export function addRoute(groupKey: string | undefined, item: NavItem, after?: string): void {
  const [route, ar, en, ic] = item;
  const group = menuGroup(groupKey);
  ROUTES.set(route, { ar, en, ic, ...(group.g && { g: group.g }), ...(groupKey && { k: groupKey }) });
  for (const group of NAV) group.items = group.items.filter(([known]) => known !== route);
  const earlier = group.items.findIndex(([known]) => known === after);
  if (after && earlier < 0) throw new Error(`"${route}" cannot stand after "${after}": that is not in the menu group`);
  group.items.splice(after === undefined ? group.items.length : earlier + 1, 0, item);
}
