/**
 * Types for `postgres.mjs`; `stop` resolves once the server has exited.
 */
export function freePort(): Promise<number>;
export function startPostgres(options?: {
  durable?: boolean;
}): Promise<{ urlOf(database: string): string; stop(): Promise<void> }>;
