/*
 * Gives the dashboard two alerts, one for expense accounts well over budget and one for expense
 * claims that wait for approval. install() registers both functions, and each returns undefined
 * when there is nothing to tell or the user may not open the screen the alert leads to.
 */
import { S } from '../kernel/state.ts';
import { counted, L, nm } from '../kernel/texts.ts';
import { fyStartFor, ymOf } from '../ledger/dates.ts';
import { fmt, r2 } from '../ledger/money.ts';
import { addAlerts, type DashboardAlert } from '../reports/dashboards/alerts.ts';
import { canRoute } from '../tenancy/rights.ts';
import { bgCompare, bgOf } from './budgets/budgets.ts';

/** What the dashboard tells about budgets and expense claims. */

/** Expense accounts that are more than a tenth over the company's budget. */
function overBudget(asOf: string): DashboardAlert | undefined {
  const fy = fyStartFor(asOf);
  if (!bgOf(fy) || !canRoute('budget')) return undefined;
  // Compares the months up to that of asOf. With a budget of 1,000 the limit is 1,100: spending
  // 1,100 gives no alert, 1,100.01 does. Accounts without a budget above zero are left out.
  const over = bgCompare(fy, ymOf(asOf)).filter(({ a, bud, act }) => a.type === 'expense' && bud > 0 && act > r2(1.1 * bud));
  if (!over.length) return undefined;
  // Names the first three in the order of the comparison, while the title counts them all: five
  // accounts give a count of 5 and three names.
  const names = over.slice(0, 3).map(({ a, pct = 0 }) => `${nm(a)} +${fmt(pct, 0)}%`);
  return {
    s: 'warn',
    ic: 'target',
    t: counted(
      over.length,
      [
        'حساب مصروفات تجاوز الموازنة بأكثر من 10%',
        'حسابا مصروفات تجاوزا الموازنة بأكثر من 10%',
        '# حسابات مصروفات تجاوزت الموازنة بأكثر من 10%',
        '# حساب مصروفات تجاوز الموازنة بأكثر من 10%',
      ],
      ['1 expense account is over budget by more than 10%', '# expense accounts are over budget by more than 10%'],
    ),
    d: names.join(L('، ', ', ')),
    go: 'budget',
  };
}

function waitingClaims(): DashboardAlert | undefined {
  const n = S.claims.filter(({ status }) => status === 'sub').length;
  if (!n || !canRoute('claims')) return undefined;
  const t = counted(
    n,
    [
      'مطالبة مصروفات بانتظار الاعتماد',
      'مطالبتا مصروفات بانتظار الاعتماد',
      '# مطالبات مصروفات بانتظار الاعتماد',
      '# مطالبة مصروفات بانتظار الاعتماد',
    ],
    ['1 expense claim awaiting approval', '# expense claims awaiting approval'],
  );
  return { s: 'warn', ic: 'receipt', t, d: '', go: 'claims' };
}

export function install(): void {
  addAlerts('budgets', overBudget);
  addAlerts('expense claims', waitingClaims);
}
