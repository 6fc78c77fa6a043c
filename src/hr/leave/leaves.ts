/*
 * Records and cancels leave, and keeps both in step with payrolls that already exist. Recording
 * checks the entry, stores an approved leave, and then compares it with the employee's payrolls to
 * tell the user what was or wasn't deducted. Cancelling is refused while a posted payroll deducts
 * the leave. Both operations work on the shared state S and write an audit line; advice after
 * recording travels through GATE.msg.
 */
import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, GATE, S } from '../../kernel/state.ts';
import { fail, L, listed } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { localTime, monLabel, NO_END, ymOf } from '../../ledger/dates.ts';
import { employee as employeeOf, entry } from '../../ledger/lookups.ts';
import { nextNo } from '../../ledger/numbers.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import '../books.rules.ts';
import type { Leave, PayItem } from '../records.rules.ts';
import { LT } from '../tables.rules.ts';
import { checkLeave, checkUnpaid, leavesWithoutPay } from './leave.rules.ts';

/** Recording and cancelling leave. */

export interface LeaveEntry {
  /**
   * An id that matches no employee, including an empty one, is refused before the other fields are
   * looked at.
   */
  emp: string;
  /**
   * A key of LT, whose paid value decides whether the leave is stored as paid.
   */
  type: string;
  /**
   * Both ends are days of leave: 2026-07-14 to 2026-07-16 counts as 3 days.
   */
  from: string;
  to: string;
  note: string;
}

/** The payrolls that pay the employee for the months of a leave. */
const payrollsOf = ({ emp, from, to }: Readonly<Leave>): PayrollRun[] =>
  S.payrolls.filter(
    ({ status, period, lines }) =>
      status !== 'cancelled' && period >= ymOf(from) && period <= ymOf(to) && lines.some((line) => line.emp === emp),
  );

/** Whether a posted payroll deducts days of the leave. Older payrolls don't name their leaves. */
const isDeducted = (leave: Readonly<Leave>): boolean =>
  payrollsOf(leave).some(({ status, leaves }) => status === 'posted' && (leaves ? leaves.includes(leave.id) : !leave.paid));

/** Whether a posted payroll deducts absence that the leave may explain. Days after the posting can't be among it. */
function deductsAbsence(run: Readonly<PayrollRun>, { emp, from }: Readonly<Leave>): boolean {
  // Compares the local day of posting with the first day of leave. A run posted on 20 July can't
  // have deducted a leave from 21 July, but may have deducted one from 20 July. NO_END is used
  // when the entry or its time is missing.
  if (run.status !== 'posted' || localTime(entry(run.je)?.at || NO_END).slice(0, 10) < from) return false;
  // A pay item counts only if this run lists its id, so absence items settled in other runs don't
  // raise the note.
  const isAbsence = ({ id, type, kind }: PayItem): boolean => type === 'absence' && kind === 'ded' && !!run.items?.includes(id);
  return (
    run.lines.some((line) => line.emp === emp && line.absDed) || S.payItems.some((item) => item.emp === emp && isAbsence(item))
  );
}

/** What to do about the payrolls that were prepared before the leave was recorded. */
function lateNotes(leave: Readonly<Leave>): string[] {
  const payrolls = payrollsOf(leave);
  // Matched by object identity, not by id, so this has to run after recordLeave has put this very
  // object into S.leaves.
  const takesPay = leavesWithoutPay(S, leave.emp, leave.from, leave.to).some((found) => found.leave === leave);
  // When the leave takes no pay, the list is empty and payroll stays undefined, which skips the
  // first note.
  const [payroll] = takesPay ? payrolls : [];
  const notes: string[] = [];
  if (payroll)
    notes.push(
      payroll.status === 'posted'
        ? L(
            'مسير رواتب هذه الأيام مرحّل من قبل ولم يخصمها: أضف استقطاعاً في المسير القادم',
            'The payroll of these days is already posted without deducting them: add a deduction to the next one',
          )
        : L(
            'مسير رواتب هذه الأيام مُعد من قبل: أعد احتسابه ليخصمها',
            'The payroll of these days is already prepared: recalculate it to deduct them',
          ),
    );
  // Separate from the note above: paid leave can get this one too, because its days may have been
  // deducted as absence before the leave was known.
  const months = listed(payrolls.filter((run) => deductsAbsence(run, leave)).map(({ period }) => monLabel(period, true)));
  if (months)
    notes.push(
      L(
        `خصم مسير ${months} غياباً: إن كانت هذه الأيام منه فسوِّ الفرق فقط في المسير القادم`,
        `The payroll of ${months} deducted absence: if these days are among it, settle only the difference in the next one`,
      ),
    );
  return notes;
}

