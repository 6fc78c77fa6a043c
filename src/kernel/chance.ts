import { nowMs } from './clock.ts';

/** The one door to chance. A test that must repeat gives a seeded source. */
let draw = (): number => Math.random();

/** A fraction from 0 to below 1. Not for secrets. */
export const chance = (): number => draw();

/** Sets the source of chance; without one, the machine's own again. */
export function setChance(source: () => number = () => Math.random()): void {
  draw = source;
}

/** A source of chance that repeats from its seed. */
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

/** A new record id: twelve characters of base 36, seven by chance, then five of the clock in milliseconds. */
export function uid(): string {
  const random = chance().toString(36).slice(2, 9).padEnd(7, '0');
  return random + nowMs().toString(36).slice(-5);
}

/** A random identifier in the standard form of 36 characters. */
export const uuid = (): string =>
  'xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx'.replace(/[xy]/g, (place) => {
    const digit = Math.floor(chance() * 16);
    return (place === 'x' ? digit : (digit & 3) | 8).toString(16);
  });
