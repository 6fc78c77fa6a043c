/*
 * Lays out the consolidation as a table with a row for each account and a column for each company,
 * the eliminations and the group. It calculates nothing: every cell looks up its code in the map
 * of its column, and T already holds the group's amounts.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { halfUnit } from '../../ledger/money.ts';
import { M } from '../../shell/cells.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { nameOfKey } from './consolidated-statements.ts';
import { CNX, type Column, type ConsolidationResult } from './consolidation.ts';

/** The consolidation account by account: each company, the eliminations, the group. */

const isAmount = (amount: number | undefined): amount is number => Math.abs(amount ?? 0) >= halfUnit();

/** An account with its code. */
export const accountCell = (code: string, result: ConsolidationResult): Html =>
  html`${!(code in CNX) && html`<span class="num">${code}</span> `}${nameOfKey(code, result)}`;

export function worksheetTab(result: ConsolidationResult): Html {
  const { per, elim, T, pres } = result;
  const companies = [...per.values()];
  const columns = [...companies.map(({ col }) => col), elim];
  // A row stays if any column has an amount, even when the group's own is zero: 500 in one company
  // and -500 in the eliminations remain visible. Only codes found in T can get a row, and they are
  // sorted as text.
  const codes = [...T.keys()].filter((code) => [T, ...columns].some((column) => isAmount(column.get(code)))).sort();
  const amountColumn = (h: string, column: Column, show: (amount: number) => Piece = M): TableColumn<string> => ({
    h,
    n: true,
    // An account absent from this column, or with less than half a unit, leaves the cell blank
    // instead of showing a zero.
    f: (code) => {
      const amount = column.get(code);
      return isAmount(amount) ? show(amount) : '';
    },
  });
  return html`
    <section class="panel pinned">
      <header class="ph">
        <h2>${L('ورقة التوحيد', 'Consolidation worksheet')}</h2>
        <small>
          ${L('مدين موجب ودائن سالب، بعد الترجمة إلى ', 'Debit positive, credit negative, translated to ')}${ltr(pres)}
        </small>
      </header>
      ${tbl(
        [
          { h: L('الحساب', 'Account'), f: (code) => accountCell(code, result) },
          ...companies.map(({ company, col }) => amountColumn(nm(company), col)),
          amountColumn(L('الاستبعادات', 'Eliminations'), elim, (amount) => html`<mark>${M(amount)}</mark>`),
          { h: L('الموحد', 'Consolidated'), n: true, f: (code) => html`<b>${M(T.get(code))}</b>` },
        ],
        codes,
        { grid: true },
      )}
    </section>
  `;
}
