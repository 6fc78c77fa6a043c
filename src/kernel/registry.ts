import { type Body, type Layer, type Operation, operation } from './operation.ts';

/**
 * Functions by name. The names come from outside, such as the page address, so only added members are
 * found: `get('constructor')` gives nothing.
 */
export interface Registry<A extends unknown[], R> {
  /** Adds members. A name that is taken is an error. */
  add(members: Readonly<Record<string, Body<A, R>>>): void;
  get(name: string): Body<A, R> | undefined;
  has(name: string): boolean;
  /** In the order in which they were added. */
  names(): string[];
  /** Adds a layer to a member, which may be added later. */
  wrap(name: string, module: string, layer: Layer<A, R>): () => void;
}

export function registry<A extends unknown[], R>(title: string): Registry<A, R> {
  const bodies = new Map<string, Body<A, R>>();
  const members = new Map<string, Operation<A, R>>();
  const member = (name: string): Operation<A, R> => {
    const known = members.get(name);
    if (known) return known;
    const made = operation<A, R>(`${title}.${name}`, (...args) => {
      const body = bodies.get(name);
      if (!body) throw new Error(`${title}.${name} is not there`);
      return body(...args);
    });
    members.set(name, made);
    return made;
  };
  return {
    add(added) {
      for (const [name, body] of Object.entries(added)) {
        if (bodies.has(name)) throw new Error(`${title}.${name} is already there`);
        bodies.set(name, body);
        member(name);
      }
    },
    get: (name) => (bodies.has(name) ? members.get(name) : undefined),
    has: (name) => bodies.has(name),
    names: () => [...bodies.keys()],
    wrap: (name, module, layer) => member(name).wrap(module, layer),
  };
}
