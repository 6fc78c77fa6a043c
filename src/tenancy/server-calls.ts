import { optional } from '../kernel/operation.ts';
import { CO_ID } from '../kernel/state.ts';
import { EDITION } from './edition.ts';

export interface CallOptions {
  /** Sends the body unchanged, for files. */
  raw?: boolean;
  headers?: Record<string, string>;
  /** Returns the reply as a file. */
  blob?: boolean;
  /** Milliseconds that the server may work on the answer; a minute without it. */
  patience?: number;
  /** The version up to which the page has what it asks for: the answer can leave that out. */
  since?: number;
  /** The answer, when the same request has been sent before. */
  sent?: Promise<[response: Response, body: string | Blob]> | undefined;
}

/** Calls the server. A refusal is a `TErr` with the `status` of the reply. */
export const api = optional<[method: string, url: string, body?: unknown, options?: CallOptions], Promise<unknown>>('api');

export const hasServer = (): boolean => EDITION.server;

/** Whether there is a server and a company is open. */
export const CLOUD_ON = (): boolean => hasServer() && !!CO_ID;
