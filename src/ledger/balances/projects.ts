import { S } from '../../kernel/state.ts';
import { r2 } from '../money.ts';
import { type LedgerFilter, lineCC } from './balances.ts';
import { add, journalTotals } from './journal.ts';

export interface ProjectProfit {
  rev: number;
  cost: number;
  margin: number;
}

/** Revenue and cost of all projects with postings, from one pass over the journal. */
export function projectMap({ cc = '', ...period }: Pick<LedgerFilter, 'from' | 'to' | 'cc'> = {}): Map<string, ProjectProfit> {
  // Costs are added up as debits, revenue as credits.
  const totalsIn = journalTotals(`projects ${cc}`, () => {
    const types = new Map(S.accounts.map((account) => [account.code, account.type]));
    const centreOf = cc ? lineCC() : undefined;
    return (totals, lines) => {
      for (const line of lines) {
        if (!line.proj || (centreOf && centreOf(line) !== cc)) continue;
        const type = types.get(line.acc);
        const cost = line.dr - line.cr;
        add(totals, line.proj, type === 'expense' ? cost : 0, type === 'revenue' ? -cost : 0);
      }
    };
  });
  return new Map(
    [...totalsIn(period, false)].map(([id, { dr, cr }]) => {
      const [rev, cost] = [r2(cr), r2(dr)];
      return [id, { rev, cost, margin: r2(rev - cost) }];
    }),
  );
}
