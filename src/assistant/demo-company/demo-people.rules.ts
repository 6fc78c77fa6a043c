/*
 * Fills the open company S with personnel records around the people in the master data, whom it
 * names by their E- ids. Most dates are offsets from today, so the samples look current whenever
 * they are built, while the end-of-service steps run on fixed dates in 2026. Leave, requests and
 * settlements go through the HR functions; simpler records are pushed straight onto their lists,
 * with keep called on a list or record before it changes. The departments step sets the managers
 * that the leave approval relies on.
 */
import { awardsAt, runProvision } from '../../hr/end-of-service/provision.ts';
import { postSettlement, saveSettlement } from '../../hr/end-of-service/settlements.ts';
import { activeOn, attId, isOff, overlap } from '../../hr/hc.rules.ts';
import { recordLeave } from '../../hr/leave/leaves.ts';
import { essApply } from '../../hr/portal/portal.rules.ts';
import type { AttendanceDay } from '../../hr/records.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { addDays, monthsBetween, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { employee, role } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import type { Employee } from '../../ledger/records.ts';
import type { ExpenseClaim } from '../../management/claims/claims.rules.ts';
import { enter, pay } from './demo-documents.rules.ts';
import '../../hr/records.rules.ts';
import '../../hr/compliance/obligations.rules.ts';
import '../../management/claims/claims.rules.ts';
import '../../management/timesheets/timesheets.rules.ts';

/** People of the demo company: departments, leave, attendance, requests, expense claims and timesheets, near today. */

const DEPARTMENTS = [
  ['D-01', 'الإدارة العامة', 'General management', '', 'E-001'],
  ['D-02', 'المشاريع الهندسية', 'Engineering projects', 'D-01', 'E-001'],
  ['D-03', 'المياه والبيئة', 'Water and environment', 'D-02', 'E-002'],
  ['D-04', 'الشؤون المالية والإدارية', 'Finance and administration', 'D-01', 'E-005'],
] as const;

/** Department and manager by employee. */
const PLACES: Readonly<Record<string, readonly [department: string, manager: string]>> = {
  'E-001': ['D-01', ''],
  'E-002': ['D-03', 'E-001'],
  'E-003': ['D-02', 'E-001'],
  'E-004': ['D-03', 'E-002'],
  'E-005': ['D-04', 'E-001'],
  'E-006': ['D-04', 'E-005'],
  'E-007': ['D-03', 'E-002'],
  'E-008': ['D-04', 'E-005'],
};

export function departments(): void {
  keep(S.departments).push(
    ...DEPARTMENTS.map(([code, ar, en, parent, manager]) => ({ id: code, code, ar, en, parent, manager, active: true })),
  );
  // An employee missing from PLACES gets an empty department and manager instead of stopping the
  // build.
  for (const employee of S.employees) {
    const [deptId = '', mgr = ''] = PLACES[employee.id] ?? [];
    Object.assign(keep(employee), { deptId, mgr, contractType: 'unlimited' });
  }
}

export function leave(): void {
  const today = todayISO();
  // Offsets are days from today, negative for the past, and both ends count: -75 to -66 is a leave
  // of ten days.
  const record = (emp: string, type: string, from: number, to: number, note = ''): void => {
    recordLeave({ emp, type, from: addDays(today, from), to: addDays(today, to), note });
  };
  record('E-004', 'annual', -75, -66);
  record('E-003', 'sick', -33, -32, L('تقرير طبي مرفق بالملف', 'Medical report in the file'));
  // This leave spans today, so somebody is away on the day the company is built.
  record('E-006', 'annual', -2, 4);
  record('E-005', 'annual', 18, 24);
  const { req } = essApply(S, 'E-007', 'req', {
    type: 'leave',
    lt: 'annual',
    from: addDays(today, 30),
    to: addDays(today, 34),
    note: L('إجازة عائلية', 'Family holiday'),
  });
  // The manager has agreed; human resources decide.
  essApply(S, 'E-002', 'decide', { id: req.id, ok: true });
  // Nobody decides this request here, unlike the family holiday above.
  essApply(S, 'E-003', 'req', { type: 'letter', kind: 'salary', lang: 'ar', to: L('البنك', 'The bank') });
}

