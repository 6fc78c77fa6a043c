/*
 * Schemas for fixed assets, conversions of asset categories, depreciation runs and payroll runs.
 * `formOf` takes the record type in a first call and the fields in a second, which ties each
 * schema to its type in the ledger. Members are checked one by one: sums and dependencies between
 * them aren't compared here.
 */
import { z } from 'zod';
import type { CategoryConversion, DepRun, FixedAsset, LoanAllocation, PayLine, PayrollRun } from '../../src/ledger/records.ts';
import { source } from './documents.ts';
import { amount, code, day, formOf, id, maybe, month, months, notNegative, number, text } from './form.ts';

/**
 * `status` isn't tied to the members that begin with `disp`: an asset that is `disposed` passes
 * without `dispDate`, so code that reads it has to allow for that.
 */
export const fixedAsset = formOf<FixedAsset>()({
  id,
  code,
  ar: text,
  en: text,
  cat: text,
  date: day,
  cost: notNegative,
  salvage: notNegative,
  life: months,
  depStart: month,
  openAccum: notNegative,
  status: z.enum(['active', 'disposed', 'cancelled']),
  location: text,
  serial: text,
  custodian: maybe.text,
  proj: maybe.text,
  funding: z.enum(['cash', 'opening', 'none']).nullish(),
  unlisted: maybe.flag,
  src: source.nullish(),
  supplier: maybe.text,
  je: maybe.text,
  assetAcc: maybe.text,
  accAcc: maybe.text,
  method: maybe.text,
  vat: maybe.notNegative,
  dispDate: maybe.day,
  proceeds: maybe.notNegative,
  dispJe: maybe.text,
  dispGain: maybe.amount,
  dispVat: maybe.notNegative,
  dispMethod: maybe.text,
  depMethod: z.enum(['sl', 'ddb']).nullish(),
});

/**
 * All lines share one date and one `je`; each line carries the cost and the accumulated figure of
 * its own asset. Neither may be below zero.
 */
export const categoryConversion = formOf<CategoryConversion>()({
  id,
  cat: text,
  date: day,
  assetAcc: text,
  accAcc: text,
  lines: z.array(formOf<CategoryConversion['lines'][number]>()({ asset: text, cost: notNegative, accum: notNegative })),
  je: text,
});

/**
 * A line may be below zero, but the total may not: lines of 100 and -30 with a total of 70 pass, a
 * total of -30 is refused. A total of 80 for the same lines would pass too, as nothing is added
 * up.
 */
export const depreciationRun = formOf<DepRun>()({
  id,
  no: code,
  period: month,
  date: day,
  lines: z.array(formOf<DepRun['lines'][number]>()({ asset: text, amt: amount })),
  status: z.enum(['posted', 'cancelled']),
  total: notNegative,
  je: maybe.text,
});

export const loanAllocation = formOf<LoanAllocation>()({ id: text, amt: notNegative });

/**
 * `gross`, `ded` and `net` are taken as they come and aren't calculated again from the other
 * figures. The members after `cc` are optional, so a line without them still passes.
 */
const payLine = formOf<PayLine>()({
  emp: text,
  basic: amount,
  // Employees whose allowances were entered below zero in earlier releases are still paid.
  housing: amount,
  transport: amount,
  other: amount,
  gross: amount,
  gosiEe: amount,
  gosiEr: amount,
  ded: amount,
  itax: amount,
  net: amount,
  dept: text,
  proj: text,
  cc: text,
  loans: z.array(loanAllocation).nullish(),
  people: maybe.count,
  ot: maybe.amount,
  add: maybe.amount,
  proDed: maybe.amount,
  absDed: maybe.amount,
  lateDed: maybe.amount,
  lvDed: maybe.amount,
  pen: maybe.amount,
});

/**
 * A `draft` can do without `je`, but a `posted` run without it isn't refused either. `known` takes
 * any text as a key and needs a number for each.
 */
export const payrollRun = formOf<PayrollRun>()({
  id,
  no: code,
  period: month,
  date: day,
  lines: z.array(payLine),
  status: z.enum(['draft', 'posted', 'cancelled']),
  je: maybe.text,
  items: z.array(text).nullish(),
  leaves: z.array(text).nullish(),
  rates: maybe.text,
  known: z.record(text, number).nullish(),
  stayed: z.array(text).nullish(),
  gosiInv: maybe.amount,
  wpsAt: maybe.moment,
  pending: maybe.text,
  rejectNote: maybe.text,
  approvedBy: maybe.text,
});
