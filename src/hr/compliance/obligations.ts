import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { ctyP } from '../../ledger/countries.ts';
import {
  addDays,
  addMonths,
  daysBetween,
  fyStartFor,
  localTime,
  monLabel,
  monthEnd,
  monthsFrom,
  todayISO,
  ymAdd,
  ymOf,
} from '../../ledger/dates.ts';
import { halfUnit, r2 } from '../../ledger/money.ts';
import { payrollTotals } from '../../ledger/payroll/payroll.ts';
import { type PayrollOwed, payrollsOwed } from '../../ledger/payroll/payroll-run.ts';
import type { ComplianceSettings, PayrollRun } from '../../ledger/records.ts';
import { filesVat, isVatPaid, monthsIn, vatPeriods, vatReturnDue } from '../../ledger/vat/vat-periods.ts';
import { isDate } from '../basics.rules.ts';
import { documentName, hrAlerts } from '../module-kit.ts';
import { own } from '../tables.rules.ts';
import type { CustomObligation } from './obligations.rules.ts';

/** The calendar of government obligations: returns, contributions, salary files, documents that expire. */

type Settings = Required<Omit<ComplianceSettings, 'vatFreq'>>;

const DEFAULTS: Settings = { target: '', custom: [], done: {} };

/** The compliance settings in force. */
export const GS = (): Settings => ({ ...DEFAULTS, ...S.settings.comp }) as Settings;

export interface ComplianceObligation {
  /** Also the key of its mark in `done`. */
  id: string;
  kind: 'vat' | 'gosi' | 'wps' | 'zakat' | 'doc' | 'custom';
  t: string;
  due: string;
  /** The route that it opens; `emp` for the file of an employee. */
  go: string;
  done: boolean;
  /** Done according to the books. */
  auto: boolean;
  /** Whether only the books tell if it is done. */
  booked?: true;
  /** Days until it is due; negative when overdue. */
  left: number;
  amt?: number;
  note?: string;
  /** The obligation that the company has added. */
  cid?: string;
  repeat?: CustomObligation['repeat'];
  /** The employee whose document expires. */
  emp?: string;
}

type Candidate = Omit<ComplianceObligation, 'done' | 'auto' | 'left'> & { auto?: boolean };

/** From the first to the last of these months, counted from a month. */
const monthsAround = (month: string, before: number, after: number): string[] =>
  monthsFrom(ymAdd(month, -before), before + after + 1);

function vatReturns(today: string): Candidate[] {
  const { vat, vatDue } = ctyP();
  if (!(vat > 0) || !vatDue || !filesVat()) return [];
  const month = ymOf(today);
  return vatPeriods(`${ymAdd(month, -3)}-01`, `${ymAdd(month, 4)}-01`).map((period) => {
    const { to } = period;
    const name = monLabel(to, true);
    const titles: Readonly<Record<number, readonly [string, string]>> = {
      1: [`لشهر ${name}`, `for ${name}`],
      3: [`للربع المنتهي ${name}`, `for the quarter ending ${name}`],
    };
    const [ar, en] = titles[monthsIn(period)] ?? [`للفترة المنتهية ${name}`, `for the period ending ${name}`];
    return {
      id: `vat-${ymOf(to)}`,
      kind: 'vat',
      t: L(`إقرار ضريبة القيمة المضافة ${ar}`, `VAT return ${en}`),
      due: vatReturnDue(to),
      go: 'vat',
      auto: isVatPaid(period),
    };
  });
}

function payrollDuties(run: Readonly<PayrollRun>, owed: PayrollOwed | undefined, today: string): Candidate[] {
  const { period, wpsAt } = run;
  const total = payrollTotals(run);
  const insurance = r2(total.gosiEe + total.gosiEr);
  const { ss, wps } = ctyP();
  const [insurerAr, insurerEn] = ss.name;
  const name = monLabel(period, true);
  const due = `${ymAdd(period, 1)}-15`;
  const lastDay = monthEnd(period);
  const duties: Candidate[] = [];
  if (insurance > halfUnit())
    duties.push({
      id: `gosi-${period}`,
      kind: 'gosi',
      t: L(`سداد اشتراكات ${insurerAr} لشهر ${name}`, `${insurerEn} contributions for ${name}`),
      due,
      go: 'comply',
      amt: insurance,
      auto: !owed || owed.insurance <= halfUnit(),
    });
  if (total.itax > halfUnit())
    duties.push({
      id: `itax-${period}`,
      kind: 'gosi',
      t: L(`توريد ضريبة الرواتب لشهر ${name}`, `Remit payroll tax for ${name}`),
      due,
      go: '',
      amt: total.itax,
      auto: !owed || owed.tax <= halfUnit(),
      booked: true,
    });
  if (wps)
    duties.push({
      id: `wps-${period}`,
      kind: 'wps',
      t: L(`رفع ملف حماية الأجور لشهر ${name}`, `Upload the WPS file for ${name}`),
      due: lastDay >= today ? lastDay : addDays(lastDay, 10),
      go: 'payroll',
      auto: !!wpsAt,
      ...(wpsAt && { note: `${L('صُدّر', 'Exported')} ${localTime(wpsAt).slice(0, 10)}` }),
    });
  return duties;
}

