/**
 * An operation is a function that later modules may wrap. Callers import it and call it like any
 * other function; the call goes through all layers, the newest first. Modules add layers in their `install`
 * functions, whose order is set in `app/modules.ts`.
 */
export type Body<A extends unknown[], R> = (...args: A) => R;
export type Layer<A extends unknown[], R> = (earlier: Body<A, R>) => Body<A, R>;

export interface Operation<A extends unknown[], R> {
  (...args: A): R;
  readonly layers: ReadonlyMap<string, unknown>;
  /**
   * Adds a layer outside the existing ones. Each module has at most one layer per operation: a second one
   * throws. Returns a function that removes the layer, for tests.
   */
  wrap(module: string, layer: Layer<A, R>): () => void;
}

/** All operations by name, so that `npm run layers` can list their layers. */
export const operations = new Map<string, Operation<unknown[], unknown>>();

export function operation<A extends unknown[], R>(name: string, base: Body<A, R>): Operation<A, R> {
  const layers = new Map<string, Layer<A, R>>();
  let current = named(name, base);
  const compose = (): void => {
    current = [...layers].reduce((earlier, [by, put]) => named(`${name} < ${by}`, put(earlier)), named(name, base));
  };
  const wrap = (module: string, layer: Layer<A, R>): (() => void) => {
    if (layers.has(module)) throw new Error(`${name} is already wrapped by "${module}"`);
    layers.set(module, layer);
    compose();
    return () => {
      layers.delete(module);
      compose();
    };
  };
  const result = Object.assign(
    named(name, (...args: A): R => current(...args)),
    { layers, wrap },
  );
  operations.set(name, result as unknown as Operation<unknown[], unknown>);
  return result;
}

/** An operation that a later module can provide. Without one, it returns `undefined`. */
export function optional<A extends unknown[], R>(name: string): Operation<A, R | undefined> {
  return operation<A, R | undefined>(name, () => undefined);
}

/** Names a function for stack traces, which a minified build would lose. */
function named<F extends object>(name: string, body: F): F {
  return Object.defineProperty(body, 'name', { value: name });
}
