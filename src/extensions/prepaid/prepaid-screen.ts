/*
 * Shows the prepaid schedules with their warnings and turns clicks into calls on the prepaid
 * module. prepaidView recomputes everything from stored state on each drawing, and its buttons
 * carry a data-a name that install ties to an action under the matching right. The dialog keeps no
 * state of its own: typedSchedule reads its fields back by id when the user saves. Posting goes
 * through postDue, which redraws the screen and then reports what was posted and what is still
 * open.
 */
import { postEntryDraft } from '../../documents/journal/journal-editor.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { instalmentsText, isolated, L, ltr, monthsText, nm } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { monLabel, todayISO, ymOf } from '../../ledger/dates.ts';
import { acc, accLabel, postableAccounts } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { holdsGoods } from '../../ledger/rules/offers.ts';
import { M, pill } from '../../shell/cells.ts';
import { confirmed, openModal } from '../../shell/dialog.ts';
import { fld, inp, sel, v, vn } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { tellRun } from '../run-result.ts';
import { type Instalment, type PrepaidSchedule, ppDone, ppLeft, ppPosted } from './prepaid.rules.ts';
import {
  createPrepaid,
  type LockedOut,
  lockedOut,
  moveToPrepaid,
  type PrepaidInput,
  postable,
  postPrepaids,
  stopPrepaid,
  type Uncovered,
  uncovered,
} from './prepaid.ts';

/** The screen of prepaid expenses. */

type Schedule = Readonly<PrepaidSchedule>;

/**
 * Includes the running month, so the button here can count instalments that the dashboard alert,
 * limited to finished months, does not mention yet.
 */
const thisMonth = (): string => ymOf(todayISO());

/**
 * Stopping and voiding share the status 'void'; whether instalments were posted tells them apart,
 * both in the pill and on the button. An active schedule with nothing left gets neither, as there
 * is nothing more to stop.
 */
function stateCell(schedule: Schedule): Html | false {
  const begun = ppPosted(schedule) > 0;
  if (schedule.status === 'void') return pill('void', begun ? L('متوقف', 'Stopped') : L('ملغى', 'Void'));
  if (!ppLeft(schedule)) return false;
  return html`
    <button class="btn sm" data-a="ppstop" data-id="${schedule.id}">
      ${begun ? L('إيقاف', 'Stop') : L('إلغاء', 'Void')}
    </button>
  `;
}

/**
 * Explains why the account of a schedule cannot carry its instalments. If an entry was found that
 * booked the amount as a cost, the note names it; otherwise it lists what the user can do by hand.
 * The last sentence depends on whether a moving entry already awaits posting.
 */
function shortNote({ schedule, missing, cost, isMoving }: Uncovered): Html {
  const { id, no, ar, pacc, eacc } = schedule;
  const sentences = [
    html`<b>${ltr(no)} · ${isolated(ar)}:</b>`,
    html`${L(`ينقص رصيد الحساب ${accLabel(pacc)} لأقساطه بمبلغ`, `the account ${accLabel(pacc)} is short of its instalments by`)} ${M(missing)}.`,
    cost
      ? L(
          `سُجّل المبلغ مصروفاً دفعة واحدة على ${accLabel(eacc)} بالقيد ${ltr(cost.no)}، ${isolated(cost.memo)}.`,
          `Entry ${cost.no}, ${isolated(cost.memo)}, has booked the amount as a cost at once, on ${accLabel(eacc)}.`,
        )
      : L(
          'سجّل الفاتورة عليه إن لم تُسجّل، أو انقل إليه المبلغ بقيد يومية إن سُجّل مصروفاً، وإن أُلغيت فأوقف جدولها.',
          'Record the bill there if it is missing, or move the amount there with a journal entry if it was booked as a cost. If the bill was cancelled, stop its schedule.',
        ),
    isMoving
      ? L('قيد نقله إلى المصروفات المقدمة بانتظار الترحيل.', 'The entry that moves it to prepaid expenses awaits posting.')
      : L('لا تُرحّل الأقساط التي لا يغطيها الرصيد.', "Instalments that the balance doesn't cover aren't posted."),
  ];
  const move = L('نقل إلى المصروفات المقدمة', 'Move to prepaid expenses');
  // The move button needs a cost entry to move from, and it disappears while a moving entry is
  // pending, so that the same amount is not moved a second time.
  return html`
    <div class="warn row">
      <span>${html.join(sentences, ' ')}</span>
      ${cost && !isMoving && html`<button class="btn sm" data-a="ppmove" data-id="${id}">${move}</button>`}
    </div>
  `;
}

