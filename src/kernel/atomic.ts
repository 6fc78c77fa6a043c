import { fail } from './texts.ts';

/**
 * All or nothing for operations made of several steps. `keep` remembers a record or a list as it is
 * before it is changed; when the operation around it fails, everything kept goes back in place, so
 * references stay good and the text of the document is the same again. Nothing is copied but what
 * is about to change.
 */
let kept: Map<object, Kept> | null = null;

let heard: (target: object) => void = () => {};
/** Tells of every record and list that is announced. Tests find changes that are not. */
export const onKeep = (listener: typeof heard): void => {
  heard = listener;
};

/** A copy; of a list to which records have only been added, its length before. */
type Kept = object | number;

/** Records that others have changed while an open dialog shows what they were: nobody writes over that unseen. */
export const OUTDATED = new Set<object>();

/** Announces a change of the record or list itself (not of what lies in it): `keep(sale).status = 'issued'`, `keep(S.sales).push(sale)`. */
export function keep<T extends object>(target: Readonly<T>): T {
  if (OUTDATED.has(target))
    fail(
      'عدّل مستخدم آخر هذا السجل وهو مفتوح لديك. أغلق النافذة وافتحها من جديد لترى تعديله',
      'Another user has changed this record while you had it open. Close this window and open it again to see the change',
    );
  heard(target);
  const before = kept?.get(target);
  if (kept && typeof before !== 'object') kept.set(target, Array.isArray(target) ? target.slice(0, before) : { ...target });
  return target;
}

/** Adds a record to a list that grows with every posting: only its length is remembered, where `keep` copies it. */
export function append<T>(list: T[], record: T): void {
  heard(list);
  if (kept && !kept.has(list)) kept.set(list, list.length);
  list.push(record);
}

/** Runs the steps; when one raises, none has happened. Inside another `atomic` both stand or fall for themselves. */
export function atomic<R>(run: () => R): R {
  const outer = kept;
  const own = new Map<object, Kept>();
  kept = own;
  try {
    const result = run();
    if (outer) for (const [target, copy] of own) handOn(outer, target, copy);
    return result;
  } catch (error) {
    for (const [target, copy] of own) restore(target, copy);
    throw error;
  } finally {
    kept = outer;
  }
}

/** Raises what the steps would be refused for. None of them has happened, whatever comes of it. */
export function rehearse(run: () => unknown): void {
  const enough = new Error('rehearsed');
  try {
    atomic(() => {
      run();
      throw enough;
    });
  } catch (error) {
    if (error !== enough) throw error;
  }
}

/** Hands a copy to the operation around, whose own is older: only a mere length does not do when the list has been copied since. */
function handOn(outer: Map<object, Kept>, target: object, copy: Kept): void {
  const older = outer.get(target);
  if (older === undefined) outer.set(target, copy);
  else if (typeof older === 'number' && Array.isArray(copy)) outer.set(target, copy.slice(0, older));
}

function restore(target: object, copy: Kept): void {
  if (Array.isArray(target)) {
    target.length = typeof copy === 'number' ? copy : 0;
    if (typeof copy !== 'number') for (const one of copy as unknown[]) target.push(one);
    return;
  }
  for (const name of Object.keys(target)) delete (target as Record<string, unknown>)[name];
  Object.assign(target, copy);
}
