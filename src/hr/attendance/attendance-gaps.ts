import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { monLabel, ymOf } from '../../ledger/dates.ts';
import type { CommonDays } from './attendance-gaps.rules.ts';

/** Days of one month. */
export const datesText = (dates: readonly string[]): string =>
  `${dates.map((date) => ltr(Number(date.slice(8)))).join(L('، ', ', '))} ${monLabel(ymOf(dates[0] ?? ''))}`;

/** Nothing when there are no such days. */
function commonText(caption: string, { dates, people }: CommonDays, mostDays: string): string {
  const names = listed(people.map(nm));
  const parts = [
    dates.length > 0 && L(`${datesText(dates)} لمعظم الموظفين`, `${datesText(dates)} for most employees`),
    !!names && L(`${mostDays} (${names})`, `${mostDays} for ${names}`),
  ].filter(Boolean);
  return parts.length ? `${caption}: ${parts.join(L('، ', ', '))}.` : '';
}

/** The missing records that count as absence. */
export const missingText = (missing: CommonDays): string =>
  commonText(
    L('تُخصم أيام بلا سجل حضور غياباً', 'Days without an attendance record are deducted as absence'),
    missing,
    L('الشهر كله', 'the whole month'),
  );

/** The days on which many came late or left early, by the hours that are entered. */
export const shortText = (short: CommonDays): string =>
  commonText(
    L('يُخصم التأخير والانصراف المبكر', 'Coming late and leaving early are deducted'),
    short,
    L('معظم الأيام', 'most days'),
  );
