/*
 * Works out which statutory filings a company has and how far each one is. `schedule` asks
 * `kindsFor` for the kinds, builds their periods (VAT from the ledger's periods through
 * `vatFiling`, the others through `bkPeriods`), keeps those that matter between the start of the
 * service and the given day, and joins each with its stored `BkFiling`. Period ids are derived
 * anew on every call and are the only link to the stored filings, so a change to their format
 * would detach what is already recorded. Days are ISO strings and are compared as text.
 */
import { type CompanyData, listOf } from '../../kernel/state.ts';
import type { Named } from '../../kernel/texts.ts';
import { type CountryProfile, ctyP } from '../../ledger/countries.ts';
import { addDays, addMonths, daysBetween, MONTHS_AR, MONTHS_EN, monthEnd, ymAdd, ymOf } from '../../ledger/dates.ts';
import type { VatPeriod } from '../../ledger/vat/vat.ts';
import { monthsIn, vatPeriods, vatReturnDue } from '../../ledger/vat/vat-periods.ts';
import { type BkFiling, type BkSettings, settingsOf, sinceOf, today } from './records.rules.ts';

/** The calendar of statutory filings that the service answers for. */

type FilingKind = BkFiling['kind'];

export const FKIND: Readonly<Record<FilingKind, Required<Named>>> = {
  vat: { ar: 'ضريبة القيمة المضافة', en: 'VAT return' },
  zakat: { ar: 'الإقرار الزكوي', en: 'Zakat return' },
  gosi: { ar: 'اشتراكات التأمينات الاجتماعية', en: 'GOSI contributions' },
  wht: { ar: 'ضريبة الاستقطاع', en: 'Withholding tax' },
};

export type FilingStatus = 'pending' | 'upcoming' | BkFiling['status'];

export const FST: Readonly<Record<FilingStatus, Required<Named>>> = {
  pending: { ar: 'لم يُقدّم', en: 'Not filed' },
  upcoming: { ar: 'الفترة جارية', en: 'Period running' },
  prepared: { ar: 'جاهز للتقديم', en: 'Ready to file' },
  submitted: { ar: 'تم التقديم', en: 'Filed' },
};

export interface BkPeriod {
  /** Also the id of the `BkFiling` that records it. */
  id: string;
  from: string;
  to: string;
  due: string;
  /** The month, for monthly periods. */
  ym?: string;
  label: Required<Named>;
}

export interface BkScheduledFiling extends BkPeriod {
  kind: FilingKind;
  status: FilingStatus;
  rec: Readonly<BkFiling> | null;
  /** Days until it is due; negative once that day is over. */
  days: number;
  overdue: boolean;
}

/**
 * Withholding tax needs the company's setting as well as one of two services: with `wht` set and
 * only `entry` taken, the result is `['wht']`.
 */
export function kindsFor(services: readonly string[], { wht }: Readonly<BkSettings>): FilingKind[] {
  const has = (...any: string[]): boolean => any.some((service) => services.includes(service));
  const answersFor: Record<FilingKind, boolean> = {
    vat: has('vat'),
    zakat: has('zakat'),
    gosi: has('payroll'),
    wht: wht && has('vat', 'entry'),
  };
  return (Object.keys(answersFor) as FilingKind[]).filter((kind) => answersFor[kind]);
}

function vatFiling(period: VatPeriod, country: CountryProfile): BkPeriod {
  const { from, to } = period;
  const ym = ymOf(to);
  const [year, month] = [ym.slice(0, 4), Number(ym.slice(5))];
  const dates = { from, to, due: vatReturnDue(to, country) };
  if (monthsIn(period) === 1) return { ...dates, id: `vat-${ym}`, ym, label: { ar: ym, en: ym } };
  // Three months count as a calendar quarter only when the last month divides by 3. A period
  // ending in June 2025 gives 6 / 3 = 2 and `vat-2025-Q2`; one ending in May gives a fraction and
  // is named by its last month instead.
  const quarter = month / 3;
  if (monthsIn(period) === 3 && Number.isInteger(quarter))
    return { ...dates, id: `vat-${year}-Q${quarter}`, label: { ar: `الربع ${quarter} ${year}`, en: `Q${quarter} ${year}` } };
  const label = {
    ar: `الفترة المنتهية في ${MONTHS_AR[month - 1]} ${year}`,
    en: `Period ending ${MONTHS_EN[month - 1]} ${year}`,
  };
  return { ...dates, id: `vat-${from}`, label };
}

