import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { monLabel, ymOf } from '../../ledger/dates.ts';
import type { MissingRecords } from './attendance-gaps.rules.ts';

/** Days of one month. */
export const datesText = (dates: readonly string[]): string =>
  `${dates.map((date) => ltr(Number(date.slice(8)))).join(L('، ', ', '))} ${monLabel(ymOf(dates[0] ?? ''))}`;

/** The missing records that count as absence; empty when there are none. */
export function missingText({ dates, people }: MissingRecords): string {
  const names = listed(people.map(nm));
  const parts = [
    dates.length > 0 && L(`${datesText(dates)} لمعظم الموظفين`, `${datesText(dates)} for most employees`),
    !!names && L(`الشهر كله (${names})`, `the whole month for ${names}`),
  ].filter(Boolean);
  return parts.length
    ? `${L('تُخصم أيام بلا سجل حضور غياباً', 'Days without an attendance record are deducted as absence')}: ${parts.join(L('، ', ', '))}.`
    : '';
}
