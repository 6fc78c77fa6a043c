/*
 * Draws the leaves view with its register, balances and calendar tabs, and adds a leave tab and a
 * button for recording leave to the employee file. Each render reads the shared state S afresh,
 * with the chosen tab taken from UI.tab and the filters from the table helpers. Leave records are
 * not changed here: the cancel action hands an id to cancelLeave and redraws once that has
 * succeeded. The views, actions and file tabs take effect only after install has registered them.
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { daysText, L, nm } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import { employee as employeeOf } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { D, kpis, M } from '../../shell/cells.ts';
import { refresh } from '../../shell/frame.ts';
import { succeeded } from '../../shell/guard.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF, tabs } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { activeOn, toMoney, wage } from '../basics.rules.ts';
import { FILE_BUTTONS, FILE_TABS, hrProfile } from '../employee-file.ts';
import { activeEmps, empCell, wrongHires } from '../module-kit.ts';
import type { Leave } from '../records.rules.ts';
import { balance, sickUsed } from './leave.rules.ts';
import { leaveCalendar } from './leave-calendar.ts';
import { lvTable } from './leave-table.ts';
import { cancelLeave } from './leaves.ts';

/** The screen of leaves: register, balances, calendar. */

const byStart = (a: Leave, b: Leave): number => (a.from < b.from ? 1 : a.from > b.from ? -1 : 0);

/**
 * Dates are ISO strings, so comparing them as text orders them by day. Both ends count: with today
 * 2026-07-15, a leave of just that day is 'now' and one from 2026-07-16 is upcoming. A state other
 * than 'all', 'off' and 'now' is treated as upcoming. Approved leave that has already ended shows
 * under 'all' alone.
 */
function isIn(state: string, { status, from, to }: Leave, today: string): boolean {
  if (state === 'all') return true;
  if (state === 'off') return status === 'cancelled';
  return status === 'approved' && (state === 'now' ? from <= today && to >= today : from > today);
}

function register(): Html {
  const today = todayISO();
  const state = fv('leaves', 'all');
  // The filter builds a new array, so the in-place sort below, latest start first, leaves the
  // order of S.leaves alone.
  const leaves = S.leaves.filter((leave) => isIn(state, leave, today) && match('leaves', leave.no, nm(employeeOf(leave.emp))));
  return html`
    <div class="toolbar">
      ${searchBox('leaves', L('ابحث بالموظف أو الرقم', 'Search employee or number'))}
      ${segF(
        'leaves',
        [
          ['all', L('الكل', 'All')],
          ['now', L('الحالية', 'Current')],
          ['next', L('القادمة', 'Upcoming')],
          ['off', L('الملغاة', 'Cancelled')],
        ],
        'all',
      )}
    </div>
    ${lvTable(leaves.sort(byStart))}
  `;
}

/**
 * One row for each employee active today who passes the search. The rows are computed before the
 * table because the footer adds up the same rounded values that the cells show, so the total
 * follows the search.
 */
function balances(): Html {
  const today = todayISO();
  const rows = activeEmps(today)
    .filter(({ code, ar, en }) => match('leavebal', code, ar, en))
    .map((employee) => {
      // The same date goes to balance, sickUsed and the hint in the toolbar, so the figures agree
      // with the day that is printed.
      const days = balance(S, employee, today);
      // A day is worth a thirtieth of the monthly wage: 10 available days at a wage of 3000 give
      // 1000. An overdrawn balance counts as 0, so -2 days don't reduce the total, although the
      // Available column still shows the negative number.
      const value = toMoney(S, (Math.max(0, days.available) * wage(employee)) / 30);
      return { ...days, value, id: employee.id, sick: sickUsed(S, employee.id, today) };
    });
  const days = (value: number): Html => html`<span class="num">${value}</span>`;
  return html`
    <div class="toolbar">
      ${searchBox('leavebal')}
      <span class="hint">${L('الأرصدة حتى ', 'Balances as of ')}${D(today)}</span>
    </div>
    ${wrongHires(today)}
    ${tbl(
      [
        { h: L('الموظف', 'Employee'), f: ({ id }) => empCell(id) },
        { h: L('الاستحقاق', 'Entitlement'), n: true, minor: 1, f: ({ yearly }) => days(yearly) },
        { h: L('الافتتاحي', 'Opening'), n: true, minor: 1, f: ({ open }) => M(open, 2) },
        { h: L('المتراكم', 'Accrued'), n: true, f: ({ accrued }) => M(accrued, 2) },
        { h: L('المأخوذ', 'Taken'), n: true, f: ({ taken }) => M(taken, 2) },
        { h: L('قيد الطلب', 'Pending'), n: true, minor: 2, f: ({ pending }) => M(pending, 2) },
        { h: L('المتاح', 'Available'), n: true, f: ({ available }) => html`<b>${M(available, 2)}</b>` },
        { h: L('قيمة الرصيد', 'Balance value'), n: true, f: ({ value }) => M(value) },
        { h: L('مرضية (12 شهراً)', 'Sick (12 m)'), n: true, minor: 2, f: ({ sick }) => days(sick) },
      ],
      rows,
      {
        click: 'hprof',
        foot: [L('الإجمالي', 'Total'), '', '', '', '', '', '', M(sum(rows, ({ value }) => value)), ''],
      },
    )}
    <p class="hint">
      ${
        CC() === 'SA' &&
        L(
          'الاستحقاق وفق المادة 109: 21 يوماً في السنة، و30 يوماً بعد خمس سنوات من الخدمة المتصلة. ',
          'Entitlement per Article 109: 21 days a year, 30 days after five years of continuous service. ',
        )
      }
      ${L(
        'يتراكم الرصيد يومياً من تاريخ المباشرة أو تاريخ الرصيد الافتتاحي.',
        'Leave accrues daily from the hire date or the opening balance date.',
      )}
    </p>
  `;
}

