/*
 * Supplies the starting content of studies and of the rows added to their lists. Small
 * constructors give each row its own id, and both the blank study and the worked example are
 * assembled from them. The example is spread over the blank defaults last, so it replaces what it
 * names and leaves the rest, such as tax and discount rate, at the default. A new study starts in
 * the coming year and takes its tax rate from the current country, or 20 if that has no entry.
 */
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { L } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import type { FeasibilityStudy, StudyCapexItem, StudyFixedCost, StudyProduct } from './studies.rules.ts';

/** What a new study begins with. */

/** The tax on profit by country: the rate of a new study, and a note beside the field. */
export const TAXP: Readonly<Record<string, readonly [rate: number, ar: string, en: string]>> = {
  SA: [20, 'ضريبة الدخل 20% (أو الزكاة 2.5% على الوعاء)', 'Income tax 20% (or zakat 2.5% on the base)'],
  AE: [9, 'ضريبة الشركات 9% فوق 375 ألف درهم', 'Corporate tax 9% above AED 375k'],
  EG: [22.5, 'ضريبة الدخل 22.5%', 'Income tax 22.5%'],
  OM: [15, 'ضريبة الدخل 15%', 'Income tax 15%'],
  BH: [0, 'لا ضريبة دخل عامة', 'No general income tax'],
  JO: [20, 'ضريبة الدخل 20% (حسب القطاع)', 'Income tax 20% (by sector)'],
  KW: [15, 'ضريبة الدخل 15% (للأجانب)', 'Income tax 15% (foreign owners)'],
  QA: [10, 'ضريبة الدخل 10%', 'Income tax 10%'],
};

/**
 * Year 0 means the item is paid for before operations begin.
 */
const capexItem = (d: string, amt: number, life: number): StudyCapexItem => ({ id: uid(), d, amt, life, y: 0 });
const fixedCost = (d: string, amt: number): StudyFixedCost => ({ id: uid(), d, amt });
/**
 * The arguments are positional and nearly all numbers, so a swapped pair goes unnoticed by the
 * compiler. In the example, 650 × 2400 makes 1,560,000 of revenue at full capacity, and 140 × 2400
 * makes 336,000 of variable cost.
 */
const product = (d: string, price: number, qty: number, uc: number, pg: number, qg: number): StudyProduct => ({
  id: uid(),
  d,
  price,
  qty,
  uc,
  pg,
  qg,
});

/** The rows that a user adds, by list. */
export const BLANK_ROWS = {
  // Functions, not ready-made rows: each call yields a new id. Edits and removals address rows by
  // id, so two rows sharing one couldn't be told apart.
  capex: () => capexItem('', 0, 5),
  prods: () => product('', 0, 0, 0, 0, 0),
  fixed: () => fixedCost('', 0),
};
/**
 * Derived from the keys above, so a list added there is accepted as a list name at once.
 */
export type StudyList = keyof typeof BLANK_ROWS;

/**
 * The labels are resolved when the study is created and become its data, so they don't follow a
 * later change of language.
 */
const example = (): Partial<FeasibilityStudy> => ({
  name: L('مختبر تحاليل مياه وتربة', 'Water and soil testing laboratory'),
  sector: L('خدمات هندسية', 'Engineering services'),
  capex: [
    capexItem(L('أجهزة المختبر', 'Laboratory equipment'), 1_450_000, 8),
    capexItem(L('تجهيز المبنى والتشطيبات', 'Fit-out'), 420_000, 10),
    capexItem(L('مركبات أخذ العينات', 'Sampling vehicles'), 260_000, 5),
    capexItem(L('مصاريف ما قبل التشغيل والاعتماد', 'Pre-opening and accreditation'), 180_000, 5),
  ],
  prods: [
    product(L('تحليل عينة مياه شامل', 'Full water sample analysis'), 650, 2400, 140, 2, 8),
    product(L('تحليل تربة جيوتقني', 'Geotechnical soil test'), 1800, 520, 420, 2, 6),
    product(L('عقود رصد سنوية', 'Annual monitoring contracts'), 95_000, 6, 26_000, 3, 10),
  ],
  fixed: [
    fixedCost(L('رواتب الفريق الفني والإداري', 'Technical and admin salaries'), 1_180_000),
    fixedCost(L('إيجار المبنى', 'Premises rent'), 240_000),
    fixedCost(L('صيانة ومعايرة الأجهزة', 'Maintenance and calibration'), 120_000),
    fixedCost(L('تسويق وإدارة عامة', 'Marketing and overheads'), 150_000),
  ],
  loan: 1_000_000,
  lr: 7.5,
  lt: 5,
  lg: 1,
});

/** A new study, not yet stored: the worked example for `lab`, otherwise a blank one. */
export const fsBlank = (template = ''): FeasibilityStudy => ({
  id: uid(),
  name: '',
  sector: '',
  start: String(Number(todayISO().slice(0, 4)) + 1),
  years: 7,
  tax: TAXP[CC()]?.[0] ?? 20,
  rmode: 'manual',
  rate: 12,
  ke: 16,
  kd: 7,
  infl: 2.5,
  wc: 12,
  resid: 15,
  ramp1: 70,
  ramp2: 90,
  capex: [capexItem('', 0, 10)],
  prods: [product('', 0, 0, 0, 2, 5)],
  fixed: [fixedCost('', 0)],
  loan: 0,
  lr: 7,
  lt: 5,
  lg: 1,
  at: nowISO(),
  ...(template === 'lab' && example()),
});
