import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { r2 } from '../money.ts';
import { add, type LedgerFilter, lineCC, readJournal, totalsIn } from './balances.ts';

export interface ProjectProfit {
  rev: number;
  cost: number;
  margin: number;
}

/** The journal by project, with its costs as debits and its revenue as credits. */
const journalOf = readOnce((cc: string) => {
  const types = new Map(S.accounts.map((account) => [account.code, account.type]));
  const centreOf = cc ? lineCC() : undefined;
  return readJournal((totals, lines) => {
    for (const line of lines) {
      if (!line.proj || (centreOf && centreOf(line) !== cc)) continue;
      const type = types.get(line.acc);
      const amount = line.dr - line.cr;
      add(totals, line.proj, type === 'expense' ? amount : 0, type === 'revenue' ? -amount : 0);
    }
  });
});

/** Revenue and cost of all projects with postings, in one pass over the journal. */
export function projectMap({ cc = '', ...period }: Pick<LedgerFilter, 'from' | 'to' | 'cc'> = {}): Map<string, ProjectProfit> {
  const totals = totalsIn(journalOf(cc), period, false);
  return new Map([...totals].map(([id, { dr, cr }]) => [id, { rev: r2(cr), cost: r2(dr), margin: r2(r2(cr) - r2(dr)) }]));
}
