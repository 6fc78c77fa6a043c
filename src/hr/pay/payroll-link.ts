/*
 * Connects payroll runs with attendance, leave, pay items, advances and settlements by wrapping
 * the ledger's payroll functions under the key `hr`. A draft is prepared or recalculated together
 * with what `takenIn` finds for its lines. Posting compares the draft with the present records,
 * stops where they no longer agree, and otherwise notes on the posted run what later drafts look
 * up. The wraps take effect once `install` has run.
 */
import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { GATE, S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { joined } from '../../ledger/books.ts';
import { todayISO } from '../../ledger/dates.ts';
import { openBooks, payrollRun } from '../../ledger/lookups.ts';
import { allocLoans, loansDue, loansLeft, payAdj, payLines, postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { isOpenDraft, setDeduction } from '../../ledger/payroll/payroll-run.ts';
import type { PayLine, PayrollRun } from '../../ledger/records.ts';
import * as rules from './pay.rules.ts';
import { cancelledLeave, overdeducted, paidTwice, takenIn } from './payroll-gaps.rules.ts';
import { gapsText } from './payroll-gaps.ts';
import { stayedUnpaid } from './unpaid-work.rules.ts';

/** Payroll follows attendance, leave, pay items and advances. */

function openDraft(id: string): Readonly<PayrollRun> {
  const run = payrollRun(id);
  if (!run || !isOpenDraft(run)) fail('المسير ليس مسودة', 'Payroll is not a draft');
  return run;
}

/** Calculates a draft again from today's data, unless the lines are known. Deductions typed by hand are lost. */
export const recalcPayroll = operation('recalcPayroll', (id: string, known?: PayLine[]): PayrollRun => {
  const run = openDraft(id);

  // A caller that went through `payLines` in steps passes the result as `known`, so the lines
  // aren't calculated twice.
  const lines = known ?? completed(payLines(run.period));
  audit('recalc', 'payroll', run.period);
  // `takenIn` gets a copy of the run with the new lines, since the stored run still holds the old
  // ones here.
  return Object.assign(keep(run), { lines, ...takenIn(S, { ...run, lines }) });
});

/** Like `recalcPayroll`, in steps. */
export function* recalculating(id: string): Generator<void, PayrollRun> {
  // The draft is checked here for its period and again in `recalcPayroll`, as it may have been
  // posted while the steps ran.
  return recalcPayroll(id, yield* payLines(openDraft(id).period));
}

export function install(): void {
  payAdj.wrap('hr', () => rules.payAdj);
  loansLeft.wrap('hr', () => rules.loansLeft);
  loansDue.wrap('hr', () => rules.loansDue);
  allocLoans.wrap('hr', () => rules.allocLoans);
  preparePayroll.wrap('hr', (earlier) => (period, lines) => {
    const run = earlier(period, lines);
    return Object.assign(keep(run), takenIn(S, run));
  });
  postPayroll.wrap('hr', (earlier) => (id) => {
    const run = payrollRun(id);
    // Without a draft of this id, this check and the next two are skipped and `earlier` deals with
    // the id. All three come before `earlier`, so a failure leaves the run unposted.
    const advance = run?.status === 'draft' && overdeducted(S, run);
    if (advance)
      fail(
        `السلفة ${advance.no} سُددت أو أُلغي صرفها منذ إعداد المسير. أعد احتساب المسير`,
        `Advance ${advance.no} was repaid or its payment cancelled since this payroll was prepared. Recalculate the payroll`,
      );
    const settlement = run?.status === 'draft' && paidTwice(S, run)[0];
    if (settlement)
      fail(
        `المخالصة ${settlement.no} دفعت أيام راتب يدفعها هذا المسير. أعد احتساب المسير`,
        `Settlement ${settlement.no} has paid salary days that this payroll pays again. Recalculate the payroll`,
      );
    const leave = run?.status === 'draft' && cancelledLeave(S, run);
    if (leave)
      fail(
        `أُلغيت الإجازة ${leave.no} منذ إعداد المسير وهو يخصم أيامها. أعد احتساب المسير`,
        `Leave ${leave.no} was cancelled since this payroll was prepared, which deducts its days. Recalculate the payroll`,
      );
    const gaps = gapsText(run);
    const posted = earlier(id);
    const changes = posted.lines.map(({ emp }) => [emp, openBooks.sum('pay changes', joined(emp, posted.period))] as const);
    const record = keep(posted);
    // Employees whose sum is 0 are left out.
    record.known = Object.fromEntries(changes.filter(([, count]) => count));
    // `forgottenHours` reads this list in later months, so that hours left unpaid here aren't
    // named again.
    record.stayed = stayedUnpaid(S, posted, todayISO());
    // The user knows of items that were deleted before. One that is deleted at this moment stops the posting.
    if (record.items) record.items = record.items.filter((item) => openBooks.find('payItems', item));
    if (gaps) GATE.msg = `${L('تم ترحيل المسير.', 'Payroll posted.')} ${gaps}`;
    return posted;
  });
  setDeduction.wrap('hr', (earlier) => (runId, employee, amount) => {
    const line = earlier(runId, employee, amount);
    // The advances are allocated from `line.ded` as `earlier` left it, not from `amount`, so that
    // they follow the stored deduction.
    line.loans = rules.allocLoans(S, employee, payrollRun(runId)?.period ?? '', line.ded);
    return line;
  });
}
