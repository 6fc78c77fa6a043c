/** What page and server both have, for the check of code that runs in both (tsconfig.pure.json). */
declare const crypto: { getRandomValues<T extends ArrayBufferView>(array: T): T; randomUUID(): string };
