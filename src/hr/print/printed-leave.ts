/*
 * Builds the form for one leave, with its dates, the employee's promise to return and the names of
 * those who decided. leaveForm finds the leave, its employee and, if there is one, the request
 * behind it, which supplies the number and the approvers. For annual leave, balanceTable adds the
 * days before and after, based on balanceBefore. That function gives the balance rules a copy of
 * the state with a filtered list of leaves, so printing leaves the real records alone.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { addDays } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { bl, boxes, type Form, latin, linesTable, pfBox, pfDate } from '../../output/forms/form.ts';
import { asTyped, code, found, numbered } from '../../output/forms/form-parts.ts';
import { mgrOf, roundHours } from '../basics.rules.ts';
import { balance } from '../leave/leave.rules.ts';
import { ltName } from '../module-kit.ts';
import type { Leave } from '../records.rules.ts';
import { hrRequest } from '../requests/requests.ts';
import { departmentBox, employeeBox, statement } from './printed-parts.ts';

/** The leave form, with the annual balance before and after. */

/** The balance at the start of a leave. Leaves that begin later don't count: the form shows the same when printed again. */
const balanceBefore = ({ id, from }: Leave, person: Employee): number =>
  balance({ ...S, leaves: S.leaves.filter((other) => other.id !== id && other.from <= from) }, person, from).available;

function balanceTable(leave: Leave, person: Employee): Html {
  // The leave itself is taken out of the count, or its days would be subtracted twice, and so are
  // leaves that begin later. Other leaves that begin on the same day do count. For a leave from 28
  // July, one booked for 1 December makes no difference.
  const before = balanceBefore(leave, person);
  const days = (count: number): Html => latin(fmt(count, 2));
  // The balance after is computed here from the two rows above and rounded, since leave days may
  // be fractions whose difference isn't exact.
  return linesTable(
    [
      ['رصيد الإجازة السنوية', 'Annual leave balance'],
      ['أيام', 'Days', true],
    ],
    [
      [bl('الرصيد المتاح قبل الإجازة', 'Available before this leave'), days(before)],
      [bl('أيام هذه الإجازة', 'This leave'), days(leave.days)],
    ],
    [L('الرصيد بعد الإجازة', 'Balance after'), days(roundHours(before - leave.days))],
  );
}

export function leaveForm(id: string): Form {
  const leave = found(S.leaves.find((leave) => leave.id === id));
  const person = found(employee(leave.emp));
  const request = hrRequest(leave.req ?? '');
  // Gives the name in the first step with this act, or undefined if there is no request or no such
  // step. The manager's line then falls back to the employee's current manager, while the HR line
  // stays without a name.
  const decidedBy = (act: string): string | undefined => request?.steps.find((step) => step.act === act)?.name;
  // Marks a leave of another type that was granted without pay. Paid must be exactly false, so a
  // leave that doesn't say counts as paid, and the unpaid type needs no mark because its name
  // tells already.
  const isUnpaid = leave.paid === false && leave.type !== 'unpaid';
  return {
    t: ['نموذج إجازة', 'Leave Form'],
    ...numbered(leave),
    name: `${L('إجازة', 'Leave')} ${leave.no}`,
    stamp: leave.status === 'cancelled' && L('ملغاة', 'CANCELLED'),
    body: html`
      ${boxes(
        employeeBox(person),
        departmentBox(person),
        pfBox(bl('نوع الإجازة', 'Leave type'), ltName(leave.type), '', isUnpaid && L('بدون راتب', 'Unpaid')),
        pfBox(bl('من تاريخ', 'From'), pfDate(leave.from)),
        pfBox(bl('إلى تاريخ', 'To'), pfDate(leave.to)),
        pfBox(bl('عدد الأيام', 'Days'), latin(leave.days)),
        pfBox(bl('تاريخ العودة للعمل', 'Return to work'), pfDate(addDays(leave.to, 1))),
        pfBox(bl('رقم الطلب', 'Request no.'), code(request?.no)),
      )}
      ${leave.type === 'annual' && balanceTable(leave, person)}
      ${leave.note && boxes(pfBox(bl('ملاحظات', 'Notes'), asTyped(leave.note), 'full'))}
      ${statement(
        L(
          'أتعهد بالعودة لمباشرة عملي في التاريخ المحدد أعلاه، وفي حال التأخر دون عذر مقبول يحق للشركة اتخاذ ما تراه وفق نظام العمل ولائحة تنظيم العمل.',
          'I undertake to return to work on the date above. Late return without an acceptable excuse may be dealt with under the Labor Law and the company work regulations.',
        ),
      )}
    `,
    sig: [
      ['الموظف', 'Employee', nm(person)],
      ['المدير المباشر', 'Direct manager', decidedBy('mgr-ok') ?? nm(employee(mgrOf(S, person)))],
      ['الموارد البشرية', 'HR', decidedBy('hr-ok')],
      ['المدير العام', 'General manager'],
    ],
  };
}