/** The number of a leave among the employee's leaves of its type; none when nothing limits them. */
const turnOf = (employeeId: string, type: string): number | undefined =>
  type === 'annual' || LT[type]?.once
    ? S.leaves.filter((leave) => leave.emp === employeeId && leave.type === type).length + 1
    : undefined;

/** Records an approved leave: one entered by HR, or that of an employee's request. */
export const recordLeave = operation('recordLeave', ({ emp, type, from, to, note }: LeaveEntry, request?: string): Leave => {
  // The test for an unknown employee comes first because the later steps need the record, for the
  // checks and for the audit line.
  const employee = employeeOf(emp) ?? fail('اختر الموظف', 'Choose the employee');
  const days = checkLeave(S, employee, { lt: type, from, to }, request);
  // Counted before the new leave is stored, since turnOf adds one for it: with two annual leaves
  // already there, nth is 3.
  const nth = turnOf(emp, type);

  // The number is drawn only here, after the checks, so a refused entry doesn't use one up. The
  // req and nth fields are left out entirely when they have no value.
  const leave: Leave = {
    id: uid(),
    no: nextNo('lv'),
    emp,
    type,
    from,
    to,
    days,
    paid: LT[type]?.paid === 1,
    note,
    status: 'approved',
    ...(request && { req: request }),
    ...(nth && { nth }),
    by: CURU?.username ?? '',
    at: nowISO(),
  };
  const posted = payrollsOf(leave).filter(({ status }) => status === 'posted');
  // Notes which posted months an unpaid leave came too late for. A leave from 2026-06-28 to
  // 2026-07-02 with both months posted lists 2026-06 and 2026-07.
  if (!leave.paid && posted.length) leave.late = posted.map(({ period }) => period);
  keep(S.leaves).push(leave);
  audit('create', 'leave', `${leave.no} ${employee.code}`);
  const notes = lateNotes(leave);
  // The leave is stored whatever the notes say; they only replace the message when there are some.
  if (notes.length) GATE.msg = [L('تم تسجيل الإجازة', 'Leave recorded'), ...notes].join('. ');
  return leave;
});

/**
 * All refusals come before the first change, so a refused cancellation leaves the leave as it was.
 */
export const cancelLeave = operation('cancelLeave', (id: string): void => {
  const leave = S.leaves.find((leave) => leave.id === id);
  if (leave?.status !== 'approved') fail('الإجازة ملغاة أو لم تعد موجودة', 'This leave is cancelled or no longer exists');
  // Only posted payrolls block the cancellation; one that is merely prepared doesn't.
  if (isDeducted(leave))
    fail('الإجازة داخلة في مسير رواتب مرحّل. ألغِ المسير أولاً', 'This leave is in a posted payroll. Cancel the payroll first');
  const person = employeeOf(leave.emp);
  // Applies to annual leave that began on or before the employee's last day. Without an end date
  // the comparison is with an empty string, which no date precedes, so the check is skipped.
  if (person && leave.type === 'annual' && leave.from <= (person.end ?? '')) checkUnpaid(person);

  // The record stays in S.leaves with its number, so the register can still list it under the
  // cancelled ones.
  Object.assign(keep(leave), { status: 'cancelled', cancelledBy: CURU?.username ?? '' });
  audit('cancel', 'leave', leave.no);
});
