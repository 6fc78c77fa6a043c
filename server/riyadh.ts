/** Days and hours of the service: Riyadh time, which has no summer time. */

const HOUR = 3_600_000;
const AHEAD = 3 * HOUR;

/** The day at a time, as YYYY-MM-DD. */
export const dayOf = (time: number): string => new Date(time + AHEAD).toISOString().slice(0, 10);

/** Date and time for the name of a file, as YYYY-MM-DD-HHMMSS. */
export const fileTime = (time: number): string =>
  new Date(time + AHEAD).toISOString().slice(0, 19).replace('T', '-').replaceAll(':', '');

/** The first moment of a day. */
export const startOf = (day: string): number => Date.parse(day) - AHEAD;

/** The next time at which it is so many hours; on a weekday (0 is Sunday), when one is given. */
export function nextTime(after: number, hour: number, weekday?: number): number {
  for (let time = startOf(dayOf(after)) + hour * HOUR; ; time += 24 * HOUR)
    if (time > after && (weekday === undefined || new Date(time + AHEAD).getUTCDay() === weekday)) return time;
}
