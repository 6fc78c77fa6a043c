/*
 * Checks the study calculations against known figures, then the changes to stored studies, the
 * sensitivity analysis and the workbook. Calculation tests hand a plain object from `study`
 * straight to `fsCalc` or `fsRate`; its zero rates leave the result to the inputs the test sets.
 * Tests of stored studies go through `createStudy` and the functions that take an id, so a company
 * is opened before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import type { SheetTable } from '../../output/workbooks/workbook.ts';
import type { FeasibilityStudy } from './studies.rules.ts';
import { createStudy, duplicateStudy, editStudy, projectFromStudy } from './studies.ts';
import { fsCalc, fsRate } from './study-figures.ts';
import { irrOf, mirrOf, outflowValue, paybackOf, presentValue } from './study-returns.ts';
import { driverSwings, npvGrid, priceReserve } from './study-sensitivity.rules.ts';
import { fsBlank } from './study-templates.ts';
import { fsVerdict } from './study-verdict.ts';
import { studySheet } from './study-workbook.ts';

// Vitest runs a function returned from `beforeEach` as a cleanup; `void` discards whatever
// `openCompany` returns.
beforeEach(() => void openCompany());

/** A study without capital, costs, growth, tax and working capital, changed by the test. */
const study = (change: Partial<FeasibilityStudy>): FeasibilityStudy => ({
  ...fsBlank(),
  tax: 0,
  infl: 0,
  wc: 0,
  resid: 0,
  ramp1: 0,
  ramp2: '',
  capex: [],
  prods: [],
  fixed: [],
  ...change,
});
/**
 * One unit is sold at the price `revenue`, and `qg` raises the volume: 250 with 100 percent
 * becomes 500 in the second year.
 */
const product = (revenue: number, qg = 0) => ({ id: 'p', d: '', price: revenue, qty: 1, uc: 0, pg: 0, qg });
const item = (amt: number, life = 4, y = 0) => ({ id: `c${y}`, d: '', amt, life, y });

test.each([
  [[-100, 110], 0.1],
  [[-100, 50], -0.5],
  [[-100, 0], undefined],
  [[100, 50], undefined],
])('the flows %j return %s a year', (flows, rate) => {
  const found = irrOf(flows);
  expect(found && Math.round(found * 1e6) / 1e6).toBe(rate);
});

test('payback is interpolated within the year; present values follow the discount rate', () => {
  // After two years 20 of the 100 are still open and the third brings 40, hence 2.5. Flows that
  // never recover the outlay, or have none, give no payback.
  expect([paybackOf([-100, 30, 50, 40]), paybackOf([-100, 30, 30]), paybackOf([0, 10])]).toEqual([2.5, undefined, undefined]);
  const flows = [-100, 60, 60];
  expect(presentValue(flows, 0.1)).toBeCloseTo(4.132, 3);
  expect(outflowValue(flows, 0.1)).toBe(100);
  // The inflows earn the same rate until the end: 60 × 1.1 + 60 = 126, and the square root of 1.26
  // is 1.1225.
  expect(mirrOf(flows, 0.1)).toBeCloseTo(0.1225, 4);
});

test('a loan is repaid in equal payments after its grace period', () => {
  // Year 1 bears interest only, five payments follow, and year 7 is free of debt. Revenue is twice
  // the payment, so the lowest cover is 2.
  const { Y, dscr } = fsCalc(study({ loan: 1_000_000, lr: 7.5, lt: 5, lg: 1, years: 7, prods: [product(494_329.44)] }));
  expect(Y.map(({ int, prin }) => Math.round((int + prin) * 100) / 100)).toEqual([
    0, 75_000, 247_164.72, 247_164.72, 247_164.72, 247_164.72, 247_164.72, 0,
  ]);
  expect(Y[2]?.prin).toBeCloseTo(172_164.72, 2);
  expect(dscr).toBeCloseTo(2, 6);
});

test('working capital comes back at the end, and losses reduce later tax but not the tax on operating profit', () => {
  // Year 1 ties up 12 percent of 1000. The last year needs nothing, whatever its revenue, so the
  // 120 returns.
  const growing = fsCalc(study({ years: 2, wc: 12, prods: [product(1000, 20)] }));
  expect(growing.Y.map(({ dwc }) => Math.round(dwc))).toEqual([0, 120, -120]);
  // A loss of 100 in the first year, a profit of 150 in the second.
  const losing = fsCalc(study({ years: 2, tax: 20, prods: [product(250, 100)], fixed: [{ id: 'f', d: '', amt: 350 }] }));
  // Year 2 is taxed on 150 − 100 = 50, which gives 10, while free cash flow bears 20 percent of
  // the full 150. `toEqual` tells -0 from 0, and year 0 negates an outlay of zero.
  expect(losing.Y.map(({ ebt, tax, fcf }) => [ebt, tax, fcf])).toEqual([
    [0, 0, -0],
    [-100, 0, -100],
    [150, 10, 120],
  ]);
});

