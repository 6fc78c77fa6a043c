/** Globals that exist in the page and on the server, for checking code that runs in both (tsconfig.pure.json). */
declare const crypto: { getRandomValues<T extends ArrayBufferView>(array: T): T; randomUUID(): string };
declare function structuredClone<T>(value: T): T;
declare const console: { error(...details: unknown[]): void };
