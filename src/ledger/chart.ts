/*
 * Builds the account list of a new company and maintains the personal accounts of its employees in
 * it. The template rows become account objects once, when a company is created. After that, the
 * employee functions change the company document in place: one picks the employees who lack an
 * account, the next opens or renames their accounts, and a third supplies the header to put them
 * under. Both sides hold the link: the employee's accs keeps the account code for each kind, and
 * the account keeps the employee's id. Writes to existing records and lists go through keep or
 * append.
 */
import { append, keep } from '../kernel/atomic.ts';
import { groupedBy } from './groups.ts';
import type { Account, AccountType, CompanyData, Employee } from './records.ts';

/** The account types in display order, each with its normal side. */
export const TYPES: Record<AccountType, { ar: string; en: string; nb: 'dr' | 'cr'; order: number }> = {
  asset: { ar: 'الأصول', en: 'Assets', nb: 'dr', order: 1 },
  liability: { ar: 'الالتزامات', en: 'Liabilities', nb: 'cr', order: 2 },
  equity: { ar: 'حقوق الملكية', en: 'Equity', nb: 'cr', order: 3 },
  revenue: { ar: 'الإيرادات', en: 'Revenue', nb: 'cr', order: 4 },
  expense: { ar: 'المصروفات', en: 'Expenses', nb: 'dr', order: 5 },
};

/**
 * The chart every company starts with: code, parent, type, names and, for a posting account, its system role or an
 * empty text.
 */
