/*
 * Zod forms for the records of timesheets, production, expense claims, projects, cost centres and
 * feasibility studies. The first, empty call of `formOf` takes the record type from the matching
 * rules, and the second takes the checks of its fields. The rules are imported as types, so none
 * of their code is loaded here. Line forms are nested in the form of their record. The forms look
 * at fields one at a time and compare no two of them, so rules such as start before end belong
 * elsewhere.
 */
import { z } from 'zod';
import type { ExpenseClaim, ExpenseClaimLine } from '../../src/management/claims/claims.rules.ts';
import type { CostCentre } from '../../src/management/cost-centres/cost-centres.rules.ts';
import type {
  BillOfMaterials,
  BillOfMaterialsLine,
  ProductionOrder,
  TrackedGoods,
} from '../../src/management/production/production.rules.ts';
import type { ProjectBudgetLine, ProjectTask, ProjectVariation } from '../../src/management/projects/projects.rules.ts';
import type {
  FeasibilityStudy,
  StudyCapexItem,
  StudyFixedCost,
  StudyProduct,
} from '../../src/management/studies/studies.rules.ts';
import type { TimesheetEntry } from '../../src/management/timesheets/timesheets.rules.ts';
import { tracking } from './documents.ts';
import { amount, blank, code, day, flag, formOf, id, maybe, moment, notNegative, number, text } from './form.ts';

/**
 * The limits of `hrs` are inclusive: 0 and 24 pass, 24.5 does not. They hold for one entry, so two
 * entries of 16 hours on the same day both pass here.
 */
export const timesheetEntry = formOf<TimesheetEntry>()({
  id,
  emp: text,
  date: day,
  proj: text,
  hrs: number.min(0).max(24),
  st: z.enum(['draft', 'ok']),
  by: maybe.text,
});

export const billOfMaterials = formOf<BillOfMaterials>()({
  id,
  code,
  item: text,
  out: notNegative,
  labour: notNegative,
  ovh: notNegative,
  lines: z.array(formOf<BillOfMaterialsLine>()({ item: text, qty: notNegative })),
  active: flag,
});

/**
 * The fields from `item` to `rj` do not depend on `status`: this form does not ask a posted order
 * for its costs. `tracked` takes its fields from `tracking`, so a change in documents.ts changes
 * this form too.
 */
export const productionOrder = formOf<ProductionOrder>()({
  id,
  no: code,
  bom: text,
  qty: notNegative,
  wh: text,
  date: blank.day,
  status: z.enum(['draft', 'posted', 'cancelled']),
  tracked: z.array(formOf<TrackedGoods>()({ item: text, ...tracking })).nullish(),
  item: maybe.text,
  mat: maybe.notNegative,
  conv: maybe.notNegative,
  ovh: maybe.notNegative,
  total: maybe.notNegative,
  iss: maybe.text,
  rcv: maybe.text,
  cj: maybe.text,
  rj: maybe.text,
});

const claimLine = formOf<ExpenseClaimLine>()({
  date: blank.day,
  desc: text,
  acc: text,
  amt: amount,
  vat: amount,
  proj: text,
  cc: maybe.text,
});

export const expenseClaim = formOf<ExpenseClaim>()({
  id,
  no: code,
  emp: text,
  date: blank.day,
  via: z.enum(['cur', 'cust']),
  note: text,
  lines: z.array(claimLine),
  status: z.enum(['draft', 'sub', 'ok', 'rej']),
  je: maybe.text,
  at: maybe.moment,
  by: maybe.text,
});

export const projectBudgetLine = formOf<ProjectBudgetLine>()({ acc: text, amt: amount });

export const projectTask = formOf<ProjectTask>()({
  id,
  name: text,
  owner: maybe.text,
  start: maybe.day,
  end: maybe.lastDay,
  w: maybe.notNegative,
  prog: maybe.percentage,
  bill: maybe.notNegative,
  ms: maybe.flag,
});

export const projectVariation = formOf<ProjectVariation>()({
  id,
  no: code,
  date: blank.day,
  st: z.enum(['pend', 'ok', 'rej']),
  desc: text,
  amt: amount,
  cost: amount,
});

/**
 * `parent` is checked as text; whether such a centre exists is not looked up here.
 */
export const costCentre = formOf<CostCentre>()({
  id,
  code,
  ar: text,
  en: maybe.text,
  parent: maybe.text,
  kind: z.enum(['dept', 'branch', 'activity', 'service', 'project']),
  mgr: maybe.text,
  budget: maybe.notNegative,
  active: maybe.flag,
});

/**
 * A number of a study, or '' for a field left empty. 0 and '' both pass and stay different values,
 * so calculations must deal with '' before they use the number.
 */
const studyNumber = z.union([amount, z.literal('')]);

/**
 * `rate`, `ke` and `kd` are listed whatever `rmode` says, and those that a mode does not need can
 * be ''. `start` can be text or a number, so '2026' and 2026 both pass and code that reads it must
 * take either.
 */
export const feasibilityStudy = formOf<FeasibilityStudy>()({
  id,
  name: text,
  sector: text,
  start: z.union([text, number]),
  years: studyNumber,
  tax: studyNumber,
  rmode: z.enum(['manual', 'wacc']),
  rate: studyNumber,
  ke: studyNumber,
  kd: studyNumber,
  infl: studyNumber,
  wc: studyNumber,
  resid: studyNumber,
  ramp1: studyNumber,
  ramp2: studyNumber,
  capex: z.array(formOf<StudyCapexItem>()({ id, d: text, amt: studyNumber, life: studyNumber, y: studyNumber })),
  prods: z.array(
    formOf<StudyProduct>()({
      id,
      d: text,
      price: studyNumber,
      qty: studyNumber,
      uc: studyNumber,
      pg: studyNumber,
      qg: studyNumber,
    }),
  ),
  fixed: z.array(formOf<StudyFixedCost>()({ id, d: text, amt: studyNumber })),
  loan: studyNumber,
  lr: studyNumber,
  lt: studyNumber,
  lg: studyNumber,
  at: moment,
  proj: maybe.text,
});
