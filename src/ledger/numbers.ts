import { keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';

/**
 * The next document number of a numbering key. Call it after all checks or inside `atomic`, so that a refused
 * posting doesn't use up a number.
 */
export function nextNo(key: string): string {
  const counter = (S.seq[key] ?? 0) + 1;
  keep(S.seq)[key] = counter;
  const prefix = Object.hasOwn(S.settings.prefixes, key) ? S.settings.prefixes[key] : `${key.toUpperCase()}-`;
  return prefix + String(counter).padStart(5, '0');
}

/** The next master-data code with the prefix: one above the largest in the list. */
export function nextCode(list: readonly { code?: string }[], prefix: string, width = 3): string {
  let largest = 0;
  for (const { code } of list) {
    const digits = code?.startsWith(prefix) ? /\d+$/.exec(code)?.[0] : undefined;
    if (digits) largest = Math.max(largest, Number(digits));
  }
  return prefix + String(largest + 1).padStart(width, '0');
}
