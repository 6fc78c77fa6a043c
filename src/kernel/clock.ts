/** The one door to the time. A test that must repeat sets it. */
let read = (): number => Date.now();

export const nowMs = (): number => read();
export const nowISO = (): string => new Date(read()).toISOString();

/** Sets the time source; without one, the machine's clock again. */
export function setClock(source: () => number = () => Date.now()): void {
  read = source;
}
