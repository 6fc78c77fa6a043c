/** Reads a large JSON document piece by piece, so that only one piece is in memory. */

export interface Piece {
  /** The names of the members that lead to the value. */
  path: readonly string[];
  /** Some elements of a list, or the whole value. An empty list or object is one empty piece. */
  value: unknown;
}

/** The least number of bytes in a piece of a list, unless it is the last one. */
const PIECE = 256_000;

const [QUOTE, BACKSLASH, COMMA, COLON] = [0x22, 0x5c, 0x2c, 0x3a];
/** The only bit in which brackets and braces differ. */
const BRACE = 0x20;
const [LIST, LIST_END, OBJECT, OBJECT_END] = [0x5b, 0x5d, 0x7b, 0x7d];

/** Some programs begin a text with these bytes. */
const MARK = [0xef, 0xbb, 0xbf];

const isSpace = (byte: number): boolean => byte === 0x20 || (byte >= 0x09 && byte <= 0x0d);

/** How far a text has been read, and what is open there. */
interface Place {
  at: number;
  depth: number;
  isQuoted: boolean;
}

/** Moves to the end of a text, see `Source.text`, or of the bytes. Most of the time for a document is spent here. */
function findEnd(bytes: Uint8Array, place: Place, least: number): boolean {
  let { at, depth, isQuoted } = place;
  let isFound = false;
  for (; at < bytes.length; at++) {
    const byte = bytes[at] as number;
    if (byte === QUOTE) isQuoted = !isQuoted;
    else if (isQuoted) at += Number(byte === BACKSLASH);
    else if ((byte | BRACE) === OBJECT) depth++;
    else if (depth) depth -= Number((byte | BRACE) === OBJECT_END);
    else if ((byte | BRACE) === OBJECT_END || byte === COLON || (byte === COMMA && at >= least)) {
      isFound = true;
      break;
    }
  }
  Object.assign(place, { at, depth, isQuoted });
  return isFound;
}

/** A stream of bytes and the position in it. */
class Source {
  /** The bytes after the position that have been read so far. */
  #bytes = new Uint8Array();
  readonly #chunks: AsyncIterator<Uint8Array>;
  readonly #decoder = new TextDecoder();
  constructor(chunks: AsyncIterable<Uint8Array>) {
    this.#chunks = chunks[Symbol.asyncIterator]();
  }

  async #readMore(): Promise<void> {
    const { done, value } = await this.#chunks.next();
    if (done) throw new SyntaxError('The document is incomplete');
    const bytes = new Uint8Array(this.#bytes.length + value.length);
    bytes.set(this.#bytes);
    bytes.set(value, this.#bytes.length);
    this.#bytes = bytes;
  }

  /** Moves to the next byte that isn't white space and returns it. */
  async next(): Promise<number> {
    for (let at = 0; ; at++) {
      while (at >= this.#bytes.length) await this.#readMore();
      const byte = this.#bytes[at] as number;
      if (isSpace(byte)) continue;
      this.#bytes = this.#bytes.subarray(at);
      return byte;
    }
  }

  /** Moves past the next byte if it is this one, and returns whether it was. */
  async skip(byte: number): Promise<boolean> {
    const found = (await this.next()) === byte;
    if (found) this.#bytes = this.#bytes.subarray(1);
    return found;
  }

  async expect(byte: number): Promise<void> {
    if (!(await this.skip(byte))) throw new SyntaxError(`Expected "${String.fromCharCode(byte)}"`);
  }

  /** Reads to the end of the stream, which also checks a compressed one. Nothing but white space may be left. */
  async end(): Promise<void> {
    let rest: Uint8Array = this.#bytes;
    for (let isOver = false; !isOver; ) {
      if (!rest.every(isSpace)) throw new SyntaxError('Something follows the document');
      const { done, value } = await this.#chunks.next();
      [isOver, rest] = [!!done, value];
    }
  }

  /** Moves to the next comma after `least` bytes, or to the end of the object or list, and returns the text in between. */
  async text(least = 0): Promise<string> {
    const place: Place = { at: 0, depth: 0, isQuoted: false };
    while (!findEnd(this.#bytes, place, least)) await this.#readMore();
    const text = this.#decoder.decode(this.#bytes.subarray(0, place.at));
    this.#bytes = this.#bytes.subarray(place.at);
    return text;
  }
}

type IsOpened = (path: readonly string[], isList: boolean) => boolean;

async function* piecesAt(source: Source, path: readonly string[], isOpened: IsOpened): AsyncGenerator<Piece> {
  const first = await source.next();
  if (first === LIST && isOpened(path, true)) {
    await source.expect(LIST);
    do yield { path, value: JSON.parse(`[${await source.text(PIECE)}]`) };
    while (await source.skip(COMMA));
    await source.expect(LIST_END);
  } else if (first === OBJECT && isOpened(path, false)) {
    await source.expect(OBJECT);
    if (await source.skip(OBJECT_END)) return yield { path, value: {} };
    do {
      const name: string = JSON.parse(await source.text());
      await source.expect(COLON);
      yield* piecesAt(source, [...path, name], isOpened);
    } while (await source.skip(COMMA));
    await source.expect(OBJECT_END);
  } else yield { path, value: JSON.parse(await source.text()) };
}

/** Reads a document. Objects and lists come in pieces if `isOpened` says so for their path, otherwise as one value. */
export async function* piecesOf(document: AsyncIterable<Uint8Array>, isOpened: IsOpened): AsyncGenerator<Piece> {
  const source = new Source(document);
  for (const byte of MARK) await source.skip(byte);
  yield* piecesAt(source, [], isOpened);
  await source.end();
}
