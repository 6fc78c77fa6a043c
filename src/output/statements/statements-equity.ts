/*
 * Works out how each kind of equity moved from the opening to the closing balance of the period,
 * and renders this as a table. fsEquity compares ledger balances at both ends and returns a column
 * per kind; equityTable turns these on their side, with a row per movement and a total at the end
 * of it.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { type BalanceMap, balMaps, profitFor } from '../../ledger/balances/balances.ts';
import { addDays } from '../../ledger/dates.ts';
import { inCodeOrder } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Period } from '../../reports/periods.ts';
import { counts, type Frame, figure, fsDate, type RowKind } from './statements-table.ts';

/** Statement of changes in equity. */

export interface EquityColumn {
  name: string;
  open: number;
  profit: number;
  /**
   * The remainder after profit: opening 1000, closing 1250 and profit 300 leave -50.
   */
  other: number;
  close: number;
}

export function fsEquity({ from, to }: Period): EquityColumn[] {
  // Balances on the day before the period, balances at its end, and the movements within it; the
  // last map serves for the profit alone.
  const [before, now, period] = balMaps([{ to: addDays(from, -1) }, { to }, { from, to }]);
  // Credit less debit; without a code or an entry in the map the balance is 0.
  const balance = (code: string | undefined, map: BalanceMap): number => {
    const sides = code && map.get(code);
    return sides ? r2(sides.cr - sides.dr) : 0;
  };
  const column = (name: string, open: number, close: number, profit = 0): EquityColumn => ({
    name,
    open,
    close,
    profit,
    other: r2(close - open - profit),
  });
  // filter returns a new array, so sorting it leaves the order of S.accounts alone.
  const accounts = S.accounts.filter((account) => account.postable && account.type === 'equity').sort(inCodeOrder);
  const retained = accounts.find((account) => account.role === 'retained')?.code;
  const [resultsBefore, resultsNow] = [profitFor(before).net, profitFor(now).net];
  // Retained earnings come last and are not filtered. With 100 and 60 on the account and results
  // of 400 and 650, the column opens at 500 and closes at 710.
  return [
    ...accounts
      .filter((account) => account.code !== retained)
      .map((account) => column(nm(account), balance(account.code, before), balance(account.code, now)))
      .filter((column) => counts({ before: column.open, now: column.close })),
    column(
      L('الأرباح المبقاة', 'Retained earnings'),
      r2(balance(retained, before) + resultsBefore),
      r2(balance(retained, now) + resultsNow),
      profitFor(period).net,
    ),
  ];
}

export function equityTable(frame: Frame): Html {
  const columns = fsEquity(frame.period);
  // The cells follow the order of the columns, which the heads share, and end with their sum.
  const line = (kind: RowKind, label: string, of: (column: EquityColumn) => number): Html => html`
    <tr class="${kind}">
      <td>${label}</td>
      ${[...columns.map(of), sum(columns, of)].map((amount) => html`<td class="n">${figure(amount, frame)}</td>`)}
    </tr>
  `;
  const balanceAt = (date: string): string => L(`الرصيد في ${fsDate(date)}`, `Balance at ${fsDate(date)}`);
  return html`
    <table class="fs-t">
      <thead>
        <tr>
          <th></th>
          ${[...columns.map((column) => column.name), L('المجموع', 'Total')].map((name) => html`<th class="n">${name}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${[
          line('tot', balanceAt(frame.priorEnd), (column) => column.open),
          line('line', L('ربح الفترة', 'Profit for the period'), (column) => column.profit),
          line(
            'line',
            L('حركات أخرى (مساهمات وتوزيعات وتحويلات)', 'Other movements (contributions, distributions, transfers)'),
            (column) => column.other,
          ),
          line('grand', balanceAt(frame.to), (column) => column.close),
        ]}
      </tbody>
    </table>
  `;
}
