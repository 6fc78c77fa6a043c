/*
 * Builds the aging report for customers or suppliers on a given day. The rows of aging feed the
 * table, its totals and the data file, so all three show the same figures. Below the table,
 * toPosition explains the difference when the total is not the amount in the balance sheet. The
 * report can be found by its id once install has run.
 */
import { type Html, html } from '../../kernel/html.ts';
import { documentsText, L, nm } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { contact, role } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { afterAccount, M } from '../../shell/cells.ts';
import { seg } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, dayText, REP, type ReportResult, reportData } from '../catalogue.ts';
import { AGE_B, type AgingRow, aging, agingSum } from '../periods.ts';
import { dayFiguresOn } from '../snapshot.ts';
import { amountLine, statement } from './statement.ts';

/** Leads from the total of the list to the amount in the balance sheet, where payments in advance are on the other side. */
function toPosition(kind: 'ar' | 'ap', to: string, total: number): Html | false {
  const shown = dayFiguresOn([to])[0][kind];
  // The total already is the amount in the balance sheet, so there is nothing to explain.
  if (shown === total) return false;
  // The balance of the control account stands between the two amounts and splits the difference in
  // two: what the list does not hold, and what the balance sheet shows on the other side.
  const booked = bal(role(kind), { to });
  // With a total of 1,000, a booked balance of 950 and 1,200 in the balance sheet, this is -50 and
  // the advances are 250: 1,000 - 50 + 250 = 1,200. The lines add up whatever the amounts are, and
  // this one is left out when it is zero.
  const others = r2(booked - total);
  const onOther = L(
    'قيود بلا طرف، أو لعملاء في ذمم الموردين ولموردين في ذمم العملاء',
    'Entries without a party, or for customers on payables and suppliers on receivables',
  );
  const [advances, name] =
    kind === 'ar'
      ? [
          L('دفعات مقدمة من العملاء، ضمن الالتزامات', 'Advances from customers, among the liabilities'),
          L('ذمم العملاء', 'Receivables'),
        ]
      : [
          L('دفعات مقدمة للموردين، ضمن الأصول', 'Payments in advance to suppliers, among the assets'),
          L('ذمم الموردين', 'Payables'),
        ];
  return statement(
    [L('من الإجمالي إلى قائمة المركز المالي', 'From the total to the balance sheet'), L('المبلغ', 'Amount')],
    [
      amountLine(L('الإجمالي أعلاه', 'Total above'), total),
      ...(others ? [amountLine(onOther, others)] : []),
      amountLine(advances, r2(shown - booked)),
      amountLine(name + L(' في قائمة المركز المالي', ' in the balance sheet'), shown, { cls: 'tot' }),
    ],
  );
}

function agingReport(options: DatedOptions): ReportResult {
  // Narrows the option to the two sides, with receivables as the default, because it also serves
  // as account role, key of the side names and part of the file name.
  const kind = options.kind === 'ap' ? 'ap' : 'ar';
  const receivables = kind === 'ar';
  const rows = aging(kind, options.to);
  // Decides on the heading, the cells and the footer of this column together; if one of them went
  // its own way, the totals would stand under the wrong columns.
  const hasOther = rows.some(({ other }) => other);
  const name = (row: AgingRow): string => nm(contact(row.ct));
  const sides = { ar: L('العملاء', 'Customers'), ap: L('الموردون', 'Suppliers') };
  return {
    title: receivables ? L('أعمار ذمم العملاء', 'Receivables aging') : L('أعمار ذمم الموردين', 'Payables aging'),
    // Printed forms and files share one title for both sides, so the period names the side.
    period: html`${dayText(options.to)} · ${sides[kind]}`,
    bar: dateBar(options, true, seg('repctab', Object.entries(sides), kind, { key: 'kind' })),
    body: html`
      ${tbl(
        [
          {
            h: receivables ? L('العميل', 'Customer') : L('المورد', 'Supplier'),
            f: (row) => html`
              <b>${name(row)}</b>
              <span class="s">
                ${row.docs.length > 0 && documentsText(row.docs.length)}
                ${row.docs.length > 0 && row.used > 0 && ' · '}
                ${row.used > 0 && afterAccount(row.used)}
              </span>
            `,
          },
          ...AGE_B.map(([key, ar, en]) => ({ h: L(ar, en), n: true, f: (row: AgingRow) => !!row[key] && M(row[key]) })),
          ...(hasOther
            ? [{ h: L('بلا فاتورة', 'Without invoice'), n: true, f: (row: AgingRow) => !!row.other && M(row.other) }]
            : []),
          { h: L('الإجمالي', 'Total'), n: true, f: (row) => html`<b>${M(row.total)}</b>` },
        ],
        rows,
        {
          foot: [
            L('الإجمالي', 'Total'),
            ...AGE_B.map(([key]) => M(agingSum(rows, key))),
            ...(hasOther ? [M(agingSum(rows, 'other'))] : []),
            M(agingSum(rows, 'total')),
          ],
        },
      )}
      <p class="hint">
        ${L(
          'تُحسب الأعمار من تاريخ الاستحقاق. وما على الحساب من دفعات مقدمة يُخصم من الأقدم استحقاقاً، والإجمالي هو الرصيد في الدفاتر.',
          'Ages are counted from the due date. Payments in advance are taken off what was due first, and the total is the balance in the books.',
        )}
      </p>
      ${toPosition(kind, options.to, agingSum(rows, 'total'))}
    `,
    csv: reportData(`aging-${kind}.csv`, rows, {
      party: name,
      // The file gets the plain amount, zeros included, where the table leaves the cell empty.
      not_due: (row) => row.cur,
      '1_30': (row) => row.b30,
      '31_60': (row) => row.b60,
      '61_90': (row) => row.b90,
      over_90: (row) => row.b90p,
      // Unlike in the table, this column is there even when no row has an amount, so the layout of
      // the file does not depend on the data.
      without_document: (row) => row.other,
      total: (row) => row.total,
    }),
  };
}

export function install(): void {
  // The aging charts are registered under the same id; a change here must be made there too.
  REP['aging'] = agingReport;
}
