import { onKeep } from './atomic.ts';
import { nowISO } from './clock.ts';
import { type CompanyData, S } from './state.ts';

type Results = Map<string, unknown>;

/** What was read from the books to draw the page, by the function that has read it. */
const read = new Map<object, Results>();
/** The books from which it was read: damaged records may be left out of a second attempt. */
let books: CompanyData;
/** The hour in which it was read, as forecasts begin today. */
let hour = '';
export let isDrawing = false;

/**
 * Runs `draw`, in which every function made with `readOnce` reads the books only once for each key. The next drawing
 * reads them again if something has changed, but not at every key that is typed into a search.
 */
export function readingOnce<R>(draw: () => R): R {
  if (isDrawing) return draw();
  const now = nowISO().slice(0, 13);
  if (now !== hour) read.clear();
  hour = now;
  isDrawing = true;
  try {
    return draw();
  } finally {
    isDrawing = false;
  }
}

// Also while drawing: a preview posts entries and takes them back.
onKeep(() => read.clear());

/**
 * A function of the open books that several parts of a screen ask for; it must not depend on the user or the language. Its
 * result is shared by all of them, so nobody may change it. Outside of `readingOnce`, it reads the books at every call.
 */
export function readOnce<K extends [key?: string], R>(from: (...key: K) => R): (...key: K) => R {
  return (...args) => {
    if (!isDrawing) return from(...args);
    const [key = ''] = args;
    if (books !== S) read.clear();
    books = S;
    const known = read.get(from);
    if (known?.has(key)) return known.get(key) as R;
    const result = from(...args);
    // Reading may have changed the books for a moment, or opened others.
    const results = read.get(from) ?? new Map();
    read.set(from, results.set(key, result));
    return result;
  };
}