test('capital is depreciated from the year after it was spent; only what was bought has a value at the end', () => {
  // The first item has used two of its four years by the end, so half its cost remains. The second
  // falls in year 9, outside the study, yet counts in `capTot`.
  const { Y, capTot } = fsCalc(study({ years: 4, capex: [item(100_000, 4, 2), item(7000, 4, 9)] }));
  expect(Y.map(({ capex, dep, resid }) => [capex, dep, resid])).toEqual([
    [0, 0, 0],
    [0, 0, 0],
    [100_000, 0, 0],
    [0, 25_000, 0],
    [0, 25_000, 50_000],
  ]);
  expect(capTot).toBe(107_000);
});

test.each([
  ['', 1],
  [0, 1],
  [25, 20],
  [7.5, 8],
] as const)('a study over "%s" years covers %d', (years, N) => {
  expect(fsCalc(study({ years })).N).toBe(N);
});

test('the discount rate weighs equity and debt', () => {
  const weighted = { rmode: 'wacc', ke: 16, kd: 7, tax: 20, capex: [item(2_310_000)] } as const;
  // Debt is 1,000,000 / 2,310,000 = 43.3 percent, so the rate is 0.567 × 16 + 0.433 × 7 × 0.8 =
  // 11.5 percent. Spreading `capex` makes a mutable array of the readonly tuple.
  expect(fsRate(study({ ...weighted, capex: [...weighted.capex], loan: 1_000_000 }))).toBeCloseTo(0.115, 4);
  // Without capital the divisor is 1 and the debt share is capped at 1, which leaves 7 × 0.8 = 5.6
  // percent.
  expect(fsRate(study({ ...weighted, capex: [], loan: 5 }))).toBeCloseTo(0.056, 6);
});

test('the verdict is green only with a comfortable return', () => {
  const figures = { ...fsCalc(study({})), N: 10, r: 0.1, npv: 1, irr: 0.13, payback: 7 };
  const grades = [figures, { ...figures, irr: 0.12 }, { ...figures, payback: 7.1 }, { ...figures, npv: -1 }];
  expect(grades.map((changed) => fsVerdict(changed).g)).toEqual(['g', 'a', 'a', 'r']);
});

test('a study is edited field by field and copied', () => {
  const { id, capex } = createStudy('lab');
  const row = capex[0]?.id;
  expect([editStudy(id, 'loan', '1,250'), editStudy(id, `capex.${row}.amt`, ''), editStudy(id, 'capex.gone.amt', '5')]).toEqual([
    true,
    true,
    false,
  ]);
  expect(S.feasibility[0]).toMatchObject({ loan: 1250, capex: [{ amt: '' }, {}, {}, {}] });
  // The link must exist before the copy is made, or the check of `proj` below would prove nothing.
  projectFromStudy(id);
  const copy = duplicateStudy(id);
  expect(copy).toMatchObject({ name: 'Water and soil testing laboratory (option)', loan: 1250 });
  expect(copy.proj).toBeUndefined();
});

test('an approved study becomes one project, with its capital items as tasks', () => {
  const created = createStudy();
  // The item without an amount is dropped before numbering, so the unnamed third one becomes Item
  // 2.
  created.capex.splice(0, 1, { ...item(1_450_000), d: 'Laboratory equipment' }, item(0), item(180_000));
  const project = projectFromStudy(created.id);
  expect(project).toMatchObject({ budget: 1_630_000, start: '2027-01-01', fs: created.id });
  expect(project.tasks?.map(({ name, w }) => [name, w])).toEqual([
    ['Laboratory equipment', 1_450_000],
    ['Item 2', 180_000],
  ]);
  expect(refusal(() => projectFromStudy(created.id))).toBe('A project was already created from this study');
});

test('prices may fall until the net present value reaches zero', () => {
  // Worth 150 a year for two years, after an investment of 200: viable down to two thirds of the price.
  const viable = study({ years: 2, rate: 0, capex: [item(200, 2)], prods: [product(150)] });
  expect(priceReserve(viable)).toBeCloseTo(1 / 3, 6);
  expect(priceReserve({ ...viable, prods: [product(90)] })).toBeUndefined();
  expect(npvGrid(viable).map((row) => Math.round(row[2] as number))).toEqual([40, 70, 100, 130, 160]);
  // Ten percent of the revenue of 300 moves the value by 30, ten percent of the capital by 20. At
  // a rate of 2 percent, 150 / 1.02 + 150 / 1.02² − 200 = 91. The study has no costs, so the last
  // two rows stay at 100.
  expect(driverSwings(viable).map(({ name, values }) => [name[1], ...values.map(Math.round)])).toEqual([
    ['Selling price', 70, 130],
    ['Sales volume', 70, 130],
    ['Capital investment', 120, 80],
    ['Discount rate ±2 pts', 91, 109],
    ['Variable cost', 100, 100],
    ['Fixed costs', 100, 100],
  ]);
});

test('the workbook leaves indicators empty that cannot be formed', () => {
  const sheet = studySheet(study({ name: `A  study ${'x'.repeat(50)}`, years: 1, start: 2030 })) as SheetTable & { file: string };
  expect(sheet.file).toBe(`feasibility-A-study-${'x'.repeat(32)}`);
  expect(sheet.cols.map(({ h }) => h)).toEqual(['Line', 'Year 0', '2030']);
  expect(sheet.rows.slice(-6, -4).map(({ cells }) => cells)).toEqual([
    ['IRR %', ''],
    ['MIRR %', ''],
  ]);
});
