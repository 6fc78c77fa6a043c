/*
 * Draws the timesheets page and handles what is typed and clicked on it. The chosen week, employee
 * and month live in UI.f, so every redraw starts from them; handlers change that state or the
 * stored hours and then ask for a redraw. Drawing the week also records its rows in UI.tsgrid,
 * which adding a project later extends. The month below it sums the logged hours and offers to
 * spread the posted payroll by the approved ones.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { CO_ID, P, S, UI } from '../../kernel/state.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { addDays, isMonth, monthEnd, todayISO, ymOf } from '../../ledger/dates.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { employee, project } from '../../ledger/lookups.ts';
import { fmt, r4 } from '../../ledger/money.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import { chCard, donut } from '../../shell/charts.ts';
import { lazySel } from '../../shell/choices.ts';
import { figure, fld, inp, type Option, opt } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, saved } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { xMonday } from '../../shell/module-kit.ts';
import { codeAndName, OPT } from '../../shell/options.ts';
import { ACT, type Field, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { can } from '../../tenancy/rights.ts';
import { redrawLater } from '../redraw-later.ts';
import { statusDot } from '../status-dot.ts';
import { fewHours, isDetailed, NO_DETAILS, postedRun, spreadPayroll } from './payroll-by-hours.ts';
import { spreadEntry } from './payroll-spread.ts';
import type { TimesheetEntry } from './timesheets.rules.ts';
import {
  copyWeek,
  decideWeek,
  enterHours,
  isApproved,
  MOST_HOURS,
  ofEmployee,
  totalHours,
  tsHours,
  weekOf,
} from './timesheets.ts';

/** The week of one employee by project and day, and what the month's hours cost by project. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The week that the grid shows, and its projects in the order of their rows; an empty id for internal work. */
    tsgrid?: { week: string; projects: string[] };
  }
}

/** Stands for internal work in the list of projects, whose empty value means none. */
const INTERNAL = '__int';

/**
 * Until a week is chosen, the current one is shown.
 */
const tsWeek = (): string => UI.f['tsw'] || xMonday(todayISO());
/**
 * A remembered employee that the lookup no longer finds gives way to the first active one. With no
 * employee at all the id is empty, which locks the grid.
 */
const tsEmp = (): string => (employee(UI.f['tse']) ?? S.employees.find(({ active }) => active !== false))?.id ?? '';
const tsDays = (): string[] => Array.from({ length: 7 }, (_, day) => addDays(tsWeek(), day));

/** The month of the summary: in its first ten days still the one before. */
const tsMonth = (): string => UI.f['tsm'] || ymOf(addDays(todayISO(), -10));

/** One decimal. Quarters of an hour have two: rounded, they would not add up to their total. */
function hours(entries: readonly TimesheetEntry[]): Html {
  const total = totalHours(entries);
  // One decimal is enough if ten times the total is whole: 7.5 gives 75 and shows one, 7.25 gives
  // 72.5 and shows two. Rounding the product first keeps floating-point residue from forcing a
  // second decimal.
  return html`<span class="num">${fmt(total, Number.isInteger(r4(total * 10)) ? 1 : 2)}</span>`;
}

/* The week */

/** The first two open projects, for a week without hours. */
function proposed(): string[] {
  const open = S.projects.filter(({ status, active }) => status !== 'closed' && active !== false);
  return open.slice(0, 2).map(({ id }) => id);
}

/**
 * The projects of the grid. While it shows the same week, rows keep their places when others enter hours: the user may be
 * typing into them.
 */
function rowsOf(week: readonly TimesheetEntry[]): string[] {
  // Company, employee and week together identify the grid, so changing any of them drops the
  // remembered rows.
  const shown = `${CO_ID} ${tsEmp()} ${tsWeek()}`;
  // The empty id of internal work has no project to look up, so it is kept explicitly. Other rows
  // go once their project is no longer found.
  const before = UI.tsgrid?.week === shown ? UI.tsgrid.projects.filter((id) => !id || project(id)) : [];
  // A Set keeps the order of first insertion: remembered rows stay in place and projects that
  // gained hours meanwhile are appended. Rows P2, P3 and hours on P1, P2 give P2, P3, P1.
  const ids = [...new Set([...before, ...week.map(({ proj }) => proj)])];
  const projects = ids.length ? ids : proposed();
  // The array stored here is the one addProject pushes to, which is how a row without hours
  // survives the next redraw. Calling this function twice in one drawing gives the same rows.
  UI.tsgrid = { week: shown, projects };
  return projects;
}

function rowName(id: string): string {
  const known = project(id);
  if (known) return codeAndName(known);
  // Hours whose project is not found still get a row, named by the raw id.
  return id || L('أعمال داخلية وإدارية', 'Internal & admin work');
}

