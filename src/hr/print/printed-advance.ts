/*
 * Builds the printed agreement in which an employee confirms an advance and its deduction from
 * salary. advanceForm looks up the loan, then its employee, and has schedule split the amount over
 * the months before anything is laid out. That one list gives the number of instalments, the
 * monthly amount, the table rows and the count in the signed sentence, so these parts of the page
 * agree with one another. The loan is read and never changed.
 */
import { html } from '../../kernel/html.ts';
import { counted, englishCount, L, ltr, nm } from '../../kernel/texts.ts';
import { monLabel, monthsFrom } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import { fmt, r2 } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { bl, boxes, type Form, latin, linesTable, pfBox, pfDate, wordsBox } from '../../output/forms/form.ts';
import { found, numbered, TOTAL } from '../../output/forms/form-parts.ts';
import { M } from '../../shell/cells.ts';
import { advance } from '../pay/advances.ts';
import type { Loan } from '../records.rules.ts';
import { amount, curWord, employeeBox, signatory, statement } from './printed-parts.ts';

/** The agreement on an advance, with its instalments. */

/** The instalments by month. The last one includes what rounding the others has left. */
function schedule({ amount, months, start }: Readonly<Loan>): { month: string; amount: number }[] {
  // Missing, zero or negative months count as one, so the amount is not divided by zero and an
  // advance without a plan is shown as a single instalment.
  const all = monthsFrom(start, Math.max(1, months || 1));
  const share = r2(amount / all.length);
  // The last instalment is the amount less the shares before it: 1,000 over 3 months gives 333.33,
  // 333.33 and 1,000 - 666.66 = 333.34. The subtraction is rounded again because the product of a
  // decimal share can carry a binary remainder.
  return all.map((month, i) => ({ month, amount: i === all.length - 1 ? r2(amount - share * i) : share }));
}

/**
 * The count is passed in from the schedule and not read from loan.months, which may be 0 while the
 * table has one row.
 */
function agreement(loan: Readonly<Loan>, person: Employee, instalments: number): string {
  const { name, id, company } = signatory(person);
  const total = ltr(fmt(loan.amount));
  return L(
    `أقر أنا ${name}، رقم الهوية ${id}، باستلامي مبلغ ${total} ${curWord(false)} سلفةً من ${company}، وأوافق على استقطاعها من راتبي على ${counted(instalments, ['قسط شهري واحد', 'قسطين شهريين', '# أقساط شهرية', '# قسطاً شهرياً'], ['', ''])} وفق الجدول أعلاه، وفي حال انتهاء خدمتي قبل السداد يُستقطع المتبقي من مستحقاتي النهائية.`,
    `I, ${name}, ID ${id}, acknowledge receiving ${curWord(true)} ${total} as an advance from ${company} and agree to its deduction from my salary in ${englishCount(instalments, ['1 monthly instalment', '# monthly instalments'])} as scheduled above. If my service ends before repayment, the balance will be deducted from my final dues.`,
  );
}

export function advanceForm(id: string): Form {
  const loan = found(advance(id));
  const person = found(employee(loan.emp));
  // The box for the monthly instalment shows the first entry, 333.33 in the example of 1,000 over
  // 3, while the total row prints the loan amount itself. The two fit together because the last
  // instalment absorbs the difference.
  const instalments = schedule(loan);
  return {
    t: ['إقرار سلفة', 'Advance Agreement'],
    ...numbered(loan),
    name: `${L('سلفة', 'Advance')} ${loan.no}`,
    stamp: loan.status === 'cancelled' && L('ملغاة', 'CANCELLED'),
    body: html`
      ${boxes(
        employeeBox(person, person.idNo && latin(person.idNo)),
        pfBox(bl('تاريخ السلفة', 'Date'), pfDate(loan.disbDate || loan.date)),
        pfBox(bl('مبلغ السلفة', 'Amount'), amount(loan.amount)),
        pfBox(bl('عدد الأقساط', 'Instalments'), latin(instalments.length)),
        pfBox(bl('القسط الشهري', 'Monthly instalment'), amount(instalments[0]?.amount ?? 0)),
      )}
      ${wordsBox(loan.amount)}
      ${linesTable(
        [
          ['#', ''],
          ['يُستقطع من راتب شهر', 'Deducted from the salary of'],
          ['القسط', 'Instalment', true],
        ],
        instalments.map((part, i) => [latin(i + 1), monLabel(part.month, true), M(part.amount)]),
        ['', TOTAL(), M(loan.amount)],
      )}
      ${statement(agreement(loan, person, instalments.length))}
    `,
    sig: [
      ['الموظف', 'Employee', nm(person)],
      ['الموارد البشرية', 'HR'],
      ['المدير المالي', 'Finance manager'],
      ['المدير العام', 'General manager'],
    ],
  };
}
