import type { Named } from '../kernel/texts.ts';

/** The list of rights, the built-in roles and the approval rules, shared by page and server. */

export type Action = 'view' | 'create' | 'edit' | 'post' | 'cancel' | 'manage';

/** A right is the text `module.action`. */
export interface Role extends Named {
  id: string;
  perms: string[];
  /** Cannot be deleted. */
  system?: boolean;
}

export const MODS: readonly (Required<Named> & { k: string; acts: readonly Action[] })[] = [
  { k: 'dash', ar: 'لوحة المعلومات', en: 'Dashboard', acts: ['view'] },
  { k: 'sales', ar: 'المبيعات والعملاء', en: 'Sales & customers', acts: ['view', 'create', 'edit', 'post', 'cancel'] },
  { k: 'purch', ar: 'المشتريات والموردون', en: 'Purchases & suppliers', acts: ['view', 'create', 'edit', 'post', 'cancel'] },
  { k: 'inv', ar: 'المخزون', en: 'Inventory', acts: ['view', 'create', 'post', 'cancel'] },
  { k: 'assets', ar: 'الأصول الثابتة', en: 'Fixed assets', acts: ['view', 'create', 'post', 'cancel'] },
  { k: 'hr', ar: 'الموارد البشرية والرواتب', en: 'HR & payroll', acts: ['view', 'create', 'post', 'cancel'] },
  { k: 'gl', ar: 'المحاسبة العامة والضريبة', en: 'General ledger & VAT', acts: ['view', 'create', 'post', 'cancel'] },
  { k: 'reports', ar: 'التقارير المالية', en: 'Financial reports', acts: ['view'] },
  { k: 'setup', ar: 'الإعدادات', en: 'Settings', acts: ['view', 'manage'] },
  { k: 'users', ar: 'المستخدمون والصلاحيات', en: 'Users & permissions', acts: ['manage'] },
  { k: 'audit', ar: 'سجل التدقيق', en: 'Audit trail', acts: ['view'] },
];

export const ACTS: readonly (Required<Named> & { k: Action })[] = [
  { k: 'view', ar: 'عرض', en: 'View' },
  { k: 'create', ar: 'إنشاء وتعديل', en: 'Create & edit' },
  { k: 'edit', ar: 'تعديل السندات المرحّلة', en: 'Edit posted vouchers' },
  { k: 'post', ar: 'ترحيل واعتماد', en: 'Post & approve' },
  { k: 'cancel', ar: 'إلغاء وحذف', en: 'Cancel & delete' },
  { k: 'manage', ar: 'إدارة', en: 'Manage' },
];

/** All rights in the order of the list. */
export const allPerms = (): string[] => MODS.flatMap((mod) => mod.acts.map((action) => `${mod.k}.${action}`));

const views = (...without: string[]): string[] =>
  allPerms().filter((right) => right.endsWith('.view') && !without.includes(right));

export const defaultRoles = (): Role[] => [
  { id: 'admin', ar: 'مدير النظام', en: 'System administrator', perms: allPerms(), system: true },
  {
    id: 'cfo',
    ar: 'المدير المالي',
    en: 'Finance manager',
    perms: allPerms().filter((right) => right !== 'users.manage'),
    system: true,
  },
  {
    id: 'accountant',
    ar: 'محاسب',
    en: 'Accountant',
    perms: [
      ...views('audit.view'),
      ...['sales', 'purch', 'inv', 'assets', 'hr', 'gl'].map((mod) => `${mod}.create`),
      'sales.post',
      'purch.post',
      'inv.post',
    ],
  },
  { id: 'sales', ar: 'موظف مبيعات', en: 'Sales officer', perms: ['dash.view', 'sales.view', 'sales.create', 'inv.view'] },
  {
    id: 'store',
    ar: 'أمين مستودع',
    en: 'Storekeeper',
    perms: ['inv.view', 'inv.create', 'inv.post', 'purch.view', 'sales.view'],
  },
  {
    id: 'hr',
    ar: 'مسؤول الموارد البشرية',
    en: 'HR officer',
    perms: ['dash.view', 'hr.view', 'hr.create', 'hr.post', 'hr.cancel'],
  },
  { id: 'auditor', ar: 'مراجع / مدقق', en: 'Auditor (read only)', perms: views() },
];

/** Adds the right to view each module of which another right is given. */
export function withViews(rights: readonly string[]): string[] {
  const all = allPerms();
  const views = rights.map((right) => `${right.split('.')[0]}.view`).filter((view) => all.includes(view));
  return [...new Set([...rights, ...views])];
}

/** Whether a role has a right. Administrators have every right. */
export const roleCan = (role: Role | undefined, right: string): boolean =>
  !!role && (role.id === 'admin' || role.perms.includes(right));

export type ApprovalType = 'sale' | 'cn' | 'rcpt' | 'bill' | 'pay' | 'grn' | 'dn' | 'trn' | 'adj' | 'jv' | 'payroll';

/** The amount from which a document type needs an approval, and who may approve. */
export interface ApprovalRule {
  type: ApprovalType;
  enabled: boolean;
  min: number;
  /** Ids of the roles that may approve. */
  roles: string[];
}

export const defaultRules = (): ApprovalRule[] =>
  (
    [
      ['sale', true, 100000],
      ['cn', true, 0],
      ['rcpt', false, 0],
      ['bill', true, 50000],
      ['pay', true, 10000],
      ['grn', false, 0],
      ['dn', false, 0],
      ['trn', false, 0],
      ['adj', true, 0],
      ['jv', true, 0],
      ['payroll', true, 0],
    ] as const
  ).map(([type, enabled, min]) => ({ type, enabled, min, roles: ['cfo', 'admin'] }));

/** Rules for books in which nothing waits for approval. */
export const rulesOff = (): ApprovalRule[] => defaultRules().map((rule) => ({ ...rule, enabled: false }));

/** The user name of whoever administers the operator's own books. No other account can take it. */
export const BOOKS_ADMIN = '@books';
