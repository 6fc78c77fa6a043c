import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { monthEnd, monthsFrom, ymAdd, ymOf } from '../../ledger/dates.ts';
import { inCodeOrder } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { isResult } from '../../ledger/posting/closings.ts';
import type { Account } from '../../ledger/records.ts';
import './budgets.rules.ts';
import type { Budget } from './budgets.rules.ts';

/** Budgets by fiscal year and cost centre, and what has become of them. */

const bgKey = (fy: string, cc = ''): string => (cc ? `${fy}@${cc}` : fy);

/** The budget of the fiscal year that begins on that day: of a cost centre, or of the whole company. */
export const bgOf = (fy: string, cc?: string): Readonly<Budget> | undefined => S.budgets?.[bgKey(fy, cc)];

/** The twelve months of the fiscal year that begins on that day. */
export const bgMonths = (fy: string): string[] => monthsFrom(ymOf(fy), 12);

/** Accounts of the income statement, in the order of their codes. */
const resultAccounts = (isShown: (account: Account) => unknown = () => true): Account[] =>
  S.accounts.filter((account) => account.postable && isResult(account) && isShown(account)).sort(inCodeOrder);

/** The accounts that a budget can have: those in use, and those that it has had since before they were deactivated. */
export const bgAccs = (budget?: Readonly<Budget>): Account[] =>
  resultAccounts(({ active, code }) => active || budget?.lines[code]);

/** An account's amount in the month of that index. */
export const bgVal = (budget: Readonly<Budget> | undefined, code: string, month: number): number =>
  Number(budget?.lines[code]?.[month]) || 0;

export interface BudgetVarianceRow {
  a: Account;
  bud: number;
  act: number;
  /** Actual less budget. */
  varc: number;
  /** The variance in percent of the budget; none without a budget. */
  pct: number | undefined;
  /** Whether the variance is good for the company. */
  fav: boolean;
}

/**
 * Compares the actual amounts with the budget, from the start of the fiscal year through a month; all of the year when
 * the month lies outside. Accounts without either are left out.
 */
export function bgCompare(fy: string, upto: string, cc = ''): BudgetVarianceRow[] {
  const months = bgMonths(fy);
  const count = months.indexOf(upto) + 1 || 12;
  const budget = bgOf(fy, cc);
  const actuals = balMap({ from: `${months[0]}-01`, to: monthEnd(months[count - 1] as string), cc });
  return resultAccounts()
    .map((a): BudgetVarianceRow => {
      const bud = sum(months.slice(0, count), (month) => bgVal(budget, a.code, months.indexOf(month)));
      const act = signed(a.code, actuals.get(a.code));
      const varc = r2(act - bud);
      const pct = bud ? (varc / Math.abs(bud)) * 100 : undefined;
      return { a, bud, act, varc, pct, fav: a.type === 'revenue' ? varc >= 0 : varc <= 0 };
    })
    .filter(({ bud, act }) => bud || act);
}

/** A year's amount in twelve equal parts; the last one takes what is left over. */
export function spreadYear(amount: number): number[] {
  // Rounding to six places first corrects quotients such as 0.29, whose hundredfold is stored slightly too low.
  const each = Math.floor(Number(((amount / 12) * 100).toFixed(6))) / 100;
  return [...Array<number>(11).fill(each), r2(amount - 11 * each)];
}

/** Last year's actual amounts by account and month, raised or cut by a rate in percent. */
export function lastYear(fy: string, cc: string, rate: number): Map<string, number[]> {
  const months = bgMonths(fy).map((month) => {
    const before = ymAdd(month, -12);
    return balMap({ from: `${before}-01`, to: monthEnd(before), cc });
  });
  const raised = (code: string): number[] => months.map((balances) => r2(signed(code, balances.get(code)) * (1 + rate / 100)));
  return new Map(bgAccs().map(({ code }) => [code, raised(code)]));
}

/** Stores a budget in place of the earlier one. Accounts without an amount are left out. */
export function saveBudget(fy: string, cc: string, figures: ReadonlyMap<string, readonly number[]>): void {
  const rounded = [...figures].map(([code, amounts]) => [code, amounts.map(r2)] as const);
  const lines = Object.fromEntries(rounded.filter(([, amounts]) => amounts.some(Boolean)));
  if (!Object.keys(lines).length) fail('أدخل رقماً واحداً على الأقل', 'Enter at least one figure');

  const budget: Budget = { fy, lines, at: nowISO(), ...(cc && { cc }) };
  keep(S).budgets = { ...S.budgets, [bgKey(fy, cc)]: budget };
  audit('edit', 'budget', [fy.slice(0, 4), cc].filter(Boolean).join(' '));
}
