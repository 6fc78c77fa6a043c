import { gunzipSync } from 'node:zlib';
import type { Context } from 'hono';
import { createQueue } from './base/queue.ts';
import { badRequest, tooLarge } from './refusals.ts';

/** The deepest nesting that a body may have. Company documents need fewer than ten levels. */
const DEEPEST = 60;
/** The smallest average length of a value in bytes: lists of empty lists would take much more memory than their text. */
const BYTES_PER_VALUE = 6;
/** A body may always have so many values, however short they are. */
const VALUES = 20_000;

/** Only a few bodies of more bytes are read at the same time, so that they can't fill the memory. */
const LARGE = 1_000_000;
/** Lanes are subscribers. */
const largeBodyTurn = createQueue({ atOnce: 50, perLane: 4, waiting: 500 });
/** The connection is closed when a body that is too large goes on for so many bytes. */
const DROPPED = 200e6;

/** Reads the body of a request and calls `work` with it. */
export async function withBody<T>(
  c: Context,
  { most, lane }: { most: number; lane: string },
  work: (body: Uint8Array<ArrayBuffer>) => Promise<T>,
): Promise<T> {
  const length = Number(c.req.header('Content-Length') ?? Number.POSITIVE_INFINITY);
  // For short bodies, this is faster than reading a stream.
  if (length <= Math.min(most, LARGE)) return work(new Uint8Array(await c.req.raw.arrayBuffer()));
  const readAndWork = async (): Promise<T> => work(await readBody(c, most));
  return Math.min(most, length) > LARGE ? largeBodyTurn(lane, readAndWork) : readAndWork();
}

async function readBody(c: Context, most: number): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  // Browsers only read the answer after they have sent the whole body. So read and discard a body that is too large.
  for await (const chunk of c.req.raw.body ?? []) {
    length += chunk.length;
    if (length <= most) chunks.push(chunk);
    else chunks.length = 0;
    if (length > Math.max(DROPPED, most)) break;
  }
  if (length > most) throw tooLarge(most);
  return Buffer.concat(chunks);
}

/** How much larger than the largest body the text in a compressed one may be. */
const COMPRESSED = 5;

/** The content of a body that was compressed with gzip. */
export function decompressed(body: Uint8Array, most: number): Uint8Array {
  try {
    return gunzipSync(body, { maxOutputLength: COMPRESSED * most });
  } catch (error) {
    throw (error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE' ? tooLarge(COMPRESSED * most) : badRequest();
  }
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
