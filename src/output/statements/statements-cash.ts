/*
 * Makes the rows of the statement of cash flows from the report's lines for the period and, if
 * wanted, for the prior one. The sections come first, each closed by its net sum, followed by the
 * net change and the cash at both ends.
 */
import { L } from '../../kernel/texts.ts';
import type { CashSection } from '../../reports/reports/cash-entries.ts';
import { cashFlow } from '../../reports/reports/cash-flow.ts';
import { type Compared, comparedSum } from '../../reports/reports/profit.ts';
import { counts, type Frame, type Row, row } from './statements-table.ts';

/** Statement of cash flows. */

export function cashRows(frame: Frame): Row[] {
  const now = cashFlow(frame.period);
  const before = frame.cmp ? cashFlow(frame.prior) : undefined;
  // part adds to this as it runs, so the net change may be summed only after the three sections.
  const totals: Compared[] = [];
  const part = (key: CashSection, name: string): Row[] => {
    const lines = new Map<string, Compared>();
    for (const line of now.lines) if (line.section === key) lines.set(line.label, { now: line.amount, before: 0 });
    // A label known from this year keeps its amount and gains the earlier one; a label of the year
    // before alone becomes, say, 0 now and 200 before.
    for (const line of before?.lines ?? [])
      if (line.section === key) lines.set(line.label, { now: lines.get(line.label)?.now ?? 0, before: line.amount });
    // Lines that counts rejects go before the total is taken, so the total matches the rows shown.
    const shown = [...lines].filter(([, amount]) => counts(amount));
    const total = comparedSum(shown.map(([, amount]) => amount));
    totals.push(total);
    return [
      row('hdr', name),
      ...shown.map(([label, amount]) => row('line', label, amount)),
      row('tot', L(`صافي ${name}`, `Net ${name}`), total),
    ];
  };
  return [
    ...part('op', L('التدفقات النقدية من الأنشطة التشغيلية', 'Cash flows from operating activities')),
    ...part('inv', L('التدفقات النقدية من الأنشطة الاستثمارية', 'Cash flows from investing activities')),
    ...part('fin', L('التدفقات النقدية من الأنشطة التمويلية', 'Cash flows from financing activities')),
    row('key', L('صافي التغير في النقد وما في حكمه', 'Net change in cash and cash equivalents'), comparedSum(totals)),
    row('line', L('النقد وما في حكمه في بداية الفترة', 'Cash and cash equivalents at beginning'), {
      now: now.opening,
      before: before?.opening ?? 0,
    }),
    row('grand', L('النقد وما في حكمه في نهاية الفترة', 'Cash and cash equivalents at end'), {
      now: now.closing,
      before: before?.closing ?? 0,
    }),
  ];
}
