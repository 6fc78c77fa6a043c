import { type Html, html, type Piece } from '../../src/kernel/html.ts';
import { writtenAmount } from '../../src/kernel/written-amounts.ts';
import { roundTo } from '../../src/ledger/money.ts';

/** What a calculator shows. The build draws it for the first values, the page again after every input. */

export type Row = readonly [label: Piece, value: Piece];

export interface Outcome {
  figure: string;
  caption: string;
  rows: readonly Row[];
}

/** A typed amount, with or without separators, also in Arabic digits. Anything that is no number counts as 0. */
export const amountIn = (text: string): number => writtenAmount(text) ?? 0;

export const shown = (amount: number, decimals = 2): string =>
  roundTo(amount, 10 ** decimals).toLocaleString('en-US', { minimumFractionDigits: decimals, maximumFractionDigits: decimals });

export const ledgerRow = ([label, value]: Row): Html => html`
  <tr>
    <td>${label}</td>
    <td class="n">${value}</td>
  </tr>
`;

export const figure = (text: string): Html => html`<span class="num">${text}</span>`;

export const drawOutcome = ({ figure: result, caption, rows }: Outcome): Html => html`
  <p class="big">${figure(result)}</p>
  <p class="cap">${caption}</p>
  <table class="led">
    <tbody>${rows.map(([label, value]) => ledgerRow([label, typeof value === 'string' ? figure(value) : value]))}</tbody>
  </table>
`;
