/*
 * Carries out what an employee asks for in the portal: requests, cancellations, a manager's
 * decisions, and clocking in and out. essApply and essPunch both find the employee, work out the
 * local date from one moment, and run their checks before a request or an attendance day is
 * written. A failed check throws through hcFail, so the code after it can rely on the condition.
 * Changes to stored records go through keep and append. A request moves from 'mgr' to 'hr', or
 * starts at 'hr' without a manager, and each move adds a signed step.
 */
import { append, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import type { CompanyData, Employee } from '../../ledger/records.ts';
import { attDays, attId, attRec, leaveOn } from '../attendance/attendance.rules.ts';
import { activeOn, hcFail, hhmm, hhmmOf, mgrOf, mins, number, set, today, toMoney, wage } from '../basics.rules.ts';
import { checkLeave, isOff, shiftOf } from '../leave/leave.rules.ts';
import { nextNo } from '../pay/pay.rules.ts';
import type { AttendanceDay, HrRequest, HrRequestData, HrRequestStep, WorkSite } from '../records.rules.ts';
import { LETTER, own, REQ } from '../tables.rules.ts';
import { portalEmployee, sitesFor } from './portal-view.rules.ts';

/** What employees do in the portal. The server runs these on the stored books; the employee comes from the session. */

const hasLeft = (): never => hcFail('انتهت خدمة الموظف', 'The employee has left the company', 403);

/**
 * The fields arrive as the client sent them, so numbers may be text and any field may be absent.
 * requestData converts and shortens them before they are stored.
 */
export interface PortalRequest {
  type?: string;
  lt?: string;
  from?: string;
  to?: string;
  amount?: number | string | null;
  months?: number | string | null;
  kind?: string;
  lang?: string;
  subject?: string;
  note?: string;
  /** The request to cancel or to decide. */
  id?: string;
  ok?: boolean;
}

/**
 * The 'emp:' prefix marks the signer as an employee. The view relies on it to find the name and to
 * recognise a manager's own decisions.
 */
const step = (act: string, employee: Employee, at: string, note?: string): HrRequestStep => ({
  act,
  by: `emp:${employee.id}`,
  name: employee.ar,
  at,
  ...(note !== undefined && { note }),
});

/** The data of a new request, as it is stored. */
function requestData(d: CompanyData, employee: Employee, asked: PortalRequest): HrRequestData {
  const note = String(asked.note ?? '').slice(0, 1000);
  if (asked.type === 'leave') {
    const leave = { lt: asked.lt ?? '', from: asked.from ?? '', to: asked.to ?? '' };
    // The number of days comes from checkLeave and not from the client, and a leave that it
    // refuses never becomes a request.
    return { ...leave, days: checkLeave(d, employee, leave), note };
  }
  if (asked.type === 'advance') {
    const amount = toMoney(d, number(asked.amount));
    // A value that rounds to 0 becomes one instalment, while 24.6 becomes 25 and is refused below.
    const months = Math.round(number(asked.months)) || 1;
    // Written as a negation so that NaN is refused as well.
    if (!(amount > 0)) hcFail('أدخل مبلغ السلفة', 'Enter the advance amount');
    if (amount > 6 * wage(employee)) hcFail('مبلغ السلفة أكبر من المسموح', 'The advance amount is too large');
    if (months < 1 || months > 24) hcFail('عدد الأقساط من 1 إلى 24', 'Instalments must be between 1 and 24');
    return { amount, months, note };
  }
  if (asked.type === 'letter') {
    // own looks at the table's own keys, so an inherited name such as 'constructor' is not
    // accepted. An unknown kind becomes 'salary' without a refusal.
    const kind = asked.kind && own(LETTER, asked.kind) ? asked.kind : 'salary';
    return { kind, to: String(asked.to ?? '').slice(0, 200), lang: asked.lang === 'en' ? 'en' : 'ar', note };
  }
  // submit has already checked the type against REQ, so whatever type gets this far is stored with
  // a subject. Trimming comes first, so a subject of spaces counts as empty.
  const subject = String(asked.subject ?? '')
    .trim()
    .slice(0, 200);
  if (!subject) hcFail('اكتب عنوان الطلب', 'Enter a subject');
  return { subject, note };
}

/** The most new requests of one employee in 24 hours. */
const MOST_REQUESTS = 20;

function submit(d: CompanyData, employee: Employee, asked: PortalRequest, at: string): HrRequest {
  if (!own(REQ, asked.type)) hcFail('نوع الطلب غير صحيح', 'Invalid request type');
  // This is UTC text from toISOString, and comparing it with created as text gives the order of
  // time for moments in the same form. Cancelled and rejected requests count towards the limit
  // too.
  const yesterday = new Date(Date.parse(at) - 24 * 3_600_000).toISOString();
  if (d.hrReqs.filter(({ emp, created }) => emp === employee.id && created > yesterday).length >= MOST_REQUESTS)
    hcFail('قدمت طلبات كثيرة اليوم. حاول غداً', 'You have sent many requests today. Try again tomorrow');
  // The data is checked before a number is drawn, so a refused request leaves no gap in the
  // numbering.
  const data = requestData(d, employee, asked);

  const mgr = mgrOf(d, employee);
  // The sequence goes to keep before nextNo draws from it, just as move hands a request to keep
  // before changing it.
  keep(d.seq);
  const request: HrRequest = {
    id: uid(),
    no: nextNo(d, 'hrq', 'HRQ-'),
    emp: employee.id,
    type: asked.type as string,
    data,
    status: mgr ? 'mgr' : 'hr',
    mgr,
    created: at,
    steps: [step('submit', employee, at)],
  };
  append(d.hrReqs, request);
  return request;
}

function move(request: HrRequest, status: HrRequest['status'], done: HrRequestStep): HrRequest {
  // The steps go into a new array, so the former list stays as it was for whoever still holds it.
  return Object.assign(keep(request), { status, steps: [...request.steps, done] });
}

function decide(d: CompanyData, manager: Employee, request: HrRequest, { ok, note = '' }: PortalRequest, at: string): HrRequest {
  const member = d.employees.find(({ id }) => id === request.emp);
  // The manager is worked out from the present books and not read from request.mgr. After a change
  // of manager, the new one decides and the former one is refused.
  if (!member || mgrOf(d, member) !== manager.id)
    hcFail('هذا الطلب ليس لأحد أعضاء فريقك', 'This request is not from your team', 403);
  if (request.status !== 'mgr') hcFail('الطلب ليس بانتظار موافقتك', 'This request is not awaiting your decision');
  if (!ok && !note.trim()) hcFail('اكتب سبب الرفض', 'Enter a reason for rejecting');
  const { lt = '', from = '', to = '' } = request.data;
  // The books may have changed since the request was submitted, so an approval checks the leave
  // again. Passing the request's id tells checkLeave which request is being decided. A rejection
  // needs no such check.
  if (ok && request.type === 'leave') checkLeave(d, member, { lt, from, to }, request.id);
  return move(request, ok ? 'hr' : 'rejected', step(ok ? 'mgr-ok' : 'mgr-no', manager, at, note.slice(0, 500)));
}

/** An employee's request, its cancellation, or a manager's decision. */
export function essApply(
  d: CompanyData,
  employeeId: string,
  act: string,
  asked: PortalRequest,
  moment = nowISO(),
): { req: HrRequest } {
  const employee = portalEmployee(d, employeeId);
  // Cancelling stays open to someone who has left, while new requests and decisions do not.
  if (act !== 'cancel' && !activeOn(employee, today(moment, set(d).tz))) hasLeft();
  d.hrReqs ??= [];
  if (act === 'req') return { req: submit(d, employee, asked, moment) };

  const request = d.hrReqs.find(({ id }) => id === asked.id) ?? hcFail('الطلب غير موجود', 'Request not found', 404);
  if (act === 'decide') return { req: decide(d, employee, request, asked, moment) };
  if (act !== 'cancel') hcFail('إجراء غير معروف', 'Unknown action', 400);
  if (request.emp !== employeeId) hcFail('لا يمكنك إلغاء طلب موظف آخر', "You cannot cancel another employee's request", 403);
  // 'mgr' and 'hr' are the two open states. Approval by the manager therefore does not yet stop
  // the employee from cancelling.
  if (request.status !== 'mgr' && request.status !== 'hr')
    hcFail('لا يمكن إلغاء طلب تم البت فيه', 'A decided request cannot be cancelled');
  return { req: move(request, 'cancelled', step('cancel', employee, moment)) };
}

type Point = readonly [latitude: number, longitude: number];

/** The distance between two places on the earth, in whole metres. */
export function dist([latitude1, longitude1]: Point, [latitude2, longitude2]: Point): number {
  const radians = (degrees: number): number => (degrees * Math.PI) / 180;
  const half = (from: number, to: number): number => Math.sin(radians(to - from) / 2) ** 2;
  // The haversine formula on a sphere, with angles in radians and the radius in metres. Two points
  // 0.001 degrees of latitude apart give 111.
  const h =
    half(latitude1, latitude2) + Math.cos(radians(latitude1)) * Math.cos(radians(latitude2)) * half(longitude1, longitude2);
  return Math.round(2 * 6371000 * Math.asin(Math.sqrt(h)));
}

export interface PunchAsked {
  kind?: string;
  lat?: number | string | null;
  lng?: number | string | null;
  acc?: number | string | null;
}

interface Position {
  site: WorkSite;
  distance: number;
  accuracy: number;
  at: Point;
}

/** Where the device is, when it is within the zone of a work site. */
function positionAt(d: CompanyData, employee: Employee, asked: PunchAsked): Position {
  const at: Point = [Number(asked.lat), Number(asked.lng)];
  const accuracy = Math.round(number(asked.acc));
  // Number turns null and '' into 0, which would pass as a real latitude, so a missing one is
  // detected on the raw value. The point 0, 0 is also treated as no position.
  const missing = asked.lat === undefined || asked.lat === null || asked.lat === '';
  if (missing || !at.every(Number.isFinite) || at.every((degrees) => degrees === 0))
    hcFail(
      'تعذر تحديد موقعك. اسمح للتطبيق باستخدام الموقع وفعّل GPS',
      'Your location is unavailable. Allow location access and turn on GPS',
    );
  // Accuracy is a radius of doubt in metres, so larger is worse. Without a limit in the settings
  // 100 applies: 100 passes and 150 is refused.
  if (accuracy > (number(set(d).maxAcc) || 100))
    hcFail(
      `دقة تحديد الموقع ضعيفة (${accuracy} م). اخرج لمكان مفتوح أو فعّل GPS وحاول مرة أخرى`,
      `Location accuracy is too low (${accuracy} m). Move to an open area or turn on GPS and try again`,
    );

  // sitesFor has already narrowed the list to the employee's own site if one is set. The nearest
  // site alone is then measured against its zone.
  const [nearest] = sitesFor(d, employee)
    .map((site) => ({ site, distance: dist(at, [Number(site.lat), Number(site.lng)]) }))
    .sort((a, b) => a.distance - b.distance);
  if (!nearest) hcFail('لم تُحدد مواقع للبصمة بعد. تواصل مع الموارد البشرية', 'No clock-in sites are set up yet. Contact HR');
  const { site, distance } = nearest;
  // A radius of 0 counts as not set and becomes 100. A device exactly on the edge is still inside.
  const radius = number(site.radius) || 100;
  if (distance > radius)
    hcFail(
      `أنت خارج نطاق البصمة. أقرب موقع: ${site.ar} على بعد ${distance} م (النطاق ${radius} م)`,
      `You are outside the clock-in zone. Nearest site: ${site.en || site.ar}, ${distance} m away (zone ${radius} m)`,
    );
  // Five decimals are about one metre of latitude. The distance was computed from the unrounded
  // position.
  const rounded = at.map((degrees) => Math.round(degrees * 1e5) / 1e5) as unknown as Point;
  return { site, distance, accuracy, at: rounded };
}

/** Refuses a clock-in outside the employee's working time. */
function checkWindow(d: CompanyData, employee: Employee, date: string, time: string): void {
  const shift = shiftOf(d, employee, date);
  // Times become minutes since midnight: 08:00 is 480, and with an early margin of 120 clock-in
  // opens at 360, which is 06:00. A shift without a start or end skips the checks that need it.
  const [start, end, now = 0] = [shift.start, shift.end, time].map(mins);
  // Where clocking in on a rest day is allowed, the hours of the shift below still apply.
  if (isOff(d, date, employee) && !set(d).offDayPunch)
    hcFail(`اليوم ليس يوم عمل في ورديتك (${shift.ar})`, `Today is not a working day in your shift (${shift.en})`);
  if (start !== undefined && now < start - shift.early) {
    const opening = hhmmOf(start - shift.early);
    hcFail(
      `يبدأ تسجيل الحضور الساعة ${opening} (الدوام من ${shift.start} إلى ${shift.end})`,
      `Clock-in opens at ${opening} (shift ${shift.start}–${shift.end})`,
    );
  }
  // A night shift from 22:00 to 06:00 has its end (360) before its start (1320). Without end >
  // start, clocking in at 22:05 (1325) would be refused as too late. The minute of the end itself
  // is still accepted.
  if (start !== undefined && end !== undefined && end > start && now > end)
    hcFail(`انتهى وقت الدوام اليوم (${shift.end})`, `Today's shift has ended (${shift.end})`);
}

export interface PunchResult {
  time: string;
  day: AttendanceDay;
  /** The Arabic name of the site; empty without a position check. */
  site: string;
  dist?: number;
  /** Minutes. */
  late: number;
}

/** A clock-in or clock-out. */
export function essPunch(d: CompanyData, employeeId: string, asked: PunchAsked, moment = nowISO()): PunchResult {
  const employee = portalEmployee(d, employeeId);
  const settings = set(d);
  if (!settings.punch) hcFail('تسجيل الحضور من البوابة غير مفعّل', 'Clocking in from the portal is not enabled', 403);
  // Both come from the same moment and zone, so the date and the time cannot fall on different
  // sides of midnight.
  const [date, time] = [today(moment, settings.tz), hhmm(moment, settings.tz)];
  const leaving = asked.kind === 'out';
  if (!activeOn(employee, date)) hasLeft();
  if (leaveOn(d, employeeId, date)) hcFail('أنت في إجازة اليوم', 'You are on leave today');
  // Clocking out has no window, so an employee who stays late can still record it.
  if (!leaving) checkWindow(d, employee, date, time);
  const position = settings.geo && !employee.remote ? positionAt(d, employee, asked) : undefined;
  const key = date.slice(8);
  const recorded = attRec(d, employeeId, date.slice(0, 7));
  const before = recorded?.days[key] ?? {};
  // The first clock-in of a day stands and a second is refused. Clocking out may be repeated, and
  // the last time replaces the one before.
  if (!leaving && before.in) hcFail(`تم تسجيل الحضور اليوم الساعة ${before.in}`, `You already clocked in today at ${before.in}`);
  if (leaving && !before.in && !before.out) hcFail('سجّل الحضور أولاً', 'Clock in first');

  const found = position && { site: position.site.id, dist: position.distance, acc: position.accuracy, geo: position.at };
  // Spreading before keeps the other half of the day: clocking out adds its own fields and leaves
  // the time and place of the clock-in untouched.
  const day: AttendanceDay = leaving
    ? { ...before, out: time, ...(found && { outSite: found.site, outDist: found.dist, outAcc: found.acc, outGeo: found.geo }) }
    : {
        ...before,
        in: time,
        src: 'ess',
        ...(found && { inSite: found.site, inDist: found.dist, inAcc: found.acc, inGeo: found.geo }),
      };
  d.attendance ??= [];
  // The month's days are copied into a new object with this day replaced, so the other days carry
  // over. The first punch of a month appends a new record instead.
  if (recorded) keep(recorded).days = { ...recorded.days, [key]: day };
  else {
    const period = date.slice(0, 7);
    append(d.attendance, { id: attId(period, employeeId), period, emp: employeeId, days: { [key]: day } });
  }
  // This has to follow the write, because attDays works out the status from the books, including
  // the time just recorded.
  const status = attDays(d, employee, date.slice(0, 7), date).get(date);
  // Lateness is reported for a clock-in on a day with status 'P', so 08:20 on an 08:00 shift gives
  // 20. Clocking out and rest days give 0.
  return {
    time,
    day,
    site: position?.site.ar ?? '',
    ...(position && { dist: position.distance }),
    late: !leaving && status?.st === 'P' ? status.late : 0,
  };
}
