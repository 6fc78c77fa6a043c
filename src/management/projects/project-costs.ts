import { S } from '../../kernel/state.ts';
import { balMap, eachLine, type LedgerFilter, signed } from '../../ledger/balances/balances.ts';
import { todayISO, ymOf } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Account, Project } from '../../ledger/records.ts';
import { pmBudgetLines } from './earned-value.ts';

/** What projects have cost, by account and by month. */

export interface ProjectCostRow {
  id: string;
  a: Account;
  act: number;
  bud: number;
}

/** Cost to date by account, the largest first. With the budget, also accounts that have only a budget. */
export function pmCostBy(project: Readonly<Project>, withBudget = false): ProjectCostRow[] {
  const balances = balMap({ proj: project.id, to: todayISO() });
  const lines = pmBudgetLines(project);
  return S.accounts
    .filter(({ postable, type }) => postable && type === 'expense')
    .map((a) => ({
      id: a.code,
      a,
      act: signed(a.code, balances.get(a.code)),
      bud: sum(
        lines.filter(({ acc }) => acc === a.code),
        ({ amt }) => amt,
      ),
    }))
    .filter(({ act, bud }) => act || (withBudget && bud))
    .sort((a, b) => b.act - a.act || b.bud - a.bud);
}

/** The cost of each project by month, from one pass over the journal. */
export function costByMonth(o: LedgerFilter = {}): Map<string, Map<string, number>> {
  const expenses = new Set(S.accounts.filter(({ type }) => type === 'expense').map(({ code }) => code));
  const costs = new Map<string, Map<string, number>>();
  eachLine(
    ({ proj, acc, dr, cr }, { date }) => {
      if (!proj || !expenses.has(acc)) return;
      const months = costs.get(proj) ?? new Map<string, number>();
      costs.set(proj, months.set(ymOf(date), r2((months.get(ymOf(date)) ?? 0) + dr - cr)));
    },
    { ...o, closing: false },
  );
  return costs;
}
