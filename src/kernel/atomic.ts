/**
 * All or nothing for operations made of several steps. `keep` remembers a record or a list as it is
 * before it is changed; when the operation around it fails, everything kept goes back in place, so
 * references stay good and the text of the document is the same again. Nothing is copied but what
 * is about to change.
 */
let kept: Map<object, object> | null = null;

/** Announces a change of the record or list itself (not of what lies in it): `keep(sale).status = 'issued'`, `keep(S.sales).push(sale)`. */
export function keep<T extends object>(target: T): T {
  if (kept && !kept.has(target)) kept.set(target, Array.isArray(target) ? target.slice() : { ...target });
  return target;
}

/** Runs the steps; when one raises, none has happened. Inside another `atomic` both stand or fall for themselves. */
export function atomic<R>(run: () => R): R {
  const outer = kept;
  const own = new Map<object, object>();
  kept = own;
  try {
    const result = run();
    if (outer) for (const [target, copy] of own) if (!outer.has(target)) outer.set(target, copy);
    return result;
  } catch (error) {
    for (const [target, copy] of own) restore(target, copy);
    throw error;
  } finally {
    kept = outer;
  }
}

function restore(target: object, copy: object): void {
  if (Array.isArray(target)) {
    const list = copy as unknown[];
    target.length = 0;
    for (const one of list) target.push(one);
    return;
  }
  for (const name of Object.keys(target)) delete (target as Record<string, unknown>)[name];
  Object.assign(target, copy);
}
