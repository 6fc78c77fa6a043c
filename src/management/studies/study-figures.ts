import { r2, sum } from '../../ledger/money.ts';
import type { FeasibilityStudy, StudyCapexItem } from './studies.rules.ts';
import { irrOf, mirrOf, outflowValue, paybackOf, presentValue } from './study-returns.ts';

/** Projects a feasibility study year by year and derives its indicators. */

/** Multipliers of the assumptions, and a shift of the discount rate as a fraction. */
export interface StudyShock {
  price?: number;
  qty?: number;
  var?: number;
  fixed?: number;
  capex?: number;
  dr?: number;
}

/** A year of the projection; 0 is the year before operations. */
export interface StudyYear {
  y: number;
  rev: number;
  /** Variable and fixed costs. */
  var: number;
  fixed: number;
  ebitda: number;
  dep: number;
  ebit: number;
  int: number;
  ebt: number;
  tax: number;
  /** Net profit. */
  ni: number;
  capex: number;
  /** Change in working capital. */
  dwc: number;
  resid: number;
  /** Free cash flow of the project. */
  fcf: number;
  /** Loan principal repaid. */
  prin: number;
  /** Cash flow to equity. */
  fcfe: number;
}

/** Rates are fractions. An indicator that can't be formed has no value. */
export interface StudyFigures {
  Y: StudyYear[];
  N: number;
  /** The discount rate used. */
  r: number;
  npv: number;
  irr: number | undefined;
  /** The return on equity. */
  eirr: number | undefined;
  mirr: number | undefined;
  /** Years until the investment is recovered, plain and discounted. */
  payback: number | undefined;
  dpayback: number | undefined;
  /** Profitability index. */
  pi: number | undefined;
  /** Break-even revenue in the year `bepY`, and the margin of safety there. */
  bep: number | undefined;
  bepY: number;
  mos: number | undefined;
  /** The lowest debt service cover. */
  dscr: number | undefined;
  /** The investment. */
  capTot: number;
}

/** A field as a number; 0 when it is empty or no number. */
export const fsN = (value: unknown): number => {
  const number = Number(value);
  return Number.isFinite(number) ? number : 0;
};

const percent = (value: unknown): number => fsN(value) / 100;
const clamp = (value: number, low: number, high: number): number => Math.min(high, Math.max(low, value));

/** The discount rate of a study. */
export function fsRate({ rmode, rate, capex, loan, ke, kd, tax }: Readonly<FeasibilityStudy>): number {
  if (rmode !== 'wacc') return percent(rate);
  const debt = Math.min(1, fsN(loan) / (sum(capex, ({ amt }) => fsN(amt)) || 1));
  return (1 - debt) * percent(ke) + debt * percent(kd) * (1 - percent(tax));
}

/* Capital */

interface Investment {
  amount: number;
  year: number;
  life: number;
}

const investmentOf = ({ amt, y, life }: Readonly<StudyCapexItem>, factor: number): Investment => ({
  amount: fsN(amt) * factor,
  year: fsN(y),
  life: Math.max(1, fsN(life)),
});

const depreciation = (items: readonly Investment[], y: number): number =>
  items.reduce((total, { amount, year, life }) => total + (y > year && y <= year + life ? amount / life : 0), 0);

/** What can be recovered at the end: the book value, or the least residual value if that is more. */
function residualValue(items: readonly Investment[], years: number, least: number): number {
  // An item that is never spent can't be sold either.
  const bought = items.filter(({ year }) => Number.isInteger(year) && year >= 0 && year <= years);
  const book = bought.reduce((total, { amount, year, life }) => total + amount * (1 - clamp(years - year, 0, life) / life), 0);
  return Math.max(book, sum(bought, ({ amount }) => amount) * least);
}

/* The loan */

/** Interest and principal of each year, from year 1 on. A balance beyond the study period stays open. */
function loanPayments({ loan, lr, lt, lg }: Readonly<FeasibilityStudy>, years: number): { int: number; prin: number }[] {
  let balance = fsN(loan);
  const rate = percent(lr);
  const term = Math.max(1, Math.round(fsN(lt)));
  const grace = Math.max(0, Math.round(fsN(lg)));
  const payment = rate ? (balance * rate) / (1 - (1 + rate) ** -term) : balance / term;
  return Array.from({ length: years }, (_, index) => {
    if (!(balance > 0)) return { int: 0, prin: 0 };
    const int = balance * rate;
    if (index < grace) return { int, prin: 0 };
    const part = payment - int;
    const prin = Math.min(balance, part > 0 ? part : balance / Math.max(1, term - (index - grace)));
    balance -= prin;
    return { int, prin };
  });
}

/* Operations */

