import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { sum } from '../../ledger/money.ts';
import { isTrialBalance } from '../../ledger/posting/imported-balances.ts';
import type { Account } from '../../ledger/records.ts';
import { financialPosition, type GroupBlock } from '../../reports/reports/position.ts';

interface TakeoverFigures {
  figures: readonly (readonly [name: string, amount: number])[];
  profit?: number;
  /** With what to compare them. */
  advice: string;
}

/**
 * What the balance sheet says at the end of a day, in figures that an owner knows from the earlier program. Before its trial
 * balance has come, only those of customers and suppliers are complete.
 */
export function takeoverFigures(date: string): TakeoverFigures {
  const { assets, liabilities, totalAssets, profit } = financialPosition(date);
  const on = (groups: readonly GroupBlock[], isCounted: (account: Account) => boolean | undefined): number =>
    sum(groups, ({ rows }) => sum(rows, ({ account, amount }) => !!account && isCounted(account) && amount));
  const figures = [
    [L('النقد والبنوك', 'Cash and bank'), on(assets, ({ cash }) => cash)],
    [L('على العملاء', 'Customers owe'), on(assets, ({ role }) => role === 'ar')],
    [L('للموردين', 'Suppliers are owed'), on(liabilities, ({ role }) => role === 'ap')],
    [L('إجمالي الأصول', 'Total assets'), totalAssets],
    [L('ربح السنة', 'Profit of the year'), profit],
  ] as const;
  const isComplete = S.entries.some(isTrialBalance);
  const advice = isComplete
    ? L(
        'قارنها بقائمة المركز المالي وقائمة الدخل في برنامجك السابق',
        'Compare them with the balance sheet and the income statement of your earlier program',
      )
    : L(
        'قارنها بأرصدة العملاء والموردين في برنامجك السابق',
        'Compare them with the balances of customers and suppliers in your earlier program',
      );
  return isComplete ? { figures, profit, advice } : { figures: figures.slice(1, 3), advice };
}
