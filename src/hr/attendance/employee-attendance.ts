/*
 * Adds a tab to an employee's file that shows one month of attendance: its totals, and a box for
 * each day. The chosen month is kept in UI.f['empatt'], so drawing the tab again shows the same
 * month. A change of the month field stores it there and redraws the tab; the button puts the
 * month shown into UI.f['att'] before it goes to the attendance page.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { isMonth, todayISO } from '../../ledger/dates.ts';
import type { Employee } from '../../ledger/records.ts';
import { kpis, Q } from '../../shell/cells.ts';
import { fld, inp } from '../../shell/fields.ts';
import { go } from '../../shell/frame.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { FILE_TABS, showTab } from '../employee-file.ts';
import { ymNow } from '../module-kit.ts';
import { attDays, attRec, attSum } from './attendance.rules.ts';
import { attLab, dayClass, dayTip } from './attendance-day.ts';

/** A month's attendance in the file of an employee. */

const sheetButton = (month: string): Html => html`
  <button class="btn" data-a="hattgo" data-id="${month}">${L('فتح كشف الحضور', 'Open attendance sheet')}</button>
`;

function attendanceTab(employee: Employee): Html {
  const month = UI.f['empatt'] || ymNow();
  const today = todayISO();
  const days = attDays(S, employee, month, today);
  // Keyed by the two digits of the day, so the box of 2026-07-05 looks up "05" for its title.
  const stored = attRec(S, employee.id, month)?.days ?? {};
  // Takes the days computed above, so that totals and boxes rest on the same ones. The late
  // minutes shown are late and early together.
  const sum = attSum(S, employee, month, today, days);
  return html`
    <div class="toolbar">
      ${fld(L('الشهر', 'Month'), inp('emp_att', month, { type: 'month', on: `hempatt:${employee.id}` }))}
      ${canRoute('attendance') && sheetButton(month)}
    </div>
    ${kpis([
      [L('حضور', 'Present'), Q(sum.present)],
      [L('غياب', 'Absent'), Q(sum.absent)],
      [L('دقائق التأخير', 'Late minutes'), Q(sum.late + sum.early)],
      [L('ساعات إضافية', 'Overtime hours'), Q(sum.ot)],
      [L('أيام الإجازة', 'Leave days'), Q(sum.leave)],
    ])}
    <div class="days">
      ${[...days].map(
        ([date, day]) => html`
          <span class="day ${dayClass(day)}" title="${dayTip(date, stored[date.slice(8)])}">
            <small class="num">${Number(date.slice(8))}</small>
            ${attLab(day)}
          </span>
        `,
      )}
    </div>
  `;
}

export function install(): void {
  FILE_TABS.add({ att: attendanceTab });
  ON.add({
    hempatt(field, employee) {
      // An incomplete month is ignored, and the month already shown causes no redraw.
      if (!isMonth(field.value) || field.value === UI.f['empatt']) return;
      UI.f['empatt'] = field.value;
      showTab(employee, 'att');
    },
  });
  ACT.add('hr.view', {
    hattgo(button) {
      UI.f['att'] = idOf(button);
      go('attendance');
    },
  });
}
