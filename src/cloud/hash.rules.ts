/** Page and server tell by these hashes whether they hold the same record or the same document. */

/** The compact JSON text of a value; the empty text for an absent one. */
export const cjs = (value: unknown): string => JSON.stringify(value) ?? '';

/** A copy of its own. It holds what JSON holds: members without a value are gone. */
export const cclone = <T>(value: T): T => (value == null ? value : JSON.parse(cjs(value)));

/** 32-bit FNV-1a over the 16-bit code units of texts, as if they were one. */
export function hashOfTexts(texts: Iterable<string>): string {
  // Signed like all that follows: a number that changes its kind makes the loop run three times as long.
  let hash = 0x811c9dc5 | 0;
  let length = 0;
  for (const text of texts) {
    length += text.length;
    for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193);
  }
  return `${(hash >>> 0).toString(36)}:${length}`;
}

export const hashOf = (value: unknown): string => hashOfTexts([cjs(value)]);

/** The hash of a document whose members are at hand as texts; their order does not matter, nor do absent ones. */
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
