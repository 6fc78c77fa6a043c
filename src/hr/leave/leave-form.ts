/*
 * Opens the dialog for a new leave and hands what was entered to `recordLeave`. A change in the
 * employee, type or date fields runs `hlvcalc`, which reads the whole form again and redraws the
 * summary of days, balance and pay. The summary only informs and refuses nothing. The first
 * drawing uses the preset values, since the fields do not exist yet.
 */
import { type Html, html } from '../../kernel/html.ts';
import { morph } from '../../kernel/morph.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, ltr, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { employee as employeeOf } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import { kpis, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, follow, inp, sel, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { choices } from '../../shell/options.ts';
import { ACT, ON } from '../../shell/registries.ts';
import { country } from '../basics.rules.ts';
import { activeEmps } from '../module-kit.ts';
import { LT, own } from '../tables.rules.ts';
import { balance, leaveDays, sickTiers, sickUsed } from './leave.rules.ts';
import { type LeaveEntry, recordLeave } from './leaves.ts';

/** The dialog in which HR records a leave. */

/** How many sick days a year are paid in the company's country, and at which share of the wage. */
function sickPay(): string {
  const tiers = sickTiers(country(S)).map(([upTo, factor], at, all) => {
    // The tiers hold running totals, so the limit before is subtracted: 30 and 90 become 30 days
    // in full, then 60 at 75%.
    const days = counted(upTo - (all[at - 1]?.[0] ?? 0), ['يوم', 'يومان', '# أيام', '# يوماً'], ['1 day', '# days']);
    return `${days} ${factor === 1 ? L('بأجر كامل', 'full') : L('بنسبة ', 'at ') + ltr(`${factor * 100}%`)}`;
  });
  return [...tiers, L('ثم بدون أجر', 'then unpaid')].join(L('، ', ', '));
}

function payOf(type: string): string {
  if (type === 'sick') return sickPay();
  // A type that `LT` does not hold is described as deducted, like an unpaid one.
  return own(LT, type)?.paid ? L('مدفوعة الأجر', 'Paid') : L('تُخصم من الراتب', 'Deducted from pay');
}

/** What the leave means: its days, the balance behind it and its pay. */
function leaveInfo({ emp, type, from, to }: LeaveEntry): Html | false {
  const employee = employeeOf(emp);
  // Until an employee is chosen there is nothing to work out, and the summary stays empty.
  if (!employee) return false;
  // With the start date cleared, the balance and the sick days are taken as of today, while the
  // leave days come to 0.
  const day = from || todayISO();
  const figures: [name: string, figure: Html | string][] = [
    [L('أيام الإجازة', 'Leave days'), M(leaveDays(S, from, to, type, employee), 0)],
  ];
  if (type === 'annual') {
    const { available, pending } = balance(S, employee, day);
    // `available` still includes the days of waiting requests, so they are taken off here, as
    // `checkLeave` does. That check also adds the `allowNeg` setting, so it may accept more than
    // this figure.
    figures.push([L('الرصيد المتاح', 'Available balance'), M(available - pending, 2)]);
  }
  // Counts the approved sick days in the 365 days up to the start, not the ones being entered.
  if (type === 'sick') figures.push([L('أيام مرضية خلال 12 شهراً', 'Sick days in 12 months'), fmt(sickUsed(S, emp, day), 0)]);
  return kpis([...figures, [L('الأجر', 'Pay'), payOf(type)]]);
}

const entered = (): LeaveEntry => ({
  emp: v('l_emp'),
  type: v('l_type'),
  from: v('l_from'),
  to: v('l_to'),
  note: v('l_note'),
});

/** Opens the dialog for a new leave, with what is known of it. */
function lvForm(known: Partial<LeaveEntry> = {}): void {
  const today = todayISO();
  // The known values come last so that they replace the defaults.
  const leave: LeaveEntry = { emp: '', type: 'annual', from: today, to: today, note: '', ...known };
  const types = Object.entries(LT).map(([key, type]) => [key, nm(type)] as const);
  const on = 'hlvcalc';
  openModal({
    title: L('تسجيل إجازة', 'Record leave'),
    cls: 'mid',
    body: html`
      <div class="fgrid">
        ${fld(L('الموظف', 'Employee'), sel('l_emp', choices(activeEmps()), leave.emp, { ph: '—', on }), 'span2', true)}
        ${fld(L('نوع الإجازة', 'Leave type'), sel('l_type', types, leave.type, { on }), '', true)}
        ${fld(L('من', 'From'), inp('l_from', leave.from, { type: 'date', on }), '', true)}
        ${fld(L('إلى', 'To'), inp('l_to', leave.to, { type: 'date', on, follows: leave.to === leave.from }), '', true)}
        ${fld(L('ملاحظات', 'Notes'), area('l_note', leave.note), 'full')}
      </div>
      <div id="lvinfo" role="status">${leaveInfo(leave)}</div>
    `,
    foot: html`
      <button class="btn primary" data-a="hlvsave">${L('حفظ الإجازة', 'Save leave')}</button>
      ${closeButton()}
    `,
  });
}

export function install(): void {
  ON.add({
    hlvcalc(field) {
      // This has to come before the form is read below, so that an end date moved along with the
      // start is in the summary.
      if (field.id === 'l_from') follow('l_to', field.value);
      const place = document.getElementById('lvinfo');
      if (place) morph(place, html`${leaveInfo(entered())}`);
    },
  });
  ACT.add('hr.create', {
    // A button without an employee id opens the dialog with no one chosen.
    hlvnew: ({ dataset }) => lvForm({ emp: dataset['id'] ?? '' }),
    hlvsave: () => finish(() => recordLeave(entered()), L('تم تسجيل الإجازة', 'Leave recorded')),
  });
}