const TEMPLATE: readonly (readonly [code: string, parent: string, type: AccountType, ar: string, en: string, role?: string])[] = [
  ['1', '', 'asset', 'الأصول', 'Assets'],
  ['11', '1', 'asset', 'الأصول المتداولة', 'Current assets'],
  ['1101', '11', 'asset', 'الصندوق', 'Cash on hand', 'cash'],
  ['1102', '11', 'asset', 'البنك - الحساب الجاري', 'Bank - current account', 'bank'],
  ['1103', '11', 'asset', 'العملاء (الذمم المدينة)', 'Accounts receivable', 'ar'],
  ['1104', '11', 'asset', 'ضريبة القيمة المضافة - مدخلات', 'VAT input', 'vat_in'],
  ['1105', '11', 'asset', 'مصروفات مدفوعة مقدماً', 'Prepaid expenses', ''],
  ['1106', '11', 'asset', 'تأمينات مستردة', 'Refundable deposits', ''],
  ['1107', '11', 'asset', 'سلف الموظفين', 'Employee advances', 'emp_adv'],
  ['1108', '11', 'asset', 'المخزون', 'Inventory', 'inventory'],
  ['1118', '11', 'asset', 'تكاليف استيراد تحت التوزيع', 'Import costs to be allocated', 'landed_clr'],
  ['12', '1', 'asset', 'الأصول غير المتداولة', 'Non-current assets'],
  ['1201', '12', 'asset', 'معدات وأجهزة', 'Equipment', ''],
  ['1202', '12', 'asset', 'سيارات', 'Vehicles', ''],
  ['1203', '12', 'asset', 'أثاث ومفروشات', 'Furniture & fixtures', ''],
  ['1204', '12', 'asset', 'أجهزة حاسب آلي', 'Computers', ''],
  ['129', '12', 'asset', 'مجمع الإهلاك', 'Accumulated depreciation'],
  ['1291', '129', 'asset', 'مجمع إهلاك المعدات', 'Acc. dep. - equipment', ''],
  ['1292', '129', 'asset', 'مجمع إهلاك السيارات', 'Acc. dep. - vehicles', ''],
  ['1293', '129', 'asset', 'مجمع إهلاك الأثاث', 'Acc. dep. - furniture', ''],
  ['1294', '129', 'asset', 'مجمع إهلاك الحاسب الآلي', 'Acc. dep. - computers', ''],
  ['2', '', 'liability', 'الالتزامات', 'Liabilities'],
  ['21', '2', 'liability', 'الالتزامات المتداولة', 'Current liabilities'],
  ['2101', '21', 'liability', 'الموردون (الذمم الدائنة)', 'Accounts payable', 'ap'],
  ['2102', '21', 'liability', 'ضريبة القيمة المضافة - مخرجات', 'VAT output', 'vat_out'],
  ['2103', '21', 'liability', 'ضريبة القيمة المضافة - مستحقة للهيئة', 'VAT payable to ZATCA', 'vat_pay'],
  ['2104', '21', 'liability', 'رواتب مستحقة', 'Salaries payable', 'sal_pay'],
  ['2105', '21', 'liability', 'زكاة مستحقة', 'Zakat payable', 'zakat_pay'],
  ['2106', '21', 'liability', 'التأمينات الاجتماعية مستحقة', 'GOSI payable', 'gosi_pay'],
  ['2107', '21', 'liability', 'بضاعة مستلمة لم تُفوتر', 'Goods received not invoiced', 'grni'],
  ['2108', '21', 'liability', 'مصروفات مستحقة', 'Accrued expenses', ''],
  ['22', '2', 'liability', 'الالتزامات غير المتداولة', 'Non-current liabilities'],
  ['2201', '22', 'liability', 'مخصص مكافأة نهاية الخدمة', 'End-of-service provision', 'eosb'],
  ['3', '', 'equity', 'حقوق الملكية', 'Equity'],
  ['31', '3', 'equity', 'رأس المال والاحتياطيات', 'Capital & reserves'],
  ['3101', '31', 'equity', 'رأس المال', 'Share capital', 'capital'],
  ['3102', '31', 'equity', 'أرصدة افتتاحية', 'Opening balance equity', 'opening'],
  ['3103', '31', 'equity', 'الأرباح المبقاة', 'Retained earnings', 'retained'],
  ['3104', '31', 'equity', 'جاري الشركاء', 'Partners current account', ''],
  ['4', '', 'revenue', 'الإيرادات', 'Revenue'],
  ['41', '4', 'revenue', 'إيرادات النشاط', 'Operating revenue'],
  ['4101', '41', 'revenue', 'إيرادات الخدمات الاستشارية', 'Consulting revenue', 'service_rev'],
  ['4102', '41', 'revenue', 'إيرادات المشاريع', 'Project revenue', 'project_rev'],
  ['4104', '41', 'revenue', 'إيرادات مبيعات البضائع', 'Sales of goods', 'sales_rev'],
  ['42', '4', 'revenue', 'إيرادات أخرى', 'Other income'],
  ['4103', '42', 'revenue', 'إيرادات متنوعة', 'Miscellaneous income', 'other_income'],
  ['4105', '42', 'revenue', 'أرباح بيع أصول ثابتة', 'Gain on disposal of assets', 'gain_disp'],
  ['5', '', 'expense', 'المصروفات', 'Expenses'],
  ['51', '5', 'expense', 'التكاليف المباشرة', 'Direct costs'],
  ['5101', '51', 'expense', 'رواتب فرق المشاريع', 'Project staff salaries', 'pay_proj'],
  ['5102', '51', 'expense', 'مقاولو الباطن', 'Subcontractors', ''],
  ['5103', '51', 'expense', 'مواد ومستلزمات المشاريع', 'Project materials', ''],
  ['5104', '51', 'expense', 'تكلفة البضاعة المباعة', 'Cost of goods sold', 'cogs'],
  ['5106', '51', 'expense', 'فروقات جرد المخزون', 'Inventory adjustments', 'inv_adj'],
  ['52', '5', 'expense', 'المصروفات العمومية والإدارية', 'General & administrative'],
  ['5201', '52', 'expense', 'رواتب الإدارة', 'Administrative salaries', 'pay_admin'],
  ['5202', '52', 'expense', 'الإيجارات', 'Rent', 'rent'],
  ['5203', '52', 'expense', 'كهرباء ومياه واتصالات', 'Utilities & telecom', 'utilities'],
  ['5204', '52', 'expense', 'رسوم حكومية واشتراكات', 'Government fees & subscriptions', 'fees'],
  ['5205', '52', 'expense', 'مصروف الإهلاك', 'Depreciation expense', 'dep_exp'],
  ['5206', '52', 'expense', 'الزكاة', 'Zakat', 'zakat'],
  ['5207', '52', 'expense', 'رسوم بنكية', 'Bank charges', 'bank_chg'],
  ['5208', '52', 'expense', 'التأمينات الاجتماعية - حصة الشركة', 'GOSI - employer share', 'gosi_exp'],
  ['5209', '52', 'expense', 'سفر وانتقالات', 'Travel & transport', ''],
  ['5210', '52', 'expense', 'مصروفات متنوعة', 'Miscellaneous expenses', 'misc_exp'],
  ['5211', '52', 'expense', 'خسائر بيع أصول ثابتة', 'Loss on disposal of assets', 'loss_disp'],
];

