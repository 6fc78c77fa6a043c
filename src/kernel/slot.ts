/**
 * A place to which modules add something: a field at the end of a form, a button, an alert, a count in the
 * menu. Calling the slot returns what the modules give, in the order in which they were added. A module that
 * returns `undefined` adds nothing this time.
 */
export interface Slot<A extends unknown[], R> {
  (...args: A): R[];
  /** Each module can add once: a second time throws. */
  add(module: string, give: (...args: A) => R | undefined): void;
}

export function slot<A extends unknown[], R>(): Slot<A, R> {
  const givers = new Map<string, (...args: A) => R | undefined>();
  const ask = (...args: A): R[] => {
    const given: R[] = [];
    for (const give of givers.values()) {
      const one = give(...args);
      if (one !== undefined) given.push(one);
    }
    return given;
  };
  return Object.assign(ask, {
    add(module: string, give: (...args: A) => R | undefined) {
      if (givers.has(module)) throw new Error(`"${module}" has already added to this place`);
      givers.set(module, give);
    },
  });
}
