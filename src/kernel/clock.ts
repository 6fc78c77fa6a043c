/** All code reads the time here, so that tests can set it. */
let read = (): number => Date.now();

export const nowMs = (): number => read();
export const nowISO = (): string => new Date(read()).toISOString();

/** Sets the time source; without an argument, the machine's clock again. */
export function setClock(source: () => number = () => Date.now()): void {
  read = source;
}

/** Runs a function as if it were that time. */
export function atTime<T>(ms: number, run: () => T): T {
  const before = read;
  read = () => ms;
  try {
    return run();
  } finally {
    read = before;
  }
}
