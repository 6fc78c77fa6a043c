/** Values in the browser's storage. A browser may refuse it: then they last as long as the page. */

type Kind = 'sessionStorage' | 'localStorage';

export function read(key: string, kind: Kind = 'sessionStorage'): unknown {
  try {
    return JSON.parse(globalThis[kind].getItem(key) ?? 'null');
  } catch {
    return null;
  }
}

/** Stores a value; `undefined` removes it. */
export function write(key: string, value: unknown, kind: Kind = 'sessionStorage'): void {
  try {
    if (value === undefined) globalThis[kind].removeItem(key);
    else globalThis[kind].setItem(key, JSON.stringify(value));
  } catch {}
}
