import type { Token, Tokens } from 'marked';
import { type Html, html } from '../../src/kernel/html.ts';
import { money } from './figures.ts';

/** Tables look like ledgers. A last row that begins with a bold cell is the total, with the double rule under its figures. */

const isBold = (cell: Tokens.TableCell | undefined): boolean => cell?.tokens.length === 1 && cell.tokens[0]?.type === 'strong';

const plain = (cell: Tokens.TableCell | undefined): string => (cell?.text ?? '').replaceAll('**', '').trim();

const SUM = /^(الإجمالي|المجموع|Total|Sum)$/i;
const AMOUNT = /^[(−-]?[\d,]+(\.\d+)?\)?$/;

function amountIn(cell: Tokens.TableCell | undefined): number | undefined {
  const shown = plain(cell);
  if (!AMOUNT.test(shown)) return undefined;
  const amount = Number(shown.replace(/[^\d.]/g, ''));
  return /^[(−-]/.test(shown) ? -amount : amount;
}

const decimalsOf = (cell: Tokens.TableCell | undefined): number => plain(cell).replace(')', '').split('.')[1]?.length ?? 0;

/**
 * Examples must add up: a total that isn't the sum of its column stops the build, and so do debits that don't equal
 * credits. {{sum}} stands for the right total.
 */
function addUp({ header, rows }: Tokens.Table): void {
  const total = rows.at(-1);
  if (!total || !SUM.test(plain(total[0]))) return;
  const entries = rows.slice(0, -1).filter((row) => !isBold(row[0]));
  const sums = total.map((cell, column) => {
    const cells = entries.map((row) => row[column]);
    const sum = cells.reduce((sum, cell) => sum + (amountIn(cell) ?? 0), 0);
    // Amounts that cancel each other out may leave a tiny negative remainder, which would be shown as -0.00.
    if (plain(cell) === '{{sum}}') cell.text = money(Math.abs(sum) < 0.0005 ? 0 : sum, Math.max(...cells.map(decimalsOf)));
    const shown = amountIn(cell);
    if (column > 0 && shown !== undefined && Math.abs(sum - shown) > 0.0005)
      throw new Error(`The column "${plain(header[column])}" adds up to ${money(sum, 2)}, not to ${plain(cell)}`);
    return shown;
  });
  const [debit, credit] = [/^(مدين|Debit)$/i, /^(دائن|Credit)$/i].map(
    (name) => sums[header.findIndex((cell) => name.test(plain(cell)))],
  );
  if (debit !== credit) throw new Error(`Debits of ${debit} don't equal credits of ${credit}`);
}

export function ledgerTable(table: Tokens.Table, inline: (tokens: Token[]) => Html, caption?: Html): Html {
  addUp(table);
  const cell = (cell: Tokens.TableCell): Html => {
    if (cell.align !== 'right') return html`<td>${inline(cell.tokens)}</td>`;
    const isFigure = /\d/.test(cell.text) && !/\p{Script=Arabic}/u.test(cell.text);
    return html`<td class="n">${isFigure ? html`<span class="num">${inline(cell.tokens)}</span>` : inline(cell.tokens)}</td>`;
  };
  const sum = (cell: Tokens.TableCell): Html =>
    /\d/.test(cell.text) ? html`<td class="n"><span class="num sum">${plain(cell)}</span></td>` : html`<td>${plain(cell)}</td>`;
  const row = (cells: Tokens.TableCell[]): Html => html`<tr${isBold(cells[0]) && html` class="tot"`}>${cells.map(cell)}</tr>`;
  const last = table.rows.at(-1);
  const total = isBold(last?.[0]) ? last : undefined;
  return html`
    <table class="led">
      ${caption && html`<caption>${caption}</caption>`}
      <thead>
        <tr>${table.header.map(({ align, tokens }) => html`<th scope="col"${align === 'right' && html` class="n"`}>${inline(tokens)}</th>`)}</tr>
      </thead>
      <tbody>${(total ? table.rows.slice(0, -1) : table.rows).map(row)}</tbody>
      ${total && html`<tfoot><tr>${total.map(sum)}</tr></tfoot>`}
    </table>
  `;
}
