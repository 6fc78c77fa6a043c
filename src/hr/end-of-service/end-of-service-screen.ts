/*
 * Draws the end-of-service page with its three tabs and ties its buttons and fields to the
 * functions that change the books. Nothing is reachable until `install` has run; after that a
 * button finds its action by the name in `data-a`, and a field by the name given as `on`. The
 * figures are worked out from the shared state `S` at every draw, while the open tab is kept in
 * `UI.tab['eos']`. What may be posted or cancelled is decided in the provision and settlement
 * functions, not here.
 */
import { newButton, newestFirst } from '../../documents/document-list.ts';
import { jeLink } from '../../documents/lines/lines.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { monLabel, todayISO, ymAdd } from '../../ledger/dates.ts';
import { r2, sum } from '../../ledger/money.ts';
import { cur, D, docNo, kpis, M, pill } from '../../shell/cells.ts';
import { ask } from '../../shell/dialog.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ACT, act, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tabs } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { FILE_BUTTONS } from '../employee-file.ts';
import { empCell, wrongHires, ymNow } from '../module-kit.ts';
import type { EosRun } from '../records.rules.ts';
import { awardCalculator, calculatorChanged } from './award-calculator.ts';
import { awardsAt, cancelProvision, lastProvision, provisionAt, runProvision } from './provision.ts';
import { reasonName, saveDraft, settlementChanged, settlementDialog, settlementView } from './settlement-dialogs.ts';
import { cancelSettlement, deleteSettlement, postSettlement } from './settlements.ts';

/** End of service: the monthly provision, final settlements, and a calculator for the award. */

const whole = (amount: number): Html => html`${M(amount, 0)} <small>${cur()}</small>`;

function provisionFigures(): Html {
  const liability = sum(awardsAt(todayISO()), ({ amt }) => amt);
  // Before the books have an account with the role `eosb`, the provision counts as 0. No date is
  // passed, so the balance has no cut-off day, unlike the liability, which is taken as of today.
  const provided = S.accounts.some(({ role }) => role === 'eosb') ? provisionAt() : 0;
  const note = (text: string): Html => html`<small>${text}</small>`;
  // With a liability of 50,000 and 42,000 in the books, the shortfall is 8,000. It turns negative
  // when the books hold more than the awards come to.
  return kpis([
    [
      L('الالتزام المحسوب اليوم', 'Liability computed today'),
      whole(liability),
      note(L('لكل الموظفين النشطين', 'For all active employees')),
    ],
    [
      L('المخصص في الدفاتر', 'Provision in the books'),
      whole(provided),
      note(L('حساب مخصص نهاية الخدمة', 'End-of-service provision account')),
    ],
    [
      L('النقص المطلوب تكوينه', 'Shortfall to provide'),
      whole(r2(liability - provided)),
      note(L('يُقيد مع المخصص الشهري', 'Booked with the monthly provision')),
    ],
  ]);
}

/**
 * The comparison is by identity: `lastProvision` returns an element of `S.eosRuns`, and the
 * table's rows are those same objects. Copying the rows would make the cancel button disappear. A
 * run whose amount was within half a unit has no journal entry, so `run.je` can be unset.
 */
const runEnd = (run: EosRun, last: EosRun | undefined): Html => html`
  <div class="row">
    ${jeLink(run.je)}
    ${run === last && html`<button class="btn sm danger" data-a="heoscancel" data-id="${run.id}">${L('إلغاء', 'Cancel')}</button>`}
  </div>
`;

function runsTable(): Html {
  const last = lastProvision();
  const monthCell = (run: EosRun): Html => html`
    ${monLabel(run.period, true)}
    <span class="s"><span class="num">${run.no}</span></span>
  `;
  // Sorting a copy leaves `S.eosRuns` in its own order. Periods compare as text, latest first.
  // Cancelled runs stay listed, so a month that was cancelled and run again has two rows.
  return tbl(
    [
      { h: L('الشهر', 'Month'), f: monthCell },
      { h: L('الالتزام في نهاية الشهر', 'Liability at month end'), n: true, f: (run) => M(run.target) },
      { h: L('الرصيد قبل القيد', 'Balance before'), n: true, f: (run) => M(run.prev) },
      { h: L('مبلغ القيد', 'Entry amount'), n: true, f: (run) => M(run.amount) },
      { h: L('الحالة', 'Status'), f: (run) => pill(run.status) },
      { h: '', f: (run) => runEnd(run, last) },
    ],
    S.eosRuns.toSorted((a, b) => (a.period < b.period ? 1 : a.period > b.period ? -1 : 0)),
    { rowCls: () => 'ctl', emptyT: L('لم يُرحّل أي مخصص بعد', 'No provision posted yet') },
  );
}

