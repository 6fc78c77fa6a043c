/*
 * Checks the settings of a company and its budgets. The small forms at the top, such as identity,
 * tax codes and branding, are put together in `settings`, which also takes the storage, club and
 * till settings from the forms of those areas. Most parts can be missing or null, so code that
 * reads them needs defaults.
 */
import { z } from 'zod';
import type { CustomObligation } from '../../src/hr/compliance/obligations.rules.ts';
import type {
  CompanyData,
  CompanyIdentity,
  CompanySettings,
  ComplianceSettings,
  GosiSettings,
  TaxCode,
  VatCycleChange,
} from '../../src/ledger/records.ts';
import {
  amount,
  blank,
  code,
  day,
  days,
  flag,
  formOf,
  id,
  maybe,
  moment,
  notNegative,
  percentage,
  text,
  yearlyDay,
} from './form.ts';
import { clubSettings, storageSettings } from './industries.ts';
import { tillSettings } from './trading.ts';

/**
 * The type of an optional settings member without null and undefined.
 * `Part<'fx'>['list'][number]`, for example, is the type of one currency.
 */
type Part<K extends keyof CompanySettings> = NonNullable<CompanySettings[K]>;

/**
 * Every field is listed as plain `text`, not `maybe.text`, so a company without a VAT number has
 * to send '' rather than leave it out.
 */
const identity = formOf<CompanyIdentity>()({
  ar: text,
  en: text,
  vat: text,
  cr: text,
  city: text,
  cityEn: text,
  address: text,
  addressEn: text,
  phone: text,
  email: text,
  country: text,
});

/** As many as the screen with the tax codes can show. The rules search them for each line of a document. */
const MOST_TAXES = 100;
/**
 * The refinement below counts these codes: 100 pass and 101 are refused, with the message in both
 * languages in `params`.
 */
const taxCode = formOf<TaxCode>()({ code, ar: text, en: text, rate: percentage, buy: maybe.flag, rc: maybe.flag });
const taxes = z.array(taxCode).refine((codes) => codes.length <= MOST_TAXES, {
  params: { ar: `الحد الأقصى ${MOST_TAXES} رمز ضريبة`, en: `There can be at most ${MOST_TAXES} tax codes` },
});

const gosi = formOf<GosiSettings>()({
  saudiEe: percentage,
  saudiEr: percentage,
  otherEr: percentage,
  otherEe: maybe.percentage,
  cap: notNegative,
  min: maybe.notNegative,
  base: maybe.text,
  bhEos: maybe.flag,
  saving: formOf<NonNullable<GosiSettings['saving']>>()({ on: flag, rate: maybe.percentage, from: maybe.day }).nullish(),
});

/**
 * Shared by the header and the footer of the branding, so that both offer the same modes.
 */
const band = z.enum(['auto', 'image', 'blank']).nullish();

const branding = formOf<Part<'brand'>>()({
  color: maybe.text,
  accent: maybe.text,
  logo: maybe.text,
  neg: z.enum(['paren', 'minus']).nullish(),
  footer: maybe.text,
  hdrMode: band,
  hdrImg: maybe.text,
  hdrH: maybe.amount,
  ftrMode: band,
  ftrImg: maybe.text,
  ftrH: maybe.amount,
  hideTq: maybe.flag,
});

/**
 * A former rate of a currency with its day, for the list `past` below.
 */
const savedRate = z.object({ date: blank.day, rate: notNegative });
/**
 * `past` is `optional`, not `nullish` like most lists here: it can be missing, but null is
 * refused.
 */
const currency = formOf<Part<'fx'>['list'][number]>()({
  code,
  ar: text,
  en: text,
  rate: notNegative,
  on: flag,
  past: z.array(savedRate).optional(),
});

/**
 * Used for the current cycle and for each entry of `vatChanges`, so a change can lead to any cycle
 * that the settings accept. `vatFreq` has its own, shorter list.
 */
const vatCycle = z.enum(['m', 'b', 'q', 'q1', 'q2']);

/**
 * `storeStatuses`, `storeFiles` and `storeRows` can be missing but not null, so clearing one means
 * leaving it out or sending {}. `permVEdit` is 1 when it is set; true is refused. In `comp`,
 * `target` can be '' as well as a percentage, and '' in `repeat` is one of its three choices.
 */
export const settings = formOf<CompanySettings>()({
  company: identity,
  currency: text,
  fyStart: yearlyDay,
  lockDate: blank.day,
  paymentTerms: days,
  costing: z.enum(['avg', 'fifo']).nullish(),
  onboardDone: flag.nullish(),
  taxes,
  gosi,
  prefixes: z.record(text, text),
  vatCycle: vatCycle.nullish(),
  vatChanges: z.array(formOf<VatCycleChange>()({ from: day, cycle: vatCycle })).nullish(),
  comp: formOf<ComplianceSettings>()({
    vatFreq: z.enum(['q', 'm']).nullish(),
    target: z.union([percentage, z.literal('')]).nullish(),
    custom: z
      .array(formOf<CustomObligation>()({ id, ar: text, en: text, due: blank.day, repeat: z.enum(['', 'm', 'y']) }))
      .nullish(),
    done: z.record(text, text).nullish(),
  }).nullish(),
  allowAdminSelf: maybe.flag,
  permVEdit: z.literal(1).nullish(),
  brand: branding.nullish(),
  fx: formOf<Part<'fx'>>()({ list: z.array(currency), at: moment }).nullish(),
  activity: maybe.text,
  addons: z.array(text).nullish(),
  lowStockAlert: maybe.flag,
  wms: storageSettings.nullish(),
  club: clubSettings.nullish(),
  storeStatuses: z.record(text, flag).optional(),
  storeFiles: z.record(text, text).optional(),
  storeRows: z.record(text, flag).optional(),
  qtDays: maybe.days,
  qtTerms: maybe.text,
  pos: tillSettings.nullish(),
  cf: formOf<Part<'cf'>>()({ min: amount, odue: percentage }).nullish(),
  wa: formOf<Part<'wa'>>()({ inv: maybe.text, rem: maybe.text }).nullish(),
  pay: formOf<Part<'pay'>>()({ acc: text }).nullish(),
  bc: formOf<Part<'bc'>>()({
    auto: maybe.flag,
    beep: maybe.flag,
    tpl: maybe.text,
    price: maybe.flag,
    company: maybe.flag,
    locs: z.array(text).nullish(),
  }).nullish(),
});

/**
 * `budgets` is an optional record by key, so this takes the type of one of its values.
 */
type Budget = NonNullable<CompanyData['budgets']>[string];

/**
 * Each key of `lines` needs exactly 12 amounts: 11 or 13 are refused, and a place with nothing
 * planned still takes a number such as 0. A budget with no lines at all, {}, passes.
 */
export const budget = formOf<Budget>()({
  fy: day,
  lines: z.record(text, z.array(amount).length(12)),
  at: moment,
  cc: maybe.text,
});
