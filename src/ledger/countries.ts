import { keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { todayISO } from './dates.ts';
import type { CompanyData, Contact, VatCycle } from './records.ts';
import { openAccount } from './role-account.ts';

type Pair = readonly [ar: string, en: string];

/** A country's social-insurance scheme: shares in percent, cap and least wage in its currency a month. */
export interface SocialInsurance {
  name: Pair;
  /** The employee's share, nationals. */
  ee: number;
  /** The employer's share, nationals. */
  er: number;
  /** The employer's share, everybody else. */
  other: number;
  otherEe?: number;
  /** 0: none. */
  cap: number;
  min?: number;
  /** The contributory wage: basic and housing, or gross. */
  base: 'bh' | 'gross';
}

/** Settings and rules that depend on the country of a company. */
export interface CountryProfile {
  ar: string;
  en: string;
  /** The code before its phone numbers when they are dialled from abroad. */
  dial: string;
  cur: string;
  /** The standard rate in percent; 0: the country has no VAT. */
  vat: number;
  /** The form of a VAT number without spaces and dashes, in capitals. */
  vatRe: RegExp | null;
  vatAr: string;
  vatEn: string;
  /** Invoices carry the tax authority's QR code. */
  qr: boolean;
  /** The form of an IBAN without spaces, in capitals. */
  iban: RegExp;
  ibanAr: string;
  city: Pair;
  /** When a VAT return is due: at the end of the next month, or so many days after the period. */
  vatDue: 'eom1' | 28 | 30 | null;
  /** The periods for which VAT can be returned. The first ones are those of companies that haven't chosen any. */
  vatCycles: readonly VatCycle[];
  /** The annual tax return and the days it may take. */
  cit: readonly [name: Pair, days: number] | null;
  ss: SocialInsurance;
  /** Employers report salaries with a wage protection file. */
  wps?: true;
  /** Days of annual leave, at first and after five years. */
  leave: readonly [number, number];
  /** The weekly rest days, 0 for Sunday, where they aren't Friday and Saturday. */
  weekend?: readonly number[];
  /** The least factor for overtime. */
  otRate: number;
  natAr: string;
  natEn: string;
  /** Which income tax is withheld from pay. */
  ptax?: 'JO' | 'EG';
}

const INCOME_TAX = [['إقرار ضريبة الدخل', 'Income tax return'], 120] as const;

export const CTY: Readonly<Record<string, CountryProfile>> = {
  SA: {
    ar: 'المملكة العربية السعودية',
    en: 'Saudi Arabia',
    dial: '966',
    cur: 'SAR',
    vat: 15,
    vatRe: /^3\d{13}3$/,
    vatAr: 'الرقم الضريبي السعودي 15 رقماً يبدأ وينتهي بـ 3',
    vatEn: 'A Saudi VAT number has 15 digits starting and ending with 3',
    qr: true,
    iban: /^SA\d{22}$/,
    ibanAr: 'الآيبان السعودي 24 خانة يبدأ بـ SA',
    city: ['الرياض', 'Riyadh'],
    vatDue: 'eom1',
    vatCycles: ['q', 'm'],
    cit: [['إقرار الزكاة / ضريبة الدخل', 'Zakat / income tax return'], 120],
    ss: { name: ['التأمينات الاجتماعية', 'GOSI'], ee: 9.75, er: 11.75, other: 2, cap: 45000, base: 'bh' },
    wps: true,
    leave: [21, 30],
    otRate: 1.5,
    natAr: 'السعودي',
    natEn: 'Saudi',
  },
  AE: {
    ar: 'الإمارات العربية المتحدة',
    en: 'United Arab Emirates',
    dial: '971',
    cur: 'AED',
    vat: 5,
    vatRe: /^1\d{14}$/,
    vatAr: 'رقم التسجيل الضريبي الإماراتي (TRN) 15 رقماً يبدأ بـ 1',
    vatEn: 'A UAE TRN has 15 digits starting with 1',
    qr: false,
    iban: /^AE\d{21}$/,
    ibanAr: 'الآيبان الإماراتي 23 خانة يبدأ بـ AE',
    city: ['دبي', 'Dubai'],
    vatDue: 28,
    vatCycles: ['q', 'q1', 'q2', 'm'],
    cit: [['إقرار ضريبة الشركات', 'Corporate tax return'], 273],
    ss: { name: ['الهيئة العامة للمعاشات والتأمينات', 'GPSSA'], ee: 5, er: 12.5, other: 0, cap: 70000, base: 'gross' },
    wps: true,
    leave: [30, 30],
    weekend: [0, 6],
    otRate: 1.25,
    natAr: 'الإماراتي',
    natEn: 'Emirati',
  },
  OM: {
    ar: 'سلطنة عُمان',
    en: 'Sultanate of Oman',
    dial: '968',
    cur: 'OMR',
    vat: 5,
    vatRe: /^OM\d{10}$/,
    vatAr: 'رقم التسجيل الضريبي العُماني (VATIN) يبدأ بـ OM ثم 10 أرقام',
    vatEn: 'An Omani VATIN is OM followed by 10 digits',
    qr: false,
    iban: /^OM\d{5}[0-9A-Z]{16}$/,
    ibanAr: 'الآيبان العُماني 23 خانة يبدأ بـ OM',
    city: ['مسقط', 'Muscat'],
    vatDue: 30,
    vatCycles: ['q'],
    cit: INCOME_TAX,
    ss: { name: ['صندوق الحماية الاجتماعية', 'Social Protection Fund'], ee: 8, er: 14.5, other: 0, cap: 3000, base: 'gross' },
    wps: true,
    leave: [30, 30],
    otRate: 1.25,
    natAr: 'العُماني',
    natEn: 'Omani',
  },
  QA: {
    ar: 'قطر',
    en: 'Qatar',
    dial: '974',
    cur: 'QAR',
    vat: 0,
    vatRe: null,
    vatAr: '',
    vatEn: '',
    qr: false,
    iban: /^QA\d{2}[A-Z]{4}[0-9A-Z]{21}$/,
    ibanAr: 'الآيبان القطري 29 خانة يبدأ بـ QA',
    city: ['الدوحة', 'Doha'],
    vatDue: null,
    vatCycles: [],
    cit: INCOME_TAX,
    ss: { name: ['الهيئة العامة للتقاعد والتأمينات الاجتماعية', 'GRSIA'], ee: 7, er: 14, other: 0, cap: 0, base: 'gross' },
    wps: true,
    leave: [21, 28],
    otRate: 1.25,
    natAr: 'القطري',
    natEn: 'Qatari',
  },
  BH: {
    ar: 'البحرين',
    en: 'Bahrain',
    dial: '973',
    cur: 'BHD',
    vat: 10,
    vatRe: /^\d{15}$/,
    vatAr: 'رقم التسجيل الضريبي البحريني 15 رقماً',
    vatEn: 'A Bahraini VAT number has 15 digits',
    qr: false,
    iban: /^BH\d{2}[A-Z]{4}[0-9A-Z]{14}$/,
    ibanAr: 'الآيبان البحريني 22 خانة يبدأ بـ BH',
    city: ['المنامة', 'Manama'],
    vatDue: 'eom1',
    vatCycles: ['q', 'm'],
    cit: null,
    ss: {
      name: ['الهيئة العامة للتأمين الاجتماعي', 'SIO'],
      ee: 8,
      // Rises by one point each January until 2028.
      get er() {
        return Math.min(20, Math.max(18, Number(todayISO().slice(0, 4)) - 2008));
      },
      other: 3,
      otherEe: 1,
      cap: 4000,
      base: 'gross',
    },
    wps: true,
    leave: [30, 30],
    otRate: 1.25,
    natAr: 'البحريني',
    natEn: 'Bahraini',
  },
  KW: {
    ar: 'الكويت',
    en: 'Kuwait',
    dial: '965',
    cur: 'KWD',
    vat: 0,
    vatRe: null,
    vatAr: '',
    vatEn: '',
    qr: false,
    iban: /^KW\d{2}[A-Z]{4}[0-9A-Z]{22}$/,
    ibanAr: 'الآيبان الكويتي 30 خانة يبدأ بـ KW',
    city: ['الكويت', 'Kuwait City'],
    vatDue: null,
    vatCycles: [],
    cit: null,
    ss: { name: ['المؤسسة العامة للتأمينات الاجتماعية', 'PIFSS'], ee: 10.5, er: 11.5, other: 0, cap: 2750, base: 'gross' },
    wps: true,
    leave: [30, 30],
    otRate: 1.25,
    natAr: 'الكويتي',
    natEn: 'Kuwaiti',
  },
  JO: {
    ar: 'الأردن',
    en: 'Jordan',
    dial: '962',
    cur: 'JOD',
    vat: 16,
    vatRe: /^\d{6,12}$/,
    vatAr: 'الرقم الضريبي الأردني أرقام فقط',
    vatEn: 'A Jordanian tax number contains digits only',
    qr: false,
    iban: /^JO\d{2}[A-Z]{4}\d{4}[0-9A-Z]{18}$/,
    ibanAr: 'الآيبان الأردني 30 خانة يبدأ بـ JO',
    city: ['عمّان', 'Amman'],
    vatDue: 'eom1',
    vatCycles: ['q', 'b', 'm'],
    cit: INCOME_TAX,
    ss: {
      name: ['المؤسسة العامة للضمان الاجتماعي', 'Social Security Corporation'],
      ee: 7.5,
      er: 14.25,
      other: 14.25,
      otherEe: 7.5,
      cap: 3733,
      base: 'gross',
    },
    leave: [14, 21],
    otRate: 1.25,
    natAr: 'الأردني',
    natEn: 'Jordanian',
    ptax: 'JO',
  },
  EG: {
    ar: 'مصر',
    en: 'Egypt',
    dial: '20',
    cur: 'EGP',
    vat: 14,
    vatRe: /^\d{9}$/,
    vatAr: 'رقم التسجيل الضريبي المصري 9 أرقام',
    vatEn: 'An Egyptian tax registration number has 9 digits',
    qr: false,
    iban: /^EG\d{27}$/,
    ibanAr: 'الآيبان المصري 29 خانة يبدأ بـ EG',
    city: ['القاهرة', 'Cairo'],
    vatDue: 'eom1',
    vatCycles: ['m', 'q'],
    cit: INCOME_TAX,
    ss: {
      name: ['الهيئة القومية للتأمين الاجتماعي', 'National Social Insurance Authority'],
      ee: 11,
      er: 18.75,
      other: 0,
      cap: 16700,
      min: 2700,
      base: 'gross',
    },
    leave: [21, 30],
    otRate: 1.35,
    natAr: 'المصري',
    natEn: 'Egyptian',
    ptax: 'EG',
  },
};

const profile = (code: string): CountryProfile | undefined => (Object.hasOwn(CTY, code) ? CTY[code] : undefined);

/** The open company's country. */
export const CC = (): string => S?.settings?.company?.country || 'SA';

/** The tax authority to which something is owed or paid. Outside Saudi Arabia, a general term. */
export const taxOffice = (): string => (CC() === 'SA' ? L('للهيئة', 'ZATCA') : L('للجهة الضريبية', 'the tax authority'));

/** The taxes on profit, as statements name them. Egypt and Jordan have no zakat on companies. */
export const profitTaxes = (): string =>
  ['EG', 'JO'].includes(CC()) ? L('ضريبة الدخل', 'Income tax') : L('الزكاة وضريبة الدخل', 'Zakat and income tax');

/** An English text with the names of Saudi institutions; outside Saudi Arabia, with general terms in their place. */
export function localTerms(text: string): string {
  if (CC() === 'SA') return text;
  const general = text.replace(/(ID \/ )?Iqama/, 'ID').replaceAll('GOSI', 'insurance');
  return general.charAt(0).toUpperCase() + general.slice(1);
}

/** The profile of a country, by default that of the open company. Countries without a profile get the Saudi one. */
export const ctyP = (code: string = CC()): CountryProfile => profile(code) ?? (CTY['SA'] as CountryProfile);

/** A VAT number as it is stored: without blanks and dashes, in capitals. */
export const vatNumber = (typed: string | null | undefined): string => (typed ?? '').replace(/[\s\p{Pd}]/gu, '').toUpperCase();

/** Whether a VAT number has the country's format. An empty one is valid, and so is any in a country without a format. */
export function vatValid(value: string | null | undefined, code: string = CC()): boolean {
  const plain = vatNumber(value);
  return !plain || (profile(code)?.vatRe?.test(plain) ?? true);
}

/**
 * Whether a party of another country has a VAT number of this one. Where its own country has numbers, they may look the same, and
 * tell nothing.
 */
export const isRegisteredHere = ({ country = '', vat }: Pick<Contact, 'country' | 'vat'>): boolean =>
  !!vat && !profile(country)?.vatRe && vatValid(vat);

export function vatCheck(value: string | null | undefined, code: string = CC()): void {
  if (!vatValid(value, code)) fail(ctyP(code).vatAr, ctyP(code).vatEn);
}

/** Whether an IBAN has the country's format. Doesn't verify the check digits. */
export function ibanValid(value: string | null | undefined, code: string = CC()): boolean {
  const plain = (value ?? '').replace(/\s/g, '').toUpperCase();
  return !plain || (profile(code)?.iban.test(plain) ?? true);
}

/** The account to which withheld income tax is owed, opened once. */
function ensureIncomeTaxAccount(d: CompanyData, egypt: boolean): void {
  if (d.accounts.some((account) => account.role === 'itax_pay')) return;
  const ar = egypt ? 'ضريبة كسب العمل مستحقة' : 'ضريبة الدخل المقتطعة من الرواتب';
  openAccount(2109, { parent: '21', type: 'liability', ar, en: 'Payroll income tax payable', role: 'itax_pay' }, d);
}

/** The weekend of countries whose profile has no other. */
const FRIDAY_SATURDAY = [5, 6];

/** Changes the country of a company. Its weekend follows, unless it differs from that of the former country. */
export function moveCompany(d: CompanyData, code: string): void {
  const company = keep(d.settings.company);
  const weekendIn = (country: string): readonly number[] => profile(country)?.weekend ?? FRIDAY_SATURDAY;
  const chosen = d.hrSet?.weekend?.toSorted();
  const [former, next] = [weekendIn(company.country), weekendIn(code)];
  company.country = code;
  const isOwn = chosen && String(chosen) !== String(former);
  if (!isOwn && (chosen || next !== FRIDAY_SATURDAY)) keep(d).hrSet = { ...d.hrSet, weekend: [...next] };
}

/** Applies a country's defaults to a company's settings. Documents stay as they are. */
export function ctyApply(d: CompanyData, code: string, o: { currency?: boolean } = {}): void {
  const p = profile(code);
  if (!p) return;
  const settings = keep(d.settings);
  const company = keep(settings.company);
  moveCompany(d, code);
  if (o.currency !== false) settings.currency = p.cur;
  const standard = settings.taxes.find((tax) => tax.code === 'S');
  if (standard) keep(standard).rate = p.vat;
  if (!company.city || Object.values(CTY).some((country) => country.city[0] === company.city))
    [company.city, company.cityEn] = p.city;
  settings.gosi = {
    ...settings.gosi,
    saudiEe: p.ss.ee,
    saudiEr: p.ss.er,
    otherEr: p.ss.other,
    otherEe: p.ss.otherEe ?? 0,
    cap: p.ss.cap,
    min: p.ss.min ?? 0,
    base: p.ss.base,
    bhEos: code === 'BH',
  };
  // Companies of earlier releases return theirs for quarters until they change that.
  if (code === 'JO' && !d.entries.length) settings.vatCycle = 'b';
  if (code === 'OM') settings.gosi.saving ??= { on: false, rate: 9, from: '' };
  if (code !== 'SA')
    for (const account of d.accounts.filter(({ en }) => en && /^GOSI| to ZATCA$/.test(en))) {
      keep(account).en = account.en?.replace('GOSI', 'Social insurance').replace(' to ZATCA', '');
      account.ar = account.ar.replace(/ للهيئة$/, '');
    }
  if (p.ptax) ensureIncomeTaxAccount(d, p.ptax === 'EG');
  keep(d).hrSet = {
    ...d.hrSet,
    annual: p.leave[0],
    annual5: p.leave[1],
    otRate: p.otRate,
    eosWage: code === 'SA' ? (d.hrSet?.eosWage ?? 'full') : 'basic',
  };
}
