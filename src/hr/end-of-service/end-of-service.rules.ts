import { addDays } from '../../ledger/dates.ts';
import { roundTo } from '../../ledger/money.ts';
import type { CompanyData, Employee } from '../../ledger/records.ts';
import { country, isDate, number, service, set, toMoney, wage } from '../basics.rules.ts';
import { awardFactor, fullAward } from './award.rules.ts';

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
  set(d).eosWage === 'basic' ? toMoney(d, number(employee.basic) + number(employee.housing)) : wage(employee);

export const eosFull = (d: CompanyData, wage: number, years: number): number => fullAward(country(d), wage, years).amount;

/** The last day that counts: schemes that took the award's place end it earlier. */
function serviceEnd(d: CompanyData, code: string, lastDay: string): string {
  const saving = d.settings.gosi?.saving;
  if (code === 'OM' && saving?.on && isDate(saving.from) && lastDay >= saving.from) return addDays(saving.from, -1);
  return code === 'BH' && lastDay > '2024-02-29' ? '2024-02-29' : lastDay;
}

/** The end-of-service award at a last working day, for a reason of `EOS_R`. */
export function eosb(d: CompanyData, employee: Employee, lastDay: string, reason: string): EosAward {
  const code = country(d);
  const base = code === 'SA' ? eosWage(d, employee) : toMoney(d, employee.basic);
  const years = service(employee, serviceEnd(d, code, lastDay));
  // Outside Saudi Arabia nationals have their pension fund instead.
  const full = code !== 'SA' && employee.nat === code ? 0 : eosFull(d, base, years);
  const factor = awardFactor(code, reason, years);
  return { wage: base, years: roundTo(years, 1000), full: toMoney(d, full), factor, amount: toMoney(d, full * factor) };
}
