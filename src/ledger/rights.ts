import type { Named } from '../kernel/texts.ts';

/** The catalogue of rights, shared by page and server. A right is the text `module.action`. */

export type Action = 'view' | 'create' | 'edit' | 'post' | 'cancel' | 'manage';

export const MODS = [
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
] as const satisfies readonly (Required<Named> & { k: string; acts: readonly Action[] })[];

export const ACTS: readonly (Required<Named> & { k: Action })[] = [
  { k: 'view', ar: 'عرض', en: 'View' },
  { k: 'create', ar: 'إنشاء وتعديل', en: 'Create & edit' },
  { k: 'edit', ar: 'تعديل السندات المرحّلة', en: 'Edit posted vouchers' },
  { k: 'post', ar: 'ترحيل واعتماد', en: 'Post & approve' },
  { k: 'cancel', ar: 'إلغاء وحذف', en: 'Cancel & delete' },
  { k: 'manage', ar: 'إدارة', en: 'Manage' },
];

type Mod = (typeof MODS)[number];

export type Module = Mod['k'];

type RightsOf<M extends Mod> = M extends Mod ? `${M['k']}.${M['acts'][number]}` : never;

export type Right = RightsOf<Mod>;

/** The modules with documents. They have the rights to view, create, post and cancel. */
export type DocumentModule = { [M in Module]: `${M}.post` extends Right ? M : never }[Module];

/** A module, which stands for any right in it, or a single right. */
export type ModuleOrRight = Module | Right;

/** All rights in the order of the list. */
export const allPerms = (): Right[] => MODS.flatMap((mod) => mod.acts.map((action) => `${mod.k}.${action}` as Right));

const known: ReadonlySet<string> = new Set(allPerms());

export const isRight = (text: string): text is Right => known.has(text);