function month(kind: 'gosi' | 'wht', ym: string): BkPeriod {
  // The due day lies in the month after the period: GOSI for 2025-12 is due on 2026-01-15.
  const due = `${ymAdd(ym, 1)}-${{ gosi: 15, wht: 10 }[kind]}`;
  return { id: `${kind}-${ym}`, from: `${ym}-01`, to: monthEnd(ym), due, ym, label: { ar: ym, en: ym } };
}

function fiscalYear(year: number, fyEnd: string, days: number): BkPeriod {
  // Cuts a year end that the month does not have to the month's last day, since `isYearEnd`
  // accepts `02-31`: for 2025 that becomes 2025-02-28.
  const endIn = (of: number): string => {
    const [day, last] = [`${of}-${fyEnd}`, monthEnd(`${of}-${fyEnd.slice(0, 2)}`)];
    return day < last ? day : last;
  };
  const to = endIn(year);
  // The year starts on the day after the previous year's end, so that fiscal years neither overlap
  // nor leave a gap: `06-30` and 2025 give 2024-07-01 to 2025-06-30.
  return {
    id: `zakat-${year}`,
    from: addDays(endIn(year - 1), 1),
    to,
    due: addDays(to, days),
    label: { ar: `السنة المالية ${year}`, en: `Fiscal year ${year}` },
  };
}

/** The periods of a kind, other than VAT, in the calendar years of both dates, the years between them, and one year more on either side. */
export function bkPeriods(
  kind: Exclude<FilingKind, 'vat'>,
  { fyEnd }: Readonly<BkSettings>,
  first: string,
  last: string,
  { cit }: CountryProfile,
): BkPeriod[] {
  const periods: BkPeriod[] = [];
  // The year before is needed because a period falls due after it has ended, the year after
  // because the running fiscal year may end there: with `06-30` and a last day of 2025-08-01 it
  // ends on 2026-06-30. The floor of 1900 limits the loop when the start has a very low year,
  // which `isDate` lets through.
  for (let year = Math.max(1900, Number(first.slice(0, 4)) - 1); year <= Number(last.slice(0, 4)) + 1; year++) {
    if (kind === 'zakat') periods.push(fiscalYear(year, fyEnd, cit?.[1] ?? 0));
    else for (let index = 0; index < 12; index++) periods.push(month(kind, ymAdd(`${year}-01`, index)));
  }
  return periods;
}

/** All periods that have begun and were not due before the service began, by their due date. */
export function schedule(doc: Readonly<CompanyData>, services: readonly string[], day = today()): BkScheduledFiling[] {
  const settings = settingsOf(doc);
  const start = sinceOf(doc, day);
  const country = ctyP(doc.settings?.company?.country || 'SA');
  const recorded = new Map(listOf<BkFiling>(doc, 'bkFilings').map((filing) => [filing.id, filing]));
  const scheduled = (kind: FilingKind, period: BkPeriod): BkScheduledFiling => {
    const rec = recorded.get(period.id) ?? null;
    // A recorded status wins over the dates. Without a record, a period still runs on its last
    // day: one that ends on 2025-06-30 becomes `pending` on 2025-07-01.
    const status = rec?.status ?? (period.to >= day ? 'upcoming' : 'pending');
    return {
      ...period,
      kind,
      status,
      rec,
      days: daysBetween(day, period.due),
      overdue: status !== 'submitted' && period.due < day,
    };
  };
  // VAT periods are fetched from six months before the start, because one that ended earlier may
  // fall due after it; the filter on `due` and `from` then drops the surplus.
  return kindsFor(services, settings)
    .filter((kind) => (kind !== 'vat' || country.vatDue) && (kind !== 'zakat' || country.cit))
    .flatMap((kind) =>
      (kind === 'vat'
        ? vatPeriods(addMonths(start, -6), day, doc).map((period) => vatFiling(period, country))
        : bkPeriods(kind, settings, start, day, country)
      )
        .filter(({ from, due }) => due >= start && from <= day)
        .map((period) => scheduled(kind, period)),
    )
    .sort((a, b) => a.due.localeCompare(b.due) || a.kind.localeCompare(b.kind));
}
