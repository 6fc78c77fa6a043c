/*
 * Turns the result of a consolidation into an income statement, a statement of financial position
 * and a row of key figures. consolidatedStatements does the arithmetic once: it sorts the accounts
 * of T by type, groups and rounds them, and derives profit and funding. The two statement
 * functions merely lay out these numbers, so both show the same profit. T holds debits as positive
 * and credits as negative amounts, and the sign is turned here for the types that normally stand
 * in credit.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, ltr, nm, periodText } from '../../kernel/texts.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import type { AccountType } from '../../ledger/records.ts';
import { amountLine, type StatementLine, statement } from '../../reports/reports/statement.ts';
import { kpis, M } from '../../shell/cells.ts';
import { CNX, type ConsolidationResult } from './consolidation.ts';

/** The consolidated statements, with accounts summed by the first two characters of their codes. */

interface StatementGroup {
  /**
   * Two characters of an account code, or the full key of an entry in CNX.
   */
  key: string;
  amount: number;
}

export interface ConsolidatedStatements {
  /** Credits are positive in revenue, liabilities and equity. */
  groups: Record<AccountType, StatementGroup[]>;
  /**
   * Sums of the rounded groups, so a total agrees with the lines above it.
   */
  totals: Record<AccountType, number>;
  /**
   * The profit of the whole group, before the share of minorities is taken off.
   */
  profit: number;
  /** The part of the profit that belongs to the owners of the parent. */
  parentProfit: number;
  /** Liabilities, equity and the profit of the period. */
  funding: number;
  isBalanced: boolean;
}

/**
 * Each type gets its entry even without accounts, so a group can be empty but is not absent.
 */
const TYPES: readonly AccountType[] = ['asset', 'liability', 'equity', 'revenue', 'expense'];

const isDebit = (type: AccountType): boolean => type === 'asset' || type === 'expense';

export function consolidatedStatements({ T, info, nciPL }: ConsolidationResult): ConsolidatedStatements {
  const found = new Map(TYPES.map((type) => [type, new Map<string, number>()]));
  for (const [code, amount] of T) {
    // A key of CNX brings its own type and stays whole; it must be looked up first, since cutting
    // it to two characters would lose its name. Accounts 4101 and 4102 both fall under 41.
    const own = CNX[code];
    const [type, key] = own ? [own.type, code] : [info(code).type, code.slice(0, 2)];
    const ofType = found.get(type);
    // A revenue of -500 in T becomes 500 here, while an asset of 500 stays as it is. Contrary
    // balances come out negative.
    ofType?.set(key, (ofType.get(key) ?? 0) + (isDebit(type) ? amount : -amount));
  }
  // Rounding waits until a group is complete, so that the fractions of single accounts don't add
  // up to an error.
  const groupsOf = (type: AccountType): StatementGroup[] =>
    [...(found.get(type) ?? [])].map(([key, amount]) => ({ key, amount: r2(amount) })).sort((a, b) => (a.key < b.key ? -1 : 1));
  // The cast is needed because Object.fromEntries forgets which keys it was given.
  const byType = <V>(of: (type: AccountType) => V) =>
    Object.fromEntries(TYPES.map((type) => [type, of(type)])) as Record<AccountType, V>;

  const groups = byType(groupsOf);
  const totals = byType((type) => sum(groups[type], ({ amount }) => amount));
  const profit = r2(totals.revenue - totals.expense);
  // The period's profit still sits in revenue and expenses, so equity lacks it. With liabilities
  // of 200, equity of 300 and a profit of 100, funding is 600 and must match the assets.
  const funding = r2(totals.liability + totals.equity + profit);
  // A difference of up to 1 passes as balanced, which leaves room for groups that are rounded one
  // by one. The owners' share is what remains after nciPL: 100 less 20 gives 80.
  return {
    groups,
    totals,
    profit,
    funding,
    parentProfit: r2(profit - nciPL),
    isBalanced: Math.abs(totals.asset - funding) <= 1,
  };
}

/** The name of an account, or of a key beside the accounts. */
export const nameOfKey = (code: string, { info }: ConsolidationResult): string => nm(CNX[code] ?? info(code));

const heading = (label: string): StatementLine => ({ label, cls: 'hdr' });