function dayHeading(date: string): Html {
  // The date is read as midnight UTC and formatted in UTC. In the browser's own time zone, places
  // west of Greenwich would show the day before. Arabic weekdays come with Latin digits.
  const format = new Intl.DateTimeFormat(P.lang === 'en' ? 'en' : 'ar-u-nu-latn', { weekday: 'short', timeZone: 'UTC' });
  return html`${format.format(new Date(`${date}T00:00:00Z`))} <span class="s">${ltr(date.slice(5))}</span>`;
}

function weekTable(week: readonly TimesheetEntry[]): Html {
  // Nobody can type into an approved week, without an employee, or without the right to create HR
  // records.
  const isLocked = isApproved(week) || !tsEmp() || !can('hr.create');
  const of = (day: string): TimesheetEntry[] => week.filter(({ date }) => date === day);
  const dayColumn = (day: string): TableColumn<string> => ({
    h: dayHeading(day),
    n: true,
    f(id) {
      const entry = of(day).find(({ proj }) => proj === id);
      // The field's argument carries project and day, which takeHours splits again. An approved
      // entry is read-only even if the week as a whole does not count as approved.
      return inp('', entry?.hrs, { type: 'number', on: `tsh:${id}|${day}`, ro: isLocked || entry?.st === 'ok' });
    },
  });
  // More than 12 hours in a day is highlighted but not refused; exactly 12 looks normal.
  const dayTotal = (day: string): Piece =>
    totalHours(of(day)) > 12 ? html`<span class="worse">${hours(of(day))}</span>` : hours(of(day));
  const table = tbl(
    [
      { h: L('المشروع', 'Project'), f: rowName },
      ...tsDays().map(dayColumn),
      { h: L('المجموع', 'Total'), n: true, f: (id) => hours(week.filter(({ proj }) => proj === id)) },
    ],
    rowsOf(week),
    { foot: [L('مجموع اليوم', 'Day total'), ...tsDays().map(dayTotal), hours(week)] },
  );
  return html`<div class="typed" data-key="${tsEmp()}">${table}</div>`;
}

/** The list that adds a project to the week. */
function addList(shown: readonly string[]): Html {
  const internal: Option = [INTERNAL, L('أعمال داخلية وإدارية', 'Internal & admin work')];
  // Internal work is INTERNAL in the list but an empty id in the rows, so it is translated before
  // the comparison. Otherwise it would be offered although it already has a row.
  const offered = [internal, ...OPT.projects()].filter(([id]) => !shown.includes(id === INTERNAL ? '' : String(id)));
  const caption = L('+ إضافة مشروع للأسبوع', '+ Add a project to the week');
  return html`<select class="in" style="inline-size:auto" data-on="tsaddp" aria-label="${caption}">${opt(offered, '', caption)}</select>`;
}

