/** Days and hours of the service: Riyadh time, three hours ahead of UTC all year. */

const HOUR = 3_600_000;
const AHEAD = 3 * HOUR;

/** Date and time at a moment, as YYYY-MM-DDTHH:MM:SS. */
export const inRiyadh = (time: number): string => new Date(time + AHEAD).toISOString().slice(0, 19);

/** The day at a moment, as YYYY-MM-DD. */
export const dayOf = (time: number): string => inRiyadh(time).slice(0, 10);

/** Date and time for the name of a file, as YYYY-MM-DD-HHMMSS. */
export const fileTime = (time: number): string => inRiyadh(time).replace('T', '-').replaceAll(':', '');

/** The moment at which it is this date and time, as YYYY-MM-DDTHH:MM. */
export const momentOf = (dateTime: string): number => Date.parse(`${dateTime}Z`) - AHEAD;

/** The first moment of a day. */
export const startOf = (day: string): number => momentOf(`${day}T00:00`);

/** The next time at which it is so many hours; on a weekday (0 is Sunday), when one is given. */
export function nextTime(after: number, hour: number, weekday?: number): number {
  for (let time = startOf(dayOf(after)) + hour * HOUR; ; time += 24 * HOUR)
    if (time > after && (weekday === undefined || new Date(time + AHEAD).getUTCDay() === weekday)) return time;
}
