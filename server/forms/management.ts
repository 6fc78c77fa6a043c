import { z } from 'zod';
import type { ExpenseClaim, ExpenseClaimLine } from '../../src/management/claims/claims.rules.ts';
import type { CostCentre } from '../../src/management/cost-centres/cost-centres.rules.ts';
import type { BillOfMaterials, BillOfMaterialsLine, ProductionOrder } from '../../src/management/production/production.rules.ts';
import type { ProjectBudgetLine, ProjectTask, ProjectVariation } from '../../src/management/projects/projects.rules.ts';
import type {
  FeasibilityStudy,
  StudyCapexItem,
  StudyFixedCost,
  StudyProduct,
} from '../../src/management/studies/studies.rules.ts';
import type { TimesheetEntry } from '../../src/management/timesheets/timesheets.rules.ts';
import { flag, formOf, maybe, number, text } from './form.ts';

const id = text.min(1);

export const timesheetEntry = formOf<TimesheetEntry>()({
  id,
  emp: text,
  date: text,
  proj: text,
  hrs: number.min(0).max(24),
  st: z.enum(['draft', 'ok']),
  by: maybe.text,
});

export const billOfMaterials = formOf<BillOfMaterials>()({
  id,
  code: text,
  item: text,
  out: number,
  labour: number,
  ovh: number,
  lines: z.array(formOf<BillOfMaterialsLine>()({ item: text, qty: number })),
  active: flag,
});

export const productionOrder = formOf<ProductionOrder>()({
  id,
  no: text,
  bom: text,
  qty: number,
  wh: text,
  date: text,
  status: z.enum(['draft', 'posted', 'cancelled']),
  item: maybe.text,
  mat: maybe.number,
  conv: maybe.number,
  ovh: maybe.number,
  total: maybe.number,
  iss: maybe.text,
  rcv: maybe.text,
  cj: maybe.text,
  rj: maybe.text,
});

const claimLine = formOf<ExpenseClaimLine>()({
  date: text,
  desc: text,
  acc: text,
  amt: number,
  vat: number,
  proj: text,
  cc: maybe.text,
});

export const expenseClaim = formOf<ExpenseClaim>()({
  id,
  no: text,
  emp: text,
  date: text,
  via: z.enum(['cur', 'cust']),
  note: text,
  lines: z.array(claimLine),
  status: z.enum(['draft', 'sub', 'ok', 'rej']),
  je: maybe.text,
  at: maybe.text,
  by: maybe.text,
});

export const projectBudgetLine = formOf<ProjectBudgetLine>()({ acc: text, amt: number });

export const projectTask = formOf<ProjectTask>()({
  id,
  name: text,
  owner: maybe.text,
  start: maybe.text,
  end: maybe.text,
  w: maybe.number,
  prog: maybe.number,
  bill: maybe.number,
  ms: maybe.flag,
});

export const projectVariation = formOf<ProjectVariation>()({
  id,
  no: text,
  date: text,
  st: z.enum(['pend', 'ok', 'rej']),
  desc: text,
  amt: number,
  cost: number,
});

export const costCentre = formOf<CostCentre>()({
  id,
  code: text,
  ar: text,
  en: maybe.text,
  parent: maybe.text,
  kind: z.enum(['dept', 'branch', 'activity', 'service', 'project']),
  mgr: maybe.text,
  budget: maybe.number,
  active: maybe.flag,
});

const studyNumber = z.union([number, z.literal('')]);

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
  at: text,
  proj: maybe.text,
});
