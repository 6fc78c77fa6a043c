/*
 * Prepares a final settlement in one dialog and shows a saved one in another. While it is
 * prepared, nothing is held between events: `typed` reads the `fs_` fields from the page,
 * `settlementFigures` calculates from them, and `summary` redraws only the `fs_sum` part. Saving
 * reads the same fields again and hands over the input, not the displayed figures. A saved
 * settlement is shown from its stored amounts, without calculating the award again. Both dialogs
 * lay out their amounts with `sumOf`.
 */
import { jeLink } from '../../documents/lines/lines.ts';
import { viewFoot, viewTitle } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S, UI } from '../../kernel/state.ts';
import { daysText, L, ltr, nm } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { CENTURY_DAYS, monLabel, todayISO, ymOf } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import { halfUnit } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { D, fact, M } from '../../shell/cells.ts';
import { askPlace, closeButton, openModal } from '../../shell/dialog.ts';
import { fld, follow, inp, sel, v, vn } from '../../shell/fields.ts';
import { go } from '../../shell/frame.ts';
import { guard } from '../../shell/guard.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { codeAndName } from '../../shell/options.ts';
import type { Field } from '../../shell/registries.ts';
import { isDate } from '../basics.rules.ts';
import { empNm } from '../module-kit.ts';
import { daysOverpaid, unpaidIncluded } from '../pay/salary-days.rules.ts';
import type { FinalSettlement } from '../records.rules.ts';
import { EOS_R, own } from '../tables.rules.ts';
import { reasonOptions, years } from './award-calculator.ts';
import { type SettlementInput, settlementFigures } from './settlement-figures.rules.ts';
import { heldBeyond, saveSettlement, settlement } from './settlements.ts';

/** The dialogs of a final settlement: preparing it, and what it came to. */

declare module '../../documents/places.ts' {
  // Extends the interface of the places module with this kind, which `settlementView` names when
  // it calls `viewFoot`.
  interface DocumentKinds {
    settlement: FinalSettlement;
  }
}

/**
 * A reason without a name in `EOS_R` is shown as its stored code.
 */
export const reasonName = (reason: string): string => nm(own(EOS_R, reason)) || reason;

/**
 * Works only while the dialog is open, since the values live in its fields. They are passed on as
 * entered: `settlementFigures` rounds the salary days and keeps them from going below zero, so 2.6
 * becomes 3 and -1 becomes 0.
 */
const typed = (): SettlementInput => ({
  emp: v('fs_emp'),
  date: v('fs_date'),
  reason: v('fs_reason'),
  salDays: vn('fs_days'),
  add: vn('fs_add'),
  ded: vn('fs_ded'),
});

/** What the open dialog comes to; nothing until an employee and a date are chosen. */
function hrFsCalc(): ReturnType<typeof settlementFigures> | undefined {
  const input = typed();
  const person = employee(input.emp);
  return person && isDate(input.date) ? settlementFigures(S, person, input) : undefined;
}

type Row = readonly [label: string, amount: number, more?: Html];

/**
 * The parts of a settlement as a sum; `award` says how it was calculated while it is prepared. Parts without an amount
 * are left out, except award and leave.
 */
function sumOf(
  { eos, leaveAmt, salAmt, add, ded, loanAmt, net }: Omit<FinalSettlement, 'id'>,
  leave: Html,
  award?: Html,
  salaryDays?: Html,
): Html {
  // Deductions are negated so that the rows add up to the net: 9,000 award + 1,200 leave + 500
  // salary - 300 advances - 400 other deductions = 10,000. Whether `award` was passed also chooses
  // between the wording for preparing and for a saved settlement.
  const optional: Row[] = [
    [L('أيام راتب غير مدفوعة', 'Unpaid salary days'), salAmt, salaryDays],
    [L('مستحقات أخرى', 'Other dues'), add],
    [award ? L('سلف قائمة مستردة', 'Outstanding advances recovered') : L('سلف مستردة', 'Advances recovered'), -loanAmt],
    [L('استقطاعات أخرى', 'Other deductions'), -ded],
  ];
  // Award and leave stand outside the filter, so they are shown even at zero. A negated zero is
  // dropped like any other zero.
  const rows: Row[] = [
    [L('مكافأة نهاية الخدمة', 'End-of-service award'), eos, award],
    [L('بدل رصيد الإجازات', 'Leave encashment'), leaveAmt, leave],
    ...optional.filter(([, amount]) => amount),
  ];
  // The net is the one from the figures, not a total of these rows. A new part must therefore be
  // added both here and in `settlementFigures`.
  return html`
    <dl class="ltot">
      ${rows.map(([label, amount, more]) => html`<dt>${label} ${more}</dt><dd>${M(amount)}</dd>`)}
      <dt class="sum">${award ? L('صافي المستحق', 'Net due') : L('صافي المستحق للموظف', 'Net due to employee')}</dt>
      <dd class="sum">${M(net)}</dd>
    </dl>
  `;
}

