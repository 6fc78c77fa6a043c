import { fail } from './texts.ts';

/**
 * Rollback for operations of several steps. `keep` copies a record or a list before it changes; when the
 * surrounding `atomic` fails, the copies are written back into the same objects, so references stay valid.
 * Only what changes is copied.
 */
let kept: Map<object, Kept> | null = null;

/** `grows`: the object is a list that only gets another record. */
type Listener = (target: object, grows?: boolean) => void;

const listeners: Listener[] = [];
/** Adds a listener for every call of `keep` and `append`, and for every object that a failed `atomic` restores. */
export const onKeep = (listener: Listener): void => {
  listeners.push(listener);
};

const announce: Listener = (target, grows) => {
  for (const listener of listeners) listener(target, grows);
};

/** A copy of the object before its change. For a list that has only grown, its earlier length is enough. */
export type Kept = object | number;

/** Records that another user has changed while an open dialog shows an older state. `keep` refuses to change them. */
export const OUTDATED = new Set<object>();

/**
 * Call this before changing an object: `keep(sale).status = 'issued'`, `keep(S.sales).push(sale)`. To change a part of a
 * record in place, call it for the record and for the part. A change without it can't be undone and isn't uploaded.
 */
export function keep<T extends object>(target: Readonly<T>): T {
  if (OUTDATED.has(target))
    fail(
      'عُدّل هذا السجل من جهاز آخر وهو مفتوح لديك. أغلق النافذة وافتحها من جديد لترى التعديل',
      'This record was changed on another device while you had it open. Close this window and open it again to see the change',
    );
  announce(target);
  const before = kept?.get(target);
  if (kept && typeof before !== 'object') kept.set(target, Array.isArray(target) ? target.slice(0, before) : { ...target });
  return target;
}

/** Adds a record to a long list. Remembers only the list's length, where `keep` would copy the whole list. */
export const append = <T>(list: T[], record: T): void => extend(list, [record]);

function extend<T>(list: T[], records: readonly T[]): void {
  announce(list, true);
  if (kept && !kept.has(list)) kept.set(list, list.length);
  for (const record of records) list.push(record);
}

/**
 * Runs the steps and undoes all of them when one throws. Can be nested: an inner failure that is caught undoes only the
 * inner steps.
 */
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

/** Runs the steps and always undoes them. Throws what they throw. */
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

/**
 * Runs the steps, calls `look` with their result and all changed records and lists (each with a copy from before), and
 * then undoes the steps. Returns the result of `look`.
 */
export function tryOut<R, T>(run: () => R, look: (result: R, touched: ReadonlyMap<object, Kept>) => T): T {
  let found: { value: T } | undefined;
  rehearse(() => {
    found = { value: look(run(), kept ?? new Map()) };
  });
  return (found as { value: T }).value;
}

/**
 * Passes a copy on to the surrounding `atomic`, unless that has an older one. A remembered length becomes a copy of
 * that length.
 */
function handOn(outer: Map<object, Kept>, target: object, copy: Kept): void {
  const older = outer.get(target);
  if (older === undefined) outer.set(target, copy);
  else if (typeof older === 'number' && Array.isArray(copy)) outer.set(target, copy.slice(0, older));
}

function restore(target: object, copy: Kept): void {
  announce(target);
  write(target, copy);
}

function write(target: object, copy: Kept): void {
  if (Array.isArray(target)) {
    target.length = typeof copy === 'number' ? copy : 0;
    if (typeof copy !== 'number') for (const record of copy as unknown[]) target.push(record);
    return;
  }
  for (const name of Object.keys(target)) delete (target as Record<string, unknown>)[name];
  Object.assign(target, copy);
}

/** The result of steps that were undone. */
export interface Recorded<R> {
  result: R;
  /** Makes the same changes again. Nothing else may have changed meanwhile. */
  redo(): void;
}

/** Runs the steps, undoes them and remembers their changes. */
export const recorded = <R>(run: () => R): Recorded<R> => tryOut(run, (result) => ({ result, redo: redoing(kept ?? new Map()) }));

/** Leaves new records out of the copies: once they are out of the lists, nobody sees them. */
function redoing(copies: Map<object, Kept>): () => void {
  const earlier = new Set<unknown>();
  for (const copy of copies.values()) if (Array.isArray(copy)) for (const record of copy) earlier.add(record);
  const changes: (() => void)[] = [];
  for (const [list, copy] of copies) {
    if (!Array.isArray(list)) continue;
    const added: unknown[] = list.slice(typeof copy === 'number' ? copy : 0);
    changes.push(() => (typeof copy === 'number' ? extend(list, added) : write(keep(list), added)));
    for (const record of added) if (!earlier.has(record)) copies.delete(record as object);
  }
  for (const target of copies.keys()) {
    if (Array.isArray(target)) continue;
    const changed = { ...target };
    changes.push(() => write(keep(target), changed));
  }
  return () => {
    for (const change of changes) change();
  };
}
