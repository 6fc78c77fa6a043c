import { dayOf } from '../../src/kernel/riyadh.ts';

const DAYS = 14;
const MONTHS = 12;

/** The month so many months before a day, as YYYY-MM. */
function monthBefore(day: string, months: number): string {
  const date = new Date(`${day.slice(0, 7)}-01`);
  date.setUTCMonth(date.getUTCMonth() - months);
  return date.toISOString().slice(0, 7);
}

/**
 * The times of the backups to keep: those of the last 14 days with backups, and the first of each month for a year.
 * Manual backups never replace those of other days. Backups made while the machine's clock was ahead are kept until their
 * time has come, without replacing others.
 */
export function keptBackups(times: readonly number[], now: number): Set<number> {
  const sorted = times.toSorted((a, b) => a - b);
  const lastDays = new Set([...new Set(sorted.filter((time) => time <= now).map(dayOf))].slice(-DAYS));
  const oldest = monthBefore(dayOf(now), MONTHS);
  const months = new Set<string>();
  return new Set(
    sorted.filter((time) => {
      const month = dayOf(time).slice(0, 7);
      const isFirst = !months.has(month);
      months.add(month);
      return time > now || lastDays.has(dayOf(time)) || (isFirst && month >= oldest);
    }),
  );
}
