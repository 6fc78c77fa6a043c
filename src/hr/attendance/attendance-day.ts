import { L } from '../../kernel/texts.ts';
import type { AttendanceDay } from '../records.rules.ts';
import type { DayStatus } from './attendance.rules.ts';
import './attendance.css';
import { own } from '../tables.rules.ts';

/** A day of attendance as screens show it. */

const ATT_L: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  P: ['ح', 'P'],
  A: ['غ', 'A'],
  L: ['إ', 'L'],
  H: ['ع', 'H'],
};

/** The minutes that are missing at the start and at the end of the shift. */
const minutesLost = (day: DayStatus): number => (day.st === 'P' ? day.late + day.early : 0);

/** A day in a cell: its letter, or the minutes that are missing. */
export function attLab(day: DayStatus): string {
  if (minutesLost(day)) return `${minutesLost(day)}′`;
  const label = own(ATT_L, day.st);
  return label ? L(...label) : '';
}

/** The style of a day. */
export const dayClass = (day: DayStatus): string => (day.st === '-' ? 'gone' : minutesLost(day) ? 'late' : day.st);

/** Clock-in and clock-out, with dots for a missing one; empty without both. */
export const timesOf = (day: AttendanceDay | undefined): string =>
  day?.in || day?.out ? `${day.in || '…'}–${day.out || '…'}` : '';

/** The date, with the clock times when there are any. */
export const dayTip = (date: string, stored: AttendanceDay | undefined): string =>
  [date, timesOf(stored)].filter(Boolean).join(' · ');
