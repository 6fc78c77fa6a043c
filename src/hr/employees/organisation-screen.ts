/*
 * Draws the organisation screen in three cards from one list of active employees, so the chart,
 * the reporting lines and the department table agree on who counts. The chart is built by
 * `branches` and `branch` calling each other down the tree, with a `staffOf` callback that picks
 * the people of a department. The other two cards are tables. Nothing is changed here: buttons and
 * rows only carry the names of actions, `hprof` for a person and `hdeptedit` for a department. The
 * view can be opened under `org` once `install` has run.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { employee as employeeOf } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { firstOf, M } from '../../shell/cells.ts';
import { chCard } from '../../shell/charts.ts';
import { ico } from '../../shell/icons.ts';
import { activePill, codeCell, firstRecord, newButton } from '../../shell/master-data/master.ts';
import { VIEWS, type ViewResult } from '../../shell/registries.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { dept, mgrOf, wage } from '../basics.rules.ts';
import { activeEmps, empCell, empNm, jobTitle } from '../module-kit.ts';
import type { Department } from '../records.rules.ts';

/** The screen of the organisation: departments as a tree and as a list, and who reports to whom. */

const chip = (employee: Employee): Html => html`
  <button data-a="hprof" data-id="${employee.id}">
    <b>${nm(employee)}</b>
    <small>${jobTitle(employee)}</small>
  </button>
`;

/**
 * Gives false when there is nobody, so no empty box is made.
 */
const people = (staff: readonly Employee[]): Html | false =>
  staff.length > 0 && firstOf(staff, (some) => html`<div class="staff">${some.map(chip)}</div>`);

const headcount = (staff: readonly Employee[]): Html => html`<b class="num">${staff.length}</b>`;

/**
 * Draws a department with its people, then hands its id to `branches` for the level below. This
 * ends at departments that have none below them. A department has a single parent, so it appears
 * once at most.
 */
function branch(department: Department, staffOf: (id: string) => Employee[]): Html {
  // Only people assigned directly to this department. With 2 people here and 3 in a department
  // below, the counts read 2 and 3, not 5.
  const staff = staffOf(department.id);
  // A manager id that matches no employee reads the same as no manager at all.
  const manager = employeeOf(department.manager);
  return html`
    <li>
      <button class="dep" data-a="hdeptedit" data-id="${department.id}">
        <b>${nm(department)}</b>
        <small>${ico('user', 14)}${manager ? nm(manager) : L('بلا مدير', 'No manager')}</small>
        ${headcount(staff)}
      </button>
      ${people(staff)}
      ${branches(department.id, staffOf)}
    </li>
  `;
}

/** The departments below one, or those on top. A loop of departments is never reached from the top. */
function branches(parent: string, staffOf: (id: string) => Employee[]): Html | false {
  // A missing parent counts as the empty string, which is why `branches('')` starts at the top. A
  // record without an `active` value counts as active. An inactive department is left out, and the
  // recursion does not go below it.
  const departments = S.departments.filter((department) => (department.parent ?? '') === parent && department.active !== false);
  return departments.length > 0 && html`<ul>${departments.map((department) => branch(department, staffOf))}</ul>`;
}

function chart(staff: readonly Employee[]): Html {
  const known = new Set(S.departments.map(({ id }) => id));
  // People without a department, and those whose department id no longer exists, would fall under
  // no branch. They get a box of their own after the tree.
  const unassigned = staff.filter(({ deptId }) => !deptId || !known.has(deptId));
  return html`
    ${
      S.departments.length
        ? html`<div class="org">${branches('', (id) => staff.filter(({ deptId }) => deptId === id))}</div>`
        : emptyList(
            L('لا توجد إدارات بعد', 'No departments yet'),
            L('أضف الإدارات ثم اربط الموظفين بها من ملفاتهم', 'Add departments, then link employees from their files'),
          )
    }
    ${
      unassigned.length > 0 &&
      html`
        <div class="org">
          <ul>
            <li>
              <div class="dep muted">
                <b>${L('غير موزعين', 'Unassigned')}</b>
                ${headcount(unassigned)}
              </div>
              ${people(unassigned)}
            </li>
          </ul>
        </div>
      `
    }
  `;
}

/**
 * Turns the link from employee to manager round: one pass over the staff collects each team under
 * the id of its manager, and the table then looks teams up by row.
 */
function reportingLines(staff: readonly Employee[]): Html {
  const teams = new Map<string, Employee[]>();
  for (const employee of staff) {
    const manager = mgrOf(S, employee);
    // An employee without a manager joins no team. The first member starts a list and later ones
    // are added to the end, so a team keeps the order of `staff`.
    if (manager) teams.set(manager, [...(teams.get(manager) ?? []), employee]);
  }
  // The rows are managers who are active themselves and have at least one active employee under
  // them. Each row therefore has an entry in `teams`, and the size is never blank.
  return tbl(
    [
      { h: L('المدير', 'Manager'), f: ({ id }) => empCell(id) },
      { h: L('الفريق', 'Team'), f: ({ id }) => teams.get(id)?.map(nm).join(L('، ', ', ')) },
      { h: L('العدد', 'Size'), n: true, f: ({ id }) => html`<span class="num">${teams.get(id)?.length}</span>` },
    ],
    staff.filter(({ id }) => teams.has(id)),
    { click: 'hprof', emptyT: L('لم يُحدد مديرون مباشرون', 'No direct managers set') },
  );
}

function departmentList(staff: readonly Employee[]): Html {
  // As in the chart, only direct and active staff count, for both the headcount and the payroll
  // cost. Wages of 5,000 and 7,000 give a cost of 12,000, and departments below add nothing to it.
  const staffOf = ({ id }: Department): Employee[] => staff.filter(({ deptId }) => deptId === id);
  // Unlike the chart, this table also lists inactive departments, which is why it has a status
  // column and why they can still be opened from here.
  return tbl(
    [
      { h: L('الرمز', 'Code'), f: codeCell },
      { h: L('الإدارة', 'Department'), f: nm },
      { h: L('الإدارة الأم', 'Parent'), f: ({ parent }) => nm(dept(S, parent)) || '—' },
      { h: L('المدير', 'Manager'), f: ({ manager }) => empNm(manager) },
      { h: L('الموظفون', 'Staff'), n: true, f: (department) => headcount(staffOf(department)) },
      { h: L('تكلفة الرواتب', 'Payroll cost'), n: true, f: (department) => M(sum(staffOf(department), wage)) },
      { h: L('الحالة', 'Status'), f: activePill },
    ],
    S.departments,
    { click: 'hdeptedit', empty: firstRecord('dept') },
  );
}

function organisationView(): ViewResult {
  // Read once and shared by the three cards.
  const staff = activeEmps();
  return {
    acts: newButton('dept', L('إدارة جديدة', 'New department')),
    body: html`
      ${chCard(
        L('الهيكل التنظيمي', 'Organisation chart'),
        L('اضغط على إدارة لتعديلها أو على موظف لفتح ملفه', 'Click a department to edit it, or a person to open their file'),
        chart(staff),
      )}
      ${chCard(
        L('خطوط الإشراف', 'Reporting lines'),
        L('المدير المباشر يعتمد طلبات فريقه أولاً', 'Direct managers approve their team requests first'),
        reportingLines(staff),
      )}
      ${chCard(L('الإدارات', 'Departments'), '', departmentList(staff))}
    `,
  };
}

/**
 * Importing the file registers nothing; the screen exists only after this call.
 */
export function install(): void {
  VIEWS.add({ org: organisationView });
}
