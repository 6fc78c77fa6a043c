/*
 * Computes, from the company's books, everything that one employee gets to see in the portal.
 * essView finds the employee, fixes the date in the company's time zone, and gathers personal
 * data, leave, requests, payslips, loans, team and clock-in state for that date. Records are
 * mostly copied field by field, so a new field in the books does not appear here by itself. The
 * same employee and site lookups serve the portal's actions, which keeps what is shown in step
 * with what is accepted.
 */
import { daysBetween } from '../../ledger/dates.ts';
import type { CompanyData, Employee } from '../../ledger/records.ts';
import { attRec, attSum, leaveOn } from '../attendance/attendance.rules.ts';
import { activeOn, dept, emp, hcFail, hhmm, mgrOf, number, roundHours, served, set, today, wage } from '../basics.rules.ts';
import { balance, isOff, leavesOf, shiftOf, sickUsed } from '../leave/leave.rules.ts';
import { expiries, loansLeft, reqView, slip } from '../pay/pay.rules.ts';
import type { HrRequestStep, WorkSite } from '../records.rules.ts';
import { settingsOn } from '../working-hours.rules.ts';

/** What the portal shows one employee: their own data, and the requests of their team. */

/** The employee; a portal account may outlive the record. */
export const portalEmployee = (d: CompanyData, id: string): Employee =>
  emp(d, id) ?? hcFail('ملف الموظف غير موجود', 'Employee record not found', 404);

/** The sites where an employee may clock in. */
export const sitesFor = (d: CompanyData, { site }: Employee): WorkSite[] =>
  (d.workSites ?? []).filter(
    ({ id, active, lat, lng }) =>
      active !== false && Number.isFinite(Number(lat)) && Number.isFinite(Number(lng)) && (!site || id === site),
  );

/** The fields of a record that hold something. */
const present = <T extends object, K extends keyof T>(record: T, names: readonly K[]): Pick<T, K> =>
  Object.fromEntries(
    names
      .filter((name) => record[name] !== undefined && record[name] !== null && record[name] !== '')
      .map((name) => [name, record[name]]),
  ) as Pick<T, K>;

/**
 * The employee fields that are passed on as they are. The bank account is left out on purpose of
 * this list, because personal adds it in masked form. present drops undefined, null and '' but
 * keeps 0, so a housing allowance of 0 is still sent.
 */
const PERSONAL = [
  ...(['id', 'code', 'ar', 'en', 'title', 'titleEn', 'nat', 'hire', 'idNo', 'idExpiry', 'passportNo'] as const),
  ...(['passportExpiry', 'contractType', 'contractEnd', 'probationEnd', 'phone', 'email', 'birth', 'gender'] as const),
  ...(['basic', 'housing', 'transport', 'other'] as const),
] as const;

/**
 * Compares as text, which is also the order of time for values such as '2026-07' and '2026-06'
 * with the year first and fixed widths. Equal values give 0, so a stable sort leaves them in their
 * former order.
 */
const latestFirst =
  <T>(of: (record: T) => string) =>
  (a: T, b: T): number => {
    const [first, second] = [of(a), of(b)];
    return first < second ? 1 : first > second ? -1 : 0;
  };

/**
 * An empty English name counts as missing, hence || and not ??.
 */
const named = ({ ar, en }: { ar: string; en?: string }): { ar: string; en: string } => ({ ar, en: en || ar });

/** Both names of the employee who took a step. For users, the step itself has the name. */
const signature = (d: CompanyData, { by }: HrRequestStep): { name?: string; en?: string } => {
  // A step taken by an employee has by as 'emp:e2', which becomes 'e2' for the lookup. Without a
  // match the result is empty, and spreading it over the step leaves the step's own name in place.
  const colleague = emp(d, by.replace(/^emp:/, ''));
  return colleague ? { name: colleague.ar, en: colleague.en || colleague.ar } : {};
};

/**
 * The account number 'SA0380000000608010167519' leaves here as '•••• 7519'. The dept and mgr keys
 * are absent, not empty, when the books have no such record.
 */
function personal(d: CompanyData, employee: Employee, date: string) {
  const department = dept(d, employee.deptId);
  const manager = emp(d, mgrOf(d, employee));
  return {
    ...present(employee, PERSONAL),
    iban: employee.iban ? `•••• ${employee.iban.slice(-4)}` : '',
    ...(department && { dept: named(department) }),
    ...(manager && { mgr: { ...named(manager), title: manager.title ?? '' } }),
    gross: wage(employee),
    service: roundHours(served(employee, date)),
  };
}

function punchView(d: CompanyData, employee: Employee, date: string) {
  const settings = set(d);
  const { start, end, grace, days, ar, en } = shiftOf(d, employee, date);
  // Attendance is stored by month, with the day as key: '2026-07-15' is looked up under '2026-07'
  // and then '15'. A day without a record reads as empty times.
  const day = attRec(d, employee.id, date.slice(0, 7))?.days[date.slice(8)] ?? {};
  // allowed covers the company's setting and the employment alone. Leave and rest days are given
  // separately so that the page can tell them apart, and essPunch checks them again. Sites go out
  // without their coordinates.
  return {
    allowed: settings.punch && activeOn(employee, date),
    in: day.in ?? '',
    out: day.out ?? '',
    inSite: day.inSite ?? '',
    outSite: day.outSite ?? '',
    off: isOff(d, date, employee),
    offDayPunch: settings.offDayPunch,
    leave: !!leaveOn(d, employee.id, date),
    geo: settings.geo && !employee.remote,
    shift: { ar, en, start, end, grace, ...(days && { days }) },
    sites: sitesFor(d, employee).map((site) => ({ id: site.id, ...named(site), radius: number(site.radius) })),
  };
}

