/*
 * Builds the tables of pay items and advances as HTML, with the states and buttons of their rows.
 * `piTable` asks `piLocked` and `missedBy` how an item stands to its month's payroll, and offers
 * deletion unless a posted run holds the item. `lnTable` works from one map of what is left of the
 * advances, by id; the recovered and remaining amounts and the state pills read that same map, so
 * they agree within a table. The buttons carry an action name and an id in data attributes.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { fmt, r2 } from '../../ledger/money.ts';
import { FORMS } from '../../output/forms/form.ts';
import { M, pill } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { empCell } from '../module-kit.ts';
import type { Loan, PayItem } from '../records.rules.ts';
import { own } from '../tables.rules.ts';
import { payoutRequest } from './advances.ts';
import { loansLeft } from './pay.rules.ts';
import { missedBy, PI_T, piLocked } from './pay-items.ts';

/** The tables of pay items and advances, on their screen and in the employee file. */

const employeeColumn = () => ({ h: L('الموظف', 'Employee'), f: (row: { emp: string }) => empCell(row.emp) });

/**
 * A type that `PI_T` doesn't list is shown as Other.
 */
const itemLabel = ({ type, note }: PayItem): Html => html`
  ${nm(own(PI_T, type) ?? PI_T['other'])}
  ${note && html`<span class="s">${note}</span>`}
`;

/** Says so when the month's payroll was prepared without the item. */
function missedPill(item: PayItem): Html | undefined {
  const run = missedBy(item);
  if (!run) return undefined;
  return run.status === 'posted'
    ? pill('overdue', L('خارج المسير المرحّل', 'Not in posted payroll'))
    : pill('partial', L('ليس في مسودة المسير', 'Not in payroll draft'));
}

/**
 * The tag takes the place of the delete button in the same case in which `deletePayItem` refuses.
 * An item that a draft contains gets the button alone; one that a run left out gets a pill before
 * it.
 */
const itemEnd = (item: PayItem): Html =>
  piLocked(item)
    ? html`<span class="tag">${L('ضمن مسير مرحّل', 'In posted payroll')}</span>`
    : html`
        <div class="row">
          ${missedPill(item)}
          <button class="btn ghost icon sm" data-a="hpidel" data-id="${item.id}" aria-label="${L('حذف البند', 'Delete item')}">
            ${ico('trash', 16)}
          </button>
        </div>
      `;

export function piTable(items: readonly PayItem[], withEmployee: boolean): Html {
  // An item fills one of the two amount columns, by its `kind`; the other column gets `false`.
  const columns: TableColumn<PayItem>[] = [
    { h: L('الشهر', 'Month'), f: (item) => monLabel(item.period, true) },
    ...(withEmployee ? [employeeColumn()] : []),
    { h: L('البند', 'Item'), f: itemLabel },
    { h: L('استحقاق', 'Earning'), n: true, f: (item) => item.kind === 'earn' && M(item.amount) },
    { h: L('استقطاع', 'Deduction'), n: true, f: (item) => item.kind === 'ded' && M(item.amount) },
    { h: '', f: itemEnd },
  ];
  return tbl(columns, items, { rowCls: () => 'ctl', emptyT: L('لا توجد بنود', 'No items') });
}

/** Whether an advance still waits: to be paid out, or to be recovered. */
export const isOpenLoan = ({ status, disb, id }: Loan, left: ReadonlyMap<string, number>): boolean =>
  status !== 'cancelled' && (!disb || !!left.get(id));

function loanState(loan: Loan, left: ReadonlyMap<string, number>): Html {
  if (loan.status === 'cancelled') return pill('cancelled');
  // Before payout, an advance is pending once `payoutRequest` finds a request for it, and
  // otherwise waits to be paid.
  if (!loan.disb) return payoutRequest(loan.id) ? pill('pending') : pill('partial', L('بانتظار الصرف', 'To be paid'));
  // Here the advance is neither cancelled nor unpaid, so `isOpenLoan` rests on `left` alone: with
  // 300 left it is open, with 0 or no entry it is paid.
  return isOpenLoan(loan, left) ? pill('open') : pill('paid');
}

const agreementButton = ({ id }: Loan): Html => html`
  <button class="btn sm" data-a="pfpdf" data-k="loan" data-id="${id}">${L('اتفاقية السلفة', 'Advance agreement')}</button>
`;

function loanButtons(loan: Loan): Html | false {
  if (loan.status === 'cancelled') return false;
  // Used below only while the advance isn't paid out and has no payout request. The agreement
  // button depends on neither.
  const unpaid = html`
    <button class="btn sm primary" data-a="hlndisb" data-id="${loan.id}">${L('صرف', 'Pay out')}</button>
    <button class="btn sm danger" data-a="hlncancel" data-id="${loan.id}">${L('إلغاء', 'Cancel')}</button>
  `;
  return html`
    <div class="row">
      ${!loan.disb && !payoutRequest(loan.id) && unpaid}
      ${FORMS.has('loan') && agreementButton(loan)}
    </div>
  `;
}

/**
 * The plain share, such as 3 × 300 for 900 over 3 months. What payrolls deduct can differ
 * slightly, as `instalment` rounds the share and leaves the remainder to the last month.
 */
const instalments = ({ months, amount }: Loan): Html => html`<span class="num">${months} × ${fmt(amount / months)}</span>`;

/**
 * Without `left`, a call works it out from payrolls, settlements and ledger entries. A map that is
 * passed in has to cover the given loans, as a missing one counts as nothing left.
 */
export function lnTable(loans: readonly Loan[], withEmployee: boolean, left = loansLeft(S)): Html {
  const remaining = ({ id }: Loan): number => left.get(id) ?? 0;
  // Recovered is the amount less what remains, so it includes repayments in cash. Of 900 with 300
  // deducted by payrolls and 500 still on the employee's advance account, min(600, 500) = 500
  // remain and 400 show as recovered.
  const columns: TableColumn<Loan>[] = [
    { h: L('الرقم', 'No.'), f: (loan) => html`<span class="num code">${loan.no}</span>` },
    ...(withEmployee ? [employeeColumn()] : []),
    { h: L('المبلغ', 'Amount'), n: true, f: (loan) => M(loan.amount) },
    { h: L('الأقساط', 'Instalments'), n: true, f: instalments },
    { h: L('يبدأ', 'Starts'), f: (loan) => monLabel(loan.start, true) },
    { h: L('المسترد', 'Recovered'), n: true, f: (loan) => M(loan.disb ? r2(loan.amount - remaining(loan)) : 0) },
    { h: L('المتبقي', 'Remaining'), n: true, f: (loan) => html`<b>${M(remaining(loan))}</b>` },
    { h: L('الحالة', 'Status'), f: (loan) => loanState(loan, left) },
    { h: '', f: loanButtons },
  ];
  return tbl(columns, loans, { rowCls: () => 'ctl', emptyT: L('لا توجد سلف', 'No advances') });
}
