/*
 * Puts together the document a new company starts with and formats party addresses. The default
 * categories refer to accounts by their codes in the seeded chart, so a code changed there must be
 * changed here too. ensureCollections runs last and adds the registered lists that the literal
 * doesn't name.
 */
import { nowISO } from '../kernel/clock.ts';
import { P } from '../kernel/state.ts';
import { seedCOA } from './chart.ts';
import { ensureCollections } from './posting/collections.ts';
import type { AssetCategory, CompanyData, CompanySettings, Contact, ItemCategory } from './records.ts';
import { IM, RC } from './taxes.ts';

/**
 * The values agree with the Saudi profile in countries.ts, such as SAR, 15 percent and the cap of
 * 45000; ctyApply overwrites them for another country. It replaces the city only if that is empty
 * or some profile's default, as Riyadh is here.
 */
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

/**
 * The four accounts are posting accounts of the chart template: inventory, cost of goods sold,
 * sales of goods and inventory adjustments.
 */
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

/**
 * Each row pairs an asset account with its own accumulated depreciation, such as 1202 with 1292,
 * while all four share the expense account 5205.
 */
const defaultAssetCats = (): AssetCategory[] =>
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

/** The document of a new company. Its users are added when it is opened. */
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
    offsets: [],
    stockDocs: [],
    moves: [],
    depRuns: [],
    conversions: [],
    payrolls: [],
    vatReturns: [],
    seq: {},
    audit: [],
    demo: false,
  } as Partial<CompanyData> as CompanyData);

/** The national address of a party in one line. */
export function natAddr(c: Contact | undefined, en: boolean): string {
  if (!c) return '';
  // Without a building number, the free address stands in, followed by the city only if a country
  // is set.
  if (!c.naBuilding) return [c.address, c.country && c.city].filter(Boolean).join(P.lang === 'en' ? ', ' : '، ');
  const parts = [
    `${c.naBuilding} ${c.naStreet ?? ''}`,
    c.naDistrict ?? '',
    `${c.city ?? ''} ${c.naPostal ?? ''}`,
    `${en ? 'Additional No. ' : 'الرقم الإضافي '}${c.naAdditional ?? ''}`,
  ];
  // Index 1 puts the unit right after building and street, before the district.
  if (c.naUnit) parts.splice(1, 0, `${en ? 'Unit ' : 'وحدة '}${c.naUnit}`);
  const line = parts
    .map((part) => part.trim())
    .filter(Boolean)
    .join(P.lang === 'en' ? ', ' : '، ');
  return c.naShort ? `${line} · ${c.naShort}` : line;
}