/** The team of a manager, and the requests that the manager decides or has decided. */
function teamView(d: CompanyData, managerId: string, date: string) {
  // Former employees still see their payslips, but no longer their team.
  const manages = activeOn(portalEmployee(d, managerId), date);
  // When the manager is no longer active, manages is false for each member, so the team is empty
  // and, through ids, so are the requests.
  const members = (d.employees ?? []).filter(
    (member) => manages && member.id !== managerId && activeOn(member, date) && mgrOf(d, member) === managerId,
  );
  const ids = new Set(members.map(({ id }) => id));
  // Past the manager's stage, a request stays visible if this manager signed one of its steps. One
  // that went straight to human resources lacks that step and stays out, as does a cancelled one.
  // Requests of people who have left the team go too, since ids holds the present members.
  const requests = (d.hrReqs ?? []).filter(
    ({ emp, status, steps }) =>
      ids.has(emp) &&
      (status === 'mgr' ||
        (['hr', 'approved', 'rejected'].includes(status) && steps.some(({ by }) => by === `emp:${managerId}`))),
  );
  // filter made a new array, so sorting it in place leaves the order of d.hrReqs alone. The limit
  // of 60 counts waiting and decided requests together.
  return {
    team: members.map((member) => ({
      id: member.id,
      code: member.code,
      ...named(member),
      title: member.title ?? '',
      titleEn: member.titleEn ?? '',
      onLeave: !!leaveOn(d, member.id, date),
      off: isOff(d, date, member),
    })),
    teamReqs: requests
      .sort(latestFirst(({ created }) => created))
      .slice(0, 60)
      .map((request) => reqView(d, request)),
  };
}

export function essView(d: CompanyData, employeeId: string, moment?: string) {
  const employee = portalEmployee(d, employeeId);
  // The date comes first because the settings below are those in force on it. It follows the
  // company's zone: at +03:00, 22:30 UTC on 15 July already belongs to the 16th.
  const date = today(moment, set(d).tz);
  const settings = settingsOn(d, date);
  const { ar, en, vat, cr, city, cityEn, address, addressEn, country } = d.settings.company;
  // What is still owed, by loan id. A loan that is not in this map is shown with 0 left.
  const left = loansLeft(d, employeeId);
  // Long lists are sorted newest first and then cut, so the oldest entries fall away. Payslips
  // come from posted runs alone, and from each run just the lines of this employee are taken.
  return {
    today: date,
    now: hhmm(moment, settings.tz),
    company: {
      ...named({ ar: ar || '', en }),
      vat: vat || '',
      cr: cr || '',
      city: city || '',
      cityEn: cityEn || '',
      address: address || '',
      addressEn: addressEn || '',
      country,
      currency: d.settings.currency,
      logo: (d.settings as { brand?: { logo?: string } }).brand?.logo || '',
    },
    emp: personal(d, employee, date),
    balance: balance(d, employee, date),
    sickUsed: sickUsed(d, employeeId, date),
    expiries: expiries(employee).map((document) => ({ ...document, left: daysBetween(date, document.exp) })),
    leaves: leavesOf(d, employeeId)
      .sort(latestFirst(({ from }) => from))
      .slice(0, 30)
      .map(({ id, no, type, from, to, days }) => ({ id, no, type, from, to, days })),
    reqs: (d.hrReqs ?? [])
      .filter((request) => request.emp === employeeId)
      .sort(latestFirst(({ created }) => created))
      .slice(0, 60)
      .map((request) => ({ ...request, steps: request.steps.map((step) => ({ ...step, ...signature(d, step) })) })),
    slips: (d.payrolls ?? [])
      .filter(({ status }) => status === 'posted')
      .flatMap((run) => run.lines.filter((line) => line.emp === employeeId).map((line) => slip(run, line)))
      .sort(latestFirst(({ period }) => period))
      .slice(0, 24),
    loans: (d.loans ?? [])
      .filter((loan) => loan.emp === employeeId && loan.status !== 'cancelled')
      .map((loan) => ({
        ...present(loan, ['id', 'no', 'amount', 'months', 'start', 'date']),
        left: left.get(loan.id) ?? 0,
        disb: !!loan.disb,
      })),
    ...teamView(d, employeeId, date),
    punch: punchView(d, employee, date),
    month: attSum(d, employee, date.slice(0, 7), date),
    set: {
      hours: settings.hours,
      start: settings.start,
      basis: settings.basis,
      tz: settings.tz,
      weekend: shiftOf(d, employee, date).off,
    },
  };
}

/**
 * Derived from the function, so the session and the screens follow whatever essView returns
 * without a second definition to maintain.
 */
export type PortalView = ReturnType<typeof essView>;
