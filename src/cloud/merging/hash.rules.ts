import { hashOfTexts } from '../../kernel/hash.ts';

/** Hashes with which page and server compare their records and documents. */

/** The compact JSON text of a value; the empty text for an absent one. */
export const cjs = (value: unknown): string => JSON.stringify(value) ?? '';

/** Whether two values have the same JSON text. */
export const same = (a: unknown, b: unknown): boolean => a === b || cjs(a) === cjs(b);

/** A deep copy through JSON: members that are undefined are left out. */
export const cclone = <T>(value: T): T => (value == null ? value : JSON.parse(cjs(value)));

export const hashOf = (value: unknown): string => hashOfTexts([cjs(value)]);

/** The hash of a document from the texts of its members, in any order. */
export function docHashOfTexts(members: Iterable<readonly [name: string, texts: Iterable<string>]>): string {
  const sorted = [...members].sort(([a], [b]) => (a < b ? -1 : 1));
  return hashOfTexts(
    (function* () {
      for (const [i, [name, texts]] of sorted.entries()) {
        yield `${i ? ',' : '['}[${cjs(name)},`;
        yield* texts;
        yield ']';
      }
      yield sorted.length ? ']' : '[]';
    })(),
  );
}

/** The hash of a company document. The order of the members inside its records counts. */
export const docHash = (doc: object): string =>
  docHashOfTexts(
    Object.entries(doc)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [name, [cjs(value)]]),
  );

/**
 * Whether the server compares the hash of the whole document when it stores this version, in case the page's copy
 * differs from its own. Page and server have to read all of the books for that, so it is rarely done.
 */
export const isCompared = (version: number): boolean => version % 1024 === 0;
