/*
 * Builds the balance sheet at the end of a date and registers it as the report 'bs'.
 * financialPosition collects the ledger balances, moves payments in advance to their own side, and
 * sorts the accounts into blocks for assets, liabilities and equity. Open results are added to
 * equity separately, because revenue and expense accounts aren't gathered into a block of their
 * own. positionReport turns the blocks into lines, checks that both sides agree, and exports the
 * same rows. The blocks hold finished lines as well as raw rows, so screen and CSV come from one
 * calculation.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { ADVANCES, type Advances, advancesOn, withAdvances } from '../../ledger/balances/advances.ts';
import { type BalanceMap, balMap, signed } from '../../ledger/balances/balances.ts';
import { openResults } from '../../ledger/balances/open-results.ts';
import { acc, descendants, inCodeOrder } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import type { Account, AccountType } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { type DatedOptions, dateBar, dayText, REP, type ReportResult } from '../catalogue.ts';
import { amountLine, checkLine, coded, type StatementLine, statement, totalLabel } from './statement.ts';

interface GroupRow {
  /** Payments in advance have none of their own. */
  account?: Account;
  name: string;
  amount: number;
}

/** A group of accounts. */
export interface GroupBlock {
  /** A heading and one line per account. */
  lines: StatementLine[];
  /**
   * Absent in an empty block. The report also skips it for equity, whose total has to include the
   * open results.
   */
  subtotal?: StatementLine;
  total: number;
  /**
   * Includes accounts without a balance, since others() uses this list to tell which accounts
   * already have a place.
   */
  accounts: readonly Account[];
  /** Those with a balance. */
  rows: GroupRow[];
}

/** The balances at the end of a date, payments in advance on their own side. */
interface Balances {
  /**
   * Already adjusted by withAdvances, so receivables of 900 with an advance of 250 stand here as
   * 900. ledgerRemark subtracts the advance again to show the 650 of the ledger.
   */
  map: BalanceMap;
  advances: Readonly<Advances>;
}

const advanceRows = ({ role }: Readonly<Account>, { advances }: Balances): GroupRow[] =>
  ADVANCES.filter(({ beside }) => beside === role).map((line) => ({ name: nm(line), amount: advances[line.key] }));

/** What the ledger has on the account of customers or suppliers, where payments in advance lower it. */
const ledgerRemark = ({ account, amount }: GroupRow, { advances }: Balances): StatementLine[] =>
  ADVANCES.filter(({ within, key }) => within === account?.role && advances[key]).map(({ key }) => ({
    label: html`${L('رصيد الحساب في الدفاتر ', 'The ledger has ')}${M(r2(amount - advances[key]))}${L(' بعد طرح الدفعات المقدمة', ' after payments in advance')}`,
    cls: 'sub',
    indent: 2,
  }));

function block(name: string, accounts: readonly Account[], balances: Balances): GroupBlock {
  // Sorts a copy, because the list is read-only. Each account is followed by the advances that
  // belong beside it, and zero rows are dropped only afterwards. An advance of 40 is therefore
  // shown even if the account next to it has no balance.
  const rows = [...accounts]
    .sort(inCodeOrder)
    .flatMap((account): GroupRow[] => [
      { account, name: nm(account), amount: signed(account.code, balances.map.get(account.code)) },
      ...advanceRows(account, balances),
    ])
    .filter((row) => row.amount);
  const amount = sum(rows, (row) => row.amount);
  return {
    lines: [
      { label: name, cls: 'hdr' },
      ...rows.flatMap((row) => [
        amountLine(row.account ? coded(row.account) : row.name, row.amount, { indent: 1 }),
        ...ledgerRemark(row, balances),
      ]),
    ],
    subtotal: amountLine(totalLabel(name), amount, { cls: 'tot', indent: 1 }),
    total: amount,
    accounts,
    rows,
  };
}

/**
 * Shared by every place that has nothing to show, so it must not be changed. It adds no lines and
 * a total of 0.
 */
const NOTHING: GroupBlock = { lines: [], total: 0, accounts: [], rows: [] };

/** The group block of a header account, with all posting accounts below it. */
function groupBlock(code: string, balances: Balances): GroupBlock {
  // A company may lack this header. Accounts of the type then have no known group and are picked
  // up by others().
  const group = acc(code);
  if (!group) return NOTHING;
  const below = new Set(descendants(code));
  return block(
    nm(group),
    S.accounts.filter((account) => account.postable && below.has(account.code)),
    balances,
  );
}

/** Accounts that a company keeps outside the groups of the standard chart. Without them the statement doesn't balance. */
function others(name: string, type: AccountType, shown: readonly GroupBlock[], balances: Balances): GroupBlock {
  // Accounts are compared as objects, not by code. This works because both lists are filtered from
  // S.accounts.
  const known = new Set(shown.flatMap(({ accounts }) => accounts));
  const found = block(
    name,
    S.accounts.filter((account) => account.postable && account.type === type && !known.has(account)),
    balances,
  );
  // Unlike the standard groups, this one disappears when it has no rows, heading and total
  // included.
  return found.rows.length ? found : NOTHING;
}