/** Capacity used; an empty field means full capacity. */
const capacity = ({ ramp1, ramp2 }: Readonly<FeasibilityStudy>, y: number): number =>
  y === 1 ? percent(ramp1) || 1 : y === 2 ? percent(ramp2) || 1 : 1;

function operations(study: Readonly<FeasibilityStudy>, y: number, shock: StudyShock): Pick<StudyYear, 'rev' | 'var' | 'fixed'> {
  const grown = (rate: unknown): number => (1 + percent(rate)) ** (y - 1);
  const inflation = grown(study.infl);
  let [rev, variable] = [0, 0];
  for (const { price, qty, uc, pg, qg } of study.prods) {
    const units = fsN(qty) * grown(qg) * capacity(study, y) * (shock.qty ?? 1);
    rev += units * fsN(price) * grown(pg) * (shock.price ?? 1);
    variable += units * fsN(uc) * inflation * (shock.var ?? 1);
  }
  return { rev, var: variable, fixed: sum(study.fixed, ({ amt }) => fsN(amt)) * inflation * (shock.fixed ?? 1) };
}

/** The projection, years 0 to N. */
function project(study: Readonly<FeasibilityStudy>, items: readonly Investment[], N: number, shock: StudyShock): StudyYear[] {
  const taxRate = percent(study.tax);
  const loan = loanPayments(study, N);
  const spentIn = (y: number): number => sum(items, ({ amount, year }) => (year === y ? amount : 0));
  const none = { rev: 0, var: 0, fixed: 0, ebitda: 0, dep: 0, ebit: 0, int: 0, ebt: 0, tax: 0, ni: 0, dwc: 0, resid: 0, prin: 0 };
  const before = spentIn(0);
  const years: StudyYear[] = [{ ...none, y: 0, capex: before, fcf: -before, fcfe: fsN(study.loan) - before }];
  let [workingCapital, carriedLoss] = [0, 0];
  for (let y = 1; y <= N; y++) {
    const operating = operations(study, y, shock);
    const { int, prin } = loan[y - 1] ?? none;
    const ebitda = operating.rev - operating.var - operating.fixed;
    const dep = depreciation(items, y);
    const ebit = ebitda - dep;
    const ebt = ebit - int;
    const taxable = ebt - carriedLoss;
    carriedLoss = Math.max(0, -taxable);
    const tax = Math.max(0, taxable) * taxRate;
    const ni = ebt - tax;
    // All working capital comes back in the last year.
    const needed = y === N ? 0 : operating.rev * percent(study.wc);
    const dwc = needed - workingCapital;
    workingCapital = needed;
    const resid = y === N ? residualValue(items, N, percent(study.resid)) : 0;
    const capex = spentIn(y);
    const other = dep - capex - dwc + resid;
    const fcf = ebit - Math.max(0, ebit) * taxRate + other;
    years.push({ y, ...operating, ebitda, dep, ebit, int, ebt, tax, ni, capex, dwc, resid, fcf, prin, fcfe: ni + other - prin });
  }
  return years;
}

/* Indicators */

function breakEven({ rev, var: variable, fixed }: StudyYear): Pick<StudyFigures, 'bep' | 'mos'> {
  const contribution = rev ? (rev - variable) / rev : 0;
  if (!(contribution > 0)) return { bep: undefined, mos: undefined };
  const bep = fixed / contribution;
  return { bep, mos: (rev - bep) / rev };
}

function debtCover(years: readonly StudyYear[]): number | undefined {
  const covers = years
    .filter(({ y, int, prin }) => y > 0 && int + prin > 0)
    .map(({ ebitda, tax, int, prin }) => (ebitda - tax) / (int + prin));
  return covers.length ? Math.min(...covers) : undefined;
}

export function fsCalc(study: Readonly<FeasibilityStudy>, shock: StudyShock = {}): StudyFigures {
  const N = clamp(Math.round(fsN(study.years)), 1, 20);
  const r = fsRate(study) + (shock.dr ?? 0);
  const items = study.capex.map((item) => investmentOf(item, shock.capex ?? 1));
  const Y = project(study, items, N, shock);
  const flows = Y.map(({ fcf }) => fcf);
  const npv = presentValue(flows, r);
  const spent = outflowValue(flows, r);
  const bepY = Math.min(N, 3);
  return {
    Y,
    N,
    r,
    npv,
    irr: irrOf(flows),
    eirr: fsN(study.loan) ? irrOf(Y.map(({ fcfe }) => fcfe)) : undefined,
    mirr: mirrOf(flows, r),
    payback: paybackOf(flows),
    dpayback: paybackOf(flows.map((flow, year) => flow / (1 + r) ** year)),
    pi: spent > 0 ? (npv + spent) / spent : undefined,
    ...breakEven(Y[bepY] as StudyYear),
    bepY,
    dscr: debtCover(Y),
    capTot: r2(sum(items, ({ amount }) => amount)),
  };
}
