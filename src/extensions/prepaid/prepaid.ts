import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, type TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { entriesOn } from '../../ledger/balances/journal.ts';
import { daysBetween, isMonth, monLabel, monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { acc, openBooks } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { journalLine, openDate, postEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { holdsGoods } from '../../ledger/rules/offers.ts';
import { instalments } from '../instalments.ts';
import { isLockedMonth, untilRefused } from '../month-run.ts';
import {
  type Instalment,
  instalmentLines,
  isCovered,
  LONGEST_SCHEDULE,
  type PrepaidSchedule,
  ppDue,
  ppLeft,
} from './prepaid.rules.ts';

/** Creating schedules of prepaid costs, and posting their instalments. */

type Schedule = Readonly<PrepaidSchedule>;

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

interface Cover {
  /** What the prepaid account holds for a schedule, and what is missing for the rest of its instalments. */
  held: number;
  missing: number;
}

function covers(): Map<Schedule, Cover> {
  const balances = balMap();
  const found = new Map<Schedule, Cover>();
  const active = S.prepaids.filter(({ status }) => status !== 'void');
  for (const account of new Set(active.map(({ pacc }) => pacc))) {
    const own = active.filter(({ pacc }) => pacc === account);
    const balance = signed(account, balances.get(account));
    const lacking = sum(own, ppLeft) - balance;
    // The cost of one schedule was never booked there: the others hold all of the balance.
    const lackingOne = own.findLast(({ amount }) => Math.abs(amount - lacking) < halfUnit());
    // What the account holds beyond its schedules is for costs that are charged by hand.
    const holdsOthers = lacking < -halfUnit();
    let rest = Math.max(0, balance);
    for (const schedule of own) {
      const left = ppLeft(schedule);
      const isElsewhere = schedule === lackingOne || (holdsOthers && left > 0 && isOnlyCost(schedule));
      const held = isElsewhere ? 0 : Math.min(rest, left);
      const overdrawn = schedule === own.at(-1) ? Math.max(0, -balance) : 0;
      found.set(schedule, { held, missing: isElsewhere ? schedule.amount : r2(left - held + overdrawn) });
      rest -= held;
    }
  }
  return found;
}

const counts = ({ reversedBy, reversalOf }: Readonly<JournalEntry>): boolean => !reversedBy && !reversalOf;

/** The entries that have booked the amount of a schedule on an account, from a year before its first month to its last. */
function bookedOn(account: string, { amount, start, months }: Schedule): Readonly<JournalEntry>[] {
  const [from, to] = [`${ymAdd(start, -12)}-01`, monthEnd(ymAdd(start, months - 1))];
  return S.entries.filter(
    (entry) =>
      entry.date >= from &&
      entry.date <= to &&
      entry.status === 'posted' &&
      entry.src?.t !== 'prepaid' &&
      counts(entry) &&
      entry.lines.some(({ acc, dr }) => acc === account && dr === amount),
  );
}

/** The entry that has booked the amount of a schedule as a cost at once, and the one that moves it. */
function bookedAsCost(schedule: Schedule): Pick<Uncovered, 'cost' | 'isMoving'> {
  const { pacc, eacc, amount, start } = schedule;
  // One on both accounts has charged another prepaid cost by hand.
  const costs = bookedOn(eacc, schedule).filter(({ lines }) => !lines.some(({ acc }) => acc === pacc));
  const distance = ({ date }: Readonly<JournalEntry>): number => Math.abs(daysBetween(`${start}-01`, date));
  for (const cost of costs.sort((one, other) => distance(one) - distance(other))) {
    const moving = S.entries.find(
      (entry) => entry.ref === cost.no && counts(entry) && entry.lines.some(({ acc, cr }) => acc === eacc && cr === amount),
    );
    if (moving?.status !== 'posted') return { cost, isMoving: !!moving };
  }
  return {};
}

/** Whether the amount of a schedule was booked as a cost when it began, and never on its prepaid account. */
function isOnlyCost(schedule: Schedule): boolean {
  const { cost } = bookedAsCost(schedule);
  return !!cost && ymOf(cost.date) >= ymAdd(schedule.start, -3) && !bookedOn(schedule.pacc, schedule).length;
}

export interface Uncovered {
  schedule: Schedule;
  missing: number;
  /** The entry that has booked the amount as a cost. */
  cost?: Readonly<JournalEntry>;
  /** Whether the entry that moves it is a draft, such as one that awaits its approval. */
  isMoving?: boolean;
}

/** The schedules for which their account holds less than they still have to charge. */
export const uncovered = (): Uncovered[] =>
  [...covers()].flatMap(([schedule, { missing }]) =>
    missing > halfUnit() ? [{ schedule, missing, ...bookedAsCost(schedule) }] : [],
  );

/** Moves the cost of a schedule to its prepaid account, from which it is charged month by month. Gives a draft to be posted. */
export function moveToPrepaid(id: string): JournalEntry {
  const found = uncovered().find(({ schedule }) => schedule.id === id);
  if (!found?.cost || found.isMoving) fail('لا يوجد مبلغ لنقله', 'There is no amount to move');
  const { schedule, cost } = found;
  const { pacc, eacc, amount, no, ar } = schedule;
  const proj = cost.lines.find(({ acc, dr }) => acc === eacc && dr === amount)?.proj;

  return saveJournalDraft({
    date: openDate(cost.date),
    memo: `${L('نقل إلى المصروفات المقدمة ', 'Moved to prepaid expenses ')}${no} · ${ar}`,
    ref: cost.no,
    closes: false,
    lines: [journalLine({ acc: pacc, dr: amount }), journalLine({ acc: eacc, cr: amount, ...(proj && { proj }) })],
  });
}

/** The instalments due up to a month that can be posted: the others lie in the locked period, or no balance covers them. */
export function postable(last: string): Instalment[] {
  const due = ppDue(S.prepaids, last);
  if (!due.length) return [];
  const found = covers();
  return due.filter(({ schedule, ym, amount }) => {
    const cover = found.get(schedule);
    if (!cover?.held || isLockedMonth(ym) || !isCovered(cover.held - amount)) return false;
    cover.held -= amount;
    return true;
  });
}

export interface LockedOut {
  schedule: Schedule;
  /** The sum of its instalments in locked months. */
  amount: number;
  /** A lock date before all of them. None for months before the opening balances: the earlier program has charged those. */
  lockDate?: string;
}

/** Whether balances of an earlier program came on an account on a day or after it. */
const isBrought = (account: string, day: string): boolean =>
  entriesOn([account]).some(
    (entry) =>
      entry.date >= day && counts(entry) && (entry.opening || entry.lines.some(({ acc }) => acc === openBooks.role('opening'))),
  );

/** The schedules with instalments in locked months that were never posted. They stay on the prepaid account. */
export const lockedOut = (): LockedOut[] =>
  S.prepaids.flatMap((schedule) => {
    const locked = ppDue([schedule], ymOf(S.settings.lockDate || '')).filter(({ ym }) => isLockedMonth(ym));
    const [first] = locked;
    if (!first) return [];
    const isCharged = isBrought(schedule.pacc, monthEnd(first.ym));
    const amount = sum(locked, ({ amount }) => amount);
    return [{ schedule, amount, ...(!isCharged && { lockDate: monthEnd(ymAdd(first.ym, -1)) }) }];
  });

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
  const skipped = ppDue(S.prepaids, last).filter(({ ym }) => isLockedMonth(ym)).length;
  let posted = 0;
  const refusal = untilRefused(() => {
    for (const instalment of postable(last)) {
      postInstalment(instalment);
      posted++;
    }
  });
  if (posted) audit('post', 'prepaid amortisation', String(posted));
  return { posted, skipped, ...(refusal && { refusal }) };
}
