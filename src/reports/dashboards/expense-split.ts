import type { Html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { type BalanceMap, profitFor, signed } from '../../ledger/balances/balances.ts';
import { ccActuals } from '../../ledger/balances/centre-actuals.ts';
import { projectMap } from '../../ledger/balances/projects.ts';
import { r2, sum } from '../../ledger/money.ts';
import { type ChartPart, donut, largestParts } from '../../shell/charts.ts';
import { seg } from '../../shell/tables/filters.ts';
import type { DashContext } from './dashboard-context.ts';
import { dxEmpty } from './stage.ts';

/** The overview's split of the expenses by account, cost centre or project. */

type Split = 'acc' | 'cc' | 'proj';

/** The colours of a pie: two accents, then lighter and lighter. */
const DX_PAL = ['c3', 'c4', 'c3-2', 'c4-2', 'c3-3', 'c4-3', 'faint'].map((color) => `var(--${color})`);

/** Gives each part the colour of its place. */
export const dxPal = (parts: readonly ChartPart[]): ChartPart[] =>
  parts.map((part, i) => ({ c: DX_PAL[i % DX_PAL.length] as string, ...part }));

const splits = ({ ccs, cc }: DashContext): (readonly [Split, string])[] => [
  ['acc', L('الحساب', 'Account')],
  ...(ccs.length && !cc ? [['cc', L('مركز التكلفة', 'Cost centre')] as const] : []),
  ...(S.projects.length ? [['proj', L('المشروع', 'Project')] as const] : []),
];

/** The split in force: the chosen one while the company has it. */
export const dxEby = (context: DashContext): Split => splits(context).find(([split]) => split === UI.dash.eby)?.[0] ?? 'acc';

export const dxEbySw = (context: DashContext, split: Split): Html | false => {
  const offered = splits(context);
  return offered.length > 1 && seg('dxeby', offered, split, { label: L('تقسيم المصروفات حسب', 'Split expenses by') });
};

/** What the parts leave of the total, unless it is next to nothing. */
const remainder = (k: string, total: number, parts: readonly ChartPart[]): ChartPart[] => {
  const v = r2(total - sum(parts, (part) => part.v));
  return v > 0.5 ? [{ k, v }] : [];
};

/** The expenses of the period, whose balances are given, in parts. */
export function dxExpenses({ from, to, ccs, f }: DashContext, split: Split, map: BalanceMap): ChartPart[] {
  if (split === 'acc')
    return S.accounts
      .filter(({ type, postable }) => type === 'expense' && postable)
      .map((account) => ({ k: nm(account), v: signed(account.code, map.get(account.code)) }));
  const { exp } = profitFor(map);
  if (split === 'cc') {
    const actuals = ccActuals({ from, to });
    const parts = ccs.map((centre) => ({ k: nm(centre), v: r2(actuals.get(centre.id)?.cost) }));
    return [...parts, ...remainder(L('بدون مركز تكلفة', 'No cost centre'), exp, parts)];
  }
  const profits = projectMap(f({ from, to }));
  const parts = S.projects.map((project) => ({ k: nm(project), v: profits.get(project.id)?.cost ?? 0 }));
  return [...parts, ...remainder(L('خارج المشاريع', 'Outside projects'), exp, parts)];
}

export function expensePie(context: DashContext, map: BalanceMap): Html {
  const parts = largestParts(dxExpenses(context, dxEby(context), map));
  return parts.length ? donut(dxPal(parts), L('المصروفات', 'Expenses')) : dxEmpty();
}