/** The type of account that a system role stands for, also of those that modules open when they need them. */
export const ROLE_TYPES: Readonly<Record<string, AccountType>> = {
  ...Object.fromEntries(TEMPLATE.flatMap(([, , type, , , role]) => (role ? [[role, type]] : []))),
  rou_asset: 'asset',
  rou_accdep: 'asset',
  wip: 'asset',
  pay_clear: 'asset',
  card_clear: 'asset',
  lease_liab: 'liability',
  lease_accr: 'liability',
  wht_pay: 'liability',
  itax_pay: 'liability',
  sub_deferred: 'liability',
  club_def: 'liability',
  sub_rev: 'revenue',
  club_rev: 'revenue',
  stor_rev: 'revenue',
  handl_rev: 'revenue',
  lease_int: 'expense',
  rou_dep: 'expense',
  eos_exp: 'expense',
  mfg_lab: 'expense',
  mfg_ovh: 'expense',
  fx: 'expense',
};

/**
 * Template codes of the accounts that get the cash mark. A code that isn't in the template is
 * ignored without an error.
 */
const CASH = ['1101', '1102'];
/**
 * This is a header: the mark goes on 51 itself, and the accounts below it, such as 5101, don't get
 * one.
 */
const DIRECT = '51';

/**
 * The sixth column decides whether an account can be posted to. Left out, as for 11, it makes a
 * header; present but empty, as for 1105, it makes a posting account without a role. Both end with
 * role null, so only postable tells them apart. On other accounts the cash and direct keys are
 * absent, not false, because spreading false adds nothing.
 */
export const seedCOA = (): Account[] =>
  TEMPLATE.map(([code, parent, type, ar, en, role]) => ({
    code,
    parent: parent || null,
    type,
    ar,
    en,
    postable: role !== undefined,
    active: true,
    role: role || null,
    ...(CASH.includes(code) && { cash: true }),
    ...(code === DIRECT && { direct: true }),
  }));

/**
 * These names are stored in the document, as keys of accs and as empKind, so renaming one would
 * cut existing employees off from their accounts.
 */
type EmpKind = 'cur' | 'adv' | 'cust';

/** The three personal accounts of every employee, each kind under a header of its own. */
export const EMP_ACC: readonly {
  kind: EmpKind;
  /**
   * Code of the header and also the prefix of the accounts under it: 2130 and employee number 007
   * give 2130007.
   */
  code: string;
  parent: string;
  type: AccountType;
  /**
   * These two name the header; nameAr and nameEn begin the names of the single accounts.
   */
  ar: string;
  en: string;
  nameAr: string;
  nameEn: string;
}[] = [
  {
    kind: 'cur',
    code: '2130',
    parent: '21',
    type: 'liability',
    ar: 'الحسابات الجارية للموظفين',
    en: 'Employee current accounts',
    nameAr: 'جاري الموظف',
    nameEn: 'Current account',
  },
  {
    kind: 'adv',
    code: '1130',
    parent: '11',
    type: 'asset',
    ar: 'سلف الموظفين (حسابات تفصيلية)',
    en: 'Employee advances (by employee)',
    nameAr: 'سلفة',
    nameEn: 'Advance',
  },
  {
    kind: 'cust',
    code: '1120',
    parent: '11',
    type: 'asset',
    ar: 'عهد الموظفين',
    en: 'Employee custody (imprest)',
    nameAr: 'عهدة',
    nameEn: 'Custody',
  },
];

