import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { sum } from '../../ledger/money.ts';
import type { Account } from '../../ledger/records.ts';
import { financialPosition, type GroupBlock } from '../../reports/reports/position.ts';
import { isTrialBalance } from '../../tenancy/approvals/needed-approval.rules.ts';

type Figure = readonly [name: string, amount: number];

interface TakeoverFigures {
  figures: readonly Figure[];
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
  const parties: Figure[] = [
    [L('على العملاء', 'Customers owe'), on(assets, ({ role }) => role === 'ar')],
    [L('للموردين', 'Suppliers are owed'), on(liabilities, ({ role }) => role === 'ap')],
  ];
  if (!S.entries.some(isTrialBalance)) {
    const advice = L(
      'قارنها بأرصدة العملاء والموردين في برنامجك السابق',
      'Compare them with the balances of customers and suppliers in your earlier program',
    );
    return { figures: parties, advice };
  }
  return {
    figures: [
      [L('النقد والبنوك', 'Cash and bank'), on(assets, ({ cash }) => cash)],
      ...parties,
      [L('إجمالي الأصول', 'Total assets'), totalAssets],
      [L('ربح السنة', 'Profit of the year'), profit],
    ],
    profit,
    advice: L(
      'قارنها بقائمة المركز المالي وقائمة الدخل في برنامجك السابق',
      'Compare them with the balance sheet and the income statement of your earlier program',
    ),
  };
}
