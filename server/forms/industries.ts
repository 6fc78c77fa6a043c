/*
 * Holds the schemas for three lines of business: storage, clubs and service contracts. `index.ts`
 * applies those of list records before anything is stored, and the two settings schemas are
 * exported for use elsewhere. Small field maps and schemas at the top are shared by several
 * records, so a change to one of them reaches each record that spreads or nests it. The form of a
 * handover comes from `warehouse.ts`.
 */
import { z } from 'zod';
import type { ClubPlan, ClubSettings } from '../../src/industries/club/club-plans.rules.ts';
import type {
  ClubFreeze,
  ClubMember,
  ClubRecognition,
  ClubSubscription,
  ClubVisit,
  RecognisedShare,
} from '../../src/industries/club/club-records.rules.ts';
import type { ServiceContract, ServiceContractLine } from '../../src/industries/contracts/contracts.rules.ts';
import type { ByTemperature, StorageSettings, StorageZone } from '../../src/industries/storage/storage.rules.ts';
import type {
  ChargedDocs,
  StorageBill,
  StorageDoc,
  StorageDocLine,
  StorageRates,
  StorageSku,
} from '../../src/industries/storage/storage-records.rules.ts';
import {
  amount,
  blank,
  code,
  count,
  day,
  days,
  flag,
  formOf,
  id,
  maybe,
  moment,
  month,
  months,
  notNegative,
  percentage,
  text,
} from './form.ts';
import { handover } from './warehouse.ts';

/**
 * Spread into zones, SKUs, plans and members. `active` must be true or false here: a missing flag
 * is refused, unlike the `maybe.flag` of HR records.
 */
const named = { id, code, ar: text, en: text, active: flag };

const temperature = z.enum(['ambient', 'chilled', 'frozen']);
/**
 * All three figures are required, so a temperature without a value needs 0. It serves for rates
 * and for `pd` of a storage bill.
 */
const byTemperature = formOf<ByTemperature>()({ ambient: notNegative, chilled: notNegative, frozen: notNegative });

export const storageZone = formOf<StorageZone>()({ ...named, temp: temperature, range: text, cap: notNegative });

/**
 * The general settings and the rates of one `ct` share these fields, so a price added here becomes
 * part of both.
 */
const prices = { rates: byTemperature, handIn: notNegative, handOut: notNegative, min: notNegative };

export const storageSettings = formOf<StorageSettings>()(prices);

export const storageRates = formOf<StorageRates>()({ id, ct: text, ...prices });

export const storageSku = formOf<StorageSku>()({
  ...named,
  ct: text,
  barcode: code,
  unit: text,
  perPallet: notNegative,
  temp: temperature,
  expiry: flag,
});

/**
 * `tempC` is text: '-18' passes and the number -18 is refused. Quantities and pallets may be
 * negative by this form. A line without an expiry has '' in `exp`, as the field itself can't be
 * missing.
 */
export const storageDocument = formOf<StorageDoc>()({
  id,
  no: code,
  kind: z.enum(['in', 'out']),
  status: z.enum(['draft', 'posted', 'cancelled']),
  ct: text,
  date: blank.day,
  zone: text,
  ref: text,
  plate: text,
  driver: text,
  tempC: text,
  notes: text,
  lines: z.array(
    formOf<StorageDocLine>()({
      sku: text,
      qty: amount,
      pallets: amount,
      lot: text,
      exp: blank.lastDay,
      lpns: z.array(text).nullish(),
    }),
  ),
  created: moment,
  postedAt: maybe.moment,
  by: maybe.text,
  byName: maybe.text,
  cancelNote: maybe.text,
  turn: maybe.count,
  palUndone: maybe.flag,
  handover: handover.nullish(),
});

/**
 * `late` groups documents under a month of their own, apart from the bill's `ym`. It may be null
 * or missing.
 */
export const storageBill = formOf<StorageBill>()({
  id,
  no: code,
  ct: text,
  ym: month,
  pd: byTemperature,
  inP: amount,
  outP: amount,
  total: amount,
  sale: text,
  status: z.enum(['open', 'void']),
  at: moment,
  by: text,
  late: z.array(formOf<ChargedDocs>()({ ym: month, docs: z.array(text) })).nullish(),
  after: maybe.text,
  turn: maybe.count,
});

export const clubPlan = formOf<ClubPlan>()({
  ...named,
  months,
  days,
  price: notNegative,
  tax: text,
  freeze: days,
  visits: count,
});

export const clubSettings = formOf<ClubSettings>()({ deferred: maybe.flag });

/**
 * Unknown days are stored as '', but `gender` has no blank choice.
 */
export const clubMember = formOf<ClubMember>()({
  ...named,
  phone: text,
  gender: z.enum(['m', 'f']),
  birth: blank.day,
  idNo: text,
  email: text,
  notes: text,
  ct: text,
  joined: blank.day,
});

/**
 * `freezes` must be a list, [] when there are none. `baseEnd` is checked as a day only, not
 * against `start` or the freezes. `renewOf` and `sale` can't be missing but may be ''.
 */
export const clubSubscription = formOf<ClubSubscription>()({
  id,
  no: code,
  member: text,
  plan: text,
  start: day,
  baseEnd: day,
  price: amount,
  disc: percentage,
  tax: text,
  status: z.enum(['active', 'cancelled']),
  freezes: z.array(formOf<ClubFreeze>()({ from: day, to: day, days, by: text })),
  def: flag,
  renewOf: text,
  sale: text,
  nth: count,
  at: moment,
  by: text,
  cancelled: maybe.day,
});

export const clubVisit = formOf<ClubVisit>()({ id, member: text, sub: text, at: moment, by: text });

/**
 * 'posted' is the only status that this form accepts, so a new state has to be added here before
 * it can be stored.
 */
export const clubRecognition = formOf<ClubRecognition>()({
  id,
  ym: month,
  date: day,
  amount,
  je: text,
  lines: z.array(formOf<RecognisedShare>()({ sub: text, amt: amount })),
  status: z.literal('posted'),
  nth: count,
  at: moment,
  by: text,
});

/**
 * `disc` may be left out, while `qty` and `price` are required and may be negative.
 */
const contractLine = formOf<ServiceContractLine>()({
  desc: text,
  qty: amount,
  price: amount,
  tax: text,
  acc: text,
  disc: maybe.percentage,
});

/**
 * `end` and `next` must be present, with '' for no day. Entries of `open` need real days, though
 * the list itself may be null or missing.
 */
export const serviceContract = formOf<ServiceContract>()({
  id,
  no: code,
  ct: text,
  title: text,
  start: day,
  end: blank.lastDay,
  cycle: z.enum(['m', 'q', 's', 'y']),
  advance: flag,
  auto: flag,
  lines: z.array(contractLine),
  notes: text,
  status: z.enum(['active', 'paused', 'ended']),
  billed: count,
  last: maybe.day,
  next: blank.day,
  until: maybe.day,
  open: z.array(day).nullish(),
  created: moment,
});
