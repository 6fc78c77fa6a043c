/*
 * Sorts journal lines that carry a project by the type of their account, then turns each project's
 * debit and credit totals into cost, revenue and margin.
 */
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
    // Without a cost centre there is no test, so project lines of every centre count.
    const centreOf = cc ? lineCC() : undefined;
    return (totals, lines) => {
      const own = lines.filter((line) => line.proj && (!centreOf || centreOf(line) === cc));
      for (const { proj, acc, dr, cr } of own) {
        const type = types.get(acc);
        // A refund of 30 debited to revenue adds -30 to revenue, not 30 to cost; accounts of other
        // types add 0 to both.
        add(totals, proj, type === 'expense' ? dr - cr : 0, type === 'revenue' ? cr - dr : 0);
      }
      return own.length > 0;
    };
  });
  return new Map(
    [...totalsIn(period, false)].map(([id, { dr, cr }]) => {
      const [rev, cost] = [r2(cr), r2(dr)];
      // Taken from the two amounts as returned, so the three figures agree.
      return [id, { rev, cost, margin: r2(rev - cost) }];
    }),
  );
}