/** Names what locked months keep of a schedule, and how to charge what is left on its account. */
function lockedNote({ schedule, amount, lockDate }: LockedOut): Html {
  const { no, ar, pacc } = schedule;
  // Follows the same test as the button in stateCell, so the advice uses the word the user will
  // find in the table.
  const stop = ppPosted(schedule) ? L('أوقف الجدول', 'stop the schedule') : L('ألغِ الجدول', 'void the schedule');
  // With a lockDate the user may reopen the months or start a new schedule, and the sum quoted is
  // all that is left of the schedule, not just the locked part in amount. Without one, reopening
  // is not offered, and the figure is the balance of the account, which can also hold the money of
  // other schedules.
  const ways = lockDate
    ? [
        L(
          `أعد تاريخ الإقفال في الإعدادات إلى ${ltr(lockDate)} ثم رحّلها،`,
          `Move the lock date in Settings back to ${lockDate} and post them,`,
        ),
        L(
          `أو ${stop} وأنشئ جدولاً جديداً على الأشهر المفتوحة بالمتبقي`,
          `or ${stop} and create a new one over the open months for the remaining`,
        ),
        html`${M(ppLeft(schedule))}${L('، بعد خصم ما أُطفئ منه يدوياً.', ', less what was charged by hand.')}`,
      ]
    : [
        L(
          `هذه الأشهر قبل أرصدتك الافتتاحية: ${stop} وأنشئ جدولاً جديداً على الأشهر المفتوحة بما بقي منه في الحساب ${accLabel(pacc)}، ورصيده`,
          `These months are from before your opening balances: ${stop} and create a new one over the open months with what is left of it on the account ${accLabel(pacc)}, which holds`,
        ),
        html`${M(bal(pacc))}.`,
      ];
  const sentences = [
    html`<b>${ltr(no)} · ${isolated(ar)}:</b>`,
    html`${L('لا تُرحّل أقساطه الواقعة في أشهر مقفلة، ومجموعها', "its instalments in locked months aren't posted. They come to")} ${M(amount)}.`,
    ...ways,
  ];
  return html`<p class="warn">${html.join(sentences, ' ')}</p>`;
}

/**
 * Lists the schedules from the last stored to the first. toReversed returns a copy; reverse would
 * reorder S.prepaids itself.
 */
const scheduleTable = (): Html =>
  tbl<Schedule>(
    [
      { h: L('الرقم', 'No.'), f: ({ no }) => html`<span class="num code">${no}</span>` },
      { h: L('البيان', 'Description'), f: ({ ar, eacc }) => html`<b>${ar}</b><span class="s">${nm(acc(eacc))}</span>` },
      { h: L('المبلغ', 'Amount'), n: true, f: ({ amount }) => M(amount) },
      {
        h: L('الفترة', 'Period'),
        f: ({ start, months }) => `${monLabel(start, true)} · ${monthsText(months)}`,
      },
      {
        h: L('المطفأ', 'Amortised'),
        n: true,
        // Shows the amortised amount above the progress in months: 3 posted out of 12 reads 3/12.
        f: (schedule) =>
          html`${M(ppDone(schedule))}<span class="s"><span class="num">${ppPosted(schedule)}/${schedule.months}</span></span>`,
        value: ppDone,
      },
      {
        h: L('المتبقي', 'Remaining'),
        n: true,
        f: (schedule) => html`<b>${M(ppLeft(schedule))}</b>`,
      },
      { h: '', f: stateCell },
    ],
    S.prepaids.toReversed(),
    { emptyT: L('لا توجد جداول بعد', 'No schedules yet') },
  );

function prepaidView(): ViewResult {
  const due = postable(thisMonth()).length;
  // Needed before the shortage list below, which drops schedules locked without a lockDate. They
  // are matched by object identity, so lockedOut and uncovered must both return the stored
  // schedules and not copies. A schedule locked with a lockDate can show both notes.
  const locked = lockedOut();
  // What the earlier program has charged is missing on the account: no bill is to be recorded for it.
  const short = uncovered().filter(({ schedule }) => !locked.some((out) => out.schedule === schedule && !out.lockDate));
  return {
    body: html`
      <div class="note">
        ${L(
          'سجّل المصروف المدفوع مقدماً (إيجار سنوي، تأمين، اشتراكات) مرة واحدة، ويُطفأ على الأشهر بقيد شهري: من حساب المصروف إلى حساب المصروفات المقدمة.',
          'Record a prepaid cost (annual rent, insurance, subscriptions) once and it is amortised monthly: Dr expense, Cr prepaid expenses.',
        )}
      </div>
      ${short.map(shortNote)}
      ${locked.map(lockedNote)}
      <section class="panel">
        <header class="ph">
          <h2>${L('جداول الإطفاء', 'Amortisation schedules')}</h2>
          <span class="end row">
            ${
              due > 0 &&
              html`<button class="btn" data-a="pppost">${L('ترحيل الأقساط المستحقة', 'Post due instalments')} (${due})</button>`
            }
            <button class="btn primary" data-a="ppnew">${ico('plus', 16)}${L('جدول جديد', 'New schedule')}</button>
          </span>
        </header>
        ${scheduleTable()}
      </section>
    `,
  };
}

