import { westernDigits } from '../../kernel/texts.ts';
import type { Employee } from '../../ledger/records.ts';
import { isDate } from '../basics.rules.ts';

/** Reads what clock devices export: employee number, date, clock-in and clock-out, line by line. */

export interface ClockDay {
  emp: string;
  date: string;
  /** The first clock-in and the last clock-out; empty when there was none. */
  in: string;
  out: string;
}

export interface ClockFile {
  days: ClockDay[];
  /** The numbers of the lines that could not be read, from 1. */
  unknown: number[];
}

/** A date with the day first becomes YYYY-MM-DD. */
function isoDate(text: string): string {
  const [, day = '', month = '', year] = /^(\d{1,2})[/.-](\d{1,2})[/.-](\d{4})$/.exec(text) ?? [];
  return year ? `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` : text;
}

/** A clock time as HH:MM, with or without seconds, also of a 12-hour clock. Empty stays empty; `undefined`: not a time. */
function clockTime(text: string): string | undefined {
  if (!text) return '';
  const [, hour = '', minute = '', half = ''] = /^(\d{1,2}):(\d\d)(?::\d\d)?\s*([ap]\.?m\.?|ص|م)?$/i.exec(text) ?? [];
  if (!hour) return undefined;
  const isAfternoon = /^[pم]/i.test(half);
  const hours = half && Number(hour) <= 12 ? (Number(hour) % 12) + (isAfternoon ? 12 : 0) : Number(hour);
  return hours < 24 && Number(minute) < 60 ? `${String(hours).padStart(2, '0')}:${minute}` : undefined;
}

const fieldsOf = (line: string): string[] =>
  westernDigits(line)
    .split(/[,;\t]/)
    .map((field) => field.trim().replace(/^"|"$/g, ''));

export function readClockFile(text: string, employees: readonly Employee[]): ClockFile {
  const byCode = new Map(employees.map(({ code, id }) => [code.trim().toLowerCase(), id]));
  const days = new Map<string, ClockDay>();
  const unknown: number[] = [];
  for (const [index, line] of text.split(/\r?\n/).entries()) {
    const fields = fieldsOf(line);
    const [code = '', day = '', came = '', left = ''] = fields;
    if (fields.length < 3 || !code) continue;

    const emp = byCode.get(code.toLowerCase());
    const date = isoDate(day);
    const [start, end] = [clockTime(came), clockTime(left)];
    if (emp === undefined || !isDate(date) || start === undefined || end === undefined) {
      const isHeading = index === 0 && emp === undefined;
      if (!isHeading) unknown.push(index + 1);
      continue;
    }
    const key = `${date}|${emp}`;
    const known = days.get(key) ?? { emp, date, in: '', out: '' };
    days.set(key, {
      ...known,
      in: [known.in, start].filter(Boolean).sort()[0] ?? '',
      out: [known.out, end].sort()[1] ?? '',
    });
  }
  return { days: [...days.values()], unknown };
}