function weekPanel(): Html {
  const week = weekOf(tsEmp(), tsWeek());
  // Approval decides both the status dot and which button appears: a locked week can be reopened,
  // an open one approved. A week without hours gets neither button.
  const isLocked = isApproved(week);
  const state = statusDot(isLocked ? ['معتمدة', 'Approved', 'g'] : ['بانتظار الاعتماد', 'Awaiting approval', 'a']);
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('ساعات الأسبوع', 'Hours this week')}</h2>
        ${week.length > 0 && state}
      </header>
      ${weekTable(week)}
      <div class="row">
        ${!isLocked && can('hr.create') && addList(rowsOf(week))}
        <button class="btn" data-a="tscopy">${L('نسخ الأسبوع السابق', 'Copy last week')}</button>
        <span class="sp"></span>
        ${
          week.length > 0 &&
          (isLocked
            ? html`<button class="btn" data-a="tsappr" data-v="0">${L('إلغاء الاعتماد', 'Reopen')}</button>`
            : html`
                <button class="btn primary" data-a="tsappr" data-v="1">
                  ${ico('check', 16)}${L('اعتماد الأسبوع', 'Approve week')}
                </button>
              `)
        }
      </div>
    </section>
  `;
}

/* The month */

const onProject = groupedBy(({ proj }: TimesheetEntry) => [proj]);

function hoursByProject(approved: readonly TimesheetEntry[]): Html {
  // Internal hours have an empty project id and form their own slice. A project that is not found
  // is labelled with its id.
  const parts = [...new Set(approved.map(({ proj }) => proj))].map((id) => ({
    k: id ? (project(id)?.code ?? id) : L('داخلي', 'Internal'),
    v: totalHours(onProject(approved, id)),
  }));
  return chCard(L('الساعات المعتمدة حسب المشروع', 'Approved hours by project'), '', donut(parts));
}

function hoursByEmployee(logged: readonly TimesheetEntry[]): Html {
  const rows = S.employees
    .filter(({ active }) => active !== false)
    .map((person) => {
      const all = ofEmployee(logged, person.id);
      // Both sets are kept, because logged hours include drafts while the share on projects counts
      // approved hours alone.
      return { person, all, approved: all.filter(({ st }) => st === 'ok') };
    })
    .filter(({ all }) => all.length);
  // Internal hours count in the total but not in the share: 15 hours on a project and 5 internal
  // ones give 75%. Without approved hours a dash avoids dividing by zero.
  const onProjects = (approved: readonly TimesheetEntry[]): string => {
    const total = totalHours(approved);
    return total ? `${Math.round((totalHours(approved.filter(({ proj }) => proj)) / total) * 100)}%` : '—';
  };
  return tbl(
    [
      { h: L('الموظف', 'Employee'), f: ({ person }) => nm(person) },
      { h: L('المسجلة', 'Logged'), n: true, f: ({ all }) => hours(all) },
      { h: L('المعتمدة', 'Approved'), n: true, f: ({ approved }) => hours(approved) },
      { h: L('على مشاريع', 'On projects'), n: true, f: ({ approved }) => html`<span class="num">${onProjects(approved)}</span>` },
    ],
    rows,
    { emptyT: L('لا توجد ساعات في هذا الشهر', 'No hours this month') },
  );
}

/** Eight hours on a project would move the pay of the whole month. */
function fewHoursNote(run: Readonly<PayrollRun>): Html | false {
  const names = listed(
    fewHours(run).map(({ emp, hours, share }) => {
      // The share is a fraction of the gross pay: 0.75 is shown as 75%.
      const percent = ltr(`${Math.round(share * 100)}%`);
      return `${nm(employee(emp))} (${L(`${ltr(hours)} س، إلى المشاريع ${percent}`, `${hours} h, to projects ${percent}`)})`;
    }),
  );
  // An empty list of names becomes false here, so no empty warning is drawn.
  return (
    !!names &&
    html`
      <p class="warn">
        ${L(
          `ساعاتهم المعتمدة قليلة، والقيد يوزّع راتب الشهر كله بحسبها: ${names}. أدخل باقي ساعاتهم أعمالاً داخلية واعتمدها أولاً.`,
          `Few approved hours, by which the pay of the whole month is spread: ${names}. Enter and approve their other hours as internal work first.`,
        )}
      </p>
    `
  );
}

/** Whether the month's payroll is spread over the projects, or can be. */
function spreadState(month: string): Html {
  // The order of the checks matters: an existing entry is reported first, then a missing payroll,
  // then a user who may not see the salaries. The button appears after all three pass.
  // spreadPayroll makes the same checks again, as the books may have changed since the page was
  // drawn.
  const spread = spreadEntry(month);
  if (spread) {
    const text = L('أُعد قيد التوزيع لهذا الشهر: ', 'The allocation entry for this month exists: ');
    return html`
      <p class="good">
        ${ico('check', 16)} ${text}${spread.no ? html`<span class="num">${spread.no}</span>` : L('مسودة', 'draft')}
      </p>
    `;
  }
  const run = postedRun(month);
  if (!run)
    return html`
      <p class="worse">${L('لا يوجد مسير رواتب مرحّل لهذا الشهر بعد.', 'There is no posted payroll for this month yet.')}</p>
    `;
  if (!isDetailed(run)) return html`<p>${L(...NO_DETAILS)}</p>`;
  return html`
    <p>
      ${L(
        'يوزّع الراتب الإجمالي لكل موظف على المشاريع بنسبة ساعاته المعتمدة، في مسودة قيد تراجعها.',
        "Spreads each employee's gross pay over projects in proportion to approved hours, as a draft entry for review.",
      )}
    </p>
    ${fewHoursNote(run)}
    <div class="row">
      <button class="btn primary" data-a="tsalloc" data-v="${month}">${L('إعداد القيد', 'Prepare entry')}</button>
    </div>
  `;
}

function monthPanel(): Html {
  const month = tsMonth();
  // Drafts are included: the employee table shows them as logged, while the chart gets a filtered
  // list of approved hours.
  const logged = tsHours({ from: `${month}-01`, to: monthEnd(month) });
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('ملخص الشهر', 'Month summary')}</h2>
      </header>
      <div class="toolbar">${fld(L('الشهر', 'Month'), inp('tsmon', month, { type: 'month', on: 'tsmon' }))}</div>
      <div class="cols">
        ${hoursByProject(logged.filter(({ st }) => st === 'ok'))}
        <div class="panel">
          ${hoursByEmployee(logged)}
          <h3>${L('توزيع تكلفة الرواتب على المشاريع', 'Spread payroll cost over projects')}</h3>
          ${spreadState(month)}
        </div>
      </div>
    </section>
  `;
}