/**
 * Groups that would show as zero are left out, but the heading stays even when none remain.
 */
function section(title: string, groups: readonly StatementGroup[], result: ConsolidationResult): StatementLine[] {
  const shown = groups.filter(({ amount }) => Math.abs(amount) >= halfUnit());
  return [heading(title), ...shown.map(({ key, amount }) => amountLine(nameOfKey(key, result), amount, { indent: 1 }))];
}

const panel = (title: string, note: string, lines: readonly StatementLine[], warning?: Html | false): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${title}</h2>
      <small>${note}</small>
    </header>
    ${statement([L('البند', 'Line'), L('المبلغ', 'Amount')], lines)}
    ${warning}
  </section>
`;

/**
 * The last two lines split the profit above them and add up to it.
 */
function incomeStatement(result: ConsolidationResult, { groups, profit, parentProfit }: ConsolidatedStatements): Html {
  const { from, to, pres, nciPL } = result;
  return panel(L('قائمة الدخل الموحدة', 'Consolidated income statement'), `${periodText(from, to)} · ${ltr(pres)}`, [
    ...section(L('الإيرادات', 'Revenue'), groups.revenue, result),
    ...section(L('المصروفات', 'Expenses'), groups.expense, result),
    amountLine(L('صافي الربح الموحد', 'Consolidated profit'), profit, { cls: 'grand' }),
    amountLine(L('العائد لمساهمي الشركة الأم', 'Attributable to owners of the parent'), parentProfit),
    amountLine(L('حقوق الأقلية (غير المسيطرة)', 'Non-controlling interests'), nciPL),
  ]);
}

/**
 * The minority line only tells how much of the amounts above belongs to others; it is not added to
 * funding. The warning appears below the table, and the figures stay visible.
 */
function financialPosition(result: ConsolidationResult, statements: ConsolidatedStatements): Html {
  const { groups, totals, profit, funding, isBalanced } = statements;
  return panel(
    L('قائمة المركز المالي الموحدة', 'Consolidated financial position'),
    L('في ', 'At ') + ltr(result.to),
    [
      ...section(L('الأصول', 'Assets'), groups.asset, result),
      amountLine(L('إجمالي الأصول', 'Total assets'), totals.asset, { cls: 'grand' }),
      ...section(L('الالتزامات', 'Liabilities'), groups.liability, result),
      ...section(L('حقوق الملكية', 'Equity'), groups.equity, result),
      amountLine(L('صافي ربح الفترة', 'Profit for the period'), profit),
      amountLine(L('منها حقوق الأقلية', 'of which non-controlling interests'), result.nciEq, { cls: 'sub' }),
      amountLine(L('إجمالي الالتزامات وحقوق الملكية', 'Total liabilities and equity'), funding, { cls: 'grand' }),
    ],
    !isBalanced &&
      html`
        <div class="err">
          ${L('القائمة غير متوازنة: راجع أسعار الصرف والاستبعادات', 'Not balanced: check exchange rates and eliminations')}
        </div>
      `,
  );
}

/** The profit of each company, and the revenue that was eliminated. */
function companyFigures({ per, elim, info, pres }: ConsolidationResult): Html {
  const companies = [...per.values()].map(({ company, plT, own, cur }) => {
    // The currency is named only for books kept in another one than the statements.
    const currency = cur === pres ? '' : ` · ${ltr(cur)}`;
    return [nm(company), M(plT, 0), L('ربح الفترة · ملكية ', 'Profit · owned ') + ltr(`${own}%`) + currency] as const;
  });
  // Taking revenue away is a debit, so these amounts are already positive and need no change of
  // sign. Other accounts in the eliminations count as 0.
  const revenue = sum([...elim], ([code, amount]) => (info(code).type === 'revenue' ? amount : 0));
  return kpis([
    ...companies,
    [L('الاستبعادات', 'Eliminations'), M(revenue, 0), L('إيرادات بين شركات المجموعة', 'Intra-group revenue')],
  ]);
}

/** The tab with the statements. */
export function statementsTab(result: ConsolidationResult): Html {
  const statements = consolidatedStatements(result);
  return html`
    <div class="cols">
      ${incomeStatement(result, statements)}
      ${financialPosition(result, statements)}
    </div>
    ${companyFigures(result)}
  `;
}