function provisionTab(): Html {
  const month = ymNow();
  // Cancelled runs don't count, so their month is proposed again.
  const isPosted = S.eosRuns.some((run) => run.status === 'posted' && run.period === month);
  // If 2025-03 is posted, 2025-04 is proposed. This is only the field's first value:
  // `runProvision` checks the month that is finally entered.
  const proposed = isPosted ? ymAdd(month, 1) : month;
  return html`
    ${wrongHires()}
    ${provisionFigures()}
    <section class="panel">
      <header class="ph">
        <h2>${L('قيود المخصص الشهرية', 'Monthly provision entries')}</h2>
      </header>
      <div class="row">
        ${fld(L('الشهر', 'Month'), inp('eos_month', proposed, { type: 'month' }))}
        <button class="btn primary" data-a="heosrun">${L('احتساب وترحيل', 'Calculate & post')}</button>
      </div>
      ${runsTable()}
      <p class="hint">
        ${L(
          'يرفع القيد الشهري المخصص إلى التزام نهاية الخدمة لكل الموظفين في نهاية الشهر: من مصروف نهاية الخدمة إلى مخصص نهاية الخدمة. ويبقى نصيب من ترك العمل حتى ترحيل مخالصته.',
          'The monthly entry brings the provision up to the end-of-service liability for all employees at month end: Dr end-of-service expense, Cr end-of-service provision. The share of employees who have left stays until their final settlement.',
        )}
      </p>
    </section>
  `;
}

/**
 * Settlements of every status are listed, and the number cell stays empty for one without a
 * number.
 */
const settlementsTab = (): Html =>
  tbl(
    [
      { h: L('الرقم', 'No.'), f: (row) => row.no && docNo(row.no) },
      { h: L('الموظف', 'Employee'), f: (row) => empCell(row.emp) },
      { h: L('آخر يوم', 'Last day'), f: (row) => D(row.date) },
      { h: L('السبب', 'Reason'), f: (row) => reasonName(row.reason) },
      { h: L('المكافأة', 'Award'), n: true, f: (row) => M(row.eos) },
      { h: L('بدل الإجازات', 'Leave pay'), n: true, f: (row) => M(row.leaveAmt) },
      { h: L('الصافي', 'Net'), n: true, f: (row) => html`<b>${M(row.net)}</b>` },
      { h: L('الحالة', 'Status'), f: (row) => pill(row.status) },
    ],
    newestFirst(S.settlements),
    { click: 'hfsview', emptyT: L('لا توجد مخالصات', 'No settlements') },
  );

/**
 * These keys must match the ones in `tabs` below and the values written to `UI.tab['eos']`, such
 * as the `fs` that `saveDraft` sets.
 */
const TABS: Readonly<Record<string, () => Html>> = { prov: provisionTab, fs: settlementsTab, calc: awardCalculator };

function endOfServiceView(): ViewResult {
  const tab = UI.tab['eos'] ?? 'prov';
  const choice = tabs(
    'eos',
    [
      ['prov', L('المخصص الشهري', 'Monthly provision')],
      ['fs', L('المخالصات النهائية', 'Final settlements')],
      ['calc', L('حاسبة المكافأة', 'Award calculator')],
    ],
    'prov',
  );
  // Only the open tab's function is called, so the awards of all employees aren't calculated for
  // the other tabs. An unknown key leaves the body empty below the tabs.
  return {
    body: html`${choice}${TABS[tab]?.()}`,
    acts: html`${tab === 'fs' && newButton('hfsnew', L('مخالصة جديدة', 'New settlement'))}`,
  };
}

function post(id: string): void {
  // When posting is refused, nothing is redrawn. Otherwise the settlement is opened anew by its
  // id, so that its buttons are those of a posted one.
  if (!guard(() => postSettlement(id), L('تم ترحيل المخالصة', 'Settlement posted'))) return;
  refresh();
  act('hfsview', { id });
}

const settlementButton = (id: string): Html => html`
  <button class="btn" data-a="hfsnew" data-emp="${id}">${L('مخالصة نهائية', 'Final settlement')}</button>
`;

export function install(): void {
  VIEWS.add({ eos: endOfServiceView });
  // An employee already settled gets no button for another settlement.
  FILE_BUTTONS.add('settlement', ({ id, settled }) => (settled ? undefined : settlementButton(id)));
  ON.add({ heosc: calculatorChanged, hfscalc: settlementChanged });
  ACT.add('hr.view', { hfsview: (row) => settlementView(idOf(row)) });
  ACT.add('hr.create', {
    // The button in the employee's file carries `data-emp`; the one on the settlements tab
    // doesn't, and the dialog then opens with nobody chosen.
    hfsnew: ({ dataset }) => settlementDialog(dataset['emp']),
    hfssave: saveDraft,
  });
  ACT.add('hr.post', {
    heosrun: () => finish(() => runProvision(v('eos_month')), L('تم ترحيل المخصص', 'Provision posted')),
    hfspost: (button) => post(idOf(button)),
  });
  ACT.add('hr.cancel', {
    heoscancel: (button) => finish(() => cancelProvision(idOf(button)), L('تم الإلغاء', 'Cancelled')),
    hfsdel: (button) => finish(() => deleteSettlement(idOf(button))),
    // This only asks. The reversal runs under `hfscancel`, whose name is passed along with the id,
    // so renaming that action means changing it here too.
    hfscancelask: (button) =>
      ask(
        L(
          'سيُعكس قيد المخالصة ويعود الموظف كما كان، ويمكن إعداد مخالصة جديدة. متابعة؟',
          'The entry will be reversed and the employee will be as before, ready for a new settlement. Continue?',
        ),
        'hfscancel',
        idOf(button),
        L('نعم، ألغِ المخالصة', 'Yes, cancel'),
      ),
    hfscancel: (button) => finish(() => cancelSettlement(idOf(button)), L('تم الإلغاء', 'Cancelled')),
  });
}
