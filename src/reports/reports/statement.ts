import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, type Named, nm } from '../../kernel/texts.ts';
import { M, ownOrder } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';

/** A line of a financial statement; without figures it is a heading. */
export interface StatementLine {
  label: Piece;
  /** `hdr cat` category, `hdr` group, `tot` subtotal, `grand` final figure, `sub` remark. */
  cls?: 'hdr cat' | 'hdr' | 'tot' | 'grand' | 'sub';
  indent?: number;
  figures?: readonly Piece[];
}

/** The table of a financial statement: a label column, then one column per figure. */
export const statement = (headings: readonly Piece[], lines: readonly StatementLine[]): Html =>
  tbl<StatementLine>(
    headings.map((h, i) => ({ h, n: i > 0, f: (line) => (i ? line.figures?.[i - 1] : line.label) })),
    lines,
    {
      grid: true,
      rowCls: (line) => line.cls ?? '',
      span: (line) => (line.figures ? 1 : headings.length),
      indent: (line) => line.indent ?? 0,
    },
  );

/** A record with its code. */
export const coded = (record: Named & { code: string }): Html =>
  html`<span class="num">${record.code}</span> ${ownOrder(nm(record))}`;

/** A share in percent with one decimal; undefined when the whole is zero. */
export const share = (part: number, whole: number): Html | undefined =>
  whole ? html`<span class="num">${((Math.round((part / whole) * 1000) || 0) / 10).toFixed(1)}%</span>` : undefined;

/** The line below a report that says whether it agrees with the books. */
export const checkLine = (ties: boolean, good: string, bad: Piece): Html =>
  ties ? html`<div class="note">✓ ${good}</div>` : html`<div class="err">${bad}</div>`;

export const totalLabel = (name: string): string => L('إجمالي ', 'Total ') + name;

export const amountLine = (label: Piece, amount: number, more: Omit<StatementLine, 'label' | 'figures'> = {}): StatementLine => ({
  label,
  figures: [M(amount)],
  ...more,
});
