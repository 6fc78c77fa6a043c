/*
 * Draws the absences of one month as a grid, with a row for each listed employee who has leave in
 * it and a column for each date. The month comes from the shared filters in `UI.f`, or is the
 * current one; from it follow the dates, the rows and the legend. Colours depend on a type's place
 * in `LT`, so cells and legend agree.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { datesFrom, monthEnd } from '../../ledger/dates.ts';
import { lg, PAL } from '../../shell/charts.ts';
import { fld, inp } from '../../shell/fields.ts';
import { emptyList } from '../../shell/tables/tables.ts';
import { activeEmps, ltName, ymNow } from '../module-kit.ts';
import type { Leave } from '../records.rules.ts';
import { LT } from '../tables.rules.ts';
import { isOff, leavesOf } from './leave.rules.ts';

/** The calendar of a month's absences. */

const TYPES = Object.keys(LT);
/**
 * An unknown type has index -1, which is lifted to 0 and gets the first colour. The remainder
 * starts the palette again when there are more types than colours.
 */
const colorOf = (type: string): string => PAL[Math.max(0, TYPES.indexOf(type)) % PAL.length] as string;

function dayCell(date: string, leaves: readonly Leave[]): Html {
  // ISO dates sort as text, so plain comparison works. If several leaves cover the date, the first
  // one found is shown.
  const leave = leaves.find(({ from, to }) => from <= date && to >= date);
  // Without an employee, `isOff` goes by the weekend of the settings, so the shading is the same
  // in every row.
  return html`
    <td${isOff(S, date) && html` class="off"`}>
      ${leave && html`<i style="--k:${colorOf(leave.type)}" title="${ltName(leave.type)}"></i>`}
    </td>
  `;
}

function monthGrid(month: string): Html {
  const last = monthEnd(month);
  const dates = [...datesFrom(`${month}-01`, last)];
  // A leave belongs to the month if one day of it does: 28 June to 3 July appears in both.
  const rows = activeEmps(last)
    .map((employee) => ({
      employee,
      leaves: leavesOf(S, employee.id).filter(({ from, to }) => from <= last && to >= `${month}-01`),
    }))
    .filter(({ leaves }) => leaves.length);
  if (!rows.length) return emptyList(L('لا توجد إجازات هذا الشهر', 'No leaves this month'));
  const types = [...new Set(rows.flatMap(({ leaves }) => leaves.map(({ type }) => type)))];
  return html`
    <div class="tw">
      <table class="t month">
        <thead>
          <tr>
            <th>${L('الموظف', 'Employee')}</th>
            ${dates.map((date) => html`<th${isOff(S, date) && html` class="off"`}>${Number(date.slice(8))}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${rows.map(
            ({ employee, leaves }) => html`
              <tr class="click" data-a="hprof" data-id="${employee.id}" tabindex="0">
                <td><b>${nm(employee)}</b></td>
                ${dates.map((date) => dayCell(date, leaves))}
              </tr>
            `,
          )}
        </tbody>
      </table>
    </div>
    <p class="legend">${types.map((type) => lg(ltName(type), colorOf(type)))}</p>
  `;
}

export function leaveCalendar(): Html {
  const month = UI.f['leavemonth'] ?? ymNow();
  return html`
    <div class="toolbar">
      ${fld(L('الشهر', 'Month'), inp('lv_month', month, { type: 'month', on: 'hmon:leavemonth' }))}
      <span class="hint">${L('الموظفون الذين لديهم إجازة في الشهر', 'Employees with leave this month')}</span>
    </div>
    ${monthGrid(month)}
  `;
}
