/*
 * Takes a final settlement from draft to posted to cancelled, or deletes it while it is a draft.
 * Saving works out the figures and stores them without posting an entry; posting works them out
 * again only to compare, then books the stored ones and marks the employee as ended and settled.
 * Cancelling reverses the entry and gives the employee the former end date back. Saving and
 * posting both hold the salary days against the days worked and the posted payrolls.
 */
import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { ensureEmpAccounts } from '../../ledger/chart.ts';
import { monLabel } from '../../ledger/dates.ts';
import { employee, openBooks } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { checkDate, postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { Employee } from '../../ledger/records.ts';
import { isDate } from '../basics.rules.ts';
import { daysPaid, payDays, settledDays } from '../pay/salary-days.rules.ts';
import type { FinalSettlement } from '../records.rules.ts';
import { eosAcc } from './end-of-service-account.ts';
import { hasAmounts, settlementLines } from './end-of-service-entry.rules.ts';
import { checkUnsettled } from './end-of-service-limits.rules.ts';
import { checkHire, provisionLeft } from './provision.ts';
import { advancesOwed, type SettlementInput, settlementFigures } from './settlement-figures.rules.ts';

/** Final settlements: what an employee gets when the employment ends. */

export const settlement = (id: string | undefined): Readonly<FinalSettlement> | undefined =>
  S.settlements.find((settlement) => settlement.id === id);

/** Refuses more salary days than the employee has worked, and days that a posted payroll has paid. */
function checkSalaryDays({ id, hire = '' }: Readonly<Employee>, settlement: Pick<FinalSettlement, 'date' | 'salDays'>): void {
  // Each month is held against its own days worked and its own payroll, so days free in one month
  // cannot make up for another.
  for (const [period, days] of settledDays(settlement)) {
    const month = monLabel(period, true);
    const worked = payDays({ hire, end: settlement.date }, period);
    if (days > worked)
      fail(
        `أيام الراتب أكثر من أيام العمل في ${month} (${worked})`,
        `More salary days than the days worked in ${month} (${worked})`,
      );
    const run = S.payrolls.find((run) => run.status === 'posted' && run.period === period);
    const line = run?.lines.find(({ emp }) => emp === id);
    // Without a posted payroll line for this employee, the limit by days worked is enough.
    if (!line) continue;
    // With 20 days worked and 15 paid by the payroll, 5 are left. A payroll that paid more days
    // than were worked leaves 0, not a negative count.
    const left = Math.max(0, worked - daysPaid(line));
    if (days > left)
      fail(
        `مسير ${month} مرحّل، والمتبقي من أيام راتب الشهر ${left}`,
        `The payroll of ${month} is posted. Salary days of that month that are still unpaid: ${left}`,
      );
  }
}

/** Saves a draft with its figures; posting takes them as they are. */
export const saveSettlement = operation('saveSettlement', (input: SettlementInput, note: string = ''): FinalSettlement => {
  const person = employee(input.emp);
  if (!person || !isDate(input.date)) fail('اختر الموظف وتاريخ آخر يوم', 'Choose the employee and last day');
  if (person.hire && input.date < person.hire) fail('آخر يوم قبل تاريخ المباشرة', 'The last day is before the hire date');
  checkHire(person, input.date);
  checkUnsettled(person.id);

  const { factor: _, ...figures } = settlementFigures(S, person, input);
  checkSalaryDays(person, figures);

  // The number stays empty until posting draws one, so a deleted draft uses none up.
  const draft: FinalSettlement = { ...figures, id: uid(), no: '', note, status: 'draft', at: nowISO() };
  keep(S.settlements).push(draft);
  audit('create', 'settlement draft', person.code);
  return draft;
});

/** What an employee still holds of advances and cash in custody when a settlement has recovered this amount. */
export const heldBeyond = ({ accs }: Readonly<Employee>, recovered: number): number =>
  r2(bal(accs?.adv ?? '') + bal(accs?.cust ?? '') - recovered);

/**
 * The lists are compared as JSON text, so another order counts as a change just as a new, repaid
 * or altered advance does. The stored loans are cut down to `id` and `amt`, since any further
 * field would make the texts differ.
 */
const advancesChanged = ({ emp, loans }: Readonly<FinalSettlement>): boolean =>
  JSON.stringify(advancesOwed(S, emp)) !== JSON.stringify(loans.map(({ id, amt }) => ({ id, amt })));

/** Whether the award and the pay come to something else by now. Leave that was taken or cancelled changes its own amount. */
const payChanged = (draft: Readonly<FinalSettlement>, now: ReturnType<typeof settlementFigures>): boolean =>
  (['years', 'wage', 'eos', 'salAmt'] as const).some((part) => now[part] !== draft[part]) ||
  (now.leaveDays === draft.leaveDays && now.leaveAmt !== draft.leaveAmt);

export const postSettlement = operation('postSettlement', (id: string): FinalSettlement => {
  const draft = settlement(id);
  // An unknown id gives undefined here and is refused by the same test.
  if (draft?.status !== 'draft') fail('المخالصة ليست مسودة', 'Not a draft');
  const person = employee(draft.emp) ?? fail('الموظف غير موجود', 'Employee not found');
  if (advancesChanged(draft))
    fail(
      'تغيرت سلف الموظف منذ حفظ المسودة. احذفها وأعد إعداد المخالصة',
      "The employee's advances have changed since the draft was saved. Delete it and prepare the settlement again",
    );
  // The draft itself is the input, so its own choices meet the records as they are now.
  const figures = settlementFigures(S, person, draft);
  if (payChanged(draft, figures))
    fail(
      'تغير الراتب أو تاريخ المباشرة أو غيرهما مما حُسبت عليه المخالصة منذ حفظ المسودة. احذفها وأعد إعداد المخالصة',
      'The salary, the hire date or something else behind this settlement has changed since the draft was saved. Delete it and prepare the settlement again',
    );
  // `payChanged` passes over the leave amount when the leave days differ, so that case arrives
  // here and gets its own message.
  if (figures.leaveDays !== draft.leaveDays)
    fail(
      'تغير رصيد إجازات الموظف منذ حفظ المسودة. احذفها وأعد إعداد المخالصة',
      "The employee's leave balance has changed since the draft was saved. Delete it and prepare the settlement again",
    );
  const { date, eos } = draft;
  // Checked again because a payroll posted since the draft was saved may have paid some of these
  // days.
  checkSalaryDays(person, draft);
  checkDate(date);

  return atomic(() => {
    ensureEmpAccounts(S, person);
    // The provision covers the award as far as it reaches: an award of 10,000 with 8,000 left
    // gives 8,000, a larger provision is capped at the award, and a negative one counts as 0.
    const covered = r2(Math.min(eos, Math.max(0, provisionLeft(date))));
    if (eos > covered) eosAcc();
    const no = nextNo('fs');
    const leaves = openBooks.sum('leaves recorded', person.id);
    // `endBefore` must be read before the employee is changed below; cancelling puts it back.
    const posted = Object.assign(keep(draft), { no, covered, leaves, endBefore: person.end ?? '', status: 'posted' as const });
    // A settlement without amounts gets no entry and no `je`, which is why cancelling tests `je`
    // before reversing.
    if (hasAmounts(posted))
      posted.je = postEntry({
        date,
        memo: `${L('مخالصة نهائية ', 'Final settlement ')}${no} · ${nm(person)}`,
        ref: no,
        src: { t: 'settlement', id },
        lines: settlementLines(posted, openBooks),
      }).id;
    // While `settled` is filled, `checkLeave` refuses further leave, and `balance` counts what is
    // left as settled from the end date on.
    Object.assign(keep(person), { end: date, settled: id });
    audit('post', 'settlement', no);
    return posted;
  });
});

/** Takes a posted settlement back, so that a corrected one can be made. What was paid out stays on the employee's account. */
export const cancelSettlement = operation('cancelSettlement', (id: string): void => {
  const posted = settlement(id);
  if (posted?.status !== 'posted') fail('المخالصة غير مرحّلة', 'The settlement is not posted');
  // A missing employee does not stop the cancellation: the entry is still reversed, and only the
  // restoring of the end date is skipped.
  const person = employee(posted.emp);

  if (posted.je) reverseEntry(posted.je, posted.date, L('إلغاء ', 'Cancel ') + posted.no);
  keep(posted).status = 'cancelled';
  if (person) Object.assign(keep(person), { end: posted.endBefore ?? '', settled: '' });
  audit('cancel', 'settlement', posted.no);
});

/**
 * Only a draft may be removed from the list; a posted settlement has changed the employee and is
 * taken back by cancelling.
 */
export const deleteSettlement = operation('deleteSettlement', (id: string): void => {
  const draft = settlement(id);
  if (draft?.status !== 'draft') fail('المخالصة ليست مسودة', 'Not a draft');

  keep(S.settlements).splice(S.settlements.indexOf(draft), 1);
});
