import { nowMs } from './clock.ts';

/** The source of all random numbers. Tests set a seeded one, so that a run can be repeated. */
let source = (): number => Math.random();

/** A number from 0 to below 1. Not for secrets. */
export const random = (): number => source();

/** Sets the source of random numbers; without an argument, `Math.random` again. */
export function setRandom(next: () => number = () => Math.random()): void {
  source = next;
}

/** A source of random numbers that repeats from its seed. */
export function seeded(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let t = state;
    t = Math.imul(t ^ (t >>> 15), t | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  };
}

/** A new record id: seven random characters of base 36, then five from the time in milliseconds. */
export function uid(): string {
  const digits = random().toString(36).slice(2, 9).padEnd(7, '0');
  return digits + nowMs().toString(36).slice(-5);
}

/** A random identifier in the standard form of 36 characters. */
export const uuid = (): string =>
  'xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx'.replace(/[xy]/g, (place) => {
    const digit = Math.floor(random() * 16);
    return (place === 'x' ? digit : (digit & 3) | 8).toString(16);
  });
