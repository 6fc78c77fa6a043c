import { addDays } from '../ledger/dates.ts';
import { roundTo } from '../ledger/money.ts';
import type { CompanyData, Employee } from '../ledger/records.ts';
import { country, isDate, number, r2, service, set, wage } from './basics.rules.ts';
import { own } from './tables.rules.ts';

export interface EosAward {
  wage: number;
  /** For showing: rounded to three decimals. */
  years: number;
  /** Before the factor for the reason. */
  full: number;
  factor: number;
  amount: number;
}

/** The wage behind the Saudi award. */
export const eosWage = (d: CompanyData, employee: Employee): number =>
  set(d).eosWage === 'basic' ? r2(number(employee.basic) + number(employee.housing)) : wage(employee);

/** A share of the wage for each of the first years and another for each later one. */
const stepped = (wage: number, years: number, step: number, first: number, later: number): number =>
  wage * (first * Math.min(years, step) + later * Math.max(years - step, 0));

/** The award before any factor, by the labour law of each country; a month has 30 days. */
const AWARDS: Readonly<Record<string, (wage: number, years: number) => number>> = {
  SA: (wage, years) => stepped(wage, years, 5, 1 / 2, 1),
  AE: (wage, years) => (years < 1 ? 0 : Math.min(stepped(wage, years, 5, 21 / 30, 1), 24 * wage)),
  OM: (wage, years) => wage * years,
  QA: (wage, years) => (years < 1 ? 0 : wage * (21 / 30) * years),
  BH: (wage, years) => stepped(wage, years, 3, 1 / 2, 1),
  KW: (wage, years) => Math.min(stepped(wage, years, 5, 15 / 30, 1), 18 * wage),
  JO: () => 0,
  EG: () => 0,
};

export const eosFull = (d: CompanyData, wage: number, years: number): number =>
  (own(AWARDS, country(d)) ?? (AWARDS['SA'] as (typeof AWARDS)[string]))(wage, years);

/** What is left of the award when the employee resigns, by years of service. */
const RESIGNED: Readonly<Record<string, readonly (readonly [below: number, factor: number])[]>> = {
  SA: [
    [2, 0],
    [5, 1 / 3],
    [10, 2 / 3],
  ],
  KW: [
    [3, 0],
    [5, 1 / 2],
    [10, 2 / 3],
  ],
};

function factorFor(code: string, reason: string, years: number): number {
  if (reason === 'art80') return 0;
  const steps = reason === 'resign' ? own(RESIGNED, code) : undefined;
  return steps?.find(([below]) => years < below)?.[1] ?? 1;
}

/** The last day that counts: schemes that took the award's place end it earlier. */
function serviceEnd(d: CompanyData, code: string, lastDay: string): string {
  const saving = d.settings.gosi?.saving;
  if (code === 'OM' && saving?.on && isDate(saving.from) && lastDay >= saving.from) return addDays(saving.from, -1);
  return code === 'BH' && lastDay > '2024-02-29' ? '2024-02-29' : lastDay;
}

/** The end-of-service award at a last working day, for a reason of `EOS_R`. */
export function eosb(d: CompanyData, employee: Employee, lastDay: string, reason: string): EosAward {
  const code = country(d);
  const base = code === 'SA' ? eosWage(d, employee) : r2(employee.basic);
  const years = service(employee, serviceEnd(d, code, lastDay));
  // Outside Saudi Arabia nationals have their pension fund instead.
  const full = code !== 'SA' && employee.nat === code ? 0 : eosFull(d, base, years);
  const factor = factorFor(code, reason, years);
  return { wage: base, years: roundTo(years, 1000), full: r2(full), factor, amount: r2(full * factor) };
}
