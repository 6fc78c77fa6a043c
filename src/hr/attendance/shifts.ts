/*
 * Lists, edits and deletes the shifts in S.shifts. A click on a row of the table opens the form,
 * and its save button leads to saveShift, which checks the entries before it changes anything.
 * Hours that a change replaces are kept in the shift's formerHours, so the same comparison of old
 * and new hours is made twice: before saving, to ask whether days may be replaced, and while
 * saving, to store the former hours.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { isNamed } from '../../ledger/rules/references.ts';
import { askPlace, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, ticked, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { ofRecord } from '../../tenancy/rights.ts';
import { WEEKDAYS } from '../leave/leave.rules.ts';
import { activeEmps, deleteButton, fromField, HS, mayReplace } from '../module-kit.ts';
import type { Shift, ShiftHours } from '../records.rules.ts';
import { DAYN, dayBoxes, tickedDays } from '../weekdays.ts';
import { formerAfter, replacedDays } from '../working-hours.rules.ts';
import { hasAttendance } from './attendance.rules.ts';

/** The shifts of a company. */

const shiftOf = (id: string): Shift | undefined => S.shifts.find((shift) => shift.id === id);

/**
 * Fills in the optional fields, so that a shift stored without them has the same hours as a form
 * with an empty grace field and a ticked box: grace null, active true. Names and `early` are left
 * out, so a change of these alone is no change of hours.
 */
const hoursOf = ({ start, end, grace, days, active }: Omit<Shift, 'id'>): ShiftHours => ({
  start,
  end,
  grace: grace ?? null,
  days,
  active: active !== false,
});

/** Stores a shift, or a new one without an id. Changed hours apply `from` a day. */
export function saveShift(id: string, entered: Omit<Shift, 'id'>, from = ''): void {
  const { ar, start, end, days } = entered;
  if (!ar) fail('اسم الوردية مطلوب', 'Shift name is required');
  // Compares the times as text, which is right for two-digit hours: "17:00" comes after "08:00". A
  // night from 22:00 to 06:00 is refused here and has to be entered as 22:00 to 23:59; the reading
  // of clock times relies on such late ends to recognise a night shift.
  if (!start || !end || end <= start)
    fail(
      'نهاية الدوام يجب أن تكون بعد بدايته. لوردية تنتهي عند منتصف الليل أو بعده أدخل النهاية 23:59',
      'The end must be after the start. For a shift that ends at midnight or later, enter 23:59 as its end',
    );
  if (!days.length) fail('اختر يوم عمل واحداً على الأقل', 'Choose at least one working day');

  const stored = shiftOf(id);
  // True only when the shift is referred to and the company has attendance at all.
  const isRecorded = isNamed('shifts', id) && hasAttendance(S);
  // Has to come before the assignment below, which overwrites the old hours in `stored` itself.
  const formerHours = stored && formerAfter(stored.formerHours ?? [], [hoursOf(stored), hoursOf(entered)], from, isRecorded);
  // An empty list adds no formerHours field. An id that matches no shift leads to the else branch
  // and adds a shift with a new id.
  if (stored) Object.assign(keep(stored), entered, formerHours?.length && { formerHours });
  else keep(S.shifts).push({ id: uid(), ...entered });
  audit('edit', 'shift', ar);
}

/**
 * Deletes a shift only while nothing refers to it, as a reference would otherwise point to
 * nothing. An unknown id changes nothing.
 */
export function deleteShift(id: string): void {
  if (isNamed('shifts', id)) fail('الوردية مسندة إلى موظفين أو كانت لهم', 'Employees have this shift, or had it');
  const at = S.shifts.findIndex((shift) => shift.id === id);
  if (at >= 0) keep(S.shifts).splice(at, 1);
}

/**
 * Counts only active employees as staff, so a shift with 0 here may still be refused by
 * deleteShift. A grace of 0 is shown as 0; only a missing one falls back to the general setting.
 */
export function shiftTable(): Html {
  const staff = activeEmps();
  return tbl(
    [
      { h: L('الوردية', 'Shift'), f: nm },
      { h: L('من', 'From'), f: ({ start }) => html`<span class="num">${start}</span>` },
      { h: L('إلى', 'To'), f: ({ end }) => html`<span class="num">${end}</span>` },
      { h: L('أيام العمل', 'Working days'), f: ({ days }) => days.map((day) => DAYN()[day]).join(L('، ', ', ')) },
      { h: L('السماح', 'Grace'), n: true, f: ({ grace }) => html`<span class="num">${grace ?? HS().grace}</span>` },
      {
        h: L('الموظفون', 'Staff'),
        n: true,
        f: ({ id }) => html`<span class="num">${staff.filter(({ shift }) => shift === id).length}</span>`,
      },
    ],
    S.shifts,
    { click: 'hshift' },
  );
}

