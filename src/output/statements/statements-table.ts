import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { addDays, addMonths, fyStartFor, monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { fmt, halfUnit, r2 } from '../../ledger/money.ts';
import type { Period } from '../../reports/periods.ts';
import type { Compared } from '../../reports/reports/profit.ts';
import { pfDate } from '../forms/form.ts';

/** What all financial statements share: options, dates, the layout of their tables. */

export interface StatementsPackOptions {
  /** The date of the statements. */
  to: string;
  /** The approval date; empty means today. */
  adate: string;
  /** Chief Financial Officer and General Manager. */
  prep: string;
  appr: string;
  /** Number of decimals. */
  dp: number;
  /** Whether to show comparative figures. */
  cmp: boolean;
}

const MONTHS = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
];

export const fsDate = (date: string): string => pfDate(date, MONTHS);

/** An amount; a dash when it rounds to zero. */
export const fsFmt = (value: number, decimals: number): string =>
  Math.abs(r2(value)) < 0.5 / 10 ** decimals ? '—' : fmt(r2(value), decimals);

/** Whether a line has an amount in either year. */
export const counts = ({ now, before }: Compared): boolean => Math.abs(now) > halfUnit() || Math.abs(before) > halfUnit();

/** The dates and options that all statements share. */
export interface Frame extends StatementsPackOptions {
  period: Period;
  /** The comparative period, and the end of the prior fiscal year. */
  prior: Period;
  priorEnd: string;
  yearEnd: boolean;
}

/** The same day of the year before; the end of a month stays one, also in February. */
const yearBefore = (day: string): string => (day === monthEnd(ymOf(day)) ? monthEnd(ymAdd(ymOf(day), -12)) : addMonths(day, -12));

export function frameOf(options: StatementsPackOptions): Frame {
  const from = fyStartFor(options.to);
  return {
    ...options,
    period: { from, to: options.to },
    prior: { from: addMonths(from, -12), to: yearBefore(options.to) },
    priorEnd: addDays(from, -1),
    yearEnd: options.to === addDays(addMonths(from, 12), -1),
  };
}

export type RowKind = 'hdr' | 'line' | 'tot' | 'key' | 'grand';

/** Row styles: section heading, line, subtotal, highlighted total, final total. */
export interface Row {
  kind: RowKind;
  label: Piece;
  amounts?: readonly number[];
  note?: number;
}

export const row = (kind: RowKind, label: Piece, amount?: Compared, note?: number): Row => ({
  kind,
  label,
  ...(amount && { amounts: [amount.now, amount.before] }),
  note,
});

export const figure = (amount: number, frame: Frame): Html => {
  const text = fsFmt(amount, frame.dp);
  return html`<span class="num${text.startsWith('(') && ' neg'}">${text}</span>`;
};

/** A statement table: label, note number, current and prior amount. */
export function statementTable(heads: readonly [now: string, before: string], rows: readonly Row[], frame: Frame): Html {
  const columns = frame.cmp ? 2 : 1;
  return html`
    <table class="fs-t">
      <thead>
        <tr>
          <th></th>
          <th class="note">${L('إيضاح', 'Note')}</th>
          ${heads.slice(0, columns).map((head) => html`<th class="n">${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${rows.map(({ kind, label, amounts, note }) =>
          amounts
            ? html`
              <tr class="${kind}">
                <td>${label}</td>
                <td class="note">${note}</td>
                ${amounts.slice(0, columns).map((amount) => html`<td class="n">${figure(amount, frame)}</td>`)}
              </tr>
            `
            : html`<tr class="${kind}"><td colspan="${columns + 2}">${label}</td></tr>`,
        )}
      </tbody>
    </table>
  `;
}
