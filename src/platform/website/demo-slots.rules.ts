import { dayOf, momentOf } from '../../kernel/riyadh.ts';

/** When live demos can be booked: whole hours in Riyadh, written like 2026-11-22T13:00. */

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** Demos are booked so long ahead. */
const NOTICE = 12 * HOUR;
const [FRIDAY, SATURDAY] = [5, 6];

export const DEMO_HOURS = [10, 11, 12, 13, 14, 15, 16];

export const isWorkday = (date: string): boolean => ![FRIDAY, SATURDAY].includes(new Date(date).getUTCDay());

/** The next days on which there are demos, from tomorrow on. */
export function demoDays(now: number, count = 10): string[] {
  const days: string[] = [];
  for (let at = now + DAY; days.length < count; at += DAY) {
    const day = dayOf(at);
    if (isWorkday(day)) days.push(day);
  }
  return days;
}

export const demoSlot = (day: string, hour: number): string => `${day}T${hour}:00`;

/** Whether a slot is still far enough ahead. */
export const isInTime = (slot: string, now: number): boolean => momentOf(slot) >= now + NOTICE;
