/*
 * Builds the employee screen: a search box, a status filter, the table and a hint with the
 * insurance rates. employeesView assembles it. employeeTable takes the chosen status, gets the
 * matching rows with their pay from rowsOf and the money columns from amounts, and passes both to
 * tbl. Nothing is kept here between calls: the figures are worked out anew from S each time the
 * view is built.
 */
import { type Html, html } from '../kernel/html.ts';
import { P, S } from '../kernel/state.ts';
import { L, ltr, nm } from '../kernel/texts.ts';
import { balMap, signed } from '../ledger/balances.ts';
import { ctyP } from '../ledger/countries.ts';
import { todayISO } from '../ledger/dates.ts';
import { fmt, sum } from '../ledger/money.ts';
import { calcPayLine } from '../ledger/payroll.ts';
import type { Employee, PayLine } from '../ledger/records.ts';
import { D, M, pill } from './cells.ts';
import { codeCell, firstRecord, newButton } from './master.ts';
import { nationality } from './nationalities.ts';
import type { ViewResult } from './registries.ts';
import { fv, match, searchBox, segF, tbl } from './tables.ts';

/** The list of employees with their pay and balances. */

/** Whether the employee works here today. */
const isEmployed = ({ active, end }: Employee): boolean => active !== false && (!end || end >= todayISO());

function insuranceNote(): string {
  const { saudiEe, saudiEr, otherEr, cap } = S.settings.gosi;
  const { natAr, natEn, ss } = ctyP();
  // The names must stay in the order of the rates, or the employee's share would be shown as the
  // employer's. Rates are held as percentages, not fractions: 10 becomes "10%".
  const [employee, employer, others] = [saudiEe, saudiEr, otherEr].map((rate) => ltr(`${rate}%`));
  const limit = fmt(cap, 0);
  return L(
    `نسب التأمينات الحالية: ${natAr} ${employee} على الموظف و${employer} على الشركة، وغير ${natAr} ${others} على الشركة، بحد أقصى للأجر الخاضع ${limit}. يمكن تعديلها من الإعدادات.`,
    `Current ${ss.name[1]} rates: ${natEn} ${employee} employee and ${employer} employer; non-${natEn} ${others} employer; contributory wage capped at ${limit}. Change them in Settings.`,
  );
}

/**
 * `here` is worked out once, so the filter and the status pill can't disagree.
 */
type Row = Employee & { here: boolean; pay: PayLine };

/**
 * Keeps everyone for `all`, those employed for `on` and the others for any other status. An
 * employee whose end date is today still counts as `on`. Pay is calculated last, only for rows
 * that pass both status and search, and on copies, so the records in S gain no extra fields.
 */
function rowsOf(status: string): Row[] {
  return S.employees
    .map((employee) => ({ ...employee, here: isEmployed(employee) }))
    .filter(
      (row) => (status === 'all' || row.here === (status === 'on')) && match('employees', row.code, row.ar, row.en, row.title),
    )
    .map((row) => ({ ...row, pay: calcPayLine(row) }));
}

/** The columns with amounts: the pay of a month, and the balances of the personal accounts. */
function amounts(): readonly (readonly [heading: string, amount: (row: Row) => number | undefined, minor?: 1 | 2])[] {
  // Fetched once and shared by the three balance columns for all rows.
  const balances = balMap();
  const balance = ({ accs }: Row, kind: 'cur' | 'adv' | 'cust'): number | undefined => {
    const code = accs?.[kind];
    // Without an account the result is undefined rather than 0, which the table shows as a dash.
    return code ? signed(code, balances.get(code)) : undefined;
  };
  return [
    [L('إجمالي الراتب', 'Gross pay'), (row) => row.pay.gross, 2],
    [L('تأمينات الشركة', 'GOSI employer'), (row) => row.pay.gosiEr, 1],
    [L('صافي الراتب', 'Net pay'), (row) => row.pay.net],
    [L('رصيد السلفة', 'Advance balance'), (row) => balance(row, 'adv')],
    [L('رصيد العهدة', 'Custody balance'), (row) => balance(row, 'cust')],
    [L('الحساب الجاري', 'Current account'), (row) => balance(row, 'cur')],
  ];
}

/**
 * The footer needs one entry per column: 4 before the amounts, 6 amounts and 2 after make 12. A
 * column added above needs its entry there too. Totals cover the filtered rows only.
 */
function employeeTable(): Html {
  const rows = rowsOf(fv('employees', 'on'));
  const projects = new Map(S.projects.map((project) => [project.id, project.code]));
  const money = amounts();
  return tbl<Row>(
    [
      { h: L('الرقم', 'No.'), f: codeCell },
      {
        h: L('الموظف', 'Employee'),
        f: (row) => html`
              <b>${nm(row)}</b>
              <span class="s">${P.lang === 'en' ? row.titleEn || row.title : row.title}</span>
            `,
      },
      { h: L('الجنسية', 'Nationality'), minor: 1, f: (row) => nationality(row.nat) },
      {
        h: L('التحميل', 'Charged to'),
        minor: 2,
        f: (row) => html`<span class="tag">${row.dept === 'project' ? projects.get(row.proj ?? '') : L('إدارة', 'Admin')}</span>`,
      },
      ...money.map(([h, amount, minor]) => ({
        h,
        n: true,
        ...(minor && { minor }),
        // Tests for undefined, not for falsy, so that a real zero is still printed as an amount.
        f: (row: Row) => (amount(row) === undefined ? '—' : M(amount(row))),
      })),
      { h: L('المباشرة', 'Hired'), minor: 1, f: (row) => D(row.hire) },
      { h: L('الحالة', 'Status'), f: (row) => pill(row.here ? 'active' : 'inactive') },
    ],
    rows,
    {
      click: 'medit2',
      empty: firstRecord('employee'),
      foot: [
        '',
        `${L('الإجمالي', 'Total')} (${rows.length})`,
        '',
        '',
        ...money.map(([, amount]) => M(sum(rows, amount))),
        '',
        '',
      ],
    },
  );
}

/**
 * The key `employees` ties the search box and the filter to the lookups in rowsOf and
 * employeeTable. The default `on` is given here and in employeeTable; both must agree, or the
 * marked choice wouldn't fit the rows.
 */
export function employeesView(): ViewResult {
  return {
    acts: newButton('employee', L('موظف جديد', 'New employee')),
    body: html`
      <div class="toolbar">
        ${searchBox('employees', L('ابحث بالاسم أو الرقم', 'Search name or number'))}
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
      ${employeeTable()}
      <p class="hint">${insuranceNote()}</p>
    `,
  };
}
