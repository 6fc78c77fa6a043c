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

/** A day in a cell: its letter, or the minutes of lateness. */
export function attLab(day: DayStatus): string {
  if (day.st === 'P' && day.late) return `${day.late}′`;
  const label = own(ATT_L, day.st);
  return label ? L(...label) : '';
}

/** The style of a day. */
export const dayClass = (day: DayStatus): string => (day.st === '-' ? 'gone' : day.st === 'P' && day.late ? 'late' : day.st);

/** The date, with the clock times when there are any. */
export const dayTip = (date: string, stored: AttendanceDay | undefined): string =>
  stored?.in ? `${date} · ${[stored.in, stored.out].filter(Boolean).join('–')}` : date;