/** Clock times of the working days of this month so far; now and then somebody is late. */
export function attendance(): void {
  const today = todayISO();
  const period = ymOf(today);
  for (const [at, employee] of S.employees.entries()) {
    const days: Record<string, AttendanceDay> = {};
    // ISO dates compare correctly as strings. Today itself is left out, so on the first of a month
    // the loop does not run.
    for (let date = `${period}-01`; date < today; date = addDays(date, 1)) {
      // Days outside the employment, days off and days with an overlapping absence get no clock
      // times.
      if (!activeOn(employee, date) || isOff(S, date, employee) || overlap(S, employee.id, date, date)) continue;
      const day = date.slice(8);
      // Lateness follows a fixed pattern, so every build on the same day agrees: the first
      // employee is late on the 11th and 22nd, the second on the 8th, 19th and 30th, if those are
      // working days.
      const isLate = (Number(day) + 3 * at) % 11 === 0;
      days[day] = { in: isLate ? '08:25' : '07:55', out: '17:05' };
    }
    // An employee without a single recorded day gets no attendance record at all.
    if (Object.keys(days).length) keep(S.attendance).push({ id: attId(period, employee.id), period, emp: employee.id, days });
  }
}

export function payItems(): void {
  const today = todayISO();
  const period = ymOf(today);
  keep(S.payItems).push(
    {
      id: uid(),
      emp: 'E-007',
      period,
      kind: 'earn',
      type: 'bonus',
      amount: 800,
      note: L('إنجاز الرصد الربعي', 'Quarterly monitoring done'),
    },
    { id: uid(), emp: 'E-004', period, kind: 'ded', type: 'penalty', amount: 120, note: '' },
  );
  // The loan starts in the month after the current one; a build in December puts the start in
  // January of the next year.
  keep(S.loans).push({
    id: uid(),
    no: nextNo('ln'),
    emp: 'E-006',
    amount: 4000,
    months: 4,
    start: ymAdd(period, 1),
    note: L('سلفة شخصية', 'Personal advance'),
    date: today,
    status: 'open',
  });
}

export function expenseClaim(): void {
  const today = todayISO();
  // Takes the first employee on P-002, which is E-001 in the master data; with nobody on that
  // project no claim is made.
  const claimant = S.employees.find(({ proj }) => proj === 'P-002');
  if (!claimant) return;
  const line = (daysAgo: number, desc: string, amt: number, vat: number): ExpenseClaim['lines'][number] => ({
    date: addDays(today, -daysAgo),
    desc,
    acc: '5209',
    amt,
    vat,
    proj: 'P-002',
  });
  // Both expenses precede the claim date, and their VAT is 15%: 78 on 520 and 45 on 300. The claim
  // comes to 943 in total.
  keep(S.claims).push({
    id: uid(),
    no: nextNo('exp'),
    emp: claimant.id,
    date: addDays(today, -3),
    via: 'cust',
    note: '',
    lines: [
      line(6, L('وقود زيارات الموقع', 'Fuel for site visits'), 520, 78),
      line(4, L('ضيافة ممثلي العميل', 'Client hospitality'), 300, 45),
    ],
    status: 'sub',
  });
}

/**
 * Together an eight-hour day, split between the employee's own project and a second one.
 */
const DAY_HOURS = { own: 6, other: 2 };

