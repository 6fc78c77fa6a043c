import type { FeasibilityStudy } from './studies.rules.ts';
import { fsCalc, type StudyShock } from './study-figures.ts';

/** How the net present value of a study responds to its assumptions. */

const npvOf = (study: Readonly<FeasibilityStudy>, shock: StudyShock): number => fsCalc(study, shock).npv;

/** The relative steps of the grid. */
export const STEPS: readonly number[] = [-0.2, -0.1, 0, 0.1, 0.2];

/** Net present values: a row for each step of the selling prices, a column for each step of all costs. */
export const npvGrid = (study: Readonly<FeasibilityStudy>): number[][] =>
  STEPS.map((prices) => STEPS.map((costs) => npvOf(study, { price: 1 + prices, var: 1 + costs, fixed: 1 + costs })));

interface Driver {
  name: readonly [ar: string, en: string];
  low: StudyShock;
  high: StudyShock;
}

const DRIVERS: readonly Driver[] = [
  { name: ['سعر البيع', 'Selling price'], low: { price: 0.9 }, high: { price: 1.1 } },
  { name: ['حجم المبيعات', 'Sales volume'], low: { qty: 0.9 }, high: { qty: 1.1 } },
  { name: ['التكلفة المتغيرة', 'Variable cost'], low: { var: 0.9 }, high: { var: 1.1 } },
  { name: ['التكاليف الثابتة', 'Fixed costs'], low: { fixed: 0.9 }, high: { fixed: 1.1 } },
  { name: ['الاستثمار الرأسمالي', 'Capital investment'], low: { capex: 0.9 }, high: { capex: 1.1 } },
  { name: ['معدل الخصم ±2 نقطة', 'Discount rate ±2 pts'], low: { dr: 0.02 }, high: { dr: -0.02 } },
];

export interface DriverSwing {
  name: readonly [ar: string, en: string];
  /** The net present values of the low and the high run. */
  values: readonly [low: number, high: number];
}

/** The drivers by the difference that they make, the largest first. */
export function driverSwings(study: Readonly<FeasibilityStudy>): DriverSwing[] {
  const swing = ({ values: [low, high] }: DriverSwing): number => Math.abs(high - low);
  return DRIVERS.map(({ name, low, high }): DriverSwing => ({ name, values: [npvOf(study, low), npvOf(study, high)] })).sort(
    (a, b) => swing(b) - swing(a),
  );
}

/** By how much prices may fall before the net present value reaches zero; none when the study isn't viable, or always is. */
export function priceReserve(study: Readonly<FeasibilityStudy>): number | undefined {
  const at = (price: number): number => npvOf(study, { price });
  let [low, high] = [0.3, 2];
  if (at(low) > 0 || at(high) < 0) return undefined;
  for (let step = 0; step < 60; step++) {
    const middle = (low + high) / 2;
    if (at(middle) > 0) high = middle;
    else low = middle;
  }
  const reserve = 1 - (low + high) / 2;
  return reserve > 0 ? reserve : undefined;
}