export interface FinancialPosition {
  assets: GroupBlock[];
  liabilities: GroupBlock[];
  equity: GroupBlock[];
  /** Results of earlier fiscal years that are not closed to retained earnings. */
  unclosed: number;
  /** The same for the present year. */
  profit: number;
  totalAssets: number;
  totalLiabilities: number;
  totalEquity: number;
}

/** The balance sheet at the end of a date. */
export function financialPosition(to: string): FinancialPosition {
  // The advances must be known before the balances are adjusted, and both must be of the same
  // date, or the two sides would disagree.
  const advances = advancesOn([to])(to);
  const balances = { advances, map: withAdvances(balMap({ to }), advances) };
  const groups = (codes: readonly string[], name: string, type: AccountType): GroupBlock[] => {
    // The standard groups are built first, since the last block takes what they leave over.
    const known = codes.map((code) => groupBlock(code, balances));
    return [...known, others(name, type, known, balances)];
  };
  const assets = groups(['11', '12'], L('أصول أخرى', 'Other assets'), 'asset');
  const liabilities = groups(['21', '22'], L('التزامات أخرى', 'Other liabilities'), 'liability');
  const equity = groups(['3'], L('حقوق ملكية أخرى', 'Other equity'), 'equity');
  // Both results are part of equity, though no account holds them yet. With 700 from earlier
  // years, 20 from this one and no equity accounts, total equity is 720.
  const { profit, former: unclosed } = openResults(to);
  const totalOf = (blocks: readonly GroupBlock[]): number => sum(blocks, (group) => group.total);
  return {
    assets,
    liabilities,
    equity,
    unclosed,
    profit,
    totalAssets: totalOf(assets),
    totalLiabilities: totalOf(liabilities),
    totalEquity: r2(totalOf(equity) + unclosed + profit),
  };
}

function positionReport(options: DatedOptions): ReportResult {
  // A position is taken at one date, so the start of the period isn't used.
  const { to } = options;
  const position = financialPosition(to);
  // Equity doesn't go through this helper: its lines are followed by the two results and then by
  // one total.
  const linesOf = (blocks: readonly GroupBlock[]): StatementLine[] =>
    blocks.flatMap(({ lines, subtotal }) => [...lines, ...(subtotal ? [subtotal] : [])]);
  // Rounded before it is compared, and a difference of up to half a unit still counts as balanced.
  // With assets of 1150, liabilities of 250 and equity of 900 it is 0.
  const difference = r2(position.totalAssets - position.totalLiabilities - position.totalEquity);
  const blocks = [...position.assets, ...position.liabilities, ...position.equity];
  const rows = blocks.flatMap((group) => group.rows);
  // Keyed by the account object and read only for accounts. Advances have no account and are
  // exported from `rows` directly.
  const amounts = new Map(rows.map((row) => [row.account, row.amount]));
  return {
    title: L('قائمة المركز المالي', 'Balance sheet'),
    period: dayText(to),
    bar: dateBar(options, true),
    body: html`
      ${statement(
        [L('البند', 'Line'), L('المبلغ', 'Amount'), ''],
        [
          ...linesOf(position.assets),
          amountLine(L('إجمالي الأصول', 'Total assets'), position.totalAssets, { cls: 'grand' }),
          ...linesOf(position.liabilities),
          amountLine(L('إجمالي الالتزامات', 'Total liabilities'), position.totalLiabilities, { cls: 'tot' }),
          ...position.equity.flatMap(({ lines }) => lines),
          amountLine(L('أرباح سنوات سابقة غير مُقفلة', 'Unclosed prior-year results'), position.unclosed, { indent: 1 }),
          amountLine(L('صافي ربح السنة الحالية', 'Current year profit'), position.profit, { indent: 1 }),
          amountLine(L('إجمالي حقوق الملكية', 'Total equity'), position.totalEquity, { cls: 'tot' }),
          amountLine(
            L('إجمالي الالتزامات وحقوق الملكية', 'Total liabilities and equity'),
            r2(position.totalLiabilities + position.totalEquity),
            { cls: 'grand' },
          ),
        ],
      )}
      ${checkLine(
        Math.abs(difference) <= halfUnit(),
        L('القائمة متوازنة: الأصول = الالتزامات + حقوق الملكية', 'Balanced: assets = liabilities + equity'),
        html`
          ${L('فرق غير متوازن: ', 'Out of balance by ')}
          <span class="num">${fmt(difference)}</span>
        `,
      )}
    `,
    csv: {
      name: 'balance-sheet.csv',
      head: ['code', 'account', 'balance'],
      rows: [
        ...S.accounts
          .filter((account) => amounts.has(account))
          .map((account) => [account.code, nm(account), amounts.get(account)]),
        ...rows.filter(({ account }) => !account).map(({ name, amount }) => ['', name, amount]),
        ['', 'Current year profit', position.profit],
        ['', 'Prior years', position.unclosed],
      ],
    },
  };
}

export function install(): void {
  REP['bs'] = positionReport;
}
