/*
 * Turns what a payroll draft fails to pay or deduct into Arabic or English sentences for the user.
 * `gapsText` gets its findings from `payrollGaps` and hands part of them to `unpaidText` and
 * `raisedText`, while `undeductedText` and `undatedText` work out theirs from ledger balances,
 * loans and employees. The exported functions read the shared state `S` and today's date at each
 * call and write nothing, so the same run can give another text once records change. An empty
 * string means that there is nothing to tell.
 */
import { S } from '../../kernel/state.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { todayISO } from '../../ledger/dates.ts';
import { accLabel, employee, openBooks, role } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { isOpenDraft } from '../../ledger/payroll/payroll-run.ts';
import { advanceAccount } from '../../ledger/posting/payroll-entry.ts';
import type { PayLine, PayrollRun } from '../../ledger/records.ts';
import { datesText, missingText, shortText } from '../attendance/attendance-gaps.ts';
import { wage } from '../basics.rules.ts';
import { empNm } from '../module-kit.ts';
import { own } from '../tables.rules.ts';
import { loansLeft, payAdj } from './pay.rules.ts';
import { PI_T } from './pay-items.ts';
import { type PayrollGaps, payrollGaps } from './payroll-gaps.rules.ts';
import { type UnpaidWork, undatedLeavers } from './unpaid-work.rules.ts';

/**
 * What employees owe without instalments, so that a draft doesn't deduct it: advances that were paid by an ordinary voucher,
 * also on the account of all employees, social insurance of months without pay, and the part of pay items above the pay.
 */
export function undeductedText(run: Readonly<PayrollRun>): string {
  // Outside an open draft no deduction can be entered or recalculated, so the balances aren't even
  // read.
  if (!isOpenDraft(run)) return '';
  const [balances, left] = [balMap(), loansLeft(S)];
  // The sign carries the meaning: a positive `adv` balance is an advance that the employee still
  // owes, while a debt on `cur` shows as a negative balance, which is why `debts` flips it.
  const balanceOf = (id: string, kind: 'adv' | 'cur'): number => {
    const account = employee(id)?.accs?.[kind] ?? '';
    return signed(account, balances.get(account));
  };
  // Adds up what is left to repay on the employee's loans. A loan without `disb` counts as
  // nothing, as taking it off the balance would hide other advances that really are on the
  // account.
  const inInstalments = (id: string): number => sum(S.loans, ({ id: loan, emp, disb }) => emp === id && disb && left.get(loan));
  // Builds the list for one kind of debt from the lines of the run. Amounts not above `halfUnit()`
  // drop out, so neither rounding leftovers nor negative balances are shown. If no line remains,
  // the list is empty and its sentence is left out below.
  const named = (owedOn: (line: PayLine) => number): string =>
    listed(
      run.lines.flatMap((line) => {
        const owed = owedOn(line);
        return owed > halfUnit() ? `${empNm(line.emp)} ${ltr(fmt(owed))}` : [];
      }),
    );
  // A line that already deducts something counts as dealt with, even if the balance is higher.
  // Otherwise the part that instalments will recover is taken off: with 900 on the account and 600
  // left on loans, 300 is named; with 900 left on loans, nobody is.
  const advances = named(({ emp, ded }) => {
    const held = ded ? 0 : balanceOf(emp, 'adv');
    return held > halfUnit() ? r2(held - inInstalments(emp)) : 0;
  });
  const flags = { att: true, leave: true, var: true, today: todayISO() };
  // Deductions can only exceed the pay where `gross` has come down to zero, so other lines are
  // skipped. The rest is worked out from the present pay items, not read from the line: a pay of
  // 6000 with deductions of 5500 and 15000 leaves 14500. A draft whose line still has a gross
  // therefore stays silent about later items until it is recalculated.
  const abovePay = named(({ emp, gross }) => {
    const person = gross <= 0 && employee(emp);
    return (person && payAdj(S, person, run.period, flags).info.rest) || 0;
  });
  const debts = named(({ emp }) => -balanceOf(emp, 'cur'));
  const general = role('emp_adv');
  // Some employees may have the general account as their advance account, and their lines do
  // deduct from it. Their `ded` is taken off first: with 1000 on the account and 300 deducted by
  // such lines, only 700 is reported as not deducted.
  const deducted = sum(run.lines, ({ emp, ded }) => advanceAccount(emp, openBooks) === general && ded);
  const unassigned = r2(signed(general, balances.get(general)) - deducted);
  const parts = [
    unassigned > halfUnit() &&
      L(
        `على الحساب العام ${accLabel(general)} سلف بمبلغ ${ltr(fmt(unassigned))} لا يستقطعها أي مسير. لاستقطاعها انقلها إلى حساب سلفة الموظف بقيد يومية.`,
        `The general account ${accLabel(general)} holds advances of ${fmt(unassigned)}, which no payroll deducts. To deduct them, move them to the employee's own advance account with a journal entry.`,
      ),
    advances &&
      L(
        `سلف بلا أقساط: ${advances}. أدخل ما يُستقطع منها هذا الشهر في عمود «السلف».`,
        `Advances without instalments: ${advances}. Enter what to deduct this month in the column "Advances".`,
      ),
    abovePay &&
      L(
        `لم يُخصم لأنه أكبر من راتب الشهر: ${abovePay}. لخصمه أضفه بنداً للشهر القادم في «المؤثرات والسلف»، أو إلى المخالصة النهائية إن ترك الموظف العمل.`,
        `Not deducted, as it is more than the month's pay: ${abovePay}. To deduct it, add it as an item for the next month under "Pay items & advances", or for a leaver to the final settlement.`,
      ),
    debts &&
      L(
        `على الموظفين للشركة في حساباتهم الجارية: ${debts}. لاستقطاعه انقله إلى حساب السلفة بقيد يومية.`,
        `Employees owe on their current accounts: ${debts}. To deduct it, move it to the advance account with a journal entry.`,
      ),
  ];
  // Matters without a finding are `false` or an empty string here and drop out. The others form
  // one paragraph, unlike the separate lines of `gapsText`.
  return parts.filter(Boolean).join(' ');
}

