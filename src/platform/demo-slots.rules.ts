/** When live demos can be booked: whole hours in Riyadh, written like 2026-11-22T13:00. */

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** Riyadh is three hours ahead of UTC all year. */
const RIYADH = 3 * HOUR;
/** Demos are booked so long ahead. */
const NOTICE = 12 * HOUR;
const [FRIDAY, SATURDAY] = [5, 6];

export const DEMO_HOURS = [10, 11, 12, 13, 14, 15, 16];

/** A moment as date and time in Riyadh. */
export const inRiyadh = (moment: number): string => new Date(moment + RIYADH).toISOString().slice(0, 16);

export const isWorkday = (date: string): boolean => ![FRIDAY, SATURDAY].includes(new Date(date).getUTCDay());

/** The next days on which there are demos, from tomorrow on. */
export function demoDays(now: number, count = 10): string[] {
  const days: string[] = [];
  for (let at = now + DAY; days.length < count; at += DAY) {
    const day = inRiyadh(at).slice(0, 10);
    if (isWorkday(day)) days.push(day);
  }
  return days;
}

export const demoSlot = (day: string, hour: number): string => `${day}T${hour}:00`;

export const demoStart = (slot: string): number => Date.parse(`${slot}Z`) - RIYADH;

/** Whether a slot is still far enough ahead. */
export const isInTime = (slot: string, now: number): boolean => demoStart(slot) >= now + NOTICE;