/**
 * The keys must equal the tab ids listed in leavesView, as a key without an entry here shows the
 * register.
 */
const TABS: Readonly<Record<string, () => Html>> = { list: register, bal: balances, cal: leaveCalendar };

function leavesView(): ViewResult {
  // There are two fallbacks: the first applies when no tab has been chosen yet, the second when
  // the stored id isn't in TABS.
  const tab = TABS[UI.tab['leaves'] ?? 'list'] ?? register;
  return {
    acts: newButton('hlvnew', L('تسجيل إجازة', 'Record leave')),
    body: html`
      ${tabs(
        'leaves',
        [
          ['list', L('سجل الإجازات', 'Leave register')],
          ['bal', L('الأرصدة', 'Balances')],
          ['cal', L('تقويم الإجازات', 'Leave calendar')],
        ],
        'list',
      )}
      ${tab()}
    `,
  };
}

/** The leaves tab in the file of an employee. */
function fileTab(employee: Employee): Html {
  const today = todayISO();
  // The settled figure gets a tile only when it isn't zero, so the number of tiles varies between
  // employees.
  const { yearly, open, accrued, taken, pending, settled, available } = balance(S, employee, today);
  const leaves = S.leaves.filter(({ emp }) => emp === employee.id);
  return html`
    ${kpis([
      [L('الاستحقاق السنوي', 'Yearly entitlement'), daysText(yearly)],
      [L('الافتتاحي', 'Opening'), M(open, 2)],
      [L('المتراكم', 'Accrued'), M(accrued, 2)],
      [L('المأخوذ', 'Taken'), M(taken, 2)],
      [L('قيد الطلب', 'Pending'), M(pending, 2)],
      ...(settled ? [[L('سُوّي بالمخالصة', 'Settled'), M(settled, 2)] as const] : []),
      [L('المتاح', 'Available'), M(available, 2)],
      [L('أيام مرضية (12 شهراً)', 'Sick days (12 months)'), M(sickUsed(S, employee.id, today), 0)],
    ])}
    ${lvTable(leaves.sort(byStart), true)}
  `;
}

/**
 * Serves the cancel button both in the register and in the employee file, which differ only in
 * what is shown afterwards.
 */
function cancel(button: HTMLElement): void {
  const id = idOf(button);
  // Found from the button's ancestors before refresh redraws, while the button is still in its
  // place in the page.
  const inFile = !!button.closest('#ov');
  // When the cancellation is refused, nothing is redrawn and the user stays where they were.
  if (!succeeded(() => cancelLeave(id), L('تم إلغاء الإجازة', 'Leave cancelled'))) return;
  refresh();
  // Cancelling only changes the status, so the leave can still be found here to learn whose file
  // to reopen. The 'lv' must match the key under which install adds fileTab.
  if (inFile) hrProfile(S.leaves.find((leave) => leave.id === id)?.emp ?? '', 'lv');
}

/**
 * The strings are the links to the markup: 'hlvcancel' has to equal the button's data-a value. The
 * button in the file is offered only for employees active today, and it carries their id.
 */
export function install(): void {
  VIEWS.add({ leaves: leavesView });
  ACT.add('hr.cancel', { hlvcancel: cancel });
  FILE_TABS.add({ lv: fileTab });
  FILE_BUTTONS.add('leave', (employee) =>
    activeOn(employee, todayISO())
      ? html`<button class="btn" data-a="hlvnew" data-id="${employee.id}">${L('تسجيل إجازة', 'Record leave')}</button>`
      : undefined,
  );
}