/** Names employees who may have worked in the month before they were deactivated. */
export function undatedText(run: Readonly<PayrollRun>): string {
  // `names` is `false` when the run isn't an open draft and empty when nobody was found; both lead
  // to the empty text.
  const names = isOpenDraft(run) && listed(undatedLeavers(S, run, todayISO()).map(nm));
  return names
    ? L(
        `أُوقفوا بلا تاريخ انتهاء خدمة، فلا يشملهم المسير: ${names}. من عمل منهم هذا الشهر أدخل تاريخ انتهاء خدمته ونشّطه حتى يُرحّل المسير.`,
        `Deactivated without an end of service date, so not in this payroll: ${names}. If they worked this month, enter the date and activate them until the payroll is posted.`,
      )
    : '';
}

/** The work that a draft leaves unpaid, and how to have it paid. */
function unpaidText(
  { overtime, stayed, unrecorded, unmarked, short, leavers, starters }: UnpaidWork,
  withAdvice: boolean,
): (string | false)[] {
  const byDates = (found: UnpaidWork['unmarked']): string =>
    listed(found.map(({ emp, dates }) => `${empNm(emp)} (${datesText(dates)})`));
  const days = byDates(overtime);
  const hours = listed(stayed.map(({ emp, hours }) => `${empNm(emp)} (${ltr(hours)} ${L('س', 'h')})`));
  const absent = missingText(unrecorded);
  // Posting doesn't ask each month about those who are always late.
  const late = shortText(withAdvice ? short : { ...short, people: [] });
  const lastDays = listed(leavers.map(({ emp, lastDay }) => `${empNm(emp)} (${L('حتى', 'until')} ${datesText([lastDay])})`));
  const missed = listed(starters.map(({ emp, amount }) => `${empNm(emp)} ${ltr(fmt(amount))}`));
  // The leading space separates the advice from the sentence before it, so the callers add none of
  // their own.
  const advice = (ar: string, en: string): string => (withAdvice ? ` ${L(ar, en)}` : '');
  // An entry is `false` when its list is empty, and `gapsText` filters it out. `+` binds tighter
  // than `&&`, so advice is joined to its own sentence and can't appear without it. The entry on
  // unmarked days has its advice inside the sentence, because it is shown only when advice is
  // wanted.
  return [
    !!days &&
      L(
        `لا يُدفع العمل الإضافي في عطلة أو يوم راحة أو بلا وقت حضور: ${days}.`,
        `Overtime on a holiday, on a rest day or without clock times isn't paid: ${days}.`,
      ) +
        advice(
          'لدفعه اجعل حالة هذه الأيام في كشف الحضور «حاضر في الموعد»، والحضور بداية الدوام، واترك الانصراف فارغاً.',
          'To pay it, set these days in the attendance sheet to "Present, on time", with the start of the shift as clock-in and no clock-out.',
        ),
    !!hours &&
      L(
        `عملوا بعد نهاية الدوام أو في يوم عطلة بلا ساعات إضافية معتمدة، فلا تُدفع: ${hours}.`,
        `Worked after the shift or on a day off without approved overtime, so it isn't paid: ${hours}.`,
      ) +
        advice(
          'لدفعها أدخل الساعات المعتمدة لكل يوم في كشف الحضور.',
          'To pay it, enter the approved hours of each day in the attendance sheet.',
        ),
    !!absent &&
      absent +
        advice(
          'في كشف الحضور سجّل العطلة الرسمية، أو استورد ملف جهاز البصمة، أو اختر «تعبئة الحضور».',
          'In the attendance sheet, record the public holiday, import the file of the clock device or choose "Fill present".',
        ),
    // Nobody has to mark each day, so posting doesn't ask.
    withAdvice &&
      unmarked.length > 0 &&
      L(
        `أيام عمل مدفوعة بلا سجل حضور: ${byDates(unmarked)}. من كان غائباً فاجعل حالة يومه في كشف الحضور «غائب»، أو سجّل إجازته، ثم أعد احتساب المسير.`,
        `Working days paid without an attendance record: ${byDates(unmarked)}. If somebody was absent, set the day to "Absent" in the attendance sheet or record the leave, then recalculate.`,
      ),
    !!late &&
      late +
        advice(
          'إن كانت ساعات العمل غير ذلك فأدخلها مع أول يوم لها في إعدادات الموارد البشرية، أو أسند إلى الموظف وردية بها. وإن سُمح لموظف بالانصراف مبكراً فاجعل حالة اليوم في كشف الحضور «حاضر في الموعد». ثم أعد احتساب المسير.',
          'If the working hours were different, enter them with their first day in the HR settings, or give the employee a shift with them. If somebody was allowed to leave early, set the day to "Present, on time" in the attendance sheet. Then recalculate.',
        ),
    !!lastDays &&
      L(
        `موظفون تركوا العمل ولم تُدفع أيامهم الأخيرة: ${lastDays}.`,
        `Employees who have left and whose last days aren't paid: ${lastDays}.`,
      ) +
        advice(
          'لدفعها أدخل الأيام في المخالصة النهائية. وأيام هذا الشهر يدفعها المسير أيضاً إذا نشّطت الموظف مع تاريخ انتهاء خدمته حتى يُرحّل.',
          'To pay them, enter the days in the final settlement. For days of this month, you can also activate the employee, with the end of service date, until this payroll is posted.',
        ),
    !!missed &&
      L(
        `موظفون بدؤوا في شهر رُحّل مسيره بدونهم: ${missed}. ما لم يُدفع لهم عنه بسند، أضف المبلغ بنداً في «المؤثرات والسلف».`,
        `New employees whose first month's payroll was posted without them: ${missed}. Unless a voucher has paid them for it, add the amount under "Pay items & advances".`,
      ) + advice('لا تُحتسب تأمينات اجتماعية على البنود.', 'A pay item has no social insurance.'),
  ];
}

