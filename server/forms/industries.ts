import { z } from 'zod';
import type { ClubPlan, ClubSettings } from '../../src/industries/club-plans.rules.ts';
import type { ServiceContract, ServiceContractLine } from '../../src/industries/contracts.rules.ts';
import type { StorageRates, StorageSettings, StorageZone } from '../../src/industries/storage.rules.ts';
import { flag, formOf, maybe, number, text } from './form.ts';

const named = { id: text.min(1), code: text, ar: text, en: text, active: flag };

export const storageZone = formOf<StorageZone>()({
  ...named,
  temp: z.enum(['ambient', 'chilled', 'frozen']),
  range: text,
  cap: number,
});

export const storageSettings = formOf<StorageSettings>()({
  rates: formOf<StorageRates>()({ ambient: number, chilled: number, frozen: number }),
  handIn: number,
  handOut: number,
  min: number,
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
  created: text,
});
