import { keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';

/** The next value of a counter. One that can't be counted up begins again. */
export const countUp = (last = 0): number => (Number.isSafeInteger(last + 1) ? last + 1 : 1);

/**
 * The next document number of a numbering key. Call it after all checks or inside `atomic`, so that a refused
 * posting doesn't use up a number.
 */
export function nextNo(key: string): string {
  const counter = countUp(S.seq[key]);
  keep(S.seq)[key] = counter;
  const prefix = Object.hasOwn(S.settings.prefixes, key) ? S.settings.prefixes[key] : `${key.toUpperCase()}-`;
  return prefix + String(counter).padStart(5, '0');
}

/**
 * Whether digits are a number that the company counts itself. Longer ones are numbers of others, such as those of bank
 * accounts, and may have more digits than can be counted up.
 */
export const isCounted = (digits: string): boolean => /^\d{1,12}$/.test(digits);

const lastDigits = (code: string): string => /\d+$/.exec(code)?.[0] ?? '';

/** The next master-data code with the prefix: one above the largest in the list. */
export function nextCode(list: readonly { code?: string }[], prefix: string, width = 3): string {
  let largest = 0;
  for (const { code } of list) {
    const digits = code?.startsWith(prefix) ? lastDigits(code) : '';
    if (isCounted(digits)) largest = Math.max(largest, Number(digits));
  }
  return prefix + String(largest + 1).padStart(width, '0');
}

/** Numbers that are looked at together. */
const TOGETHER = 16;

/**
 * A free number after `last`: the next one, as long as there are only a few others in between. Where thousands follow each
 * other, it leaps ahead and comes back, so that the server finds the end of the row with a few questions to its database.
 */
export function freeAfter(last: number, isFree: (n: number) => boolean): number {
  for (let [taken, step] = [last, 1]; ; ) {
    const answers = Array.from({ length: TOGETHER }, (_, n) => isFree(taken + step * (n + 1)));
    const free = answers.indexOf(true);
    taken += step * (free < 0 ? TOGETHER : free);
    if (free >= 0 && step === 1) return taken + 1;
    step = free < 0 ? step * TOGETHER : step / TOGETHER;
  }
}

/**
 * The next free code after `code`. Counts up its last digits, or all of its digits after the given prefix: C-7 becomes
 * C-8. Without such digits, "-2" follows.
 */
export function nextFree(
  code: string,
  isFree: (code: string) => boolean,
  from = 0,
  earlier = isCounted(lastDigits(code)) ? code.replace(/\d+$/, '') : code,
): { code: string; n: number } {
  const [prefix, digits] = code === earlier ? [`${code}-`, '1'] : [earlier, code.slice(earlier.length)];
  const codeOf = (n: number): string => prefix + String(n).padStart(digits.length, '0');
  const n = freeAfter(Math.max(Number(digits), from), (next) => isFree(codeOf(next)));
  return { code: codeOf(n), n };
}