/**
 * Gives a list, empty when no account has the code, so callers test its length or take its first
 * element.
 */
const withCode = groupedBy(({ code }: Account) => [code]);

/** The code of the header account of one kind of personal account, opened when it is missing. */
export function empHeader(d: CompanyData, row: (typeof EMP_ACC)[number]): string {
  const [found] = withCode(d.accounts, row.code);
  if (found && !found.postable) return found.code;
  // The code is taken by a posting account of the user, so the header gets another one.
  const code = found ? `${row.code}0` : row.code;
  // With 1130 taken by a posting account, the first call opens 11300. Later calls still meet that
  // posting account, arrive at 11300 again and find it here, so no second header is opened.
  if (!withCode(d.accounts, code).length) {
    // If the plain code is free but the chart has no such parent, null puts the header at the top
    // level instead of pointing to an absent account.
    const parent = found || d.accounts.some((account) => account.code === row.parent) ? row.parent : null;
    keep(d.accounts).push({
      code,
      parent,
      type: row.type,
      ar: row.ar,
      en: row.en,
      postable: false,
      active: true,
      role: null,
      hr: 1,
    });
  }
  return code;
}

/** Opens the employee's three accounts, or brings their names up to date. */
export function ensureEmpAccounts(d: CompanyData, e: Employee): NonNullable<Employee['accs']> {
  // The digits that end the employee code, so E-12 gives 12. Without any, the position in the list
  // counts, starting from 1. Neither is sure to be unique, which is why the code may need a suffix
  // further down.
  const number = /\d+$/.exec(e.code ?? '')?.[0] ?? String(d.employees.indexOf(e) + 1);
  for (const row of EMP_ACC) {
    // The name falls back on the other language and then on the employee code.
    const ar = `${row.nameAr} - ${e.ar || e.en || e.code}`;
    const en = `${row.nameEn} - ${e.en || e.ar || e.code}`;
    // An employee without a recorded code, or whose account is no longer in the chart, finds
    // nothing here and gets a new account.
    const [own] = withCode(d.accounts, e.accs?.[row.kind] ?? '');
    if (own) {
      // Writes only on a real difference, so a call for an unchanged employee leaves the account
      // untouched.
      if (own.ar !== ar || own.en !== en) Object.assign(keep(own), { ar, en });
      continue;
    }
    // Asked for only once an account is missing, because this call may itself add a header to the
    // chart.
    const header = empHeader(d, row);
    // Pads to at least three digits: under 1130, 7 becomes 1130007, while 1234 stays whole and
    // gives 11301234.
    const base = header + number.padStart(3, '0');
    let code = base;
    // Employees coded A-7 and B-7 both arrive at 1130007; the second gets 1130007-1 and a third
    // 1130007-2.
    for (let n = 1; withCode(d.accounts, code).length; n++) code = `${base}-${n}`;
    append(d.accounts, {
      code,
      parent: header,
      type: row.type,
      ar,
      en,
      postable: true,
      active: true,
      role: null,
      emp: e.id,
      empKind: row.kind,
    });
    // Copies the kinds recorded so far, so that adding one account doesn't drop the links to the
    // others.
    keep(e).accs = { ...e.accs, [row.kind]: code };
  }
  return e.accs ?? {};
}

/**
 * Fills gaps only. An employee whose three accounts exist is skipped, so a changed name reaches
 * them only through a direct call of ensureEmpAccounts.
 */
export function ensureAllEmpAccounts(d: CompanyData): void {
  // Collected once, before any account is added. That is enough, because an employee is tested
  // only against the codes in their own accs.
  const codes = new Set(d.accounts.map((account) => account.code));
  for (const e of d.employees) if (EMP_ACC.some(({ kind }) => !codes.has(e.accs?.[kind] ?? ''))) ensureEmpAccounts(d, e);
}