/** Approved hours of the project staff in the two weeks before this one. */
export function timesheets(): void {
  const today = todayISO();
  const weekday = (date: string): number => new Date(`${date}T00:00:00Z`).getUTCDay();
  // Steps back to the Monday of this week. Sunday is 0 in getUTCDay, so adding 6 modulo 7 gives
  // the days since Monday: 2 for a Wednesday, 6 for a Sunday.
  const monday = addDays(today, -((weekday(today) + 6) % 7));
  const staff = S.employees.filter(({ dept, proj }) => dept === 'project' && proj);
  const hours = (employee: Employee, date: string, proj: string, hrs: number) => ({
    id: uid(),
    emp: employee.id,
    date,
    proj,
    hrs,
    st: 'ok' as const,
  });
  // The 14 days hold ten working days, so each person gets 20 rows: 60 hours on the own project
  // and 20 on the other.
  for (const employee of staff)
    for (let date = addDays(monday, -14); date < monday; date = addDays(date, 1)) {
      // Friday and Saturday.
      if (weekday(date) > 4) continue;
      // The second project must differ from the first: staff of P-002 help on P-003, the others on
      // P-002.
      const { proj = '' } = employee;
      keep(S.timesheets).push(
        hours(employee, date, proj, DAY_HOURS.own),
        hours(employee, date, proj === 'P-002' ? 'P-003' : 'P-002', DAY_HOURS.other),
      );
    }
}

/** The final settlement of an employee who has left, paid six days after the last day. */
function finalSettlement({ id, ar, en, end = '' }: Employee): void {
  // The settlement is saved, then posted, and the net of the posted record is what gets paid. A
  // last day of 2026-08-31 leads to a payment on 2026-09-06.
  const input = { emp: id, date: end, reason: 'end', salDays: 0, add: 0, ded: 0 };
  const { net } = postSettlement(saveSettlement(input, L('انتهاء العقد', 'End of contract')).id);
  const memo = L(`صرف المخالصة النهائية - ${ar}`, `Final settlement of ${en} paid`);
  pay(addDays(end, 6), employee(id)?.accs?.cur ?? '', net, memo);
}

/** The end-of-service provision: what was earned before this year, and its monthly growth until September. */
export function endOfService(): void {
  // Debit and credit carry the same sum of awards up to the end of 2025, so the opening entry
  // balances.
  const earned = sum(awardsAt('2025-12-31'), ({ amt }) => amt);
  enter({
    date: '2026-01-01',
    memo: L('رصيد افتتاحي لمخصص نهاية الخدمة', 'Opening balance of the end-of-service provision'),
    ref: 'EOS-2025',
    lines: [
      { acc: role('opening'), dr: earned },
      { acc: role('eosb'), cr: earned },
    ],
  });
  for (const ym of monthsBetween('2026-01', '2026-09')) {
    // Finds one leaver per month and settles that person before the month's provision runs. E-008
    // leaves on 2026-08-31, so the settlement falls between the July and August runs.
    const leaver = S.employees.find(({ end }) => end && ymOf(end) === ym);
    if (leaver) finalSettlement(leaver);
    runProvision(ym);
  }
}

export function workingTime(): void {
  // Both shifts hold this same array, so changing it in place would alter the days of both.
  const days = [0, 1, 2, 3, 4];
  keep(S.shifts).push(
    { id: uid(), ar: 'دوام المواقع', en: 'Site hours', start: '07:00', end: '15:30', grace: 10, early: null, days, active: true },
    {
      id: uid(),
      ar: 'دوام رمضان',
      en: 'Ramadan hours',
      start: '10:00',
      end: '16:00',
      grace: 15,
      early: null,
      days,
      active: true,
    },
  );
  keep(S.workSites).push(
    { id: uid(), ar: 'المكتب الرئيسي', en: 'Head office', lat: 24.8012, lng: 46.6105, radius: 200, active: true },
    {
      id: uid(),
      ar: 'مجمع الشراع السكني',
      en: 'Alshira residential complex',
      lat: 21.6201,
      lng: 39.1304,
      radius: 400,
      active: true,
    },
  );
}

/** The company's own dates in the calendar of obligations. Its first zakat return is due next year. */
export function obligations(): void {
  const today = todayISO();
  // The spread keeps other obligation settings, but done and custom are replaced whole, not merged
  // with earlier entries.
  keep(S.settings).comp = {
    ...S.settings.comp,
    target: 30,
    done: { 'zakat-2025': today },
    custom: [
      { id: uid(), ar: 'تجديد الرخصة البلدية', en: 'Municipal licence renewal', due: addDays(today, 24), repeat: 'y' },
      { id: uid(), ar: 'تجديد السجل التجاري', en: 'Commercial registration renewal', due: addDays(today, 71), repeat: 'y' },
    ],
  };
}
