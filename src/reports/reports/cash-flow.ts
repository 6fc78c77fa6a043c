/*
 * Builds the statement of cash flows for a period and renders it as a table, a check line and CSV.
 * `cashFlow` adds up the parts that `eachCashEntry` hands over and reads cash before and after
 * from the ledger balances. `cashFlowReport` adds subtotals and tests whether opening cash plus
 * the lines arrives at closing cash. Closing cash is not calculated from the lines, which gives
 * that test its meaning.
 */
import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { balMaps } from '../../ledger/balances/balances.ts';
import { addDays } from '../../ledger/dates.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { type DatedOptions, dateBar, periodText, REP, type ReportResult, reportData } from '../catalogue.ts';
import { cashBal, type Period } from '../periods.ts';
import { type CashPurpose, type CashSection, eachCashEntry } from './cash-entries.ts';
import { amountLine, checkLine, type StatementLine, statement } from './statement.ts';

/** Statement of cash flows, direct method: cash entries classified by the account on their other side. */

/** One line of the statement; money in is positive. */
export type CashLine = Pick<CashPurpose, 'section' | 'label'> & { amount: number };

export interface CashFlow {
  /** Grouped by section, in journal order. Lines with a zero amount are included. */
  lines: CashLine[];
  /** With the cash that opening balances have brought during the period. */
  opening: number;
  /**
   * Ledger balance at the end of the last day, not the opening cash plus the lines.
   */
  closing: number;
}

/**
 * The order here is the order of the lines and of the printed sections. A line whose section is
 * not listed would be left out of both.
 */
const SECTIONS: readonly (readonly [key: CashSection, ar: string, en: string])[] = [
  ['op', 'التدفقات من الأنشطة التشغيلية', 'Cash from operating activities'],
  ['inv', 'التدفقات من الأنشطة الاستثمارية', 'Cash from investing activities'],
  ['fin', 'التدفقات من الأنشطة التمويلية', 'Cash from financing activities'],
];

export function cashFlow({ from, to }: Period): CashFlow {
  // Keyed by the purpose object itself, so parts are added together only when they carry the same
  // object. A Map keeps the order of first insertion, which gives the journal order within a
  // section.
  const amounts = new Map<CashPurpose, number>();
  // The callback collects the amounts; the return value is the cash that opening balances brought
  // within the period.
  const brought = eachCashEntry(
    ({ parts }) => {
      for (const { purpose, amount } of parts) amounts.set(purpose, (amounts.get(purpose) ?? 0) + amount);
    },
    { from, to },
  );
  // Rounded once after adding up, so that rounding differences do not build up part by part.
  const lines = [...amounts].map(([{ section, label }, amount]) => ({ section, label, amount: r2(amount) }));
  // The day before `from` ends the earlier balance, so movements on `from` itself count in the
  // period.
  const [before, after] = balMaps([{ to: addDays(from, -1) }, { to }]);
  // Cash brought within the period is neither in the balance of the day before nor in the lines,
  // so it is added to the opening. With 0 before, 530 brought and 70 earned, the closing is 600.
  return {
    lines: SECTIONS.flatMap(([key]) => lines.filter((line) => line.section === key)),
    opening: r2(cashBal(before) + brought),
    closing: cashBal(after),
  };
}

function cashFlowReport(options: DatedOptions): ReportResult {
  const { lines, opening, closing } = cashFlow(options);
  const change = sum(lines, (line) => line.amount);
  const section = ([key, ar, en]: (typeof SECTIONS)[number]): StatementLine[] => {
    // `filter` makes a new array, so the sort below leaves `lines` as it is for the CSV.
    const sectionLines = lines.filter((line) => line.section === key && line.amount);
    // Largest first without regard to sign: -800 comes before 500.
    sectionLines.sort((a, b) => Math.abs(b.amount) - Math.abs(a.amount));
    return [
      { label: L(ar, en), cls: 'hdr' },
      ...sectionLines.map((line) => amountLine(line.label, line.amount, { indent: 1 })),
      amountLine(
        L('صافي ', 'Net ') + L(ar, en),
        sum(sectionLines, (line) => line.amount),
        { cls: 'tot' },
      ),
    ];
  };
  return {
    title: L('قائمة التدفقات النقدية (الطريقة المباشرة)', 'Cash flow statement (direct method)'),
    period: periodText(options),
    bar: dateBar(options),
    body: html`
      ${statement(
        ['', ''],
        [
          ...SECTIONS.flatMap(section),
          amountLine(L('صافي التغير في النقدية', 'Net change in cash'), change, { cls: 'grand' }),
          amountLine(L('النقدية أول الفترة', 'Cash at beginning'), opening),
          amountLine(L('النقدية آخر الفترة', 'Cash at end'), closing, { cls: 'grand' }),
        ],
      )}
      ${checkLine(
        Math.abs(opening + change - closing) <= halfUnit(),
        L('مطابق لأرصدة حسابات النقدية والبنوك', 'Reconciles to cash and bank balances'),
        L('غير مطابق', 'Does not reconcile'),
      )}
    `,
    csv: reportData('cash-flow.csv', lines, {
      // The CSV takes the lines as `cashFlow` returns them, with zero amounts and in journal order
      // within each section.
      section: (line) => line.section,
      line: (line) => line.label,
      amount: (line) => line.amount,
    }),
  };
}

export function install(): void {
  REP['cf'] = cashFlowReport;
}
