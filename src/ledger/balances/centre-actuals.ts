/*
 * Adds up posted revenue and cost lines by cost centre in one pass, leaving out entries that close
 * a year whatever the filter says.
 */
import { acc } from '../lookups.ts';
import { eachLine, type LedgerFilter, lineCC } from './balances.ts';

export interface Actuals {
  rev: number;
  cost: number;
}

/** Revenue and costs by centre. `NO_CENTRE` has those without one. */
export type CentreActuals = ReadonlyMap<string, Actuals>;
export const NO_CENTRE = '_';

export function ccActuals(filter: LedgerFilter): CentreActuals {
  const actuals = new Map<string, Actuals>();
  const centreOf = lineCC();
  eachLine(
    (line) => {
      const type = acc(line.acc)?.type;
      if (type !== 'revenue' && type !== 'expense') return;
      // A line without its own centre falls back on its project's before it lands here.
      const centre = centreOf(line) || NO_CENTRE;
      const sums = actuals.get(centre) ?? { rev: 0, cost: 0 };
      // A debit of 30 on revenue lowers `rev` by 30.
      if (type === 'revenue') sums.rev += line.cr - line.dr;
      else sums.cost += line.dr - line.cr;
      actuals.set(centre, sums);
    },
    { ...filter, closing: false },
  );
  return actuals;
}
