import { fail } from '../kernel/texts.ts';
import { addDays } from '../ledger/dates.ts';
import type { CompanyData, HrSettings } from '../ledger/records.ts';
import { DEF, isDate, set } from './basics.rules.ts';
import type { Former, StandardHours } from './records.rules.ts';

/** Working hours apply from a day. What held before is kept with its last day, so that each day is judged by its own hours. */

/** What held on a date, if that was changed since. */
export const formerOn = <T>(former: readonly Former<T>[] | null | undefined, date: string): Former<T> | undefined =>
  former?.find(({ to }) => date <= to);

/** The HR settings with the standard hours of a date. */
export const settingsOn = (d: CompanyData, date: string): Required<HrSettings> => ({
  ...set(d),
  ...formerOn(d.hrSet?.formerHours, date),
});

/** The hours of the settings, with the defaults that take the place of empty fields. */
export const standardHours = ({ start, end, hours, grace, weekend }: StandardHours): StandardHours => ({
  start: start || DEF.start,
  end: end || DEF.end,
  hours: hours || DEF.hours,
  grace: grace || 0,
  weekend: weekend?.toSorted() ?? DEF.weekend,
});

/** The first days of the later changes that a change from a day replaces by other hours. */
export function replacedDays<T extends object>(
  former: readonly Former<T>[] | undefined,
  [stored, entered]: readonly [stored: T, entered: T],
  from: string,
): string[] {
  const isOther = (hours: T): boolean => JSON.stringify({ ...hours, ...entered }) !== JSON.stringify(hours);
  if (!former || !isDate(from)) return [];
  return former.flatMap(({ to }, at) => (from <= to && isOther(former[at + 1] ?? stored) ? addDays(to, 1) : []));
}

/**
 * What held before, after a change from `stored` to `entered` that applies from a day. The day alone moves the latest change. While
 * no attendance `isRecorded`, it may be empty: then the change has applied all along.
 */
export function formerAfter<T extends object>(
  former: readonly Former<T>[],
  [stored, entered]: readonly [stored: T, entered: T],
  from: string,
  isRecorded: boolean,
): readonly Former<T>[] {
  const isChanged = JSON.stringify(entered) !== JSON.stringify(stored);
  if (isChanged && isRecorded && !from)
    fail(
      'أدخل أول يوم تسري فيه ساعات العمل الجديدة. إن كانت كذلك منذ البداية فأدخل أول يوم في سجل الحضور',
      'Enter the first day on which the changed working hours apply. If they always did, enter the first day with attendance',
    );
  if (!from) return former;
  if (!isDate(from)) fail('تاريخ سريان ساعات العمل غير صحيح', 'The date from which the working hours apply is not valid');
  if (!isChanged && !former.length)
    fail('لم تتغير ساعات العمل، فلا يلزم تاريخ لسريانها', 'The working hours have not changed, so they need no date');

  const lastDay = addDays(from, -1);
  const earlier = isChanged ? [...former, { ...stored, to: lastDay }] : former;
  // Later changes than this one no longer count.
  const kept = earlier.filter((_, at) => !at || (earlier[at - 1]?.to ?? '') < lastDay);
  return kept.map((hours, at) => (at === kept.length - 1 ? { ...hours, to: lastDay } : hours));
}
