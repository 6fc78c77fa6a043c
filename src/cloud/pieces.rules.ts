import { cjs } from './hash.rules.ts';

/**
 * A company document as text: for every member its pieces. A long list has many, so that a change
 * touches few of them; written in this way it also takes half the time of one long text.
 */
export type Pieces = ReadonlyMap<string, readonly string[]>;

/** Records in a piece of a list. */
const PIECE = 256;

/** The text of a member. The pieces of a list lack its closing bracket. */
export const closed = (pieces: readonly string[]): readonly string[] => (pieces[0]?.[0] === '[' ? [...pieces, ']'] : pieces);

export const textOf = (pieces: readonly string[]): string => closed(pieces).join('');

/** The text of a document in parts: a large one is not copied before it is sent. */
export const textsOfDocument = (doc: Pieces): readonly string[] => [
  '{',
  ...[...doc].flatMap(([name, pieces], n) => [`${n ? ',' : ''}${cjs(name)}:`, ...closed(pieces)]),
  '}',
];

export const textOfDocument = (doc: Pieces): string => textsOfDocument(doc).join('');

/** The pieces of a value. Those in which the earlier value had the same records are taken over. */
export function piecesOf(value: unknown, earlier?: unknown, pieces: readonly string[] = []): string[] {
  if (!Array.isArray(value)) return [cjs(value)];
  const was = Array.isArray(earlier) ? earlier : [];
  return Array.from({ length: Math.max(1, Math.ceil(value.length / PIECE)) }, (_, n) => {
    const from = n * PIECE;
    const part = value.slice(from, from + PIECE);
    const same = part.every((one, i) => one === was[from + i]) && part.length === Math.min(PIECE, was.length - from);
    return (same && pieces[n]) || (n ? ',' : '[') + cjs(part).slice(1, -1);
  });
}

export const piecesOfDocument = (doc: object): Pieces =>
  new Map(
    Object.entries(doc)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => [name, piecesOf(value)]),
  );

/** A document told through another one: for every member its pieces, and the place of those that are the same there. */
export type Changes = [name: string, pieces: (string | number)[]][];

export const changesOf = (from: Pieces, to: Pieces): Changes =>
  [...to].map(([name, pieces]) => {
    const held = from.get(name);
    return [name, pieces.map((piece, n) => (piece === held?.[n] ? n : piece))];
  });

/** Makes the other document again. */
export const follow = (from: Pieces, changes: Changes): Pieces =>
  new Map(
    changes.map(([name, pieces]) => [
      name,
      pieces.map((piece) => (typeof piece === 'number' ? (from.get(name)?.[piece] as string) : piece)),
    ]),
  );

/** The same with values in place of texts: records in pieces that are the same stay the same objects. */
export function followValues(from: ReadonlyMap<string, unknown>, changes: Changes): Map<string, unknown> {
  const member = (name: string, pieces: Changes[number][1]): unknown => {
    const held = from.get(name);
    const [first] = pieces;
    if (typeof first === 'string' ? first[0] === '[' : Array.isArray(held))
      return pieces.flatMap((piece) =>
        typeof piece === 'number'
          ? (held as unknown[]).slice(piece * PIECE, (piece + 1) * PIECE)
          : JSON.parse(`[${piece.slice(1)}]`),
      );
    return typeof first === 'string' ? JSON.parse(first) : held;
  };
  return new Map(changes.map(([name, pieces]) => [name, member(name, pieces)]));
}
