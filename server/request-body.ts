import { gunzipSync } from 'node:zlib';
import type { Context } from 'hono';
import { createQueue } from './base/queue.ts';
import { badRequest, busy, tooLarge } from './refusals.ts';

/** The deepest nesting that a body may have. Company documents need fewer than ten levels. */
const DEEPEST = 60;
/** The smallest average length of a value in bytes: lists of empty lists would take much more memory than their text. */
const BYTES_PER_VALUE = 6;
/** A body may always have so many values, however short they are. */
const VALUES = 20_000;

/** Of larger bodies, in bytes, only a few arrive at the same time. */
const LARGE = 1_000_000;
/** Lanes are subscribers or addresses. A body that arrives slowly, or stops half-way, doesn't keep others waiting. */
const largeBodyTurn = createQueue({ atOnce: 50, perLane: 4, waiting: 500, longest: 1000 });
/** The connection is closed when a body that is too large goes on for so many bytes. */
const DROPPED = 200e6;

/** Bodies that take no memory worth counting. */
const SHORT = 100_000;
/** The bytes that all other bodies may take together, from their first part until their work is done. */
const MEMORY = 300e6;

interface Held {
  lane: string;
  bytes: number;
  /** Ends a body that is still arriving. */
  drop?: (() => void) | undefined;
}

/** In the order in which they began to arrive. */
const held = new Set<Held>();
let heldBytes = 0;

/** Notes how much a body takes. Beyond the limit, the lane that takes most loses the one that has been arriving for longest. */
function hold(one: Held, bytes: number): void {
  heldBytes += bytes - one.bytes;
  one.bytes = bytes;
  if (heldBytes <= MEMORY) return;
  const sizes = new Map<string, number>();
  for (const { lane, bytes } of held) sizes.set(lane, (sizes.get(lane) ?? 0) + bytes);
  const sizeOf = ({ lane }: Held): number => sizes.get(lane) ?? 0;
  let first: Held | undefined;
  for (const body of held) if (body.drop && (!first || sizeOf(body) > sizeOf(first))) first = body;
  first?.drop?.();
}

declare module 'hono' {
  interface ContextVariableMap {
    /** The body as it was sent, once it has been read. */
    body: Uint8Array<ArrayBuffer>;
  }
}

/** Reads the body of a request and calls `answer` with it. */
export async function withBody<T>(
  c: Context,
  { most, lane }: { most: number; lane: string },
  answer: (body: Uint8Array<ArrayBuffer>) => Promise<T>,
): Promise<T> {
  const work = (body: Uint8Array<ArrayBuffer>): Promise<T> => {
    c.set('body', body);
    return answer(body);
  };
  const length = Number(c.req.header('Content-Length') ?? Number.POSITIVE_INFINITY);
  // For short bodies, this is faster than reading a stream.
  if (length <= Math.min(most, SHORT)) return work(new Uint8Array(await c.req.raw.arrayBuffer()));
  const readAndWork = async (): Promise<T> => {
    const body: Held = { lane, bytes: 0 };
    held.add(body);
    try {
      return await work(await readBody(c, most, body));
    } finally {
      hold(body, 0);
      held.delete(body);
    }
  };
  return Math.min(most, length) > LARGE ? largeBodyTurn(lane, readAndWork) : readAndWork();
}

async function readBody(c: Context, most: number, body: Held): Promise<Uint8Array<ArrayBuffer>> {
  const reader = c.req.raw.body?.getReader();
  const chunks: Uint8Array[] = [];
  let length = 0;
  let isDropped = false;
  body.drop = () => {
    isDropped = true;
    chunks.length = 0;
    body.drop = undefined;
    hold(body, 0);
    void reader?.cancel();
  };
  // Browsers only read the answer after they have sent the whole body. So read and discard a body that is too large.
  for (let part = await reader?.read(); part?.value && !isDropped; part = await reader?.read()) {
    length += part.value.length;
    if (length <= most) chunks.push(part.value);
    else chunks.length = 0;
    hold(body, length <= most ? length : 0);
    if (length > Math.max(DROPPED, most)) body.drop?.();
  }
  body.drop = undefined;
  if (length > most) throw tooLarge(most);
  if (isDropped) throw busy();
  return Buffer.concat(chunks);
}

/** How much larger than the largest body the text in a compressed one may be. */
const COMPRESSED = 5;
/** The longest text in bytes, for the books of very large companies. Checking one takes up to eight times as much memory. */
const LONGEST = 200e6;

/** The length of the text in a body that was compressed with gzip, which ends with it. Refuses one that is too long. */
export function unpackedLength(body: Uint8Array, most: number): number {
  const longest = Math.min(COMPRESSED * most, LONGEST);
  const length = body.length < 4 ? 0 : new DataView(body.buffer, body.byteOffset + body.length - 4).getUint32(0, true);
  if (length > longest) throw tooLarge(longest);
  return length;
}

/** The text in a compressed body. It must have the length that it names: that decides how long its work may take. */
export function decompressed(body: Uint8Array, length: number): Uint8Array {
  try {
    const text = gunzipSync(body, { maxOutputLength: length, chunkSize: length + 64 });
    if (text.length === length) return text;
  } catch {
    // Too long, or no gzip.
  }
  throw badRequest();
}

/** Parses JSON text. Refuses texts that would take far more memory than their length, or are nested too deeply. */
export function parseJson(text: Uint8Array): unknown {
  checkLimits(text);
  try {
    return JSON.parse(Buffer.from(text.buffer, text.byteOffset, text.length).toString());
  } catch {
    throw badRequest();
  }
}

const [QUOTE, BACKSLASH, COMMA] = [0x22, 0x5c, 0x2c];
/** The only bit in which brackets and braces differ. */
const BRACE = 0x20;
const [OPENING, CLOSING] = [0x5b | BRACE, 0x5d | BRACE];

function checkLimits(text: Uint8Array): void {
  const most = VALUES + text.length / BYTES_PER_VALUE;
  let [depth, values, quoted] = [0, 0, false];
  for (let at = 0; at < text.length; at++) {
    const byte = text[at] as number;
    if (byte === QUOTE) quoted = !quoted;
    else if (quoted) at += Number(byte === BACKSLASH);
    else if (byte === COMMA) values++;
    else if ((byte | BRACE) === CLOSING) depth--;
    else if ((byte | BRACE) === OPENING) {
      values++;
      depth++;
    }
    if (depth > DEEPEST || values > most) throw badRequest();
  }
}
