/*
 * Draws a month of attendance as a grid and runs the dialogs around it: one day, filling a month,
 * a public holiday and the import of a clock file. The grid is computed from S on each drawing,
 * and changes go to the functions of attendance.ts, mostly through finish. Buttons carry what
 * their action needs in data attributes, such as an employee and a date or a month, and the
 * actions read the dialog fields by id when they run. The import has two steps that share
 * clockSheets and clockDays: reading fills them and draws a preview, and the button under the
 * preview stores the days held then.
 */
import { type Html, html, NONE } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S, UI } from '../../kernel/state.ts';
import { counted, daysText, L, ltr, nm } from '../../kernel/texts.ts';
import { datesFrom, monLabel, monthEnd, todayISO, ymOf } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import type { Employee } from '../../ledger/records.ts';
import { pfDate } from '../../output/forms/form.ts';
import { askOrder } from '../../output/import/file/written-questions.ts';
import type { DateOrder } from '../../output/import/file/written-values.rules.ts';
import type { FileSheet } from '../../output/workbooks/file-sheet.ts';
import { bCSV, bReadFile, TABLE_FILES } from '../../output/workbooks/table-file.ts';
import { Q } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, follow, inp, raw, sel, v, vn } from '../../shell/fields.ts';
import { attempt, finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { changeInSlices, inSlices } from '../../shell/slices.ts';
import { match, searchBox } from '../../shell/tables/filters.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { activeOn } from '../basics.rules.ts';
import { isOff, shiftOf } from '../leave/leave.rules.ts';
import { ltName, ymNow } from '../module-kit.ts';
import type { AttendanceDay } from '../records.rules.ts';
import { settingsOn } from '../working-hours.rules.ts';
import { type AttendanceSummary, attDays, attRec, attSum, type DayStatus, leaveOn } from './attendance.rules.ts';
import { fillPresent, importClockDays, recordHoliday, saveDay } from './attendance.ts';
import { attLab, dayClass, dayTip, timesOf } from './attendance-day.ts';
import { daysByEmployee, hoursStayed, missingRecords } from './attendance-gaps.rules.ts';
import { missingText } from './attendance-gaps.ts';
import { readClockFile } from './clock-file.ts';
import type { ClockDay } from './clock-shifts.ts';
import { geoLine } from './work-sites.ts';

/** The attendance sheet of a month: a row for each employee, a column for each day. */

const monthShown = (): string => UI.f['att'] || ymNow();

/** An employee's month. */
interface Month {
  /**
   * Worked-out statuses, keyed by the full date such as 2026-10-05.
   */
  days: ReadonlyMap<string, DayStatus>;
  /**
   * Records as entered, keyed by the two digits of the day only, so the same day is found under
   * 05. Mixing up the two kinds of key finds nothing.
   */
  stored: Readonly<Record<string, AttendanceDay>>;
  /**
   * Totals taken from the same days as above, so the sums at the end of a row agree with its
   * cells.
   */
  sum: AttendanceSummary;
}

/** Gives the months of employees, each worked out when its row is drawn. */
function monthsOf(period: string): (person: Employee) => Month {
  // Taken once, so that all rows are judged by the same day even if midnight passes while they are
  // drawn.
  const today = todayISO();
  // Without this map each of the 28 to 31 day cells and the five totals of a row would work out
  // the whole month again. It belongs to one drawing of the sheet, which makes a new one each
  // time, so a stored change shows up at the next drawing.
  const known = new Map<string, Month>();
  return (person) => {
    const found = known.get(person.id);
    if (found) return found;
    const days = attDays(S, person, period, today);
    // An employee without records in the month gets an empty object, so that lookups by day give
    // undefined and don't fail.
    const stored = attRec(S, person.id, period)?.days ?? {};
    const month = { days, stored, sum: attSum(S, person, period, today, days) };
    known.set(person.id, month);
    return month;
  };
}

/**
 * Builds the cell that opens the form of a day. The employee and the date travel in data-id and
 * data-d, which dayDialog reads back.
 */
function dayButton(id: string, { days, stored }: Month, date: string, marks: string): Html {
  // A date that isn't among the days is drawn like one without a record: the empty status gives
  // neither a letter nor a style.
  const day = days.get(date) ?? { st: '' };
  // The worked-out day supplies the type of leave, the stored record the clock times. Parts that
  // don't apply are false or empty and are dropped before joining, so no stray separator is left.
  const tip = [dayTip(date, stored[date.slice(8)]), day.st === 'L' && ltName(day.lt)].filter(Boolean).join(' · ');
  return html`
    <button class="day ${marks} ${dayClass(day)}" data-a="hattcell" data-id="${id}" data-d="${date}" title="${tip}">${attLab(day)}</button>
  `;
}

function dayColumn(date: string, monthOf: (person: Employee) => Month): TableColumn<Employee> {
  // Worked out once for the column and used in its head and its cells. No employee is passed to
  // isOff, so the shading is the same in all rows, whatever the shift of a single person.
  const marks = [isOff(S, date) && 'off', date === todayISO() && 'today'].filter(Boolean).join(' ');
  return {
    h: html`<span class="day ${marks}">${Number(date.slice(8))}</span>`,
    c: true,
    // Runs for each row, so it relies on monthOf to remember the person's month.
    f: (person) => dayButton(person.id, monthOf(person), date, marks),
    value: (person) => attLab(monthOf(person).days.get(date) ?? { st: '' }),
  };
}

const nameCell = (person: Employee): Html => html`
  <button class="link" data-a="hprof" data-id="${person.id}">${nm(person)}</button>
  <span class="s num">${person.code}</span>
`;

const absences = (days: number): Html => html`<span class="num${days > 0 && ' neg'}">${days}</span>`;

/** The standard hours at the end of a month, or today. */
function hours(period: string): Html {
  // ISO dates sort correctly as text, so the first is the earlier one. For March 2026 seen on 10
  // May, that is 2026-03-31, the settings of that time; for the current month or a later one it is
  // today.
  const { start, hours, grace } = settingsOn(S, [monthEnd(period), todayISO()].sort()[0] ?? '');
  const figure = (value: string | number): Html => html`<span class="num">${value}</span>`;
  return html`
    <span class="hint">
      ${L('الدوام', 'Shift')} ${figure(start)} · ${figure(hours)} ${L('س · سماح', 'h · grace')} ${figure(grace)} ${L('د', 'min')}
    </span>
  `;
}

/**
 * A run in any other status doesn't count. The sheet uses this for its warning, and the import
 * preview for each month in the file.
 */
const isPaid = (period: string): boolean => S.payrolls.some((run) => run.status === 'posted' && run.period === period);

const postedNote = (): Html => html`
  <p class="warn">
    ${L(
      'مسير هذا الشهر مرحّل. أي تعديل هنا لا يغير المسير المرحّل.',
      "This month's payroll is posted. Changes here do not alter the posted payroll.",
    )}
  </p>
`;

const barButton = (action: string, icon: string, caption: string, id = ''): Html => html`
  <button class="btn" data-a="${action}" data-id="${id}">${ico(icon, 16)}<span class="lbl">${caption}</span></button>
`;

/**
 * Puts the grid together. Cells and totals share one monthOf, so each employee's month is computed
 * at most once per drawing.
 */
function sheet(): ViewResult {
  const period = monthShown();
  const monthOf = monthsOf(period);
  const sumOf = (person: Employee): AttendanceSummary => monthOf(person).sum;
  const dates = [...datesFrom(`${period}-01`, monthEnd(period))];
  const columns: TableColumn<Employee>[] = [
    { h: L('الموظف', 'Employee'), f: nameCell, value: (person) => `${person.code} ${nm(person)}` },
    ...dates.map((date) => dayColumn(date, monthOf)),
    { h: L('حضور', 'Pres.'), n: true, f: (person) => Q(sumOf(person).present) },
    { h: L('غياب', 'Abs.'), n: true, f: (person) => absences(sumOf(person).absent) },
    { h: L('تأخير د', 'Late m'), n: true, f: (person) => Q(sumOf(person).late + sumOf(person).early) },
    { h: L('إضافي س', 'OT h'), n: true, f: (person) => Q(sumOf(person).ot) },
    { h: L('غير معتمد س', 'Unappr. h'), n: true, f: (person) => Q(hoursStayed(S, person, monthOf(person).days)) },
  ];
  // One active day is enough, so somebody who joined or left within the month still has a row. The
  // search must match as well, by number or by either name.
  const people = S.employees.filter(
    (person) => dates.some((date) => activeOn(person, date)) && match('att', person.code, person.ar, person.en),
  );
  return {
    body: html`
      <div class="toolbar">
        ${fld(L('الشهر', 'Month'), inp('att_shown', period, { type: 'month', on: 'hmon:att' }))}
        ${searchBox('att')}
        ${hours(period)}
      </div>
      ${isPaid(period) && postedNote()}
      <div class="attendance pinned">
        ${tbl(columns, people, { grid: true, rowCls: () => 'ctl', emptyT: L('لا يوجد موظفون في هذا الشهر', 'No employees in this month') })}
      </div>
      <p class="hint">
        ${L(
          'ح حاضر · غ غائب · إ إجازة · ع عطلة رسمية · الرقم = دقائق التأخير والانصراف المبكر. اضغط على الخلية للتعديل.',
          'P present · A absent · L leave · H public holiday · number = minutes late or left early. Click a cell to edit.',
        )}
      </p>
    `,
    acts: html`
      ${barButton('hattfill', 'check', L('تعبئة الحضور', 'Fill present'), period)}
      ${barButton('hattimp', 'import', L('استيراد من جهاز', 'Import from device'))}
      ${barButton('hholiday', 'cal', L('عطلة رسمية', 'Public holiday'), period)}
    `,
  };
}

/**
 * Takes the place of the form of a day. It has no fields and only a close button, so a day of
 * leave can't be edited from the grid.
 */
function leaveDialog(title: Html, leave: NonNullable<ReturnType<typeof leaveOn>>): void {
  openModal({
    title,
    body: html`
      <p class="note">${L('الموظف في ', 'The employee is on ')}${ltName(leave.type)} <span class="num">${leave.no}</span></p>
    `,
    foot: closeButton(L('إغلاق', 'Close')),
  });
}

/** Where the portal has taken a day's clock-in and clock-out. */
const portalNote = (day: AttendanceDay): Html => html`
  <p class="note">${L('مسجل من بوابة الموظف', 'Recorded from the employee portal')}</p>
  ${geoLine(L('الحضور', 'In'), day.inSite, day.inDist, day.inAcc, day.inGeo)}
  ${geoLine(L('الانصراف', 'Out'), day.outSite, day.outDist, day.outAcc, day.outGeo)}
`;

/**
 * Opens the form of a day from a grid cell. A day of leave ends in leaveDialog instead, so the
 * form is only reached for other days.
 */
function dayDialog({ dataset }: HTMLElement): void {
  const person = employee(dataset['id']);
  const date = dataset['d'] ?? '';
  if (!person || !date) return;
  const title = html`${nm(person)} · <span class="num">${date}</span>`;
  const leave = leaveOn(S, person.id, date);
  if (leave) {
    leaveDialog(title, leave);
    return;
  }

  // The date 2026-10-05 is split into the month 2026-10, which finds the record, and the key 05
  // within it. Without a record the empty object leaves the fields blank.
  const day = attRec(S, person.id, date.slice(0, 7))?.days[date.slice(8)] ?? {};
  const shift = shiftOf(S, person, date);
  // The whole month is passed though only one date is counted: whether a rest day is usually
  // worked is judged by the same weekday on other dates.
  const stayed = hoursStayed(S, person, attDays(S, person, ymOf(date), todayISO()), date);
  const states = [
    ['', L('حسب أوقات البصمة', 'From clock times')],
    ['P', L('حاضر في الموعد', 'Present, on time')],
    ['A', L('غائب', 'Absent')],
    ['H', L('عطلة رسمية', 'Public holiday')],
  ] as const;
  // A "Present" of earlier releases beside clock times doesn't excuse lateness. It does once human resources choose it again.
  const status = day.st === 'P' && !day.byHr && timesOf(day) ? '' : day.st;
  openModal({
    title,
    body: html`
      <div class="fgrid">
        ${fld(L('الحالة', 'Status'), sel('at_st', states, status))}
        ${fld(L('الحضور', 'Clock in'), inp('at_in', day.in, { type: 'time' }))}
        ${fld(L('الانصراف', 'Clock out'), inp('at_out', day.out, { type: 'time' }))}
        ${fld(L('ساعات إضافية معتمدة', 'Approved overtime hours'), inp('at_ot', day.ot, { type: 'number' }))}
        ${fld(L('ملاحظة', 'Note'), inp('at_note', day.note), 'span2')}
      </div>
      ${day.src === 'ess' && portalNote(day)}
      <p class="hint">
        ${L('الدوام: ', 'Shift: ')}${nm(shift)} <span class="num">${shift.start}–${shift.end}</span>
        ${stayed > 0 && L(` · بلا اعتماد: ${ltr(stayed)} ساعة`, ` · not approved: ${stayed} h`)}
      </p>
    `,
    foot: xFoot('hattsave', `${date}|${person.id}`),
  });
}

function storeDay(button: HTMLElement): void {
  // The order is that of the footer in dayDialog: the date first, then the employee's id.
  const [date = '', person = ''] = idOf(button).split('|');
  const day = { st: v('at_st') as AttendanceDay['st'], in: v('at_in'), out: v('at_out'), ot: vn('at_ot'), note: v('at_note') };
  finish(() => saveDay(person, date, day));
}

/**
 * Asks before a month is filled. Nothing is changed here; the button hands the month on to fill.
 */
function fillDialog(period: string): void {
  // Looks at all employees, whatever the search in the grid shows, because the filling isn't
  // limited by it either. The text is empty when there are no such days, and the note is then left
  // out.
  const missing = missingText(missingRecords(daysByEmployee(S, S.employees, period, todayISO())));
  openModal({
    title: html`${L('تعبئة الحضور', 'Fill attendance')} · ${monLabel(period, true)}`,
    body: html`
      <p>
        ${L(
          'تسجيل الحضور من بداية الدوام لكل يوم عمل سابق بلا سجل، لكل الموظفين النشطين. لا تتأثر الإجازات والعطل.',
          'Mark present at shift start for every past working day without a record, for all active employees. Leaves and holidays are untouched.',
        )}
      </p>
      ${missing && html`<p class="note">${missing} ${L('ستُسجل حضوراً أيضاً.', 'They will be marked present, too.')}</p>`}
    `,
    foot: html`
      <button class="btn primary" data-a="hattfillgo" data-id="${period}">${L('تعبئة', 'Fill')}</button>
      ${closeButton()}
    `,
  });
}

function fill(period: string): void {
  // Set inside the callback and read after it, because finish passes on only whether it ended
  // well.
  let filled = 0;
  // The message names the number, which is known only afterwards.
  const ended = finish(() => {
    filled = fillPresent(period);
  });
  // After a failure no number is named, as the count may be 0 or belong to a change that didn't go
  // through.
  if (ended) toast(L('تمت تعبئة ', 'Filled ') + daysText(filled, true));
}

function holidayDialog(period: string): void {
  // Both dates start on the first of the month shown, so a holiday of one day needs only the first
  // field: its change is passed on to the second by hhofrom.
  const first = `${period}-01`;
  openModal({
    title: L('تسجيل عطلة رسمية', 'Record a public holiday'),
    body: html`
      <div class="fgrid">
        ${fld(L('من', 'From'), inp('ho_from', first, { type: 'date', on: 'hhofrom' }), '', true)}
        ${fld(L('إلى', 'To'), inp('ho_to', first, { type: 'date', follows: true }), '', true)}
      </div>
      <p class="hint">
        ${L(
          'مثل عيد الفطر وعيد الأضحى واليوم الوطني ويوم التأسيس. تُسجل للموظفين النشطين ولا تُحسب غياباً.',
          'E.g. Eid al-Fitr, Eid al-Adha, National Day and Founding Day. Recorded for active employees and never counted as absence.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="hholidaygo">${L('تسجيل', 'Record')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * Offers a file or pasted text. The two empty places, im_done and im_foot, are filled by
 * showTimes, so there is no button to import before something was read.
 */
function importDialog(): void {
  openModal({
    cls: 'mid',
    title: L('استيراد الحضور من جهاز البصمة', 'Import attendance from a clock device'),
    body: html`
      <p class="hint">
        ${L(
          'ملف Excel أو CSV من الجهاز، أو نص منسوخ، بالأعمدة: رقم الموظف، التاريخ، الحضور، الانصراف. يمكن تكرار اليوم في عدة أسطر: يُؤخذ أول حضور وآخر انصراف.',
          'An Excel or CSV file of the device, or pasted text, with columns: employee no., date, clock in, clock out. Several rows per day are fine: the first in and last out are used.',
        )}
      </p>
      <input class="in" id="im_file" type="file" accept="${TABLE_FILES}" aria-label="${L('الملف', 'File')}">
      ${area('im_text', '', { ltr: true, ph: 'E-001,2026-10-01,07:58,17:02' })}
      <button class="btn" data-a="hattimpread">${L('متابعة', 'Continue')}</button>
      <div class="dx" id="im_done"></div>
    `,
    foot: html`<span class="dx" id="im_foot"></span>${closeButton(L('إغلاق', 'Close'))}`,
  });
}

/** The file of a clock device whose days are shown. */
let clockSheets: readonly FileSheet[] = [];
/**
 * The days of the latest preview, which are what importTimes stores. Only showTimes sets them,
 * just before it draws them.
 */
let clockDays: readonly ClockDay[] = [];

/**
 * First step of the import: turns the input into sheets and shows them. It waits for the preview
 * too, so attempt, which started it, covers a failure in either part.
 */
async function readTimes(): Promise<void> {
  // A file that can't be read leaves nothing of the one before.
  for (const id of ['im_done', 'im_foot']) redraw(id, NONE);
  // A chosen file goes before pasted text; the text is read only when no file is chosen.
  const chosen = (document.getElementById('im_file') as HTMLInputElement | null)?.files?.[0];
  // Pasted text becomes a single sheet without a name, so that both sources take the same path
  // from here.
  clockSheets = chosen ? await bReadFile(chosen) : [{ name: '', rows: bCSV(raw('im_text')) }];
  await showTimes();
}

/** How many row numbers the preview names. */
const LISTED = 15;

/**
 * Gives false when every row was read, so that nothing is drawn.
 */
function unreadRows(unknown: readonly string[]): Html | false {
  // With 20 unread rows this is 5, and the list shows the first 15 followed by +5. With 15 or
  // fewer it is zero or negative and nothing is added.
  const more = unknown.length - LISTED;
  const rows = unknown.slice(0, LISTED).join(', ') + (more > 0 ? ` +${more}` : '');
  return (
    unknown.length > 0 &&
    html`
      <p class="warn">${L('صفوف لم تُقرأ، أرقامها في الملف: ', 'Rows not read (row numbers): ')}<span class="num">${rows}</span></p>
    `
  );
}

/** Warns of days whose payroll is posted: it stays as it is. */
function postedMonths(days: readonly ClockDay[]): Html | false {
  // The set names each month once, however many days of it the file has. Sorting the periods as
  // text puts them in order of time.
  const periods = new Set(days.map(({ date }) => ymOf(date)));
  const posted = [...periods].filter(isPaid).sort();
  const months = posted.map((period) => monLabel(period, true)).join(L('، ', ', '));
  return (
    posted.length > 0 &&
    html`
      <p class="warn">
        ${L(
          `رواتب ${months} مرحّلة من قبل ولا تتغير بهذا الملف: أضف الفروق إلى المسير القادم.`,
          `The payroll of ${months} is already posted and stays as it is: add the differences to the next one.`,
        )}
      </p>
    `
  );
}

const timesCell = (day: AttendanceDay | undefined): Html => html`<span class="num">${timesOf(day)}</span>`;

/** Shows the days of the file beside what stands there now. Nothing is stored before that is seen. */
async function showTimes(order?: DateOrder): Promise<void> {
  // Keeps the sheets this call began with. Reading runs in slices, and clockSheets may be replaced
  // before it ends; the comparison afterwards shows whether that happened.
  const sheets = clockSheets;
  // Takes away the import button while reading goes on, so that it can't be pressed for days that
  // are about to be replaced.
  redraw('im_foot', NONE);
  // The first call has no order of day and month. If the dates leave it unclear, the question
  // drawn below calls this again with the answer, for the same sheets.
  const { days, unknown, unclear } = await inSlices(readClockFile(sheets, S, order));
  // Another file was read meanwhile.
  if (sheets !== clockSheets) return;
  // Tells an input without a single row from one whose rows gave no day, since each gets its own
  // message.
  const isEmpty = !sheets.some(({ rows }) => rows.length);
  // Set only after the check above, so a reading that was overtaken can't replace the days of a
  // newer file.
  clockDays = days;
  redraw(
    'im_done',
    html`
      ${unclear && askOrder(unclear, order, 'hattorder')}
      ${
        !days.length && !isEmpty && !unclear
          ? html`
            <p class="warn">
              ${L(
                'لم يُقرأ أي يوم من الملف. يلزم فيه رقم كل موظف أو اسمه كما في ملفه هنا، والتاريخ، والوقت.',
                'No day could be read from the file. It needs the number or name of each employee as in this system, dates and times.',
              )}
            </p>
          `
          : unreadRows(unknown)
      }
      ${postedMonths(days)}
      ${isEmpty && html`<p class="warn">${L('الملف فارغ', 'The file is empty')}</p>`}
      ${
        days.length > 0 &&
        tbl(
          [
            { h: L('الموظف', 'Employee'), f: ({ emp }) => nm(employee(emp)) },
            { h: L('التاريخ', 'Date'), f: ({ date }) => pfDate(date) },
            { h: L('الحضور والانصراف', 'Clock in and out'), f: timesCell },
            {
              h: L('المسجل الآن', 'Recorded now'),
              f: ({ emp, date }) => timesCell(attRec(S, emp, date.slice(0, 7))?.days[date.slice(8)]),
            },
          ],
          days,
        )
      }
    `,
  );
  // The button comes last and only with at least one day, so the preview is already on the screen
  // when it can be pressed.
  redraw(
    'im_foot',
    days.length > 0
      ? html`
        <button class="btn primary" data-a="hattimpgo">
          ${counted(days.length, ['استيراد يوم عمل واحد', 'استيراد يومي عمل', 'استيراد # أيام عمل', 'استيراد # يوم عمل'], ['Import 1 working day', 'Import # working days'])}
        </button>
      `
      : NONE,
  );
}

/**
 * Second step of the import. The change is prepared from clockDays in slices, and finish then
 * receives it together with the message, so success is reported only at the end.
 */
const importTimes = (button: HTMLElement): Promise<void> =>
  changeInSlices(
    button,
    () => importClockDays(clockDays),
    (change) =>
      finish(
        change,
        counted(
          clockDays.length,
          ['تم استيراد يوم عمل واحد', 'تم استيراد يومي عمل', 'تم استيراد # أيام عمل', 'تم استيراد # يوم عمل'],
          ['Imported 1 working day', 'Imported # working days'],
        ),
      ),
  );

/**
 * Connects the names used in data-a and on with their functions. Until it has run, the buttons and
 * fields drawn above have nothing to call.
 */
export function install(): void {
  VIEWS.add({ attendance: sheet });
  ON.add({
    hhofrom: ({ value }) => follow('ho_to', value),
    hattorder(field, _argument, event) {
      // Other events and an empty choice are ignored, so the file is read again only once an order
      // was picked.
      if (event === 'change' && field.value) void showTimes(field.value as DateOrder);
    },
  });
  // Opening a day is registered under hr.view, but its save button under hr.create with the other
  // changes.
  ACT.add('hr.view', { hattcell: dayDialog });
  ACT.add('hr.create', {
    hattsave: storeDay,
    hattfill: (button) => fillDialog(idOf(button)),
    hattfillgo: (button) => fill(idOf(button)),
    hholiday: (button) => holidayDialog(idOf(button)),
    // Reads both dates at the click, so it takes them as they stand in the dialog then.
    hholidaygo: () => finish(() => recordHoliday(v('ho_from'), v('ho_to')), L('تم تسجيل العطلة', 'Holiday recorded')),
    hattimp: importDialog,
    hattimpread: (button) => attempt(button, () => readTimes()),
    // The same button goes to attempt and on to changeInSlices.
    hattimpgo: (button) => attempt(button, () => importTimes(button)),
  });
}
