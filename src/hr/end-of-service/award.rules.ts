import { daysBetween } from '../../ledger/dates.ts';
import { own } from '../tables.rules.ts';

/** Days of service, first and last day included. */
export const serviceDays = (first: string | undefined, last: string): number =>
  first && last >= first ? daysBetween(first, last) + 1 : 0;

/** The end-of-service award by the labour law of each country, in monthly wages; a month has 30 days. */
interface AwardLaw {
  /** For each of the first years, and how many years those are. */
  first: number;
  firstYears: number;
  /** For each later year. */
  later: number;
  /** Years of service before which nothing is due. */
  least?: number;
  /** The highest award. */
  most?: number;
}

const SAUDI: AwardLaw = { first: 1 / 2, firstYears: 5, later: 1 };
const NONE: AwardLaw = { first: 0, firstYears: 0, later: 0 };

const LAWS: Readonly<Record<string, AwardLaw>> = {
  SA: SAUDI,
  AE: { first: 21 / 30, firstYears: 5, later: 1, least: 1, most: 24 },
  OM: { first: 1, firstYears: 0, later: 1 },
  QA: { first: 21 / 30, firstYears: 0, later: 21 / 30, least: 1 },
  BH: { first: 1 / 2, firstYears: 3, later: 1 },
  KW: { first: 15 / 30, firstYears: 5, later: 1, most: 18 },
  JO: NONE,
  EG: NONE,
};

export interface FullAward {
  /** The years that count at the first rate and at the later one, with the award for them. */
  first: { years: number; amount: number };
  later: { years: number; amount: number };
  /** Both together, at most the highest award. */
  amount: number;
}

/** The award before any factor for the reason. */
export function fullAward(country: string, wage: number, service: number): FullAward {
  const law = own(LAWS, country) ?? SAUDI;
  const years = service < (law.least ?? 0) ? 0 : service;
  const [first, later] = [Math.min(years, law.firstYears), Math.max(years - law.firstYears, 0)];
  const [firstAmount, laterAmount] = [wage * law.first * first, wage * law.later * later];
  const amount = firstAmount + laterAmount;
  return {
    first: { years: first, amount: firstAmount },
    later: { years: later, amount: laterAmount },
    amount: law.most ? Math.min(amount, law.most * wage) : amount,
  };
}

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

export function awardFactor(country: string, reason: string, years: number): number {
  if (reason === 'art80') return 0;
  const steps = reason === 'resign' ? own(RESIGNED, country) : undefined;
  return steps?.find(([below]) => years < below)?.[1] ?? 1;
}