const leaveDays = (days: number): Html => html`(<span class="num">${days.toFixed(2)}</span> ${L('يوم', 'days')})`;

/** Asks to enter fewer salary days when some have no pay. */
function unpaidDays(person: Readonly<Employee>, figures: Pick<FinalSettlement, 'date' | 'salDays'>): Html {
  // The text becomes part of the salary-days row, so it disappears along with that row when the
  // row has no amount.
  const days = unpaidIncluded(S, person, figures, todayISO());
  const text = L(`استبعد الغياب والإجازة بدون راتب: ${days}`, `Leave out absence and unpaid leave: ${days}`);
  return html`${days > 0 && html`<span class="worse">(${text})</span>`}`;
}

/** How the month's payroll goes on from the salary days entered. */
const salaryDaysNote = (date: string): Html => html`
  <p class="warn">
    ${L(
      `مسير ${monLabel(ymOf(date), true)} لن يدفع هذه الأيام، لكنه يحمّل الموظف حصته في التأمينات. اصرف المخالصة بعد ترحيله.`,
      `The payroll of ${monLabel(ymOf(date), true)} won't pay these days, but it charges the employee's share of social insurance. Pay the settlement out after it is posted.`,
    )}
  </p>
`;

/**
 * Nothing is deducted automatically: `settlementFigures` knows nothing of these days, and the net
 * stays too high until their pay is entered.
 */
const overpaidNote = (days: number): Html => html`
  <p class="warn">
    ${L(
      `الأيام التي دفعتها المسيرات بعد آخر يوم عمل: ${days}. أدخل قيمتها في «استقطاعات أخرى».`,
      `Payrolls have paid ${daysText(days)} after the last working day. Enter their pay under “Other deductions”.`,
    )}
  </p>
`;

/**
 * Appears, for example, when the record ends on 2025-03-31 and 2025-04-10 is entered. The
 * calculation is given the entered date.
 */
const laterNote = (end: string): Html => html`
  <p class="warn">
    ${L(
      `انتهى عمل الموظف في ${ltr(end)} حسب ملفه. المكافأة والإجازات هنا محسوبة حتى التاريخ الذي أدخلته.`,
      `By the employee's record, the employment ended on ${end}. Award and leave are calculated up to the date entered here.`,
    )}
  </p>