function scheduleDialog(): void {
  const assets = postableAccounts(holdsGoods);
  // Preselects account 1105 if the chart offers it, else the first one allowed. With no such
  // account usual is undefined and nothing is preselected.
  const usual = assets.find(({ code }) => code === '1105') ?? assets[0];
  openModal({
    title: L('جدول مصروف مقدم', 'Prepaid expense schedule'),
    body: html`
      <div class="fgrid">
        ${fld(
          L('البيان', 'Description'),
          inp('pp_d', '', { ph: L('مثلاً: إيجار المكتب لسنة', 'e.g. office rent for one year') }),
          'full',
          true,
        )}
        ${fld(L('حساب المصروفات المقدمة', 'Prepaid account'), sel('pp_p', OPT.accs(holdsGoods), usual?.code), '', true)}
        ${fld(
          L('حساب المصروف', 'Expense account'),
          sel(
            'pp_e',
            OPT.accs(({ type }) => type === 'expense'),
            '',
            { ph: '—' },
          ),
          '',
          true,
        )}
        ${fld(L('المبلغ', 'Amount'), inp('pp_a', '', { type: 'number' }), '', true)}
        ${fld(L('أول شهر', 'First month'), inp('pp_s', thisMonth(), { type: 'month' }), '', true)}
        ${fld(L('عدد الأشهر', 'Months'), inp('pp_m', 12, { type: 'number' }), '', true)}
        ${fld(L('المشروع', 'Project'), sel('pp_j', OPT.projects(), '', { ph: '—' }))}
      </div>
      <p class="hint">
        ${L(
          'يفترض أن المبلغ مسجل مسبقاً في حساب المصروفات المقدمة (من فاتورة المورد أو سند الصرف). الجدول يرحّل قيود الإطفاء فقط.',
          'The amount should already sit in the prepaid account (from the supplier bill or payment). The schedule only posts the amortisation.',
        )}
      </p>
    `,
    foot: xFoot('ppsave'),
  });
}

/**
 * Reads the dialog as it stands at the moment of the call, so it has to run while the fields are
 * still on the page. The amount is rounded as money and the months to a whole number: 11.6 becomes
 * 12. Nothing is validated here.
 */
const typedSchedule = (): PrepaidInput => ({
  ar: v('pp_d'),
  pacc: v('pp_p'),
  eacc: v('pp_e'),
  amount: r2(vn('pp_a')),
  start: v('pp_s'),
  months: Math.round(vn('pp_m')),
  proj: v('pp_j'),
});

/**
 * Joins schedule number and month, one pair for each instalment, for the message after a run.
 */
const listed = (instalments: readonly Instalment[]): string =>
  instalments.map(({ schedule, ym }) => `${schedule.no} ${monLabel(ym, true)}`).join(L('، ', ', '));

/** Posts the instalments due and says how many, and what is left after a refusal. */
function postDue(): void {
  // A refusal during the run comes back as a field of the result, so the code below still runs and
  // reports the instalments posted before it. Only when guard yields no result is there nothing to
  // tell.
  const run = guard(() => postPrepaids(thisMonth()));
  if (!run) return;
  refresh();
  const { posted, skipped, refusal } = run;
  const done = L('المرحّل: ', 'Posted ') + instalmentsText(posted);
  const inLocked = skipped ? `${L(' · تُرك ', ' · skipped ')}${skipped}${L(' في فترة مقفلة', ' in a locked period')}` : '';
  // Asked again after the run, so it holds only what is still open. The message names the first
  // four at most: with six left, two go unnamed.
  const left = postable(thisMonth());
  tellRun(done + inLocked, refusal, listed(left.slice(0, 4)));
}

/**
 * Registers the view and the actions. Each action name must equal the data-a of its button, and
 * the first argument is the right it falls under: creating, posting and cancelling are separate,
 * so a user may hold one without the others.
 */
export function install(): void {
  VIEWS.add({ prepaid: prepaidView });
  ACT.add('gl.create', {
    ppnew: scheduleDialog,
    // moveToPrepaid builds the draft and postEntryDraft takes it on. Both run inside the callback,
    // so finish also covers a failure while the draft is being built.
    ppmove: (button) =>
      finish(
        () => postEntryDraft(moveToPrepaid(idOf(button))),
        L('نُقل المبلغ إلى المصروفات المقدمة', 'Moved to prepaid expenses'),
      ),
    // The fields are read inside the callback, when saving, and not when the actions are
    // registered.
    ppsave: () => finish(() => createPrepaid(typedSchedule()), L('تم حفظ الجدول', 'Schedule saved')),
  });
  ACT.add('gl.post', { pppost: postDue });
  ACT.add('gl.cancel', {
    // The schedule is stopped only if confirmed returns a truthy value; otherwise the click ends
    // there and nothing changes.
    ppstop: (button) =>
      confirmed(button, L('تأكيد', 'Confirm')) &&
      finish(() => stopPrepaid(idOf(button)), L('لن تُرحّل أقساط أخرى من الجدول', 'No further instalments will be posted')),
  });
}
