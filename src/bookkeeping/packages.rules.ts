/*
 * Defines the catalogue of services and the packages made of them. A package stores only the keys
 * of its services, so texts can change here without touching stored packages. `svcOf` is the
 * reader to use: it gives an empty list for a missing package or a malformed list, and skips keys
 * that the catalogue doesn't have. `defaultPlans` builds new objects at each call, so editing a
 * seeded package can't alter the defaults.
 */
import type { Named } from '../kernel/texts.ts';

/** What the operator's accountants do for a client, and the packages that it is sold in. */

interface Service extends Required<Named> {
  /** The description. */
  arText: string;
  enText: string;
}

/**
 * Only spares the catalogue the property names. All four arguments are strings, so the compiler
 * can't notice a wrong order.
 */
const service = (ar: string, en: string, arText: string, enText: string): Service => ({ ar, en, arText, enText });

/**
 * The keys are stored in packages and also form the names of the editor's checkboxes. Renaming or
 * removing one makes `svcOf` drop that service from packages that have it. A new entry appears in
 * the editor by itself and joins the default `bk-l`, which takes all keys, but only in stores
 * seeded afterwards. The key `ar` is a service here, not the Arabic name.
 */
export const SVC: Readonly<Record<string, Service>> = {
  entry: service(
    'تسجيل العمليات اليومية',
    'Day-to-day bookkeeping',
    'فواتير المبيعات والمشتريات والمصروفات والقيود',
    'Sales, purchases, expenses and journal entries',
  ),
  bank: service('تسوية الحسابات البنكية', 'Bank reconciliation', 'مطابقة كشوف البنك شهرياً', 'Monthly bank statement matching'),
  vat: service(
    'إقرار ضريبة القيمة المضافة',
    'VAT returns',
    'إعداد الإقرار وتقديمه لهيئة الزكاة والضريبة والجمارك',
    'Prepared and filed with ZATCA',
  ),
  reports: service(
    'تقارير مالية شهرية',
    'Monthly financial reports',
    'قائمة الدخل والمركز المالي والتدفقات النقدية',
    'Income statement, balance sheet and cash flow',
  ),
  payroll: service(
    'الرواتب والتأمينات',
    'Payroll & GOSI',
    'مسير الرواتب واشتراكات التأمينات وملف حماية الأجور',
    'Payroll, GOSI contributions and the WPS file',
  ),
  ar: service(
    'متابعة الذمم',
    'Receivables & payables',
    'أعمار ديون العملاء والموردين وكشوف الحساب',
    'Customer and supplier aging and statements',
  ),
  zakat: service(
    'الإقرار الزكوي والقوائم السنوية',
    'Zakat return & year-end',
    'القوائم المالية لنهاية السنة والإقرار الزكوي السنوي',
    'Year-end financial statements and the annual zakat return',
  ),
  inv: service(
    'مطابقة المخزون',
    'Inventory reconciliation',
    'مطابقة الجرد مع الدفاتر ربع سنوياً',
    'Quarterly stock count matching',
  ),
  acct: service(
    'محاسب مخصص واجتماع شهري',
    'Dedicated accountant',
    'محاسب ثابت لشركتك ومراجعة شهرية للأرقام معك',
    'One accountant for your company and a monthly review call',
  ),
  audit: service(
    'التنسيق مع المراجع الخارجي',
    'External audit support',
    'تجهيز ملفات المراجعة والرد على استفسارات المراجع',
    'Audit files prepared and auditor queries answered',
  ),
};

/** A package of the service, in the operator's store. */
export interface BookkeepingPackage extends Required<Named> {
  /**
   * Subscribers hold this value in `bkPlan`, so it must not change once a package is in use.
   */
  id: string;
  kind: 'bk';
  /** Keys of `SVC`. */
  services: string[];
  /** Transactions a month it is meant for; null for any number. */
  docs: number | null;
  /** A badge beside the name. */
  tag: string;
}

/** The services of a package. */
export const svcOf = (of: Readonly<Partial<BookkeepingPackage>> | null | undefined): string[] =>
  Array.isArray(of?.services) ? of.services.filter((key) => Object.hasOwn(SVC, key)) : [];

/** The packages that a new operator's store begins with. */
export const defaultPlans = (): BookkeepingPackage[] => [
  {
    id: 'bk-s',
    kind: 'bk',
    ar: 'إمساك الدفاتر · الأساسية',
    en: 'Bookkeeping · Essentials',
    docs: 150,
    services: ['entry', 'bank', 'vat', 'reports'],
    tag: '',
  },
  {
    id: 'bk-m',
    kind: 'bk',
    ar: 'إمساك الدفاتر · المتقدمة',
    en: 'Bookkeeping · Growth',
    docs: 400,
    services: ['entry', 'bank', 'vat', 'reports', 'payroll', 'ar', 'zakat'],
    tag: 'الأكثر طلباً',
  },
  {
    id: 'bk-l',
    kind: 'bk',
    ar: 'إمساك الدفاتر · الشاملة',
    en: 'Bookkeeping · Complete',
    docs: 1000,
    services: Object.keys(SVC),
    tag: '',
  },
];