/**
 * Needs a list with at least one entry, or the sentence would name nobody; `gapsText` checks the
 * length first. The first amount comes from the line of the draft, so it is what this payroll
 * pays, and the one in brackets is the wage before the change.
 */
function raisedText(raised: PayrollGaps['raised'], withAdvice: boolean): string {
  const names = listed(
    raised.map(({ line, before }) => `${empNm(line.emp)} ${ltr(fmt(wage(line)))} (${L('قبله', 'before')} ${ltr(fmt(before))})`),
  );
  const advice = L(
    ' إن كان الراتب الجديد من شهر لاحق فأعد السابق في ملف الموظف وأعد احتساب المسير، ثم أدخل الجديد بعد ترحيله.',
    " If the new salary begins in a later month, put the earlier one back into the employee's file, recalculate, and enter the new one after posting.",
  );
  return (
    L(
      `تغيّر الراتب بعد انتهاء الشهر، والمسير يدفع الجديد: ${names}.`,
      `Salary changed after the month, and the payroll pays the new one: ${names}.`,
    ) + (withAdvice ? advice : '')
  );
}

/**
 * What a payroll draft leaves out of the month, a line for each matter; empty when it is complete. The advice on unpaid work
 * only stands on the draft itself.
 */
export function gapsText(run: Readonly<PayrollRun> | undefined, withAdvice = false): string {
  // A caller may pass no run at all, which gives the same empty text as a run that is no longer a
  // draft.
  if (run?.status !== 'draft') return '';
  // The result also carries the lists that `unpaidText` takes, so it is handed on whole further
  // down, and the entire text rests on one comparison with the records.
  const gaps = payrollGaps(S, run, todayISO());
  const { items, loans, deleted, partMonth, changed, raised, missing: absent, settlements } = gaps;
  // Salaries, pay items and instalments share one sentence. `absent` holds employees whose salary
  // the draft lacks, and has nothing to do with absence from work. A pay item whose type isn't in
  // `PI_T` is named like type `other`, so it is still reported.
  const missing = [
    ...absent.map((id) => `${L('راتب', 'the salary of')} ${empNm(id)}`),
    ...items.map(({ emp, type, amount }) => `${nm(own(PI_T, type) ?? PI_T['other'])} ${ltr(fmt(amount))} (${empNm(emp)})`),
    ...loans.map(({ emp, no }) => `${L('قسط السلفة', 'instalment of advance')} ${ltr(no)} (${empNm(emp)})`),
  ];
  // Each entry becomes one line of the text. `partMonth` and `settlements` are spread into a line
  // for each finding, while `changed` and `raised` name everybody in one. An empty list gives 0
  // through `length`, which the filter removes.
  const parts = [
    missing.length && `${L('لا يشمل المسير: ', 'The payroll leaves out: ')}${listed(missing)}.`,
    deleted && L('يشمل المسير بنوداً حُذفت بعد إعداده.', 'The payroll includes pay items that were deleted since.'),
    changed.length &&
      L(
        `تغيّر الراتب أو التأمينات أو الضريبة أو المشروع أو الحضور أو الإجازات بعد إعداد المسير: ${listed(changed.map(empNm))}.`,
        `Salary, insurance, tax, project, attendance or leave has changed since the payroll was prepared: ${listed(changed.map(empNm))}.`,
      ),
    raised.length && raisedText(raised, withAdvice),
    ...partMonth.map((id) =>
      L(
        `المسير يدفع شهراً كاملاً لـ ${empNm(id)}، وخدمته لا تغطي إلا جزءاً منه. إن كانت المخالصة النهائية مسودة فرحّلها، أو احذفها إن بقي الموظف، ثم أعد احتساب المسير.`,
        `The payroll pays ${empNm(id)} for the whole month, of which only a part is employment. If the final settlement is a draft, post it, or delete it if the employee stays, then recalculate.`,
      ),
    ),
    ...settlements.map(({ emp, no }) =>
      L(
        `أيام راتب ${empNm(emp)} مدفوعة أيضاً في المخالصة ${ltr(no)}.`,
        `Salary days of ${empNm(emp)} are also paid in settlement ${ltr(no)}.`,
      ),
    ),
    ...unpaidText(gaps, withAdvice),
  ];
  // A complete draft must give exactly an empty string, so a part with nothing to report has to be
  // falsy and not, say, a sentence with an empty list.
  return parts.filter(Boolean).join('\n');
}