`;

/** Advances that were paid by an ordinary voucher, and cash in custody, aren't part of a settlement. */
function heldNote(person: Readonly<Employee>, recovered: number): Html | false {
  const held = heldBeyond(person, recovered);
  // The tolerance of half a unit keeps a rounding remainder from raising the warning.
  return (
    held > halfUnit() &&
    html`
      <p class="warn">
        ${L('في حسابي السلف والعهدة على الموظف ', "The employee's advance and custody accounts hold ")}${M(held)}
        ${L(
          ' لا تستردها المخالصة. انقلها إلى حسابه الجاري بقيد يومية قبل الصرف.',
          " that the settlement doesn't recover. Move it to the current account with a journal entry before paying out.",
        )}
      </p>
    `
  );
}

function summary(): Html {
  const figures = hrFsCalc();
  const person = employee(figures?.emp);
  // Without an employee and a valid date the summary is empty, which also clears figures drawn for
  // an earlier choice.
  if (!figures || !person) return html``;
  const overpaid = daysOverpaid(S, person, figures.date);
  const award = html`(${years(figures.years, 2)} · ${pmPct(figures.factor)})`;
  // `no`, `status` and `at` only complete the type; `sumOf` doesn't read them. Passing `award`
  // selects the wording for a settlement in preparation.
  return html`
    ${sumOf({ ...figures, no: '', status: 'draft', at: '' }, leaveDays(figures.leaveDays), award, unpaidDays(person, figures))}
    ${figures.salDays > 0 && salaryDaysNote(figures.date)}
    ${overpaid > 0 && overpaidNote(overpaid)}
    ${!!person.end && figures.date > person.end && laterNote(person.end)}
    ${heldNote(person, figures.loanAmt)}
  `;
}

const redrawSummary = (): void => redraw('fs_sum', summary());

/**
 * An empty end date counts as none, hence `||`: the proposal is then today.
 */
const lastDay = (id: string): string => employee(id)?.end || todayISO();

/** The last working day follows the employee. */
export function settlementChanged({ id, value }: Field): void {
  // The date has to follow before the summary is redrawn, because `typed` reads it from the field.
  // The other way round, the new employee would be calculated with the previous date.
  if (id === 'fs_emp') follow('fs_date', lastDay(value));
  redrawSummary();
}

export function settlementDialog(chosen = ''): void {
  // Being listed doesn't mean that a draft can be saved: `checkUnsettled` counts every settlement
  // that isn't cancelled, drafts included.
  const people = S.employees.filter(({ settled }) => !settled).map((person) => [person.id, codeAndName(person)] as const);
  // Must be the name under which `install` registers `settlementChanged`. The notes field goes
  // without it, as it changes no figure.
  const on = 'hfscalc';
  const date = inp('fs_date', lastDay(chosen), { type: 'date', on, follows: true });
  openModal({
    cls: 'mid',
    title: L('مخالصة نهائية', 'Final settlement'),
    body: html`
      <div class="fgrid">
        ${fld(L('الموظف', 'Employee'), sel('fs_emp', people, chosen, { ph: '—', on }), '', true)}
        ${fld(L('آخر يوم عمل', 'Last working day'), date, '', true)}
        ${fld(L('السبب', 'Reason'), sel('fs_reason', reasonOptions(), 'end', { on }), '', true)}
        ${fld(L('أيام راتب غير مدفوعة', 'Unpaid salary days'), inp('fs_days', 0, { type: 'number', max: CENTURY_DAYS, on }))}
        ${fld(L('مستحقات أخرى', 'Other dues'), inp('fs_add', 0, { type: 'number', on }))}
        ${fld(L('استقطاعات أخرى', 'Other deductions'), inp('fs_ded', 0, { type: 'number', on }))}
        ${fld(L('ملاحظات', 'Notes'), inp('fs_note'), 'full')}
      </div>
      <div id="fs_sum"></div>
    `,
    foot: html`
      <button class="btn primary" data-a="hfssave">${L('حفظ كمسودة', 'Save as draft')}</button>
      ${closeButton()}
    `,
  });
  // `fs_sum` opens empty and exists only once the dialog is open. Drawing it now shows the figures
  // at once when the employee was already chosen.
  redrawSummary();
}

export function saveDraft(): void {
  // If saving is refused, the tab and page stay as they are.
  if (!guard(() => saveSettlement(typed(), v('fs_note')), L('تم حفظ المخالصة كمسودة', 'Settlement saved as draft'))) return;
  // Set before `go`, because the page reads the open tab when it is drawn.
  UI.tab['eos'] = 'fs';
  go('eos');
}

/** Opens a payment for all that stands on the employee's current account. */
function payButton({ emp, no }: Readonly<FinalSettlement>): Html | false {
  const account = employee(emp)?.accs?.cur;
  const owed = account ? bal(account) : 0;
  // The whole balance is offered, not this settlement's net: with a net of 10,000 and 1,500 owed
  // from before, the payment is for 11,500. Once it is paid out, or when the employee owes the
  // company, there is no button.
  if (!account || owed <= halfUnit()) return false;
  return html`
    <button
      class="btn primary"
      data-a="newvoucher"
      data-k="pay"
      data-acc="${account}"
      data-amt="${owed}"
      data-emp="${emp}"
      data-memo="${L('صرف مخالصة', 'Settlement')} ${no} · ${empNm(emp)}"
    >${L('صرف', 'Pay out')}</button>
  `;
}

const draftButtons = (id: string): Html => html`
  <button class="btn primary" data-a="hfspost" data-id="${id}">${L('اعتماد وترحيل', 'Approve & post')}</button>
  <button class="btn danger" data-a="hfsdel" data-id="${id}">${L('حذف', 'Delete')}</button>
`;

/**
 * Leads to the question first; the cancellation itself follows only from its answer.
 */
const cancelButton = (id: string): Html => html`
  <button class="btn danger" data-a="hfscancelask" data-id="${id}">${L('إلغاء المخالصة', 'Cancel settlement')}</button>
`;

export function settlementView(id: string): void {
  const found = settlement(id);
  // An id that no longer leads to a settlement opens nothing.
  if (!found) return;
  // Decides the buttons: a draft can be posted or deleted, a posted one paid out or cancelled, and
  // a cancelled one has neither set. It also decides what `heldNote` takes as still to be
  // recovered: the advances for a draft, but 0 once posted.
  const isPosted = found.status === 'posted';
  const person = employee(found.emp);
  openModal({
    cls: 'mid',
    title: viewTitle(L('مخالصة نهائية', 'Final settlement'), found.no, found.status),
    body: html`
      <dl class="facts">
        ${fact(L('الموظف', 'Employee'), empNm(found.emp))}
        ${fact(L('آخر يوم', 'Last day'), D(found.date))}
        ${fact(L('مدة الخدمة', 'Service'), years(found.years, 3))}
        ${fact(L('السبب', 'Reason'), reasonName(found.reason))}
      </dl>
      ${sumOf(found, leaveDays(found.leaveDays))}
      ${person && found.status !== 'cancelled' && heldNote(person, isPosted ? 0 : found.loanAmt)}
      ${found.note && html`<p class="hint">${found.note}</p>`}
      ${askPlace}
    `,
    foot: viewFoot(
      'settlement',
      found,
      found.status === 'draft' ? draftButtons(id) : isPosted && payButton(found),
      jeLink(found.je),
      isPosted && cancelButton(id),
    ),
  });
}
