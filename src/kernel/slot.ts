/**
 * An extension point: modules add a field at the end of a form, a button, an alert or a count in the menu. Calling the
 * slot calls all added functions and returns their results in order, without those that are `undefined`.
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
      const result = give(...args);
      if (result !== undefined) given.push(result);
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
