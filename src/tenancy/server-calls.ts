import { optional } from '../kernel/operation.ts';
import { CO_ID } from '../kernel/state.ts';
import { EDITION } from './edition.ts';

export interface CallOptions {
  /** Sends the body as it is: a file. */
  raw?: boolean;
  headers?: Record<string, string>;
  /** Gives the reply as a file. */
  blob?: boolean;
}

/** The one way to the server, where there is one. A refusal is a `TErr` that carries the reply's `status`. */
export const api = optional<[method: string, url: string, body?: unknown, options?: CallOptions], Promise<unknown>>('api');

export const hasServer = (): boolean => EDITION.server;

/** Whether there is a server and a company is open. */
export const CLOUD_ON = (): boolean => hasServer() && !!CO_ID;
