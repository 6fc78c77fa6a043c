import { TErr } from '../kernel/texts.ts';
import { isDay, zoneOf } from '../ledger/dates.ts';
import { byId } from '../ledger/lookups.ts';
import { DP3, roundTo } from '../ledger/money.ts';
import type { CompanyData, Employee, HrSettings } from '../ledger/records.ts';
import { serviceDays } from './end-of-service/award.rules.ts';
import type { Department } from './records.rules.ts';

/**
 * Foundations of the HR rules. Page and server run them over a company document that is handed in: they
 * read nothing else, neither the open company nor who is signed in.
 */

type Status = 400 | 403 | 404 | 422;

/** A refusal of the HR rules, with the status that the server answers with. */
export class HCErr extends TErr {
  readonly status: Status;
  constructor(ar: string, en: string, status: Status = 422) {
    super(ar, en);
    this.status = status;
  }
}

export function hcFail(ar: string, en: string, status?: Status): never {
  throw new HCErr(ar, en, status);
}

/** Rounds hours, days and years to two decimals. */
export const roundHours = (value: unknown): number => roundTo(value, 100);

/** Rounds an amount to the decimals of the company's currency. */
export const toMoney = (d: CompanyData, amount: unknown): number =>
  roundTo(amount, DP3.includes(d.settings.currency) ? 1000 : 100);

export const hcSum = <T>(list: readonly T[], of: (record: T) => unknown): number =>
  roundHours(list.reduce((total, record) => total + number(of(record)), 0));

/** A value as a number; 0 when it is none. */
export const number = (value: unknown): number => {
  const converted = Number(value);
  return Number.isFinite(converted) ? converted : 0;
};

export const isDate = (text: unknown): text is string => typeof text === 'string' && isDay(text);

/** The same day as many years later; 29 February becomes the 28th. */
export function addYears(date: string, years: number): string {
  const moved = `${String(Number(date.slice(0, 4)) + years).padStart(4, '0')}${date.slice(4)}`;
  return moved.endsWith('-02-29') ? `${moved.slice(0, 8)}28` : moved;
}

/** The weekday, 0 Sunday to 6 Saturday. */
export const dow = (date: string): number => new Date(`${date}T00:00:00Z`).getUTCDay();

/** A moment in the company's time zone, written like a time in UTC. */
export const local = (moment: string | undefined, tz = 180): string =>
  new Date((moment ? Date.parse(moment) : Date.now()) + tz * 60_000).toISOString();

export const today = (moment?: string, tz?: number): string => local(moment, tz).slice(0, 10);
export const hhmm = (moment?: string, tz?: number): string => local(moment, tz).slice(11, 16);

/** Minutes of the day as a clock time; they wrap at midnight. */
export function hhmmOf(minutes: number): string {
  const ofDay = ((Math.round(minutes) % 1440) + 1440) % 1440;
  return [Math.floor(ofDay / 60), ofDay % 60].map((part) => String(part).padStart(2, '0')).join(':');
}

/** A clock time as minutes after midnight. */
export function mins(clock: string | undefined): number | undefined {
  const [, hours, minutes] = /^(\d{1,2}):(\d\d)$/.exec(clock ?? '') ?? [];
  return hours === undefined ? undefined : Number(hours) * 60 + Number(minutes);
}

export const DEF = {
  weekend: [5, 6],
  hours: 8,
  start: '08:00',
  end: '17:00',
  grace: 15,
  early: 120,
  otRate: 1.5,
  annual: 21,
  annual5: 30,
  basis: 'calendar',
  allowNeg: 0,
  alertDays: 60,
  eosWage: 'full',
  punch: true,
  absentNoPunch: false,
  geo: false,
  maxAcc: 100,
  offDayPunch: false,
  tz: 180,
  mol: '',
  payBank: '',
  payAcct: '',
  formerHours: [],
} satisfies HrSettings;

/** The HR settings in force. */
export const set = (d?: Pick<CompanyData, 'hrSet'> & Partial<Pick<CompanyData, 'settings'>>): Required<HrSettings> =>
  ({ ...DEF, ...d?.hrSet, tz: zoneOf(d) }) as Required<HrSettings>;

export const country = (d: CompanyData): string => d.settings.company.country || 'SA';

export const emp = (d: CompanyData, id: string | undefined): Employee | undefined => byId(d.employees ?? [], id);

export const dept = (d: CompanyData, id: string | undefined): Department | undefined => byId(d.departments ?? [], id);

/** The monthly gross wage. Its parts have the decimals of the currency; three is the most that any has. */
export const wage = ({ basic, housing, transport, other }: Pick<Employee, 'basic' | 'housing' | 'transport' | 'other'>): number =>
  roundTo(number(basic) + number(housing) + number(transport) + number(other), 1000);

export const activeOn = ({ active, hire, end }: Employee, date: string): boolean =>
  active !== false && (!hire || hire <= date) && (!end || end >= date);

/** Nobody works for a company for more days than these. */
const LONGEST_SERVICE = 70 * 366;

/** Whether the hire date can't be right, such as one of the Hijri calendar: 1447 began in 2025. */
export const hasWrongHire = ({ hire }: Employee, date: string): boolean =>
  !!hire && (!isDate(hire) || serviceDays(hire, date) > LONGEST_SERVICE);

/** Years of service, first and last day included; none with a wrong hire date. */
export const service = (employee: Employee, date: string): number =>
  hasWrongHire(employee, date) ? 0 : serviceDays(employee.hire, date) / 365;

/** Years of service up to today, or to the last day of somebody who has left. */
export const served = (employee: Employee, today: string): number =>
  service(employee, employee.end && employee.end < today ? employee.end : today);

/** The id of the direct manager, else of the department's; empty when there is none. */
export function mgrOf(d: CompanyData, employee: Employee): string {
  const isOther = (id: string | undefined): id is string => !!id && id !== employee.id && !!emp(d, id);
  const ofDepartment = dept(d, employee.deptId)?.manager;
  return [employee.mgr, ofDepartment].find(isOther) ?? '';
}
