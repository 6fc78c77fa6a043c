import { addDays } from '../../ledger/dates.ts';
import { mins } from '../basics.rules.ts';

/** Puts the single times of clock devices together to days of work. */

export interface ClockDay {
  emp: string;
  date: string;
  /** The first clock-in and the last clock-out; empty when there was none. That of a night is earlier than the clock-in. */
  in: string;
  out: string;
}

export interface Punch {
  date: string;
  time: string;
  /** Whether somebody has come or left, if the device says so. */
  way?: 'in' | 'out' | undefined;
  /** Whether a night shift begins or ends at this time, by the hours of the employee. */
  night?: 'begins' | 'ends';
}

const HOUR = 3_600_000;
const momentOf = ({ date, time }: Punch): number => Date.parse(`${date}T${time}Z`);

/** Nobody works for longer, and no break is longer. */
const LONGEST_SHIFT = 16 * HOUR;
const LONGEST_BREAK = 13 * HOUR;
/** Nobody works for longer before a night shift: such times are the end of one night and the start of the next. */
const LONGEST_BEFORE_NIGHT = 10 * HOUR;
/** Nobody begins another day of work after a shorter rest. */
const SHORTEST_REST = 6 * HOUR;
/** Who presses the button again in this time has not left. */
const REPEATED = HOUR / 6;
/** At the start of a night, nobody leaves again sooner, but may take a break. */
const SHORTEST_NIGHT = 2 * HOUR;

const isRepeated = (first: Punch, again: Punch): boolean =>
  momentOf(again) - momentOf(first) <= (first.night === 'begins' && again.night === 'begins' ? SHORTEST_NIGHT : REPEATED);

/**
 * Two wrong buttons are more likely than two forgotten times, also on each of the six days of a week. More of them in a row are the
 * nights of a guard, of which a file lacks the first clock-in and the last clock-out.
 */
const WRONG_BUTTON = 0.16;

/** The cost of a forgotten time in a shift whose clock-in and clock-out are known: it is one of a break, which is a little likelier. */
const FORGOTTEN_BREAK = 0.98;

/** What tells against a shift: a forgotten time, or that it begins with leaving or ends with coming, if the device says so. */
function costOf(first: Punch['way'], last: Punch['way'], pressed: number): number {
  if (pressed % 2) return first === 'in' && last === 'out' ? FORGOTTEN_BREAK : 1;
  return WRONG_BUTTON * (Number(first === 'out') + Number(last === 'in'));
}

/**
 * Splits the times of an employee, in their order, into shifts. Of all ways, that with the fewest forgotten times is right: a late
 * evening and an early morning are two shifts, the night of a guard is one.
 */
function shiftsIn(punches: readonly Punch[]): Punch[][] {
  const moments = punches.map(momentOf);
  const gap = (at: number): number => (moments[at] ?? 0) - (moments[at - 1] ?? 0);
  // What the best way for the first punches costs, and where its last shift begins.
  const best = [{ cost: 0, start: 0 }];
  for (const [last, moment] of moments.entries()) {
    const longest = punches[last]?.night === 'begins' ? LONGEST_BEFORE_NIGHT : LONGEST_SHIFT;
    let [pressed, mayHaveBreak, found] = [0, false, { cost: Number.POSITIVE_INFINITY, start: last }];
    for (let start = last; start >= 0 && moment - (moments[start] ?? 0) < longest; start--) {
      if (start < last && gap(start + 1) >= LONGEST_BREAK) break;
      if (start > 0 && isRepeated(punches[start - 1] as Punch, punches[start] as Punch)) {
        mayHaveBreak ||= gap(start) > REPEATED;
        continue;
      }
      pressed++;
      const isOvernight = punches[start]?.date !== punches[last]?.date;
      const isRestless =
        start > 0 && gap(start) < SHORTEST_REST && punches[best[start]?.start ?? 0]?.date !== punches[start]?.date;
      // A second time at the start of a night may be that of a break, so an odd number tells nothing.
      const counted = mayHaveBreak && punches[start]?.night === 'begins' ? 0 : pressed;
      const own = costOf(punches[start]?.way, punches[last]?.way, counted);
      const cost = (best[start]?.cost ?? 0) + own + Number(isRestless) + (isOvernight ? 0.01 : 0);
      if (cost < found.cost) found = { cost, start };
    }
    best.push(found);
  }
  const shifts: Punch[][] = [];
  for (let end = punches.length; end > 0; end = best[end]?.start ?? 0) shifts.unshift(punches.slice(best[end]?.start, end));
  return shifts;
}

const isSingle = (shift: readonly Punch[]): boolean => isRepeated(shift[0] as Punch, shift.at(-1) as Punch);

/** Tells whether a single time is rather that of coming or of leaving, by the other days of the employee. */
function usualWay(shifts: readonly (readonly Punch[])[]): (time: string) => 'in' | 'out' {
  const whole = shifts.filter((shift) => !isSingle(shift));
  const usual = (at: number): number =>
    whole.map((shift) => mins(shift.at(at)?.time) ?? 0).sort((a, b) => a - b)[whole.length >> 1] ?? 0;
  const [start, end] = [usual(0), usual(-1)];
  return (time) => {
    const [toStart = 0, toEnd = 0] = [start, end].map((other) => {
      const minutes = Math.abs((mins(time) ?? 0) - other);
      return Math.min(minutes, 1440 - minutes);
    });
    return toEnd < toStart ? 'out' : 'in';
  };
}

/** The days of an employee. A night belongs to the day on which it began. */
export function daysFrom(emp: string, punches: readonly Punch[]): ClockDay[] {
  const sorted = punches.toSorted((a, b) => momentOf(a) - momentOf(b));
  const days = new Map<string, ClockDay>();
  const shifts = shiftsIn(sorted);
  const wayOf = usualWay(shifts);
  for (const shift of shifts) {
    const [{ date = '', time = '', way = wayOf(time), night = '' } = {}] = shift;
    const times = isSingle(shift) ? { in: '', out: '', [way]: time } : { in: time, out: shift.at(-1)?.time ?? '' };
    const day = { emp, date: isSingle(shift) && night === 'ends' ? addDays(date, -1) : date, ...times };
    const earlier = days.get(day.date);
    const isNight = !!day.in && !!day.out && day.out < day.in;
    if (!earlier) days.set(day.date, day);
    else if (!isNight || (earlier.out && day.out < earlier.in))
      Object.assign(earlier, { in: earlier.in || day.in, out: day.out || day.in });
    else {
      // What comes before a night has ended the night before, which may have begun in an earlier file.
      const before = addDays(day.date, -1);
      const night = days.get(before) ?? { emp, date: before, in: '', out: '' };
      days.set(before, { ...night, out: night.out || earlier.out || earlier.in });
      days.set(day.date, day);
    }
  }
  return [...days.values()];
}
