/*
 * Lists leaves as a table, with or without the employee column. Status and buttons are worked out
 * for each row from the leave itself and today's date; the buttons act through their data
 * attributes.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { FORMS } from '../../output/forms/form.ts';
import { D, docNo, pill } from '../../shell/cells.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { empCell, ltName } from '../module-kit.ts';
import type { Leave } from '../records.rules.ts';

/** The table of recorded leaves, in the register and in the file of an employee. */

function leavePill({ status, from, to }: Leave): Html {
  if (status === 'cancelled') return pill('cancelled');
  const today = todayISO();
  // An approved leave is shown by its dates. On 15 July, one that ended on the 14th is `posted`,
  // one that starts on the 16th is `approved`, and one that includes the 15th, even as its first
  // or last day, is `open`.
  return pill(to < today ? 'posted' : from > today ? 'approved' : 'open');
}

/**
 * Cancelling depends on the stored status, not on the dates, so it is also offered for an approved
 * leave that is over.
 */
const buttonsOf = ({ id, status }: Leave): Piece => html`
  <div class="row">
    ${
      FORMS.has('leave') &&
      html`<button class="btn sm" data-a="pfpdf" data-k="leave" data-id="${id}">${L('نموذج الإجازة', 'Leave form')}</button>`
    }
    ${
      status === 'approved' &&
      html`<button class="btn sm danger" data-a="hlvcancel" data-id="${id}">${L('إلغاء', 'Cancel')}</button>`
    }
  </div>
`;

/** Leaves as a table; in the file of an employee without the employee. */
export function lvTable(leaves: readonly Leave[], inFile = false): Html {
  const employee: TableColumn<Leave> = { h: L('الموظف', 'Employee'), f: ({ emp }) => empCell(emp) };
  return tbl<Leave>(
    [
      { h: L('الرقم', 'No.'), f: ({ no }) => docNo(no) },
      ...(inFile ? [] : [employee]),
      {
        h: L('النوع', 'Type'),
        // Only an explicit false is marked; a leave without the field shows its type alone.
        f: ({ type, paid }) => html`
          ${ltName(type)}
          ${paid === false && html`<span class="s">${L('بدون راتب', 'Unpaid')}</span>`}
        `,
      },
      { h: L('من', 'From'), f: ({ from }) => D(from) },
      { h: L('إلى', 'To'), f: ({ to }) => D(to) },
      { h: L('الأيام', 'Days'), n: true, f: ({ days }) => html`<span class="num">${days}</span>` },
      {
        h: L('المصدر', 'Source'),
        minor: 1,
        f: ({ req }) => (req ? L('طلب الموظف', 'Employee request') : L('الموارد البشرية', 'HR')),
      },
      { h: L('الحالة', 'Status'), f: leavePill },
      { h: '', f: buttonsOf },
    ],
    leaves,
    { rowCls: () => 'ctl', emptyT: L('لا توجد إجازات', 'No leaves') },
  );
}
