/*
 * Builds the printed final settlement from the id of a settlement record. `settlementForm` finds
 * the record and its employee, then puts together the service details, the table of dues from
 * `dues` and the employee's declaration from `release`. The amounts are those stored in the
 * record. What is worked out here serves to explain them: the full award, the percentage paid and
 * the daily leave rate.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { daysText, L, ltr } from '../../kernel/texts.ts';
import { employee } from '../../ledger/lookups.ts';
import { fmt, r2, roundTo } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { bl, boxes, type Form, latin, linesTable, pfBox, pfDate, wordsBox } from '../../output/forms/form.ts';
import { CANCELLED, DRAFT, found, numbered } from '../../output/forms/form-parts.ts';
import { M } from '../../shell/cells.ts';
import { eosCalcText } from '../../shell/settings/end-of-service.ts';
import { service } from '../basics.rules.ts';
import { eosFull } from '../end-of-service/end-of-service.rules.ts';
import { reasonName } from '../end-of-service/settlement-dialogs.ts';
import { settlement } from '../end-of-service/settlements.ts';
import type { FinalSettlement } from '../records.rules.ts';
import { amount, curWord, employeeBox, idBox, signatory, statement } from './printed-parts.ts';

/** The final settlement, on which the employee confirms that nothing is owed any more. */

type Settlement = Readonly<FinalSettlement>;

/** How the award was calculated. */
function awardText({ date, years, wage, eos }: Settlement, person: Employee): Html {
  // The stored years are rounded; with the exact ones, the full award is right to the cent.
  const exact = service(person, date);
  // The exact service counts only while it still rounds to the stored years at three decimals.
  // Stored years of 5.123 match an exact 5.12345, which is then used. If the employee's dates have
  // changed since and the two differ, the stored years are used, so that the explanation fits the
  // record.
  const full = r2(eosFull(S, wage, roundTo(exact, 1000) === years ? exact : years));
  // The last argument is the share of the full award that was granted, to one decimal: 5,000 of
  // 7,500 gives 66.7. A full award of zero gives 0 instead of a division by zero.
  return eosCalcText(years, wage, full, full ? roundTo((eos / full) * 100, 10) : 0);
}

/**
 * Whole counts are left to `daysText` for their wording. With decimals, as for a leave balance,
 * the number is printed with a fixed word for days.
 */
const days = (count: number, decimals = 0): Html =>
  decimals ? html`${latin(fmt(count, decimals))} ${L('يوم', 'days')}` : html`${daysText(count)}`;

/**
 * The award and the leave balance are printed even when they are zero; the remaining rows appear
 * only with an amount.
 */
function dues(doc: Settlement, person: Employee): Html {
  // The record holds no daily rate, so it is derived from the amount: 3,000 for 12 days shows a
  // rate of 250. Without a positive number of days there is no rate, which also avoids dividing by
  // zero.
  const perDay = doc.leaveDays > 0 && html` × ${latin(fmt(doc.leaveAmt / doc.leaveDays))}`;
  const rows: (readonly [ar: string, en: string, calculation: Piece, amount: number])[] = [
    ['مكافأة نهاية الخدمة', 'End-of-service award', awardText(doc, person), doc.eos],
    ['بدل رصيد الإجازات', 'Leave encashment', html`${days(doc.leaveDays, 2)}${perDay}`, doc.leaveAmt],
  ];
  // Recovered advances and deductions are negated so that they read as subtractions in the same
  // column. A zero becomes -0, which the filter below drops just like 0.
  const more: typeof rows = [
    ['رواتب أيام غير مصروفة', 'Unpaid salary days', days(doc.salDays), doc.salAmt],
    ['مستحقات أخرى', 'Other dues', '', doc.add],
    ['سلف مستردة', 'Advances recovered', '', -doc.loanAmt],
    ['استقطاعات أخرى', 'Other deductions', '', -doc.ded],
  ];
  // The total row prints the stored `net` and isn't summed from the rows above.
  return linesTable(
    [
      ['البند', 'Item'],
      ['طريقة الاحتساب', 'Calculation'],
      ['المبلغ', 'Amount', true],
    ],
    [...rows, ...more.filter(([, , , value]) => value)].map(([ar, en, calculation, value]) => [
      bl(ar, en),
      calculation,
      M(value),
    ]),
    [L('صافي المستحق للموظف', 'Net due to employee'), '', M(doc.net)],
  );
}

function release({ net, date }: Settlement, person: Employee): string {
  const { name, id, company } = signatory(person);
  // The amount and the dates go through `ltr` because they stand inside a sentence that may be
  // Arabic. A missing hire date prints as a dash.
  const [total, from, to] = [fmt(net), person.hire || '—', date].map(ltr);
  return L(
    `أقر أنا ${name}، رقم الهوية ${id}، باستلامي كامل مستحقاتي المذكورة أعلاه البالغة ${total} ${curWord(false)}، وأنه لا توجد لي أي مطالبات مالية أو غيرها لدى ${company} عن فترة عملي من ${from} إلى ${to}، وهذه مخالصة نهائية مني بذلك.`,
    `I, ${name}, ID ${id}, acknowledge receipt of all my dues stated above, totalling ${curWord(true)} ${total}, and that I have no financial or other claims against ${company} for my employment from ${from} to ${to}. This is my final release.`,
  );
}

/**
 * Drafts and cancelled settlements can be printed too, each with its own stamp; a posted one has
 * `stamp` false.
 */
export function settlementForm(id: string): Form {
  const doc = found(settlement(id));
  const person = found(employee(doc.emp));
  return {
    t: ['مخالصة نهائية', 'Final Settlement'],
    ...numbered(doc),
    name: `${L('مخالصة', 'Settlement')} ${person.code}`,
    stamp: doc.status === 'draft' ? DRAFT() : doc.status === 'cancelled' && CANCELLED(),
    body: html`
      ${boxes(
        employeeBox(person),
        idBox(person),
        pfBox(bl('تاريخ المباشرة', 'Hire date'), pfDate(person.hire)),
        pfBox(bl('آخر يوم عمل', 'Last working day'), pfDate(doc.date)),
        pfBox(bl('مدة الخدمة', 'Service'), html`${latin(fmt(doc.years, 3))} ${L('سنة', 'years')}`),
        pfBox(bl('سبب انتهاء الخدمة', 'Reason'), reasonName(doc.reason), 'wide'),
        pfBox(bl('الأجر المعتمد للمكافأة', 'Wage basis'), amount(doc.wage)),
      )}
      ${dues(doc, person)}
      ${wordsBox(doc.net)}
      ${statement(release(doc, person), true)}
    `,
    sig: [
      ['الموارد البشرية', 'HR'],
      ['المدير المالي', 'Finance manager'],
      ['المدير العام', 'General manager'],
      ['المستلم', 'Received by'],
    ],
  };
}