function annualReturn(today: string): Candidate[] {
  const { cit } = ctyP();
  if (!cit) return [];
  const [[ar, en], days] = cit;
  const yearEnd = addDays(fyStartFor(today), -1);
  const year = yearEnd.slice(0, 4);
  return [
    {
      id: `zakat-${year}`,
      kind: 'zakat',
      t: L(`${ar} للسنة المالية ${year}`, `${en} for FY ${year}`),
      due: addDays(yearEnd, days),
      go: 'reports',
    },
  ];
}

/** The next occurrence that is not marked as done. */
function nextDue({ id, due, repeat }: CustomObligation, end: string): string {
  const { done } = GS();
  let next = due;
  while (repeat && next < end && own(done, `c-${id}-${next}`)) next = addMonths(next, repeat === 'm' ? 1 : 12);
  return next;
}

const ownObligations = (end: string): Candidate[] =>
  GS()
    .custom.filter(({ due }) => due)
    .map((own) => {
      const due = nextDue(own, end);
      const t = L(own.ar, own.en || own.ar);
      return { id: `c-${own.id}-${due}`, kind: 'custom', t, due, go: '', cid: own.id, repeat: own.repeat };
    });

const expiringDocuments = (today: string, end: string): ComplianceObligation[] =>
  hrAlerts(today)
    .filter(({ exp }) => exp <= end)
    .map(({ e, id, k, exp, left }) => ({
      id: `doc-${e.id}-${id}`,
      kind: 'doc',
      t: `${documentName(k)} · ${nm(e)}`,
      due: exp,
      go: 'emp',
      emp: e.id,
      left,
      done: false,
      auto: false,
    }));

/** Days for which an obligation marked as done is still shown after its due date. */
const SHOWN_DONE = 40;

/** The day on which the company began to use the system. Restoring a backup renews `created`, but not the entries. */
function firstDay(): string {
  const [entry] = S.entries;
  return localTime(entry && entry.at < S.created ? entry.at : S.created).slice(0, 10);
}

/** Everything due up to so many days ahead, overdue obligations included: open ones first, then by date. */
export function gvObligations(today: string, horizon: number): ComplianceObligation[] {
  const end = addDays(today, horizon);
  const marks = GS().done;
  const months = monthsAround(ymOf(today), 2, 2);
  const runs = months.flatMap((month) => S.payrolls.filter(({ status, period }) => status === 'posted' && period === month));
  // Returns that were due before the company came into the system were filed elsewhere.
  const start = firstDay();
  const owed = payrollsOwed();
  const isOurs = ({ due, auto }: Candidate): boolean => auto || due >= start;
  const candidates = [
    ...vatReturns(today).filter(isOurs),
    ...runs.flatMap((run) => payrollDuties(run, owed.get(run.id), today)),
    ...annualReturn(today).filter(isOurs),
    ...ownObligations(end),
  ];
  const listed = candidates.flatMap((candidate): ComplianceObligation[] => {
    const { id, due, auto = false, booked } = candidate;
    const isMarked = !booked && !!own(marks, id);
    if (due > end || (isMarked && due < addDays(today, -SHOWN_DONE))) return [];
    return [{ ...candidate, auto, done: isMarked || auto, left: daysBetween(today, due) }];
  });
  return [...listed, ...expiringDocuments(today, end)].sort(
    (a, b) => Number(a.done) - Number(b.done) || (a.due < b.due ? -1 : a.due > b.due ? 1 : 0),
  );
}

const change = (changes: ComplianceSettings): void => {
  keep(S.settings).comp = { ...GS(), ...changes };
};

/** Saves the share of Saudi employees that the company's activity requires. */
export const saveTarget = operation('saveTarget', (target: number | ''): void => {
  if (target !== '' && !(target >= 0 && target <= 100)) fail('النسبة بين 0 و100', 'Ratio must be 0–100');

  change({ target });
  audit('edit', 'settings', 'compliance');
});

/** Marks an obligation as done, or takes the mark back. */
export const toggleDone = operation('toggleDone', (id: string): void => {
  const { [id]: marked, ...others } = GS().done;
  change({ done: marked ? others : { ...others, [id]: todayISO() } });
});

export const addObligation = operation('addObligation', (input: Omit<CustomObligation, 'id'>): void => {
  const [ar, en] = [input.ar.trim(), input.en.trim()];
  if (!ar) fail('اكتب الوصف', 'Enter a description');
  if (!isDate(input.due)) fail('حدد الموعد', 'Pick the due date');

  change({ custom: [...GS().custom, { ...input, id: uid(), ar, en }] });
  audit('create', 'obligation', ar);
});

export const deleteObligation = operation('deleteObligation', (id: string): void => {
  change({ custom: GS().custom.filter((own) => own.id !== id) });
});
