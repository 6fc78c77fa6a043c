/*
 * Lays out the statement of profit or loss as table rows, from revenue down to the final result.
 * The amounts and nearly all subtotals come from `profitStatement`; `profitRows` decides their
 * order, headings and emphasis. Sections without lines disappear, while the main subtotals stay.
 */
import { L, nm } from '../../kernel/texts.ts';
import { profitTaxes } from '../../ledger/countries.ts';
import { comparedSum, type ProfitSection, profitStatement, sectionLines } from '../../reports/reports/profit.ts';
import { type Frame, type Row, row } from './statements-table.ts';

/** Statement of profit or loss. */

const resultName = (profit: number, { yearEnd }: Frame): string => {
  // The current amount alone chooses the word, and zero counts as profit. A loss of 430 after a
  // profit of 300 is labelled "Loss for the year" for both columns.
  if (yearEnd) return profit < 0 ? L('خسارة السنة', 'Loss for the year') : L('ربح السنة', 'Profit for the year');
  return profit < 0 ? L('خسارة الفترة', 'Loss for the period') : L('ربح الفترة', 'Profit for the period');
};

export function profitRows(frame: Frame): Row[] {
  // Without comparison no prior period is passed on.
  const all = profitStatement(frame.period, frame.cmp ? frame.prior : undefined);
  const part = (key: ProfitSection, name: string): Row[] => {
    const lines = sectionLines(all, key);
    // A heading appears only together with lines below it.
    return lines.length ? [row('hdr', name), ...lines.map((line) => row('line', nm(line.account), line))] : [];
  };
  // The subtotal for continuing operations is shown only when discontinued ones follow; otherwise
  // it would merely repeat the final result.
  const ended = sectionLines(all, 'discontinued').length > 0;
  // The order matters: each subtotal stands below the sections it includes. The 3 on operating
  // profit is the number of the note on expenses by nature and depends on that note's place in the
  // list of notes.
  return [
    ...part('revenue', L('الإيرادات', 'Revenue')),
    row('tot', L('مجموع الإيرادات', 'Total revenue'), comparedSum(sectionLines(all, 'revenue'))),
    ...part('cost', L('تكلفة الإيرادات', 'Cost of revenue')),
    row('key', L('مجمل الربح', 'Gross profit'), all.gross),
    ...part('expenses', L('المصروفات التشغيلية', 'Operating expenses')),
    ...part('otherIncome', L('إيرادات ومصروفات تشغيلية أخرى', 'Other operating income and expenses')),
    row('key', L('الربح التشغيلي', 'Operating profit'), all.operating, 3),
    ...part('investing', L('الفئة الاستثمارية', 'Investing category')),
    row('tot', L(`الربح قبل التمويل و${profitTaxes()}`, 'Profit before financing and income taxes'), all.beforeFinancing),
    ...part('financing', L('الفئة التمويلية', 'Financing category')),
    row('tot', L(`الربح قبل ${profitTaxes()}`, `Profit before ${profitTaxes().toLowerCase()}`), all.beforeTax),
    ...part('tax', profitTaxes()),
    ...(ended ? [row('tot', L('الربح من العمليات المستمرة', 'Profit from continuing operations'), all.continuing)] : []),
    ...part('discontinued', L('العمليات المتوقفة', 'Discontinued operations')),
    row('grand', resultName(all.profit.now, frame), all.profit),
  ];
}