export const noShifts = (): Html =>
  emptyList(
    L('لا توجد ورديات بعد', 'No shifts yet'),
    L(
      'أضف وردية لكل نمط عمل: صباحية، مسائية، ميدانية، رمضان…',
      'Add a shift for each working pattern: morning, evening, field, Ramadan…',
    ),
  );

/**
 * Opens the form for the shift with this id, or for a new one when none is found. Only a stored
 * shift gets the field for the day from which changed hours apply, and the delete button.
 */
function shiftForm(id: string): void {
  const stored = shiftOf(id);
  const { grace, early, weekend } = HS();
  // A new shift starts with the working days outside the company's weekend.
  const days = WEEKDAYS.filter((day) => !weekend.includes(day));
  const shift: Omit<Shift, 'id'> = stored ?? { ar: '', en: '', start: '08:00', end: '17:00', days };
  const time = (field: string, value: string): Html => inp(field, value, { type: 'time' });
  // An empty field shows the general setting as a placeholder only. It is saved as null, not as
  // that number, so the shift keeps following the setting when this changes.
  const minutes = (field: string, value: number | null | undefined, standard: number): Html =>
    inp(field, value ?? '', { type: 'number', ph: String(standard) });
  openModal({
    title: stored ? L('تعديل الوردية', 'Edit shift') : L('وردية جديدة', 'New shift'),
    cls: 'mid',
    body: html`
      <div class="fgrid">
        ${fld(L('اسم الوردية', 'Shift name'), inp('sh_ar', shift.ar, { ph: L('مثل: الوردية الصباحية', 'e.g. Morning shift') }), '', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), inp('sh_en', shift.en, { ltr: true }))}
        ${fld(L('البداية', 'Start'), time('sh_start', shift.start), '', true)}
        ${fld(L('النهاية', 'End'), time('sh_end', shift.end), '', true)}
        ${fld(L('دقائق السماح', 'Grace minutes'), minutes('sh_grace', shift.grace, grace))}
        ${fld(L('فتح البصمة قبل البداية (دقيقة)', 'Clock-in opens before start (min)'), minutes('sh_early', shift.early, early))}
        ${dayBoxes('sh_day', L('أيام العمل', 'Working days'), shift.days)}
        ${chk('sh_active', shift.active !== false, L('نشط', 'Active'))}
        ${stored && fromField('sh_from', stored.formerHours)}
      </div>
      ${askPlace}
    `,
    foot: xFoot('hshiftsave', stored?.id, stored && deleteButton('hshiftdel', 'shifts', stored.id)),
  });
}

/** The minutes of a field; null when it is empty. */
const minutesOf = (field: string): number | null => (v(field) ? Math.max(0, vn(field)) : null);

/**
 * Reads the open form, so the field names must match those in shiftForm. For the minutes, an empty
 * field gives null, "0" gives 0, and a negative number is raised to 0.
 */
const entered = (): Omit<Shift, 'id'> => ({
  ar: v('sh_ar'),
  en: v('sh_en'),
  start: v('sh_start'),
  end: v('sh_end'),
  grace: minutesOf('sh_grace'),
  early: minutesOf('sh_early'),
  days: tickedDays('sh_day'),
  active: ticked('sh_active'),
});

export function install(): void {
  ACT.add(ofRecord.hr, { hshift: (element) => shiftForm(idOf(element)) });
  ACT.add('hr.create', {
    hshiftsave(button) {
      const shift = shiftOf(idOf(button));
      // Works out the replaced days while the shift still has its old hours; a new shift has none
      // to replace. Nothing is saved unless mayReplace agrees.
      const replaced = shift && replacedDays(shift.formerHours, [hoursOf(shift), hoursOf(entered())], v('sh_from'));
      if (mayReplace(button, replaced))
        finish(() => saveShift(idOf(button), entered(), v('sh_from')), L('تم حفظ الوردية', 'Shift saved'));
    },
  });
  ACT.add('hr.cancel', { hshiftdel: (button) => finish(() => deleteShift(idOf(button))) });
}
