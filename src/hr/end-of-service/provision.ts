import { atomic, keep } from '../../kernel/atomic.ts';
import { html } from '../../kernel/html.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { GATE, S } from '../../kernel/state.ts';
import { fail, L, listed, ltr, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { bal, eachLine } from '../../ledger/balances/balances.ts';
import { booksBegin } from '../../ledger/balances/books-begin.ts';
import { addDays, isMonth, monLabel, monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import { accLabel, employee, openBooks, role } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import type { Employee } from '../../ledger/records.ts';
import { provisionLines } from './end-of-service-entry.rules.ts';
import './end-of-service-limits.rules.ts';
import { activeOn, hasWrongHire } from '../basics.rules.ts';
import type { EosRun } from '../records.rules.ts';
import { eosb } from './end-of-service.rules.ts';
import { eosAcc } from './end-of-service-account.ts';

/** The end-of-service provision: every month it is brought to what all awards would come to. */

/**
 * The award of every employee, as if employment ended on that day. Who has left keeps their share of the latest
 * provision until the final settlement; without one, it is released when the employee is deactivated.
 */
export function awardsAt(date: string): EosRun['lines'] {
  const provided = new Set(lastProvision()?.lines.map(({ emp }) => emp));
  const awaitsSettlement = ({ id, active, end }: Employee): boolean =>
    provided.has(id) && active !== false && !!end && end < date;
  const settled = new Set(S.settlements.flatMap((made) => (made.status === 'posted' && made.date <= date ? [made.emp] : [])));
  return S.employees
    .filter((person) => !settled.has(person.id) && (activeOn(person, date) || awaitsSettlement(person)))
    .map((person) => {
      const lastDay = person.end && person.end < date ? person.end : date;
      return { emp: person.id, amt: eosb(S, person, lastDay, 'end').amount };
    });
}

/** Refuses to calculate an award from a hire date that can't be right. */
export function checkHire(person: Employee | undefined, date: string): void {
  if (!person || !hasWrongHire(person, date)) return;
  const { ar, en, hire = '' } = person;
  fail(`صحّح أولاً تاريخ مباشرة ${ar || en}: ${ltr(hire)}`, `First correct the hire date of ${en || ar}: ${hire}`);
}

/** The provision in the books, up to a date. */
export const provisionAt = (date?: string): number => bal(role('eosb'), { to: date });

/** What is left of the provision of a date: later settlements may have used some of it. */
export function provisionLeft(date: string): number {
  const account = role('eosb');
  const later = new Map<string, number>();
  eachLine(
    ({ acc, dr, cr }, entry) => {
      if (acc === account) later.set(entry.date, (later.get(entry.date) ?? 0) + cr - dr);
    },
    { from: addDays(date, 1) },
  );
  let balance = provisionAt(date);
  let lowest = balance;
  for (const day of [...later.keys()].sort()) {
    balance += later.get(day) ?? 0;
    lowest = Math.min(lowest, balance);
  }
  return lowest;
}

/** The posted run of the latest month: the only one that can be cancelled. */
export const lastProvision = (): EosRun | undefined =>
  S.eosRuns.reduce<EosRun | undefined>(
    (last, run) => (run.status === 'posted' && (!last || run.period > last.period) ? run : last),
    undefined,
  );

/** The awards of the run before that a new one no longer holds, though no settlement has paid them. */
function releasedAwards(before: EosRun | undefined, { lines }: EosRun): EosRun['lines'] {
  const held = new Set(lines.map(({ emp }) => emp));
  return (before?.lines ?? []).filter(({ emp, amt }) => amt > 0 && !held.has(emp) && !employee(emp)?.settled);
}

/**
 * What a first provision holds of awards from before the month in which the books began. What was moved to retained earnings before an
 * earlier run was cancelled doesn't count.
 */
function earnedBefore({ date, prev, lines }: EosRun): number {
  const [cost, retained] = [role('eos_exp'), role('retained')];
  const lastDay = monthEnd(ymAdd(ymOf(booksBegin() ?? date), -1));
  const day = lastDay < date ? lastDay : date;
  const earned = sum(lines, ({ emp }) => eosb(S, employee(emp) as Employee, day, 'end').amount);
  let moved = 0;
  eachLine(
    ({ acc, dr, cr }, entry) => {
      if (acc === cost && entry.lines.some((line) => line.acc === retained)) moved += cr - dr;
    },
    { closing: false },
  );
  return r2(earned - prev - moved);
}

export const runProvision = operation('runProvision', (period: string): EosRun => {
  if (!isMonth(period)) fail('اختر الشهر', 'Choose the month');
  const last = lastProvision();
  if (S.eosRuns.some((run) => run.status === 'posted' && run.period === period))
    fail('تم ترحيل مخصص هذا الشهر', "This month's provision is already posted");
  if (last && last.period > period) fail('يوجد مخصص مرحّل لشهر لاحق', 'A later month is already posted');

  const date = monthEnd(period);
  const lines = awardsAt(date);
  for (const { emp } of lines) checkHire(employee(emp), date);

  return atomic(() => {
    const target = sum(lines, ({ amt }) => amt);
    const prev = provisionAt(date);
    const run: EosRun = {
      id: uid(),
      no: nextNo('eos'),
      period,
      date,
      target,
      prev,
      amount: r2(target - prev),
      lines,
      status: 'posted',
      after: last?.id ?? '',
    };
    if (Math.abs(run.amount) > halfUnit()) {
      eosAcc();
      const earlier = last?.target ? 0 : earnedBefore(run);
      const part =
        earlier > halfUnit() &&
        L(`منه ${ltr(fmt(earlier))} عن خدمة سبقت بداية الدفاتر`, `${fmt(earlier)} of it is for service before the books began`);
      const title = L('مخصص مكافأة نهاية الخدمة ', 'End-of-service provision ') + monLabel(period, true);
      const memo = part ? `${title} · ${part}` : title;
      run.je = postEntry({ date, memo, ref: run.no, src: { t: 'eos', id: run.id }, lines: provisionLines(run, openBooks) }).id;
      const [retained, cost] = [accLabel(role('retained')), accLabel(role('eos_exp'))];
      if (part)
        GATE.msg = L(
          `تم ترحيل المخصص. ${part} وليس من تكلفة هذا الشهر: أدخل بهذا المبلغ قيد يومية بتاريخ ${ltr(date)}، مدين ${retained} ودائن ${cost}، وأجب بأنه لا يُقفل سنة`,
          `Provision posted. ${part} and no cost of this month: enter a journal entry for this amount, dated ${date}: debit ${retained}, credit ${cost}, and answer that it closes no year`,
        );
    }
    keep(S.eosRuns).push(run);
    audit('post', 'eos provision', run.no);
    const released = listed(releasedAwards(last, run).map(({ emp, amt }) => `${nm(employee(emp))} ${ltr(fmt(amt))}`));
    if (released) {
      GATE.msg = L(
        `تم ترحيل المخصص، وأُسقطت منه مكافآت موظفين أُوقفوا بلا مخالصة نهائية: ${released}. من يستحق منهم مكافأته رحّل مخالصته`,
        `Provision posted. It releases the awards of employees who were deactivated without a final settlement: ${released}. If an award is still due, post the settlement`,
      );
      GATE.button = html`<button class="btn sm" data-a="tab" data-k="eos" data-v="fs">${L('المخالصات النهائية', 'Final settlements')}</button>`;
    }
    return run;
  });
});

export const cancelProvision = operation('cancelProvision', (id: string): void => {
  const run = lastProvision();
  if (!run || run.id !== id) fail('يُلغى آخر مخصص مرحّل فقط', 'Only the latest posted provision can be cancelled');

  if (run.je) reverseEntry(run.je, run.date, L('إلغاء ', 'Cancel ') + run.no);
  keep(run).status = 'cancelled';
  audit('cancel', 'eos provision', run.no);
});
