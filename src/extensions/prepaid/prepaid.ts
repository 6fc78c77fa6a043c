import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, type TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { isMonth, monLabel, monthEnd } from '../../ledger/dates.ts';
import { acc } from '../../ledger/lookups.ts';
import { halfUnit, r2 } from '../../ledger/money.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import { holdsGoods } from '../../ledger/rules/offers.ts';
import { instalments } from '../instalments.ts';
import { isLockedMonth, untilRefused } from '../month-run.ts';
import { type Instalment, instalmentLines, LONGEST_SCHEDULE, type PrepaidSchedule, ppDue, ppLeft } from './prepaid.rules.ts';

/** Creating schedules of prepaid costs, and posting their instalments. */

export type PrepaidInput = Pick<PrepaidSchedule, 'ar' | 'pacc' | 'eacc' | 'amount' | 'start' | 'months' | 'proj'>;

export function createPrepaid(input: PrepaidInput): Readonly<PrepaidSchedule> {
  const { ar, amount, pacc, eacc, start, months } = input;
  const expense = acc(eacc);
  if (!ar) fail('البيان مطلوب', 'Description is required');
  if (!(amount > 0)) fail('المبلغ يجب أن يكون أكبر من صفر', 'Amount must be greater than zero');
  const prepaid = acc(pacc);
  if (!prepaid?.postable || !holdsGoods(prepaid)) fail('اختر حساب المصروفات المقدمة', 'Choose the prepaid account');
  if (!expense?.postable || expense.type !== 'expense') fail('اختر حساب المصروف', 'Choose the expense account');
  if (!isMonth(start)) fail('اختر أول شهر', 'Choose the first month');
  if (!(Number.isInteger(months) && months >= 1 && months <= LONGEST_SCHEDULE))
    fail('عدد الأشهر بين 1 و120', 'Months must be 1 to 120');
  if (!instalments(amount, months).every((instalment) => instalment > 0))
    fail('المبلغ أصغر من أن يوزع على هذه الأشهر', 'The amount is too small for so many months');

  const schedule: PrepaidSchedule = {
    ...input,
    id: uid(),
    no: nextCode(
      S.prepaids.map(({ no }) => ({ code: no })),
      'PP-',
    ),
    done: {},
    status: 'active',
    created: nowISO(),
  };
  keep(S.prepaids).push(schedule);
  audit('create', 'prepaid schedule', schedule.no);
  return schedule;
}

/** Ends a schedule, as when its bill was cancelled: posted instalments stay, the others aren't posted any more. */
export function stopPrepaid(id: string): void {
  const schedule = S.prepaids.find((schedule) => schedule.id === id) ?? fail('الجدول غير موجود', 'Schedule not found');
  if (!ppLeft(schedule)) fail('لم يبقَ في الجدول ما يُرحّل', 'Nothing of this schedule is left to post');

  keep(schedule).status = 'void';
  audit('void', 'prepaid schedule', schedule.no);
}

/** The accounts that hold less than their schedules still have to charge, with what is missing. */
export function uncovered(): { account: string; missing: number }[] {
  const left = new Map<string, number>();
  for (const schedule of S.prepaids) left.set(schedule.pacc, (left.get(schedule.pacc) ?? 0) + ppLeft(schedule));
  const balances = balMap();
  return [...left]
    .map(([account, amount]) => ({ account, missing: r2(amount - signed(account, balances.get(account))) }))
    .filter(({ account, missing }) => missing > halfUnit() && left.get(account));
}

const postInstalment = ({ schedule, ym, amount }: Instalment): void =>
  atomic(() => {
    const { id, no, ar, done } = schedule;
    const entry = postEntry({
      date: monthEnd(ym),
      memo: `${L('إطفاء مصروف مقدم ', 'Prepaid amortisation ')}${no} · ${ar} · ${monLabel(ym, true)}`,
      ref: no,
      src: { t: 'prepaid', id },
      lines: instalmentLines(schedule, amount),
    });
    keep(entry).once = `prepaid ${id} ${ym}`;
    keep(schedule as PrepaidSchedule).done = { ...done, [ym]: entry.id };
  });

export interface PrepaidRun {
  posted: number;
  /** How many lie in the locked period and stay due. */
  skipped: number;
  /** Why the run ended early. The instalments posted before it stay. */
  refusal?: TErr;
}

/** Posts the instalments due up to a month, each on the last day of its month. */
export function postPrepaids(last: string): PrepaidRun {
  const due = ppDue(S.prepaids, last);
  let posted = 0;
  const refusal = untilRefused(() => {
    for (const instalment of due) {
      if (isLockedMonth(instalment.ym)) continue;
      postInstalment(instalment);
      posted++;
    }
  });
  if (posted) audit('post', 'prepaid amortisation', String(posted));
  return { posted, skipped: due.filter(({ ym }) => isLockedMonth(ym)).length, ...(refusal && { refusal }) };
}
