import type { CallOptions } from '../tenancy/server-calls.ts';

/** The time limit of a transfer: `patience` for the server, and the time for its size on a slow network (10 kB/s). */
const limitFor = (bytes: number, patience = 60_000): number => patience + bytes / 10;

/** The assumed length of answers that don't tell it, such as those that a proxy has compressed. */
const LARGE = 20e6;

export type Answer = [response: Response, body: string | Blob];

/** Fetches an answer with its whole body. Fails if the connection breaks or the time limit is over. */
export async function fetchWhole(url: string, request: RequestInit, { blob, patience }: CallOptions = {}): Promise<Answer> {
  const control = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = (bytes: number): void => {
    clearTimeout(timer);
    timer = setTimeout(() => control.abort(), limitFor(bytes, patience));
  };
  const { body } = request;
  limit(body instanceof Blob ? body.size : String(body ?? '').length);
  try {
    const response = await fetch(url, { ...request, signal: control.signal });
    limit(Number(response.headers.get('Content-Length')) || LARGE);
    return [response, await (blob && response.ok ? response.blob() : response.text())];
  } finally {
    clearTimeout(timer);
  }
}
