import { S } from '../../kernel/state.ts';
import { r2 } from '../money.ts';
import { eachLine, type LedgerFilter } from './balances.ts';

export interface ProjectProfit {
  rev: number;
  cost: number;
  margin: number;
}

/** Revenue and cost of all projects with postings, in one pass over the journal. */
export function projectMap(o: LedgerFilter = {}): Map<string, ProjectProfit> {
  const types = new Map(S.accounts.map((account) => [account.code, account.type]));
  const map = new Map<string, ProjectProfit>();
  eachLine(
    (line) => {
      if (!line.proj) return;
      const own = map.get(line.proj) ?? { rev: 0, cost: 0, margin: 0 };
      const type = types.get(line.acc);
      if (type === 'revenue') own.rev += line.cr - line.dr;
      if (type === 'expense') own.cost += line.dr - line.cr;
      map.set(line.proj, own);
    },
    { ...o, closing: false },
  );
  for (const own of map.values()) {
    own.rev = r2(own.rev);
    own.cost = r2(own.cost);
    own.margin = r2(own.rev - own.cost);
  }
  return map;
}
