/**
 * Types for `build.mjs`; without a folder, the current one is used.
 */
export function build(folder?: string): Promise<void>;
