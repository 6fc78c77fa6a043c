import { type Html, html, type Piece } from '../../../src/kernel/html.ts';
import { money } from '../figures.ts';
import { wordsOf } from '../words.ts';

/** The home page holds both languages. */
export const words = wordsOf('both');

/** Numbers are amounts; null leaves the cell of an amount empty. */
type Cell = Html | number | null;

const cell = (content: Cell, name = 'num'): Html =>
  typeof content === 'number'
    ? html`<td class="n"><span class="${name}">${money(content, 2)}</span></td>`
    : html`<td${content === null && html` class="n"`}>${content}</td>`;

interface Ledger {
  head?: readonly [ar: string, en: string][];
  rows: readonly (readonly Cell[])[];
  total: readonly Cell[];
}

/** A small ledger whose final figures stand over the double rule. */
export const ledger = ({ head, rows, total }: Ledger): Html => html`
  <table class="led">
    ${
      head &&
      html`<thead><tr>${head.map(([ar, en], at) => html`<th scope="col"${at > 0 && html` class="n"`}>${words(ar, en)}</th>`)}</tr></thead>`
    }
    <tbody>${rows.map((row) => html`<tr>${row.map((content) => cell(content))}</tr>`)}</tbody>
    <tfoot><tr>${total.map((content) => cell(content, 'num sum'))}</tr></tfoot>
  </table>
`;

export const heading = (title: readonly [string, string], text?: readonly [string, string], more?: Piece): Html => html`
  <header>
    <h2>${words(...title)}</h2>
    ${text && html`<p>${words(...text)}</p>`}
    ${more}
  </header>
`;
