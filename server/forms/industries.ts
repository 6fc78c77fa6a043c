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
  StorageBill,
  StorageDoc,
  StorageDocLine,
  StorageRates,
  StorageSku,
} from '../../src/industries/storage/storage-records.rules.ts';
import { flag, formOf, maybe, number, text } from './form.ts';
import { handover } from './warehouse.ts';

const named = { id: text.min(1), code: text, ar: text, en: text, active: flag };

const temperature = z.enum(['ambient', 'chilled', 'frozen']);
const byTemperature = formOf<ByTemperature>()({ ambient: number, chilled: number, frozen: number });

export const storageZone = formOf<StorageZone>()({ ...named, temp: temperature, range: text, cap: number });

const prices = { rates: byTemperature, handIn: number, handOut: number, min: number };

export const storageSettings = formOf<StorageSettings>()(prices);

export const storageRates = formOf<StorageRates>()({ id: text.min(1), ct: text, ...prices });

export const storageSku = formOf<StorageSku>()({
  ...named,
  ct: text,
  barcode: text,
  unit: text,
  perPallet: number,
  temp: temperature,
  expiry: flag,
});

export const storageDocument = formOf<StorageDoc>()({
  id: text.min(1),
  no: text,
  kind: z.enum(['in', 'out']),
  status: z.enum(['draft', 'posted', 'cancelled']),
  ct: text,
  date: text,
  zone: text,
  ref: text,
  plate: text,
  driver: text,
  tempC: text,
  notes: text,
  lines: z.array(
    formOf<StorageDocLine>()({ sku: text, qty: number, pallets: number, lot: text, exp: text, lpns: z.array(text).nullish() }),
  ),
  created: text,
  postedAt: maybe.text,
  by: maybe.text,
  byName: maybe.text,
  cancelNote: maybe.text,
  turn: maybe.number,
  palUndone: maybe.flag,
  handover: handover.nullish(),
});

export const storageBill = formOf<StorageBill>()({
  id: text.min(1),
  no: text,
  ct: text,
  ym: text,
  pd: byTemperature,
  inP: number,
  outP: number,
  total: number,
  sale: text,
  status: z.enum(['open', 'void']),
  at: text,
  by: text,
  after: maybe.text,
  turn: maybe.number,
});

export const clubPlan = formOf<ClubPlan>()({
  ...named,
  months: number,
  days: number,
  price: number,
  tax: text,
  freeze: number,
  visits: number,
});

export const clubSettings = formOf<ClubSettings>()({ deferred: maybe.flag });

export const clubMember = formOf<ClubMember>()({
  ...named,
  phone: text,
  gender: z.enum(['m', 'f']),
  birth: text,
  idNo: text,
  email: text,
  notes: text,
  ct: text,
  joined: text,
});

export const clubSubscription = formOf<ClubSubscription>()({
  id: text.min(1),
  no: text,
  member: text,
  plan: text,
  start: text,
  baseEnd: text,
  price: number,
  disc: number,
  tax: text,
  status: z.enum(['active', 'cancelled']),
  freezes: z.array(formOf<ClubFreeze>()({ from: text, to: text, days: number, by: text })),
  def: flag,
  renewOf: text,
  sale: text,
  nth: number,
  at: text,
  by: text,
  cancelled: maybe.text,
});

export const clubVisit = formOf<ClubVisit>()({ id: text.min(1), member: text, sub: text, at: text, by: text });

export const clubRecognition = formOf<ClubRecognition>()({
  id: text.min(1),
  ym: text,
  date: text,
  amount: number,
  je: text,
  lines: z.array(formOf<RecognisedShare>()({ sub: text, amt: number })),
  status: z.literal('posted'),
  nth: number,
  at: text,
  by: text,
});

const contractLine = formOf<ServiceContractLine>()({
  desc: text,
  qty: number,
  price: number,
  tax: text,
  acc: text,
  disc: maybe.number,
});

export const serviceContract = formOf<ServiceContract>()({
  id: text.min(1),
  no: text,
  ct: text,
  title: text,
  start: text,
  end: text,
  cycle: z.enum(['m', 'q', 's', 'y']),
  advance: flag,
  auto: flag,
  lines: z.array(contractLine),
  notes: text,
  status: z.enum(['active', 'paused', 'ended']),
  billed: number,
  last: maybe.text,
  next: text,
  until: maybe.text,
  open: z.array(text).nullish(),
  created: text,
});
