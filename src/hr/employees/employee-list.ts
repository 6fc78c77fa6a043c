/*
 * Builds the view of employees and registers it. A render takes today's date once, narrows
 * S.employees by the filters, and hands rows and columns to the table with a footer that totals
 * the filtered rows. The chosen department is kept in UI.f between renders: the hdept handler
 * writes it and calls refresh, and the next render reads it for both the rows and the select.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { localTerms } from '../../ledger/countries.ts';
import { daysBetween, todayISO } from '../../ledger/dates.ts';
import { fmt, sum } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { D, M } from '../../shell/cells.ts';
import { fld, sel } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { codeCell, firstRecord, newButton } from '../../shell/master-data/master.ts';
import { nationality } from '../../shell/master-data/nationalities.ts';
import { ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import './employee-form.ts';
import { dept, isDate, mgrOf, wage } from '../basics.rules.ts';
import { balance } from '../leave/leave.rules.ts';
import { deptOpts, empNm, expPill, jobTitle, statusPill } from '../module-kit.ts';

/** The list of employees. */

/** Whether the service has not ended; it may begin later. */
const isCurrent = ({ active, end }: Employee, today: string): boolean => active !== false && (!end || end >= today);

/**
 * The status test compares two booleans: under 'off', status === 'on' is false, so it keeps those
 * whose isCurrent is false as well. 'all' skips that test, and an empty department skips the next
 * one.
 */
function rowsOf(today: string): Employee[] {
  const status = fv('employees', 'on');
  const department = fv('empdept');
  return S.employees.filter(
    (employee) =>
      (status === 'all' || isCurrent(employee, today) === (status === 'on')) &&
      (!department || employee.deptId === department) &&
      match('employees', employee.code, employee.ar, employee.en, employee.title, employee.titleEn, employee.idNo),
  );
}

/**
 * An unknown department gives a dash, while a missing manager gives no second line at all.
 */
function departmentCell(employee: Employee): Html {
  const manager = mgrOf(S, employee);
  return html`
    ${nm(dept(S, employee.deptId)) || '—'}
    ${manager && html`<span class="s">${L('المدير: ', 'Mgr: ')}${empNm(manager)}</span>`}
  `;
}

/**
 * The pill takes the days from today to the expiry, so the order of the arguments decides the
 * sign. A value that is no date never reaches daysBetween.
 */
const idCell = ({ idExpiry }: Employee, today: string): Piece =>
  isDate(idExpiry)
    ? html`
      ${D(idExpiry)}
      <span class="s">${expPill(daysBetween(today, idExpiry))}</span>
    `
    : '—';

/**
 * The order counts: the footer in employeesView finds its cells by position, the number of rows at
 * index 1 and the sum of pay at index 4. A column inserted before those moves them. The balances
 * are fetched once here and shared by all rows.
 */
function columnsOf(today: string): TableColumn<Employee>[] {
  const balances = balMap();
  return [
    { h: L('الرقم', 'No.'), f: codeCell },
    {
      h: L('الموظف', 'Employee'),
      f: (employee) => html`
        <b>${nm(employee)}</b>
        <span class="s">${jobTitle(employee)}</span>
      `,
    },
    { h: L('الإدارة', 'Department'), f: departmentCell },
    { h: L('الجنسية', 'Nationality'), minor: 1, f: ({ nat }) => nationality(nat) },
    { h: L('إجمالي الراتب', 'Gross pay'), n: true, f: (employee) => M(wage(employee)) },
    {
      h: L('رصيد الإجازة', 'Leave balance'),
      n: true,
      f: (employee) => M(balance(S, employee, today).available, 1),
    },
    {
      h: L('رصيد السلفة', 'Advance balance'),
      n: true,
      minor: 2,
      // A dash means that the employee has no advance account, which differs from an account whose
      // balance is zero.
      f: ({ accs }) => (accs?.adv ? M(signed(accs.adv, balances.get(accs.adv))) : '—'),
    },
    { h: L('الهوية / الإقامة', localTerms('ID / Iqama')), minor: 2, f: (employee) => idCell(employee, today) },
    { h: L('المباشرة', 'Hired'), minor: 1, f: ({ hire }) => D(hire) },
    { h: L('الحالة', 'Status'), f: (employee) => statusPill(employee, isCurrent(employee, today)) },
  ];
}

/** The choice of a department; nothing while there are none. */
function departmentFilter(): Html | false {
  const departments = deptOpts();
  if (!departments.length) return false;
  const all = L('كل الإدارات', 'All departments');
  return fld(L('الإدارة', 'Department'), sel('empdept', departments, UI.f['empdept'], { ph: all, on: 'hdept' }));
}

function employeesView(): ViewResult {
  // One date for rows and columns, so the filter and the status pill judge the same day.
  const today = todayISO();
  const rows = rowsOf(today);
  const columns = columnsOf(today);
  const total = `${L('الإجمالي', 'Total')} (${fmt(rows.length, 0)})`;
  // Adds the wage of the filtered rows, so the sum follows the search and both filters.
  const pay = M(sum(rows, wage));
  return {
    acts: newButton('employee', L('موظف جديد', 'New employee')),
    body: html`
      <div class="toolbar">
        ${searchBox('employees', L('ابحث بالاسم أو الرقم أو الهوية', 'Search name, number or ID'))}
        ${departmentFilter()}
        ${segF(
          'employees',
          [
            ['on', L('على رأس العمل', 'Active')],
            ['off', L('منتهية خدمتهم', 'Left')],
            ['all', L('الكل', 'All')],
          ],
          'on',
        )}
      </div>
      ${tbl(columns, rows, {
        click: 'hprof',
        hasAny: S.employees.length > 0,
        empty: firstRecord('employee'),
        foot: columns.map((_, column) => (column === 1 ? total : column === 4 ? pay : '')),
      })}
    `,
  };
}

export function install(): void {
  VIEWS.add({ employees: employeesView });
  ON.add({
    hdept(field) {
      // Choosing all departments sends an empty value; the key is then removed rather than kept
      // empty.
      if (field.value) UI.f['empdept'] = field.value;
      else delete UI.f['empdept'];
      refresh();
    },
  });
}
