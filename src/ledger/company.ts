import { nowISO } from '../kernel/clock.ts';
import { P, S } from '../kernel/state.ts';
import { seedCOA } from './chart.ts';
import { ensureCollections } from './collections.ts';
import { acc, item, itemCat, role } from './lookups.ts';
import type { AssetCategory, CompanyData, CompanySettings, Contact, ItemCategory, TaxCode } from './records.ts';

const RC = { code: 'RC', ar: 'خدمات مستوردة (احتساب عكسي)', en: 'Imported services (reverse charge)' };
const IM = { code: 'IM', ar: 'سلع مستوردة (ضريبة مدفوعة في الجمارك)', en: 'Imported goods (VAT paid at customs)' };

export const defaultSettings = (): CompanySettings => ({
  company: {
    ar: '',
    en: '',
    vat: '',
    cr: '',
    city: 'الرياض',
    cityEn: 'Riyadh',
    address: '',
    addressEn: '',
    phone: '',
    email: '',
    country: 'SA',
  },
  currency: 'SAR',
  fyStart: '01-01',
  lockDate: '',
  paymentTerms: 30,
  taxes: [
    { code: 'S', ar: 'خاضع للنسبة الأساسية', en: 'Standard rated', rate: 15 },
    { code: 'Z', ar: 'خاضع بنسبة صفر', en: 'Zero rated', rate: 0 },
    { code: 'E', ar: 'معفى', en: 'Exempt', rate: 0 },
    { code: 'O', ar: 'خارج النطاق', en: 'Out of scope', rate: 0 },
    { ...RC, rate: 15, buy: true },
    { ...IM, rate: 15, buy: true },
  ],
  gosi: { saudiEe: 9.75, saudiEr: 11.75, otherEr: 2, cap: 45000 },
  prefixes: {
    inv: 'INV-',
    cn: 'CN-',
    bill: 'BIL-',
    rv: 'RV-',
    pv: 'PV-',
    grn: 'GRN-',
    dn: 'DN-',
    trn: 'TRF-',
    adj: 'ADJ-',
    jv: 'JV-',
    fa: 'FA-',
    pr: 'PR-',
    dep: 'DEP-',
    vat: 'VAT-',
  },
});

export const defaultItemCats = (): ItemCategory[] => [
  {
    id: 'GEN',
    code: 'GEN',
    ar: 'عام',
    en: 'General',
    invAcc: '1108',
    cogsAcc: '5104',
    revAcc: '4104',
    adjAcc: '5106',
    active: true,
  },
];

export const defaultAssetCats = (): AssetCategory[] =>
  (
    [
      ['EQP', 'معدات وأجهزة', 'Equipment', '1201', '1291', 60],
      ['VEH', 'سيارات', 'Vehicles', '1202', '1292', 48],
      ['FUR', 'أثاث ومفروشات', 'Furniture', '1203', '1293', 84],
      ['CMP', 'أجهزة حاسب آلي', 'Computers', '1204', '1294', 36],
    ] as const
  ).map(([code, ar, en, assetAcc, accAcc, life]) => ({
    id: code,
    code,
    ar,
    en,
    assetAcc,
    accAcc,
    expAcc: '5205',
    life,
    perAsset: true,
    active: true,
  }));

/** A new company's books: nothing in them is shared with any other document. Who may work in them is added when they are opened. */
export const emptyCompany = (): CompanyData =>
  ensureCollections({
    v: 2,
    created: nowISO(),
    settings: defaultSettings(),
    accounts: seedCOA(),
    contacts: [],
    employees: [],
    projects: [],
    items: [],
    warehouses: [{ id: 'WH-01', code: 'WH-01', ar: 'المستودع الرئيسي', en: 'Main warehouse', city: '', active: true }],
    assetCats: defaultAssetCats(),
    itemCats: defaultItemCats(),
    assets: [],
    entries: [],
    sales: [],
    bills: [],
    vouchers: [],
    stockDocs: [],
    moves: [],
    depRuns: [],
    payrolls: [],
    vatReturns: [],
    seq: {},
    audit: [],
    demo: false,
  } as Partial<CompanyData> as CompanyData);

const rateOf = (taxes: readonly TaxCode[], code: string): number => taxes.find((one) => one.code === code)?.rate ?? 0;

/** The tax code that applies: imported services and goods always take the standard rate. */
export function tax(code: string): TaxCode {
  const { taxes } = S.settings;
  const row = taxes.find((one) => one.code === code) ?? { code, ar: code, en: code, rate: 0 };
  return code === 'RC' || code === 'IM' ? { ...row, rate: rateOf(taxes, 'S'), buy: true, rc: code === 'RC' } : row;
}

/** Brings the tax codes of a document up to date when it is opened. */
export function ensureTaxes(d: CompanyData): CompanyData {
  const { taxes } = d.settings;
  if (!Array.isArray(taxes)) return d;
  for (const names of [RC, IM]) {
    const row = taxes.find((one) => one.code === names.code) ?? { ...names, rate: 0 };
    if (!taxes.includes(row)) taxes.push(row);
    Object.assign(row, { rate: rateOf(taxes, 'S'), buy: true });
  }
  return d;
}

/** The accounts on which an item posts: its own, else its category's, else the system's. */
export function itemAccs(itemId: string | undefined): { inv: string; cogs: string; rev: string; adj: string } {
  const it = item(itemId);
  const cat = itemCat(it?.cat) ?? itemCat('GEN');
  const usable = (code: string | undefined): string | undefined => {
    const found = acc(code);
    return found?.postable && found.active !== false ? found.code : undefined;
  };
  return {
    get inv() {
      return usable(cat?.invAcc) ?? role('inventory');
    },
    get cogs() {
      return usable(cat?.cogsAcc) ?? role('cogs');
    },
    get rev() {
      return usable(it?.revAcc) ?? usable(cat?.revAcc) ?? role(it?.type === 'service' ? 'service_rev' : 'sales_rev');
    },
    get adj() {
      return usable(cat?.adjAcc) ?? role('inv_adj');
    },
  };
}

/** The inventory accounts: the system's own first, then those of the item categories. */
export function invAccounts(): string[] {
  const own = S.accounts.find((one) => one.role === 'inventory')?.code;
  const codes = [own, ...S.itemCats.map((cat) => acc(cat.invAcc)?.code)];
  return [...new Set(codes.filter((code) => code !== undefined))];
}

/** The national address of a party on one line. */
export function natAddr(c: Contact | undefined, en: boolean): string {
  if (!c) return '';
  if (!c.naBuilding) return c.address ?? '';
  const parts = [
    `${c.naBuilding} ${c.naStreet ?? ''}`,
    c.naDistrict ?? '',
    `${c.city ?? ''} ${c.naPostal ?? ''}`,
    `${en ? 'Additional No. ' : 'الرقم الإضافي '}${c.naAdditional ?? ''}`,
  ];
  if (c.naUnit) parts.splice(1, 0, `${en ? 'Unit ' : 'وحدة '}${c.naUnit}`);
  const line = parts
    .map((part) => part.trim())
    .filter(Boolean)
    .join(P.lang === 'en' ? ', ' : '، ');
  return c.naShort ? `${line} · ${c.naShort}` : line;
}
