import { z } from 'zod';
import type { CategoryConversion, DepRun, FixedAsset, LoanAllocation, PayLine, PayrollRun } from '../../src/ledger/records.ts';
import { source } from './documents.ts';
import { formOf, maybe, number, text } from './form.ts';

export const fixedAsset = formOf<FixedAsset>()({
  id: text.min(1),
  code: text,
  ar: text,
  en: text,
  cat: text,
  date: text,
  cost: number,
  salvage: number,
  life: number,
  depStart: text,
  openAccum: number,
  status: z.enum(['active', 'disposed', 'cancelled']),
  location: text,
  serial: text,
  custodian: maybe.text,
  proj: maybe.text,
  funding: z.enum(['cash', 'opening', 'none']).nullish(),
  src: source.nullish(),
  supplier: maybe.text,
  je: maybe.text,
  assetAcc: maybe.text,
  accAcc: maybe.text,
  method: maybe.text,
  vat: maybe.number,
  dispDate: maybe.text,
  proceeds: maybe.number,
  dispJe: maybe.text,
  dispGain: maybe.number,
  dispVat: maybe.number,
  dispMethod: maybe.text,
  depMethod: z.enum(['sl', 'ddb']).nullish(),
});

export const categoryConversion = formOf<CategoryConversion>()({
  id: text.min(1),
  cat: text,
  date: text,
  assetAcc: text,
  accAcc: text,
  lines: z.array(formOf<CategoryConversion['lines'][number]>()({ asset: text, cost: number, accum: number })),
  je: text,
});

export const depreciationRun = formOf<DepRun>()({
  id: text.min(1),
  no: text,
  period: text,
  date: text,
  lines: z.array(formOf<DepRun['lines'][number]>()({ asset: text, amt: number })),
  status: z.enum(['posted', 'cancelled']),
  total: number,
  je: maybe.text,
});

export const loanAllocation = formOf<LoanAllocation>()({ id: text, amt: number });

const payLine = formOf<PayLine>()({
  emp: text,
  basic: number,
  housing: number,
  transport: number,
  other: number,
  gross: number,
  gosiEe: number,
  gosiEr: number,
  ded: number,
  itax: number,
  net: number,
  dept: text,
  proj: text,
  cc: text,
  loans: z.array(loanAllocation).nullish(),
  ot: maybe.number,
  add: maybe.number,
  proDed: maybe.number,
  absDed: maybe.number,
  lateDed: maybe.number,
  lvDed: maybe.number,
  pen: maybe.number,
});

export const payrollRun = formOf<PayrollRun>()({
  id: text.min(1),
  no: text,
  period: text,
  date: text,
  lines: z.array(payLine),
  status: z.enum(['draft', 'posted', 'cancelled']),
  je: maybe.text,
  items: z.array(text).nullish(),
  leaves: z.array(text).nullish(),
  known: z.record(text, number).nullish(),
  gosiInv: maybe.number,
  wpsAt: maybe.text,
  pending: maybe.text,
  rejectNote: maybe.text,
  approvedBy: maybe.text,
});