function timesheetsView(): ViewResult {
  // First and last of the seven days; the five between are skipped.
  const [monday, , , , , , sunday] = tsDays();
  // The arrows swap with the language, because Arabic runs from right to left. The number of days
  // travels in data-v.
  const step = (days: number, arrow: string, caption: string): Html => html`
    <button class="btn icon" data-a="tswk" data-v="${days}" aria-label="${caption}" title="${caption}">${arrow}</button>
  `;
  return {
    body: html`
      <div class="toolbar">
        ${fld(L('الموظف', 'Employee'), lazySel({ id: 'tsemp', on: 'tsemp' }, 'employees', tsEmp()))}
        <div class="row">
          ${step(-7, L('→', '←'), L('الأسبوع السابق', 'Previous week'))}
          <span>
            <span class="num">${monday}</span> ${L('←', '→')} <span class="num">${sunday}</span>
          </span>
          ${step(7, L('←', '→'), L('الأسبوع التالي', 'Next week'))}
          <button class="btn" data-a="tswk" data-v="0">${L('هذا الأسبوع', 'This week')}</button>
        </div>
      </div>
      ${weekPanel()}
      ${monthPanel()}
    `,
  };
}

/* What is entered */

/**
 * Saves every keystroke. The totals follow once nothing has been typed for a while, or the field is left. The change event
 * saves nothing: it would undo what another user has entered meanwhile.
 */
function takeHours(field: Field, argument: string, event: string): void {
  // The date after the last bar contains none itself, so splitting there leaves the project id
  // whole. For internal work the argument starts with the bar: "|2026-06-01" gives an empty
  // project.
  const at = argument.lastIndexOf('|');
  if (event === 'change') {
    redrawLater(0);
    return;
  }
  // The field is corrected before it is read again for saving, so the user sees the number that is
  // stored: 30 becomes 24.
  if (figure(field.value) > MOST_HOURS) {
    field.value = String(MOST_HOURS);
    toast(L('في اليوم 24 ساعة', 'A day has 24 hours'), true);
  }
  // The right is checked here because handlers in ON are registered without one. enterHours
  // returns false if nothing changed or the week is approved; then there is nothing to save or
  // redraw.
  if (can('hr.create') && enterHours(tsEmp(), argument.slice(at + 1), argument.slice(0, at), figure(field.value)) && saved())
    redrawLater(900);
}

/** Shows another week or employee. */
function show(key: 'tsw' | 'tse', value: string): void {
  UI.f[key] = value;
  refresh();
}

function moveWeek({ dataset }: HTMLElement): void {
  const days = Number(dataset['v']);
  // Zero, sent by the button for this week, is falsy and leads back to the current Monday. Other
  // values move from the week on display.
  show('tsw', days ? addDays(tsWeek(), days) : xMonday(todayISO()));
}

function addProject(field: Field, _argument: string, kind: string): void {
  if (kind !== 'change' || !field.value) return;
  const id = field.value === INTERNAL ? '' : field.value;
  // Nothing is stored yet: the row exists only in the UI state until hours are entered in it.
  // Drawing the week has already set tsgrid before this list can be used.
  UI.tsgrid?.projects.push(id);
  field.value = '';
  refresh();
}

export function install(): void {
  VIEWS.add({ timesheets: timesheetsView });
  ON.add({
    tsemp: (field) => show('tse', field.value),
    tsmon(field) {
      // Incomplete months are ignored while the user types, and an unchanged one causes no redraw.
      if (!isMonth(field.value) || field.value === UI.f['tsm']) return;
      UI.f['tsm'] = field.value;
      refresh();
    },
    tsaddp: addProject,
    tsh: takeHours,
  });
  ACT.add(null, { tswk: moveWeek });
  // Moving between weeks needs no right, but copying and approving do. Preparing the entry below
  // asks for a ledger right instead, as it writes to the journal.
  ACT.add('hr.create', {
    tscopy: () => finish(() => copyWeek(tsEmp(), tsWeek())),
    tsappr: ({ dataset }) => finish(() => decideWeek(tsEmp(), tsWeek(), dataset['v'] === '1')),
  });
  ACT.add('gl.create', {
    tsalloc: ({ dataset }) =>
      finish(
        () => spreadPayroll(dataset['v'] ?? ''),
        L('أُنشئت مسودة قيد التوزيع في القيود اليومية', 'Allocation draft created in Journal entries'),
      ),
  });
}
